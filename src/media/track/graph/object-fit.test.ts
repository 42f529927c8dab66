/*
 * Checks which part of a picture is used and where it lands in a 640 by 640 box.
 */
import { expect, it } from "vitest";

import { computeObjectFitLayout, type FillMode } from "./object-fit.ts";

const WIDE = [1280, 720] as const;
const SQUARE = [640, 640] as const;

// Contain scales by min(640 / 1280, 640 / 640 of 720) = 0.5 to 640 by 360, which leaves (640 -
// 360) / 2 = 140 above. A width of 0 skips the scaling.
it.each<[FillMode | undefined, readonly [number, number], number[], number[]]>([
  ["contain", WIDE, [0, 0, 1280, 720], [0, 140, 640, 360]],
  ["cover", WIDE, [280, 0, 720, 720], [0, 0, 640, 640]],
  ["fill", WIDE, [0, 0, 1280, 720], [0, 0, 640, 640]],
  [undefined, WIDE, [0, 0, 1280, 720], [0, 0, 640, 640]],
  ["contain", [0, 720], [0, 0, 0, 720], [0, 0, 640, 640]],
])("fits a picture with %s %j", (fillMode, picture, source, destination) => {
  const fit = computeObjectFitLayout(...picture, ...SQUARE, fillMode);
  expect([fit.sx, fit.sy, fit.sWidth, fit.sHeight]).toEqual(source);
  expect([fit.dx, fit.dy, fit.dWidth, fit.dHeight]).toEqual(destination);
});
