/*
 * Runs Reconnection on a fake clock, notes the time of each attempt, and compares the gaps with
 * the pauses expected for an active and an inactive page.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { ChatCore } from "../client-hub.ts";
import type { SSOLogModule } from "../report-log/report-log.ts";
import { Reconnection } from "./reconnection.ts";

beforeEach(() => {
  vi.useFakeTimers();
  ChatCore.ssoLog = { debug: () => {} } as Partial<SSOLogModule> as SSOLogModule;
});

afterEach(() => vi.useRealTimers());

test.each([
  { isActive: true, pauses: [500, 750, 1125, 1688, 2532, 3797, 5000, 5000], longest: 5_000 },
  { isActive: false, pauses: [1000, 1500, 2250, 3375, 5063], longest: 300_000 },
])("pauses grow up to $longest ms", ({ isActive, pauses, longest }) => {
  // Has to come before `start`, which reads the activity to choose its first pause: 500 or 1000
  // ms.
  ChatCore.store.set("activityMonitor", { isActive });
  const attempts: number[] = [];
  const reconnection = new Reconnection(
    () => attempts.push(Date.now()),
    () => 0,
  );
  const start = Date.now();
  reconnection.start();
  vi.advanceTimersByTime(3_000_000);

  const times = [start, ...attempts];
  const seen = attempts.map((time, index) => time - times[index]);
  // 1125 * 1.5 is 1687.5, so the pauses have fractions and a gap may differ by 1 ms.
  pauses.forEach((pause, index) => expect(Math.abs(seen[index] - pause)).toBeLessThanOrEqual(1));
  expect(seen.at(-1)).toBe(longest);

  reconnection.stop();
  vi.advanceTimersByTime(longest);
  expect(attempts).toHaveLength(seen.length);
});
