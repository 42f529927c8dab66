import { closeSync, fdatasync, fstatSync, openSync, readSync, writeSync } from "node:fs";

/** Whoever comes while the disk is busy needn't stand in line. More would take the threads that read and write files. */
const WAITS_AT_ONCE = 2;

/** Called when everything before it is on disk, or with the error that kept it from getting there. */
export type SaveListener = (failure?: Error) => void;

/**
 * The log, which holds the newest changes, and those who wait until the disk has it. A wait that ends well covers all
 * that began before it.
 */
export class LogFile {
  /** The log is opened anew for each wait at once, since only one user of an open file hears of an error. */
  private readonly files: readonly number[];
  private readonly idleFiles: number[];
  /** Who waits for the waits that are under way, the oldest first, and for the next one. */
  private readonly underWay: SaveListener[][] = [];
  private next: SaveListener[] | undefined;
  /** The disk has refused a part of the log. */
  private hasGap = false;

  constructor(path: string) {
    this.files = Array.from({ length: WAITS_AT_ONCE }, () => openSync(path, "r+"));
    this.idleFiles = [...this.files];
  }

  /** Calls back when what has just been written is on disk. */
  save(listeners: readonly SaveListener[]): void {
    this.next = [...(this.next ?? []), ...listeners];
    this.begin();
  }

  /** Calls back when nothing is on its way to the disk that was written before this. */
  whenSaved(listener: SaveListener): void {
    const queue = this.next ?? this.underWay.at(-1);
    if (queue) queue.push(listener);
    else listener();
  }

  /** Call it when nobody waits any more. Of two waits the older may still be under way; it then ends without a file. */
  close(): void {
    for (const file of this.files) closeSync(file);
  }

  private begin(): void {
    if (!this.next || this.idleFiles.length === 0) return;

    const listeners = this.next;
    this.next = undefined;
    this.underWay.push(listeners);
    const file = this.idleFiles.pop()!;
    this.write(file, (error) => {
      this.idleFiles.push(file);
      if (error) this.handleRefused(error);
      else this.handleSaved(listeners);
      this.begin();
    });
  }

  private write(file: number, callback: (error: Error | null) => void): void {
    try {
      if (this.hasGap) this.writeAgain(file);
    } catch (error) {
      callback(error as Error);
      return;
    }
    fdatasync(file, callback);
  }

  private handleSaved(listeners: SaveListener[]): void {
    // None when a later wait was quicker, or another has failed.
    const count = this.underWay.indexOf(listeners) + 1;
    tell(this.underWay.splice(0, count).flat());
  }

  /** A start reads the log up to the first gap, so nothing behind it is safe either. */
  private handleRefused(cause: Error): void {
    this.hasGap = true;
    const listeners = [...this.underWay.splice(0), this.next ?? []].flat();
    this.next = undefined;
    tell(listeners, new Error("The disk did not take the changes", { cause }));
  }

  /** The machine takes what the disk has refused for written, and would never try it again by itself. */
  private writeAgain(file: number): void {
    const bytes = Buffer.allocUnsafe(fstatSync(file).size);
    readSync(file, bytes, 0, bytes.length, 0);
    writeSync(file, bytes, 0, bytes.length, 0);
    this.hasGap = false;
  }
}

/** One that fails keeps no other from hearing of it. */
export function tell(listeners: readonly SaveListener[], failure?: Error): void {
  for (const listener of listeners) {
    try {
      listener(failure);
    } catch (error) {
      console.error("What follows a saved change failed:", error);
    }
  }
}
