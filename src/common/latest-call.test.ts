/*
 * Follows the answers handed out by `begin` and `join`: each compares the number it was made with
 * to the current one, which `begin` and `cancel` raise.
 */
import { expect, test } from "vitest";

import { LatestCall } from "./latest-call.ts";

test("a call counts, with all that has joined it, until another begins or it is cancelled", () => {
  const calls = new LatestCall();
  const isFirst = calls.begin();
  const isPartOfFirst = calls.join();
  expect([isFirst(), isPartOfFirst()]).toEqual([true, true]);

  const isSecond = calls.begin();
  expect([isFirst(), isPartOfFirst(), isSecond()]).toEqual([false, false, true]);
  calls.cancel();
  expect(isSecond()).toBe(false);
});
