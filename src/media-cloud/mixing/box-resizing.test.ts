/*
 * Drags different handles of one box through resizeBox and compares the whole resulting box, with
 * and without a container and a fixed ratio. The names of the cases read on from one to the next.
 */
import { expect, test } from "vitest";

import { type HandlePlace, resizeBox } from "./box-resizing.ts";

/**
 * The ratio is 2 to 1, and 450 pixels remain from the left edge to the container's right side, 340
 * from the top edge to its bottom.
 */
const BOX = { left: 50, top: 60, width: 200, height: 100 };
const container = { width: 500, height: 400 };
const LEFT: HandlePlace = { x: -1, y: 0 };
const RIGHT: HandlePlace = { x: 1, y: 0 };
const BOTTOM: HandlePlace = { x: 0, y: 1 };
const TOP_LEFT: HandlePlace = { x: -1, y: -1 };
const BOTTOM_RIGHT: HandlePlace = { x: 1, y: 1 };
const free = {};
const inside = { container };
const inProportion = { container, keepRatio: true };

// In proportion, a drag of 100 and 25 gives scales of 1.5 and 1.25; the smaller makes 250 by 125.
test.each([
  ["a corner moves two sides", BOTTOM_RIGHT, [30, 40], free, [50, 60, 230, 140]],
  ["the opposite corner stays", TOP_LEFT, [30, 40], free, [80, 100, 170, 60]],
  ["no side leaves the container", LEFT, [-80, 0], inside, [0, 60, 250, 100]],
  ["nor grows out of it", RIGHT, [900, 0], inside, [50, 60, 450, 100]],
  ["unless that is allowed", LEFT, [-80, 0], free, [-30, 60, 280, 100]],
  ["a box keeps 20 pixels", RIGHT, [-500, 0], inside, [50, 60, 20, 100]],
  ["also from the left", LEFT, [500, 0], inside, [230, 60, 20, 100]],
  [
    "in proportion, the smaller growth wins",
    BOTTOM_RIGHT,
    [100, 25],
    inProportion,
    [50, 60, 250, 125],
  ],
  ["and the opposite corner stays", TOP_LEFT, [-50, -50], inProportion, [0, 35, 250, 125]],
  ["a side takes the other one along", BOTTOM, [0, 50], inProportion, [50, 60, 300, 150]],
  ["within the container", BOTTOM, [0, 300], inProportion, [50, 60, 450, 225]],
  ["and not below 20 pixels", RIGHT, [-500, 0], inProportion, [50, 60, 40, 20]],
] as const)("%s", (_name, handle, distance, limits, [left, top, width, height]) => {
  expect(resizeBox(BOX, handle, distance, limits)).toEqual({ left, top, width, height });
});
