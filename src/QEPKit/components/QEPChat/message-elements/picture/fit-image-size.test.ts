/*
 * Checks that pictures too large for a box of 300 × 300 shrink in proportion, and that smaller
 * ones stay.
 */
import { expect, test } from "vitest";

import { fitImageSize } from "./fit-image-size.ts";

test.each([
  [200, 100, 200, 100],
  [600, 300, 300, 150],
  [300, 600, 150, 300],
  [400, 200, 300, 150],
])("a picture of %i × %i takes %i × %i", (width, height, shownWidth, shownHeight) => {
  expect(fitImageSize(width, height, 300, 300)).toEqual({
    width: shownWidth,
    height: shownHeight,
  });
});
