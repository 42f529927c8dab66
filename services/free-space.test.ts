import { expect, it } from "vitest";
import { DiskNearlyFull, FreeSpace } from "./free-space.ts";

const MEGABYTE = 1024 ** 2;

it.each([
  ["a large disk", 100_000, 1124, true],
  ["a large disk that is nearly full", 100_000, 1123, false],
  ["a small disk", 1000, 150, true],
  ["a small disk that is nearly full", 1000, 149, false],
])("has room for 100 MB on %s or not", async (_, blocks, bavail, hasRoom) => {
  const space = new FreeSpace(async () => ({ bsize: MEGABYTE, blocks, bavail }));
  let hasStored = false;
  const stored = space.use(100 * MEGABYTE, async () => {
    hasStored = true;
    // What is still arriving counts as well.
    await expect(space.use(100 * MEGABYTE, async () => {})).rejects.toThrow(DiskNearlyFull);
  });
  if (hasRoom) await stored;
  else await expect(stored).rejects.toThrow(DiskNearlyFull);
  expect(hasStored).toBe(hasRoom);
});
