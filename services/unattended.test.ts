/*
 * Checks that a failure in work that nobody waits for ends up in console.error, and that a
 * repeating timer outlives it. The timer functions come from the module under test and hide the
 * global ones.
 */
import { expect, it, vi } from "vitest";
import { setImmediate, setInterval, setTimeout, unattended } from "./unattended.ts";

const fail = () => {
  throw new Error("on purpose");
};

// Vitest fails when anything else hears of the error.
it.each([
  ["a timer", () => setTimeout(fail, 0)],
  ["what follows at once", () => setImmediate(fail)],
  ["a listener", () => queueMicrotask(unattended(fail))],
  ["a promise", () => setTimeout(async () => fail(), 0)],
])("%s that fails is logged, and harms nobody", async (_name, begin) => {
  const logged = vi.spyOn(console, "error").mockImplementation(() => {});
  begin();
  await vi.waitFor(() => expect(logged).toHaveBeenCalledOnce());
  expect(logged.mock.lastCall).toContainEqual(new Error("on purpose"));
});

it("a failure doesn't end what is done again and again", async () => {
  const logged = vi.spyOn(console, "error").mockImplementation(() => {});
  const timer = setInterval(fail, 1);
  // A second call proves that the timer fired again after the first failure.
  await vi.waitFor(() => expect(logged.mock.calls.length).toBeGreaterThan(1));
  clearInterval(timer);
});
