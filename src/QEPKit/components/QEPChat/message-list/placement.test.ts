/*
 * Checks the corner that placeBeside answers for one view and one panel size, with bubbles that
 * leave room above, leave none, or push the panel towards an edge.
 */
import { expect, test } from "vitest";

import { placeBeside } from "./placement.ts";

const view = { top: 100, bottom: 700, left: 0, right: 400 };
const panel = { width: 200, height: 150 };

// Above is 400 - 6 - 150 = 244. The tall bubble gives 906 below, held to 700 - 150 - 8 = 542.
test.each([
  ["above the bubble", { top: 400, bottom: 440, left: 50, right: 120 }, false, 244, 50],
  [
    "above an own one, from its right end",
    { top: 400, bottom: 440, left: 10, right: 350 },
    true,
    244,
    150,
  ],
  [
    "below where there is no room above",
    { top: 150, bottom: 190, left: 50, right: 90 },
    false,
    196,
    50,
  ],
  [
    "in view beside a bubble taller than the view",
    { top: 0, bottom: 900, left: 50, right: 90 },
    false,
    542,
    50,
  ],
  [
    "in view beside a short own one",
    { top: 400, bottom: 440, left: 100, right: 150 },
    true,
    244,
    8,
  ],
])("a panel stands %s", (_name, bubble, isOwn, top, left) => {
  expect(placeBeside(bubble, view, panel, isOwn)).toEqual({ top, left });
});
