import { rmSync, statfsSync } from "node:fs";
import { dirname } from "node:path";
import { SideConnection } from "../../database/side-connection.ts";
import { keptFreeBytes } from "../../free-space.ts";
import { isDamage, openIndex } from "./index-file.ts";
import { MessageIndexer } from "./message-indexer.ts";
import { setTimeout } from "../../unattended.ts";

/** How long a new message may be missing in the index. Until then each search looks at the message itself. */
const CHECK_INTERVAL_MS = 200;
const RETRY_INTERVAL_MS = 1000;

/** Uploads leave room for messages, and the index leaves a part of that: it can be made anew, they can't. */
const KEPT_FREE_SHARE = 0.25;

export interface IndexPaths {
  readonly database: string;
  readonly index: string;
}

/** It can be searched, or has to be made anew: then nobody may use it until it is ready again. */
export type IndexNews = "ready" | "damaged";

/** Brings the index up to date in small steps. Only this writes it. */
export class IndexUpkeep {
  private messages: SideConnection | undefined;
  private index: SideConnection | undefined;
  private indexer: MessageIndexer | undefined;
  private timer: NodeJS.Timeout | undefined;
  private isToRenew = false;
  private hasFailed = false;

  constructor(
    private readonly paths: IndexPaths,
    private readonly tell: (news: IndexNews) => void,
  ) {
    this.plan(0);
  }

  /** Makes the index anew, from the first message on. Call it when nobody else uses the file. */
  renew(): void {
    this.isToRenew = true;
    this.plan(0);
  }

  stop(): void {
    clearTimeout(this.timer);
    this.close();
  }

  private plan(delay: number): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => this.work(), delay).unref();
  }

  private work(): void {
    try {
      if (this.isToRenew) this.removeIndex();
      this.indexer ??= this.open();
      this.refuseFullDisk();
      this.plan(this.indexer.work() ? 0 : CHECK_INTERVAL_MS);
      this.hasFailed = false;
    } catch (error) {
      this.handleFailure(error);
    }
  }

  private removeIndex(): void {
    this.close();
    for (const ending of ["", "-wal", "-shm"]) rmSync(this.paths.index + ending, { force: true });
    this.isToRenew = false;
  }

  private open(): MessageIndexer {
    this.messages ??= new SideConnection(this.paths.database, { isReadOnly: true });
    this.index ??= openIndex(this.paths.index);
    const indexer = new MessageIndexer(this.messages, this.index);
    this.tell("ready");
    return indexer;
  }

  private refuseFullDisk(): void {
    const disk = statfsSync(dirname(this.paths.index));
    if (disk.bavail * disk.bsize < keptFreeBytes(disk) * KEPT_FREE_SHARE) {
      throw new Error("The disk is nearly full");
    }
  }

  /** A full disk may have room again later. Only the first failure in a row is told. */
  private handleFailure(error: unknown): void {
    if (isDamage(error)) {
      console.error("The index of messages is made anew:", String(error));
      this.tell("damaged");
      return;
    }
    if (!this.hasFailed) console.error("New messages are not indexed for now:", error);
    this.hasFailed = true;
    this.plan(RETRY_INTERVAL_MS);
  }

  private close(): void {
    this.indexer = undefined;
    this.index?.close();
    this.index = undefined;
    this.messages?.close();
    this.messages = undefined;
  }
}
