/*
 * Checks on tiny grey pictures that the mask half sets the opacity of the coloured half and
 * becomes invisible itself.
 */
import { expect, test } from "vitest";

import { AlphaStitchingType } from "../../base/enums.ts";
import { applyAlphaMask } from "./alpha-mask.ts";

/** One grey pixel for each number, opaque. */
function paint(rows: number[][]) {
  const data = new Uint8ClampedArray(rows.flat().flatMap((grey) => [grey, grey, grey, 255]));
  return { data, width: rows[0].length, height: rows.length };
}

/**
 * Alpha is the last of each pixel's four bytes; the values are cut into rows again to compare with
 * the table.
 */
function readAlpha({ data, width }: ReturnType<typeof paint>): number[][] {
  const alpha = [...data].filter((_part, index) => index % 4 === 3);
  return Array.from({ length: alpha.length / width }, (_row, index) =>
    alpha.slice(index * width, (index + 1) * width),
  );
}

// 99 and 100 lie on either side of the visibility limit. With three columns the half is floor(3 /
// 2) = 1 wide: pixel 1 is the mask of pixel 0, and pixel 2 is left as it was, at 255.
test.for([
  {
    name: "beside the colours",
    type: AlphaStitchingType.horizontal,
    picture: [[7, 7, 99, 100]],
    size: { width: 2, height: 1 },
    alpha: [[0, 255, 0, 0]],
  },
  {
    name: "beside the colours, with a column too many",
    type: AlphaStitchingType.horizontal,
    picture: [[7, 200, 7]],
    size: { width: 1, height: 1 },
    alpha: [[255, 0, 255]],
  },
  {
    name: "below the colours",
    type: AlphaStitchingType.vertical,
    picture: [
      [7, 7],
      [255, 0],
    ],
    size: { width: 2, height: 1 },
    alpha: [
      [255, 0],
      [0, 0],
    ],
  },
])("a mask $name decides what is seen", ({ type, picture, size, alpha }) => {
  const pixels = paint(picture);
  // The mask is applied in place, so the alpha has to be read after this call.
  expect(applyAlphaMask(pixels, type)).toEqual(size);
  expect(readAlpha(pixels)).toEqual(alpha);
});
