/*
 * Drives the free-space guard with invented disks, first at the exact edge of the reserve, then
 * with uploads that compete for the same room.
 */
import { expect, it } from "vitest";
import { DiskNearlyFull, FreeSpace } from "./free-space.ts";

const MEGABYTE = 1024 ** 2;

// The reserve is the smaller of 1 GB and 5 %: 1024 of 100,000 MB, but 50 of 1000. So 1124 − 100 =
// 1024 just passes.
it.each([
  ["a large disk", 100_000, 1124, true],
  ["a large disk that is nearly full", 100_000, 1123, false],
  ["a small disk", 1000, 150, true],
  ["a small disk that is nearly full", 1000, 149, false],
])("has room for 100 MB on %s or not", async (_, blocks, bavail, hasRoom) => {
  const space = new FreeSpace(async () => ({ bsize: MEGABYTE, blocks, bavail }));
  const demanded = space.demand(100 * MEGABYTE);
  if (hasRoom) await demanded;
  else await expect(demanded).rejects.toThrow(DiskNearlyFull);
});

it("keeps room for what arrives, and none for what was only announced", async () => {
  const disk = { bsize: MEGABYTE, blocks: 1000, bavail: 380 };
  const space = new FreeSpace(async () => {
    await new Promise(setImmediate);
    return { ...disk };
  });
  /** Answers whether all of it was stored. */
  const upload = async (megabytes: number, sentMegabytes = megabytes) => {
    const content = async function* () {
      for (let count = 0; count < sentMegabytes; count++) yield new Uint8Array(MEGABYTE);
      // Never resolves, so `receive` stays open and goes on expecting min(1, 99) = 1 MB.
      if (sentMegabytes < megabytes) await new Promise(() => {});
    };
    let stored = 0;
    try {
      await space.demand(megabytes * MEGABYTE);
      for await (const _part of space.receive(content(), megabytes * MEGABYTE)) {
        stored++;
        disk.bavail--;
      }
      return true;
    } catch (error) {
      expect(error).toBeInstanceOf(DiskNearlyFull);
      disk.bavail += stored;
      return false;
    }
  };
  // These ten store 10 MB and hold 10 more, which leaves 380 − 20 − 50 = 310: enough for three
  // uploads of 90, not four.
  for (let count = 0; count < 10; count++) void upload(100, 1);
  const outcomes = await Promise.all([90, 90, 90, 90, 90].map((megabytes) => upload(megabytes)));
  expect(outcomes.filter((isStored) => isStored)).toHaveLength(3);
});
