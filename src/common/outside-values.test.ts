import { expect, test } from "vitest";

import { readNumber } from "./outside-values.ts";

test.each([
  [7, 7],
  ["7.5", 7.5],
  ["", undefined],
  [" ", undefined],
  ["seven", undefined],
  [Infinity, undefined],
  [true, undefined],
  [null, undefined],
])("%j is read as %j", (value, expected) => {
  expect(readNumber(value)).toBe(expected);
});
