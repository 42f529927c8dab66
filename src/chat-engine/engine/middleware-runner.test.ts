/*
 * Checks that a chain of steps runs in order, stops where a step does not call next, and passes
 * over what is no function.
 */
import { expect, test, vi } from "vitest";

import { MiddlewareRunner } from "./middleware-runner.ts";

test("each step decides whether the next one runs, in every run anew", () => {
  const runner = new MiddlewareRunner<{ isAllowed: boolean }>()
    .use((options, next) => (options.isAllowed ? next() : "refused"))
    .use(() => "done");

  expect(runner.run({ isAllowed: true })).toBe("done");
  expect(runner.run({ isAllowed: false })).toBe("refused");
  // Each run takes its own iterator over the steps, so the refused run before it leaves no
  // half-used position behind.
  expect(runner.run({ isAllowed: true })).toBe("done");
});

test("what is no function is left out", () => {
  const log = vi.spyOn(console, "error").mockReturnValue();
  const runner = new MiddlewareRunner().use((_, next) => next()).use(1 as never);

  expect(runner.run(undefined)).toBeUndefined();
  expect(log).toHaveBeenCalledWith("middleware must be a function");
});
