/*
 * Drives the queue with made-up times on a line of fixed rate, and notes what leaves and which
 * streams are told to begin anew. One test sets a screen against a camera, the other a page
 * against what follows it.
 */
import { expect, it } from "vitest";

import type { Line } from "./line.ts";
import { WaitingPictures, type PictureStream } from "./waiting-pictures.ts";

const PART_BYTES = 1140;
const PARTS_OF_PAGE = 100;
/** With what encryption adds, a part takes some 30 ms. */
const LINE = { isLimited: true, wait: 0, limit: 300 } as Line;

it("lets a large page of a shared screen through first, and cameras go on afterwards", () => {
  const waiting = new WaitingPictures(LINE);
  const told: string[] = [];
  const screen = { isScreen: true, skip: () => told.push("the screen begins anew") };
  const camera = { isScreen: false, skip: () => told.push("the camera begins anew") };
  const add = (stream: PictureStream, part: string, now: number) =>
    waiting.add({ bytes: PART_BYTES, stream, leave: () => told.push(part) }, now);

  add(camera, "camera", 0);
  for (let part = 0; part < PARTS_OF_PAGE; part += 1) add(screen, "screen", 0);
  let now = 0;
  expect(waiting.hasLateScreen(now)).toBe(false);
  do waiting.release((now += 5));
  while (now < 500 || waiting.hasLateScreen(now));
  // The line earns 300 · 1.1 / 8 = 41.25 bytes a millisecond, so 100 parts of 1140 bytes need
  // about 2760 ms, even without their envelopes.
  expect(now).toBeGreaterThan(2500);

  add(camera, "camera", now);
  waiting.release(now + 500);
  expect(told.filter((part) => part === "screen")).toHaveLength(PARTS_OF_PAGE);
  // The first camera part waited behind the page for more than 800 ms and was dropped.
  expect(told.filter((part) => part !== "screen")).toEqual(["the camera begins anew", "camera"]);
});

it.each([
  { name: "goes on with what came behind a page", parts: 200, isAnew: false },
  { name: "begins anew where that would be late for ever", parts: 400, isAnew: true },
])("$name", ({ parts, isAnew }) => {
  const waiting = new WaitingPictures(LINE);
  let [left, skipped] = [0, 0];
  const screen = { isScreen: true, skip: () => (skipped += 1) };
  const packet = { bytes: PART_BYTES, stream: screen, leave: () => (left += 1) };
  for (let part = 1; part <= PARTS_OF_PAGE; part += 1) {
    waiting.add({ ...packet, isLast: part === PARTS_OF_PAGE }, 0);
  }
  // When the page has left, 375,000 bytes may remain: 200 parts have 228,000, but 400 have
  // 456,000.
  for (let part = 0; part < parts; part += 1) waiting.add({ ...packet, isLast: true }, 0);
  // Ends before the 30 s after which a waiting screen is dropped anyway.
  for (let now = 0; now < 15_000; now += 5) waiting.release(now);
  expect([left, skipped]).toEqual(isAnew ? [PARTS_OF_PAGE, 1] : [PARTS_OF_PAGE + parts, 0]);
});
