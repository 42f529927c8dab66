/*
 * Checks how the level of DecodeEffort moves with the backlog and with the delay, on a faked clock
 * so that the five seconds of rest pass at once.
 */
import { beforeEach, expect, test, vi } from "vitest";

import { loggerManager } from "../../base/reports/logger.ts";
import { DecodeEffort } from "./decode-effort.ts";

const GROUP_LENGTH = 30;

let effort: DecodeEffort;

beforeEach(() => {
  vi.useFakeTimers();
  effort = new DecodeEffort(loggerManager.createLogger({ id: "vt" }));
  return () => vi.useRealTimers();
});

/** How many pictures of a group are decoded. */
function countWanted(): number {
  const positions = Array.from({ length: GROUP_LENGTH }, (_picture, position) => position);
  return positions.filter((position) => effort.isWanted(position, GROUP_LENGTH)).length;
}

test("less is decoded while more and more pictures wait", () => {
  const levels = [3, 5, 5].map((backlog) => {
    // The backlog goes 3, 5, 5: it grows twice, then stands still, which already counts as
    // recovery.
    effort.checkDowngradeByFrameDiff(100 + backlog, 100);
    return effort.level;
  });
  expect(levels).toEqual([1, 2, 1]);
});

test("a decoder that is late gets half a group, then key frames, then a rest", () => {
  const wanted = [1, 2, 3, 4].map(() => {
    // 100,000 ticks are more than the 90,000 allowed, so each call adds a level. At level 2
    // positions 0 to 15 pass, which makes 16.
    effort.checkDowngradeByTimestampDiff(200_000, 100_000);
    return countWanted();
  });
  expect(wanted).toEqual([GROUP_LENGTH, GROUP_LENGTH / 2 + 1, 1, 0]);

  vi.advanceTimersByTime(5001);
  expect(countWanted()).toBe(1);
});
