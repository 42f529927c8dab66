/*
 * Feeds the parser records, other JSON, broken text and values that are no text; only a text
 * holding a record gives one.
 */
import { expect, test } from "vitest";

import { parseRecord } from "./json.ts";

test.each([
  ['{"a":1}', { a: 1 }],
  ["[1]", undefined],
  ["null", undefined],
  ['"text"', undefined],
  ["{broken", undefined],
  ["", undefined],
  [undefined, undefined],
  [{ a: 1 }, undefined],
])("%j is read as %j", (text, expected) => {
  expect(parseRecord(text)).toEqual(expected);
});
