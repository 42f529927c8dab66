/*
 * Tests the frequency limit and the promise timeout on plain objects as owners, with a fake clock
 * so that seconds pass at once. Both wrappers keep their state by owner, which is why the methods
 * are run with `call`.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import {
  callFrequencyLimit,
  clearPendingPromiseTimeouts,
  LateCall,
  pendingPromiseTimeout,
} from "./call-limits.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("what exceeds a second's budget is refused at once, for each object by itself", () => {
  const sent: number[] = [];
  const send = callFrequencyLimit("send", (size: number) => sent.push(size), {
    timesInSecond: 3,
    maxSizeInSecond: 100,
    getSize: (size) => size,
  });
  const [anna, ben] = [{}, {}];
  for (const size of [1, 2, 3]) send.call(anna, size);
  expect(() => send.call(anna, 4)).toThrow("call times is over 3 in a second");
  // The very first call of this owner, so only its size can refuse it.
  expect(() => send.call(ben, 101)).toThrow("call size is over 100 bytes in a second");

  // A new window opens only after more than 1000 ms.
  vi.advanceTimersByTime(1001);
  send.call(anna, 100);
  expect(sent).toEqual([1, 2, 3, 100]);
});

test("a call that doesn't end is written down, and given up where that is wanted", async () => {
  const owner = { log: { warn: vi.fn() } };
  const never = () => new Promise<string>(() => {});
  const wait = (mode: (typeof LateCall)[keyof typeof LateCall]) =>
    pendingPromiseTimeout("wait", never, { seconds: 5, mode }).call(owner);
  const givenUp = wait(LateCall.RESOLVE);
  // The expectation is attached before the clock moves, so the rejection finds a handler when it
  // comes.
  const failed = expect(wait(LateCall.REJECT)).rejects.toThrow("wait() timeout 5s");
  await vi.advanceTimersByTimeAsync(5000);
  expect(await givenUp).toBeUndefined();
  await failed;
  // One warning for each of the two modes.
  expect(owner.log.warn).toHaveBeenCalledTimes(2);

  void wait(LateCall.LOG);
  clearPendingPromiseTimeouts(owner);
  await vi.advanceTimersByTimeAsync(5000);
  expect(owner.log.warn).toHaveBeenCalledTimes(2);
});
