/*
 * Checks which picture sizes are chosen for the camera on different browsers. The user agent is
 * all that tells the platforms apart here, so each test sets it first and only then imports the
 * code that it checks.
 */
import { beforeEach, expect, it, vi } from "vitest";

import { loggerManager } from "../base/reports/logger.ts";

const ANDROID =
  "Mozilla/5.0 (Linux; Android 13) AppleWebKit/537.36 Chrome/120.0 Mobile Safari/537.36";
const DESKTOP = "Mozilla/5.0 (Windows NT 10.0) AppleWebKit/537.36 Chrome/120.0 Safari/537.36";
const IOS = (version: string) =>
  `Mozilla/5.0 (iPhone; CPU iPhone OS ${version} like Mac OS X) Version/14.0 Mobile Safari/604.1`;

const log = loggerManager.createLogger({ id: "vt" });

// Without this an import would return the module of the test before, along with that test's
// platform.
beforeEach(() => void vi.resetModules());

/** The platform is looked at once, when the modules load. */
function importOn(userAgent: string) {
  vi.stubGlobal("navigator", { userAgent });
  return import("./camera-profile.ts");
}

const picture = (width: number, height: number, bitrate = 100) => ({
  width,
  height,
  frameRate: 15,
  bitrate,
});

// On Android 160 * 120 is exactly the limit and still gets replaced. The bitrate rises to 150 if
// it was lower, while the 200 of the upright picture stays, and width and height swap for that
// one.
it.each([
  { name: "Android", userAgent: ANDROID, wanted: picture(160, 120), given: picture(240, 180, 150) },
  {
    name: "upright",
    userAgent: ANDROID,
    wanted: picture(120, 160, 200),
    given: picture(180, 240, 200),
  },
  { name: "desktop", userAgent: DESKTOP, wanted: picture(160, 120), given: picture(160, 120) },
  {
    name: "iOS 14",
    userAgent: IOS("14_4"),
    wanted: picture(1920, 1080),
    given: picture(1280, 720),
  },
  {
    name: "iOS 16",
    userAgent: IOS("16_0"),
    wanted: picture(1920, 1080),
    given: picture(1920, 1080),
  },
])("captures what the platform manages: $name", async ({ userAgent, wanted, given }) => {
  const { fallbackProfile } = await importOn(userAgent);
  expect(fallbackProfile(wanted, log)).toEqual(given);
});

// 1280 * 720 has more pixels than 640 * 480 and falls to it; that size isn't above itself but is
// above 640 * 360, so the next step goes there.
it("takes smaller and smaller pictures where iOS ends the large ones", async () => {
  const { stepDownAfterEnd } = await importOn(IOS("14_1"));
  const first = stepDownAfterEnd(picture(1280, 720), log);
  expect(first).toEqual(picture(640, 480));
  expect(stepDownAfterEnd(first, log)).toEqual(picture(640, 360));

  // The reset must come before the import, which the comma ensures. Version 14.3 is past the
  // affected ones, so the profile comes back unchanged.
  const newer = await (vi.resetModules(), importOn(IOS("14_3")));
  expect(newer.stepDownAfterEnd(picture(1280, 720), log)).toEqual(picture(1280, 720));
});

// 640 * 9 equals 360 * 16, so the first is wide, and 1280 / 640 gives 2. The second isn't 16:9,
// and the third has too many pixels.
it("captures only small wide pictures at a larger size", async () => {
  const { findUncroppedScale } = await importOn(DESKTOP);
  expect(findUncroppedScale(picture(640, 360))).toBe(2);
  expect(findUncroppedScale(picture(640, 480))).toBeUndefined();
  expect(findUncroppedScale(picture(1280, 720))).toBeUndefined();
});
