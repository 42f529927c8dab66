import type { StatsFs } from "node:fs";
import { statfs } from "node:fs/promises";

/** What uploads leave to the messages of everybody. */
const KEPT_FREE_BYTES = 1024 ** 3;
const KEPT_FREE_SHARE = 0.05;

type Disk = Pick<StatsFs, "bsize" | "blocks" | "bavail">;

export class DiskNearlyFull extends Error {}

/** Keeps uploads from filling the disk, however many accounts they come from. */
export class FreeSpace {
  /** Of files that are still arriving. */
  private expectedBytes = 0;

  constructor(private readonly readDisk: () => Promise<Disk>) {}

  /** Stores so many bytes. Without room for them it throws `DiskNearlyFull` and does nothing. */
  async use<Result>(bytes: number, store: () => Promise<Result>): Promise<Result> {
    this.expectedBytes += bytes;
    try {
      const disk = await this.readDisk();
      const free = disk.bavail * disk.bsize - this.expectedBytes;
      if (free < keptFreeBytes(disk)) throw new DiskNearlyFull();
      return await store();
    } finally {
      this.expectedBytes -= bytes;
    }
  }
}

export function keptFreeBytes({ bsize, blocks }: Disk): number {
  return Math.min(KEPT_FREE_BYTES, blocks * bsize * KEPT_FREE_SHARE);
}

export function freeSpaceOf(folder: string): FreeSpace {
  return new FreeSpace(() => statfs(folder));
}
