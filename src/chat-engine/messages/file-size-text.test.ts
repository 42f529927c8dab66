/*
 * Pins the size texts at zero, within each unit and on both sides of a megabyte.
 */
import { expect, test } from "vitest";

import { fileSizeText } from "./file-size-text.ts";

test.each([
  [0, "0.00B"],
  [100, "100.00B"],
  [1536, "1.50 Kb"],
  [1_048_575, "1024.00 Kb"],
  [1_048_576, "1.00 Mb"],
])("%i bytes read %s", (bytes, expected) => {
  expect(fileSizeText(bytes)).toBe(expected);
});
