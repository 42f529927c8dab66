import { Emitter } from "#common";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { waitFor } from "./waiting.ts";

type Events = { answer: [number: number]; lost: [isForGood: boolean] };

let emitter: Emitter<Events>;
let leaving: AbortController;

beforeEach(() => {
  vi.useFakeTimers();
  emitter = new Emitter();
  leaving = new AbortController();
});
afterEach(() => void vi.useRealTimers());

test.each([
  { what: "the event", happen: () => emitter.emit("answer", 7), outcome: 7 },
  { what: "a time-out", happen: () => vi.advanceTimersByTime(1000), outcome: "late" },
  { what: "another event", happen: () => emitter.emit("lost", true), outcome: "lost" },
  { what: "the end", happen: () => leaving.abort("left"), outcome: "left" },
])("a wait ends with $what, and listens no more", async ({ happen, outcome }) => {
  const wait = waitFor(emitter, "answer", {
    isAwaited: (number) => number === 7,
    timeout: { ms: 1000, createError: () => "late" },
    signal: leaving.signal,
    failOn: { lost: (isForGood) => isForGood && "lost" },
  }).catch((error: unknown) => error);

  emitter.emit("answer", 6);
  emitter.emit("lost", false);
  vi.advanceTimersByTime(999);
  expect(emitter.hasListeners("answer")).toBe(true);

  happen();
  expect(await wait).toBe(outcome);
  expect([emitter.hasListeners("answer"), emitter.hasListeners("lost")]).toEqual([false, false]);
  expect(vi.getTimerCount()).toBe(0);
});

test("nobody waits for what has ended already", async () => {
  leaving.abort("left");
  await expect(waitFor(emitter, "answer", { signal: leaving.signal })).rejects.toBe("left");
});
