/*
 * Runs one sequence through room for two keys: `c` pushes out `a`, whose repeat just before did
 * not make it any newer.
 */
import { expect, test } from "vitest";

import { RecentKeys } from "./recent-keys.ts";

test("a key is new once, until newer ones have pushed it out", () => {
  const keys = new RecentKeys(2);

  expect(["a", "b", "a", "c", "b", "a"].map((key) => keys.add(key))).toEqual([
    true,
    true,
    false,
    true,
    false,
    true,
  ]);
});
