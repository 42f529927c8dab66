/*
 * Checks with a fake clock that ConnectionTimes keeps a step's first duration and reports later
 * ones as repeats.
 */
import { expect, test, vi } from "vitest";

import { ConnectionTimes } from "./connection-times.ts";

test("tells how long each step took the first time, whatever happens later", () => {
  vi.useFakeTimers();
  const times = new ConnectionTimes();
  const pass = (step: "ice" | "dtls", ms: number) => {
    times.begin(step);
    vi.advanceTimersByTime(ms);
    return times.end(step);
  };

  // The second ice pass takes 500 ms, yet 20 stays.
  expect([pass("ice", 20), pass("dtls", 90), pass("ice", 500)]).toEqual([true, true, false]);
  expect(times.end("peerConnection")).toBe(false);
  expect(times.stat).toEqual({ ice: 20, dtls: 90, peerConnection: 0 });
  vi.useRealTimers();
});
