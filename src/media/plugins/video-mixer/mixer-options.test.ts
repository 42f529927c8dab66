// @vitest-environment happy-dom
import { expect, test } from "vitest";

import { type CheckedClient, validateArgs } from "../../client/calls/argument-check.ts";
import { mixerRules } from "./mixer-options.ts";

/**
 * The frame rate defaults to 15, inside the allowed 1 to 60, so a case that varies the size can
 * fail for the size alone.
 */
const canvas = (width: number, height: number, frameRate = 15) => ({
  canvasInfo: { width, height, frameRate },
});
/**
 * Gives one text item that is valid by itself; `layout` is spread last, so a case can break a
 * single field, or drop it by passing undefined.
 */
const text = (layout: object) => ({
  ...canvas(640, 360),
  text: [
    {
      id: "title",
      content: "Hello",
      layout: { x: 0, y: 0, width: 9, height: 9, zIndex: 1, ...layout },
    },
  ],
});

/**
 * Without options the argument list is [undefined], which the update and stop rules accept because
 * neither is required.
 */
function check(phase: keyof typeof mixerRules, options?: object): void {
  validateArgs({} as CheckedClient, mixerRules[phase], [options], `${phase}Plugin`);
}

test.each([
  ["start", canvas(3840, 2160, 60)],
  ["start", { ...canvas(640, 360), view: null, camera: [] }],
  ["start", text({ rotation: 270, fillMode: "cover", hidden: true })],
  ["update", undefined],
  ["stop", undefined],
] as const)("%s takes what can be mixed (%#)", (phase, options) => {
  expect(() => check(phase, options)).not.toThrow();
});

// 3000 by 3000 keeps both sides below 3840 but makes 9,000,000 pixels, above 8,294,400, so it gets
// past the side rules to the area check, whose error has no extraCode.
test.each([
  [{}, 5001, "canvasInfo"],
  [canvas(3841, 100), 5008, "width"],
  [canvas(3000, 3000), undefined, "cannot be set higher than 3840 * 2160"],
  [canvas(640, 360, 61), 5008, "frameRate"],
  [{ ...canvas(640, 360), image: [{ id: "logo" }] }, 5001, "url"],
  [text({ width: 0 }), 5007, "width"],
  [text({ zIndex: undefined }), 5001, "zIndex"],
  [text({ rotation: 45 }), 5002, "must be 0, 90, 180 or 270"],
  [text({ fillMode: "stretch" }), 5002, "must be 'contain', 'cover' or 'fill'"],
  [{ ...canvas(640, 360), onScreenShareStop: 5 }, 5002, "onScreenShareStop"],
])("a start is refused with what can't be (%#)", (options, extraCode, message) => {
  expect(() => check("start", options)).toThrow(
    expect.objectContaining({ extraCode, message: expect.stringContaining(message) }),
  );
});
