import type { StatsFs } from "node:fs";
import { statfs } from "node:fs/promises";

/** What uploads leave to the messages of everybody. */
const KEPT_FREE_BYTES = 1024 ** 3;
const KEPT_FREE_SHARE = 0.05;

const CHECK_AFTER_BYTES = 1024 * 1024;

type Disk = Pick<StatsFs, "bsize" | "blocks" | "bavail">;

export class DiskNearlyFull extends Error {}

/** Keeps uploads from filling the disk, however many accounts they come from. */
export class FreeSpace {
  constructor(private readonly readDisk: () => Promise<Disk>) {}

  /** Throws `DiskNearlyFull` without room for so many bytes more. */
  async demand(bytes: number): Promise<void> {
    const disk = await this.readDisk();
    if (disk.bavail * disk.bsize - bytes < keptFreeBytes(disk)) throw new DiskNearlyFull();
  }

  /**
   * Hands on what arrives as long as there is room. Nobody's room is kept for him: whoever announced much and sent
   * nothing would keep it from all others.
   */
  async *watch(content: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
    let unchecked = 0;
    for await (const part of content) {
      unchecked += part.length;
      if (unchecked >= CHECK_AFTER_BYTES) {
        await this.demand(unchecked);
        unchecked = 0;
      }
      yield part;
    }
  }
}

export function keptFreeBytes({ bsize, blocks }: Disk): number {
  return Math.min(KEPT_FREE_BYTES, blocks * bsize * KEPT_FREE_SHARE);
}

export function freeSpaceOf(folder: string): FreeSpace {
  return new FreeSpace(() => statfs(folder));
}
