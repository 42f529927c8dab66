/*
 * Feeds a fresh rating a series of periods and checks the verdict after the last one. Each case
 * lists just what differs from a good line, and the order matters because the rating remembers
 * earlier periods.
 */
import { expect, it } from "vitest";
import { LineRating, type LineUse } from "./line-rating.ts";

const GOOD: LineUse = {
  limit: Infinity,
  isWatching: true,
  leftOutAt: -Infinity,
  lostVoice: 0,
  lostPackets: 0,
};
const PERIOD_MS = 2000;

// Voice counts as lost from 0.08 on, and two such periods among the last four make a line poor:
// 0.02, 0.1, 0.23, 0.02 has two, 0.2, 0, 0, 0 just one.
it.each<{ name: string; uses: Partial<LineUse>[]; isPoor: boolean }>([
  { name: "carries everything", uses: [{}], isPoor: false },
  { name: "is too narrow for pictures", uses: [{ limit: 300 }], isPoor: true },
  {
    name: "is narrow and carries sound alone",
    uses: [{ limit: 300, isWatching: false }],
    isPoor: false,
  },
  { name: "had no room for a second voice lately", uses: [{ leftOutAt: 0 }, {}], isPoor: true },
  {
    name: "loses a third of what comes in",
    uses: [{ lostPackets: 0.36 }, { lostPackets: 0.36 }],
    isPoor: true,
  },
  {
    name: "loses much of the voice again and again",
    uses: [0.2, 0.02, 0.1, 0.23, 0.02].map((lostVoice) => ({ lostVoice })),
    isPoor: true,
  },
  {
    name: "has lost much of the voice once, as in a break",
    uses: [0, 0.6, 0].map((lostVoice) => ({ lostVoice })),
    isPoor: false,
  },
  {
    name: "loses nothing any more",
    uses: [0.2, 0.18, 0.2, 0, 0, 0].map((lostVoice) => ({ lostVoice })),
    isPoor: false,
  },
])("rates a line that $name: poor is $isPoor", ({ uses, isPoor }) => {
  const rating = new LineRating();
  // Carried into every period, or the next one would fall back to -Infinity and forget it.
  const leftOut = uses.find(({ leftOutAt }) => leftOutAt !== undefined);
  const found = uses.map((use, period) =>
    rating.isPoor({ ...GOOD, ...leftOut, ...use }, period * PERIOD_MS),
  );
  expect(found.at(-1)).toBe(isPoor);
});
