/*
 * Feeds an outgoing line with periods of 2 s and checks whether it ends up poor. It does when
 * pictures are coarse and may take far less than they want, and it doesn't when either of the two
 * is missing.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";

import { OutgoingLine } from "./outgoing-line.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** For every 2 s: how coarse the pictures were, and what they might take. Seen in calls over such lines. */
const NARROW = [34, 29, 28.5, 29, 30].map((coarseness) => [coarseness, 130]);

it.each([
  { name: "is poor while moving pictures are coarse for its sake", periods: NARROW, isPoor: true },
  { name: "is good as soon as they aren't", periods: [...NARROW, [25, 108]], isPoor: false },
  { name: "is good for a camera that is off", periods: [...NARROW, [0, 130]], isPoor: false },
  {
    name: "is good for a picture that stands still",
    periods: NARROW.map(() => [12, 34]),
    isPoor: false,
  },
  {
    name: "isn't to blame for a dark room",
    periods: NARROW.map(() => [34, 900]),
    isPoor: false,
  },
  {
    name: "isn't to blame for the others' lines",
    periods: NARROW,
    wanted: 150,
    isPoor: false,
  },
])("$name", ({ periods, wanted = 1200, isPoor }) => {
  const line = new OutgoingLine();
  // Running totals over the whole call: 30 frames at a coarseness of 34 add 1020 to `qpSum`.
  let [framesEncoded, qpSum] = [0, 0];
  for (const [coarseness, allowed] of periods) {
    // A coarseness of 0 marks a camera that is off, so neither total moves in that period.
    const frames = coarseness > 0 ? 30 : 0;
    framesEncoded += frames;
    qpSum += frames * coarseness;
    line.handlePictures({ framesEncoded, qpSum, allowed, wanted });
    vi.advanceTimersByTime(2000);
  }
  expect(line.isPoor).toBe(isPoor);
});
