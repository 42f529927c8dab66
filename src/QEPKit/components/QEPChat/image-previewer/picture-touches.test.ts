/*
 * Feeds PictureTouches with made-up touch events and checks which callbacks it calls, then tries
 * the limits of the zoom functions. The tests share a clock that runs forward from one gesture to
 * the next, while the zoom and the PictureTouches are new for each test.
 */
import { beforeEach, expect, test, vi } from "vitest";

import { PictureTouches } from "./picture-touches.ts";
import { zoomByWheel, zoomOut } from "./zoom.ts";

let zoom = 1;
/**
 * Starts from the same clock as PictureTouches, which ignores what ends in the first 300 ms after
 * it was made.
 */
let now = performance.now();
const actions = {
  getZoom: () => zoom,
  setZoom: (value: number) => (zoom = value),
  showPrevious: vi.fn(),
  showNext: vi.fn(),
  close: vi.fn(),
};
let touches: PictureTouches;

beforeEach(() => {
  vi.clearAllMocks();
  zoom = 1;
  touches = new PictureTouches(actions);
});

/** Fingers that stand at these places of the screen's width. */
function fingers(...places: number[]): TouchEvent {
  const list = places.map((pageX) => ({ pageX, pageY: 0 }));
  return { touches: list, changedTouches: list, timeStamp: now } as unknown as TouchEvent;
}

/**
 * The usual wait of a second outlasts both the opening time and the 200 ms pause after the gesture
 * before.
 */
function swipe(distance: number, waitMs = 1000): void {
  now += waitMs;
  touches.handleStart(fingers(200));
  if (distance !== 0) touches.handleMove(fingers(200 + distance));
  touches.handleEnd(fingers(200 + distance));
}

test("a swipe turns the page, a short one does nothing, a tap closes", () => {
  swipe(-101);
  expect(actions.showNext).toHaveBeenCalledTimes(1);
  swipe(101);
  expect(actions.showPrevious).toHaveBeenCalledTimes(1);
  swipe(100);
  // Far enough for a swipe, but it ends 150 ms after the one before and so still counts as part of
  // it.
  swipe(-101, 150);
  expect(actions.showNext).toHaveBeenCalledTimes(1);
  expect(actions.close).not.toHaveBeenCalled();

  swipe(0);
  expect(actions.close).toHaveBeenCalledTimes(1);
});

test("a pinch follows the fingers, and does nothing else when they leave one by one", () => {
  now += 1000;
  touches.handleStart(fingers(100, 200));
  touches.handleMove(fingers(100, 200));
  touches.handleMove(fingers(50, 200));
  // The fingers were 100 apart at the first move and are now 200 apart, so the zoom of 1 doubles.
  touches.handleMove(fingers(50, 250));
  expect(zoom).toBe(2);
  touches.handleMove(fingers(0, 2000));
  expect(zoom).toBe(4);

  touches.handleEnd(fingers(0));
  // Comes at the same time as the first finger's end. Without the pause it would be a swipe of
  // 1900 to the previous picture.
  touches.handleEnd(fingers(2000));
  expect(actions.showPrevious).not.toHaveBeenCalled();
  expect(actions.close).not.toHaveBeenCalled();
});

test("pictures never become too small to see, and slanted wheels are not for them", () => {
  for (let press = 0; press < 10; press += 1) zoom = zoomOut(zoom);
  expect(zoom).toBe(0.1);
  expect(zoomByWheel(1, { deltaX: 0, deltaY: -9999, ctrlKey: false })).toBe(0.125);
  expect(zoomByWheel(1, { deltaX: 0, deltaY: -9999, ctrlKey: true })).toBe(4);
  expect(zoomByWheel(1, { deltaX: 1, deltaY: 50, ctrlKey: false })).toBe(1);
});
