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
  /** Of uploads that are still arriving. */
  private expectedBytes = 0;

  constructor(private readonly readDisk: () => Promise<Disk>) {}

  /** Throws `DiskNearlyFull` without room for so many bytes more. */
  async demand(bytes: number): Promise<void> {
    const disk = await this.readDisk();
    const free = disk.bavail * disk.bsize - this.expectedBytes;
    if (free - bytes < keptFreeBytes(disk)) throw new DiskNearlyFull();
  }

  /**
   * Hands on what arrives as long as there is room, also for the rest. Of that, no more is kept free than has come by
   * then: whoever announces much and sends nothing keeps no room from others.
   */
  async *receive(content: AsyncIterable<Uint8Array>, size: number): AsyncGenerator<Uint8Array> {
    let [arrived, checked, expected] = [0, 0, 0];
    try {
      for await (const part of content) {
        arrived += part.length;
        this.expectedBytes -= expected;
        expected = Math.min(arrived, size - arrived);
        this.expectedBytes += expected;
        if (arrived - checked >= CHECK_AFTER_BYTES) {
          checked = arrived;
          await this.demand(0);
        }
        yield part;
      }
    } finally {
      this.expectedBytes -= expected;
    }
  }
}

export function keptFreeBytes({ bsize, blocks }: Disk): number {
  return Math.min(KEPT_FREE_BYTES, blocks * bsize * KEPT_FREE_SHARE);
}

export function freeSpaceOf(folder: string): FreeSpace {
  return new FreeSpace(() => statfs(folder));
}
