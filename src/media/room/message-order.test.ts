/*
 * Plays scripted messages and pauses to a MessageOrder on fake timers and compares the sequence
 * numbers it hands on with those expected.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { MessageOrder } from "./message-order.ts";

// The timers must be faked before a MessageOrder is made, because its start window begins to run
// on construction.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Numbers are messages, texts are pauses. */
type Step = number | `${number} ms`;

// In the 4999 ms case, 12 begins to wait at 100 ms and is due at 5100. The last 1 ms reaches that,
// 12 goes out with 13 right behind it, and 11 is then too old.
test.each<{ name: string; steps: Step[]; delivered: number[] }>([
  { name: "sorts what comes first", steps: [7, 5, 6, "100 ms"], delivered: [5, 6, 7] },
  { name: "begins with any number", steps: [1, "100 ms", 2], delivered: [1, 2] },
  {
    name: "waits for a missing message",
    steps: [10, "100 ms", 12, "4000 ms", 11],
    delivered: [10, 11, 12],
  },
  {
    name: "gives a missing message up after 5 s, and drops it when it comes too late",
    steps: [10, "100 ms", 12, "4999 ms", 13, "1 ms", 11],
    delivered: [10, 12, 13],
  },
  {
    name: "gives up what is missing from the beginning",
    steps: [5, 7, "100 ms", "5000 ms", 8],
    delivered: [5, 7, 8],
  },
  {
    name: "begins anew after a great jump",
    steps: [10, "100 ms", 400, 399, 11, 12],
    delivered: [10, 400, 11, 12],
  },
])("$name", ({ steps, delivered }) => {
  const handedOn: number[] = [];
  const order = new MessageOrder(({ seq }) => handedOn.push(seq), { debug: () => {} });
  for (const step of steps) {
    // parseInt stops at the first character that is no digit, so "4999 ms" advances the clock by
    // 4999.
    if (typeof step === "string") vi.advanceTimersByTime(Number.parseInt(step, 10));
    else order.add({ userId: "anna", cmdId: 1, seq: step, data: new ArrayBuffer(1) });
  }
  expect(handedOn).toEqual(delivered);
});
