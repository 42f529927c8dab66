/*
 * Checks how durations are written and that a timer goes by elapsed time, using a fake clock.
 */
import { expect, test, vi } from "vitest";

import { CallTimer, formatDuration } from "./call-timer.ts";

test.each([
  [0, "00:00:00"],
  [3725, "01:02:05"],
  [360_000, "100:00:00"],
])("%i seconds are %s", (seconds, text) => {
  expect(formatDuration(seconds)).toBe(text);
});

test("the count goes by the clock, however late the page ticks, and begins anew with each call", () => {
  vi.useFakeTimers();
  const told: string[] = [];
  const timer = new CallTimer((duration) => told.push(duration));
  timer.start();
  vi.advanceTimersByTime(1000);
  vi.setSystemTime(Date.now() + 59_000);
  // Ignored, as the count still runs. The clock stands 60 s past the first start, so the next tick
  // tells 61 s.
  timer.start();
  vi.advanceTimersByTime(1000);
  timer.stop();
  vi.advanceTimersByTime(5000);
  timer.start();
  vi.advanceTimersByTime(1000);
  timer.stop();
  expect(told).toEqual(["00:00:01", "00:01:01", "00:00:01"]);
  vi.useRealTimers();
});
