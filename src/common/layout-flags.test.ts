/*
 * Checks the choice of layout on plain facts, without a browser: each row overrides only the
 * fields of a desktop that matter to it.
 */
import { expect, test } from "vitest";

import { isMobileDevice, type PageFacts } from "./layout-flags.ts";

const desktop: PageFacts = {
  userAgent: "Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) Safari/605",
  hasTouch: false,
  orientationAngle: undefined,
  width: 1280,
  height: 800,
};
/**
 * The user agent stays that of the desktop, so only touch, angle and size can tell. Upright, 820
 * by 1180 reaches the least 768 by 1024; at 90 degrees the width must reach 1024, and 820 does
 * not.
 */
const tabletSizes = { hasTouch: true, orientationAngle: 0, width: 820, height: 1180 };

test.each<[string, Partial<PageFacts>, boolean]>([
  ["a desktop", {}, false],
  ["a phone", { userAgent: "Mozilla/5.0 (iPhone; CPU iPhone OS 17_0)" }, true],
  ["a phone of another make", { userAgent: "Mozilla/5.0 (Linux; android 14)" }, true],
  ["a phone with OpenHarmony", { userAgent: "Mozilla/5.0 (Phone; OpenHarmony 5.0)" }, true],
  ["a computer with OpenHarmony", { userAgent: "Mozilla/5.0 (PC; OpenHarmony 5.0)" }, false],
  ["a tablet that says so", { userAgent: "Mozilla/5.0 (iPad)", hasTouch: true }, true],
  ["a tablet that calls itself a desktop", tabletSizes, true],
  ["the same on its side", { ...tabletSizes, orientationAngle: 90 }, false],
  ["a laptop with a touch screen", { hasTouch: true }, false],
])("%s gets the phone layout: %j", (_device, facts, expected) => {
  expect(isMobileDevice({ ...desktop, ...facts })).toBe(expected);
});
