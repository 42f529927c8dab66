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
  const demanded = space.demand(100 * MEGABYTE);
  if (hasRoom) await demanded;
  else await expect(demanded).rejects.toThrow(DiskNearlyFull);
});

it("keeps no room for what only was announced, and ends what finds none any more", async () => {
  const disk = { bsize: MEGABYTE, blocks: 1000, bavail: 150 };
  const space = new FreeSpace(async () => ({ ...disk }));
  const receive = async (megabytes: number) => {
    await space.demand(megabytes * MEGABYTE);
    const content = (async function* () {
      for (let count = 0; count < megabytes; count++) yield new Uint8Array(MEGABYTE);
    })();
    return space.watch(content);
  };
  const [first, second] = [await receive(100), await receive(100)];
  const store = async (parts: AsyncIterable<Uint8Array>) => {
    for await (const _part of parts) disk.bavail--;
  };
  await store(first);
  await expect(store(second)).rejects.toThrow(DiskNearlyFull);
  expect(disk.bavail).toBe(50);
});
