/*
 * Runs FaceCentering on a fake clock against a stub registry and checks where the crop or the
 * shift ends. film() puts a face into the shared variable that the stub reads at each look, then
 * steps through frames at 15 per second. A second film() on the same object goes on from where the
 * first one ended.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { loggerManager } from "../../base/reports/logger.ts";
import type { FaceBox, FaceFinder } from "../../plugins/run-time-modules/vision/face-finder.ts";
import type { VisionTaskRegistry } from "../../plugins/run-time-modules/vision/vision-task-registry.ts";
import { BackgroundMode } from "./effect-contract.ts";
import { FaceCentering } from "./face-centering.ts";

const FRAME = { width: 640, height: 480 };
const WHOLE_FRAME = { sx: 0, sy: 0, cropWidth: 640, cropHeight: 480 };

let face: FaceBox | undefined;

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

function center(mode: BackgroundMode): FaceCentering {
  const registry = {
    getResult: () => ({ detections: face ? [{ boundingBox: face }] : [] }),
  } as unknown as VisionTaskRegistry;
  const log = loggerManager.createLogger({ id: "face" });
  return new FaceCentering(mode, {} as FaceFinder, registry, log);
}

/** Long enough for a move to end, and not for the next one. */
function film(centering: FaceCentering, newFace: FaceBox | undefined, seconds = 4): void {
  face = newFace;
  // Four seconds are 60 frames. The first look only records a starting position, the second, about
  // 400 ms later, plans a move, and 150 ms of pause plus 3000 ms of moving end it after about 3.6
  // s.
  for (let frame = 0; frame < seconds * 15; frame++) {
    centering.actionCentering(FRAME);
    vi.advanceTimersByTime(1000 / 15);
  }
}

const boxAt = (originX: number, originY: number, size = 100): FaceBox => ({
  originX,
  originY,
  width: size,
  height: size,
});

// On the left the margins are 60 and 190, so the width is 2 * 60 + 100 = 220 and the height 220 /
// (4 / 3) = 165. Over the edge the margin is 0 and the face fills too much of its crop; the near
// face is wider than 0.4 * 640 = 256.
test.each([
  ["a face on the left", boxAt(60, 190), { sx: 0, sy: 157.5, cropWidth: 220, cropHeight: 165 }],
  ["a face on the right", boxAt(480, 190), { sx: 420, sy: 157.5, cropWidth: 220, cropHeight: 165 }],
  ["a face that reaches over the edge", boxAt(-20, 190), WHOLE_FRAME],
  ["a face that is near already", boxAt(100, 100, 270), WHOLE_FRAME],
])("a blurred room is cropped around %s", (_name, box, crop) => {
  const centering = center(BackgroundMode.BLUR);
  film(centering, box);
  expect(centering.current).toMatchObject(crop);
});

test("the whole room comes back when nobody is there, and a small movement moves nothing", () => {
  const centering = center(BackgroundMode.BLUR);
  film(centering, boxAt(480, 190));
  const { sx } = centering.current!;
  film(centering, boxAt(478, 190));
  // The crop's corner would shift by about 4.3 pixels, less than the 640 / 20 * 220 / 640 = 11
  // that a move needs here.
  expect(centering.current!.sx).toBe(sx);

  film(centering, undefined);
  expect(centering.current).toMatchObject(WHOLE_FRAME);
});

test("in front of a picture the face comes to the middle, as large as usual, and the body is cut off by the edge", () => {
  const centering = center(BackgroundMode.PICTURE);
  film(centering, boxAt(100, 100));
  const { scaleRatio, scaleOffsetY } = centering.current!;
  expect(centering.offsetX).toBeCloseTo(320 - 150);
  // The face covers about 3.3 % of the frame instead of 10 %, which gives a ratio of about 0.57.
  expect(scaleRatio).toBeCloseTo(Math.sqrt((100 * 100) / (640 * 480) / 0.1));
  expect(scaleOffsetY + scaleRatio).toBeLessThanOrEqual(1);
});

test("in front of a colour nothing moves", () => {
  const centering = center(BackgroundMode.COLOR);
  film(centering, boxAt(100, 100));
  expect(centering).toMatchObject({ current: undefined, offsetX: 0 });
});
