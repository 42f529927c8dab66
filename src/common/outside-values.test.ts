/*
 * Checks how names and numbers from outside are cleaned, and what counts as absent.
 */
import { expect, test } from "vitest";

import { readName, readNumber } from "./outside-values.ts";

// Direction signs go, but the joiners that hold the family emoji together stay.
test.each([
  ["\u202Eannelise", "annelise"],
  [" \u2067ليلى\u2069 ", "ليلى"],
  ["👨‍👩‍👧", "👨‍👩‍👧"],
  ["\u200B\u3164\u2800 ", ""],
  [5, ""],
])("the name %j is read as %j", (value, name) => {
  expect(readName(value)).toBe(name);
});

// `Number("")` would be 0, so blank texts must be caught before the conversion.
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
