// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";

import {
  getFocusScroll,
  installMobileInputScroll,
  watchKeyboardHeight,
} from "./mobile-keyboard.ts";

beforeEach(() => {
  vi.useFakeTimers();
});

// The second agent lacks the Version and Safari tokens, as in a web view inside an iPhone app.
test.each([
  ["Mozilla/5.0 (iPhone; CPU iPhone OS 18_0) Version/18.0 Mobile/15E148 Safari/604.1", "none"],
  ["Mozilla/5.0 (iPhone; CPU iPhone OS 18_0) AppleWebKit/605.1.15 Mobile/15E148", "page"],
  ["Mozilla/5.0 (Linux; Android 15) Chrome/131.0 Mobile Safari/537.36", "target"],
])("a focus in %j scrolls: %s", (userAgent, focusScroll) => {
  expect(getFocusScroll(userAgent)).toBe(focusScroll);
});

test("the toolbar comes into view twice after a focus, unless the focus goes first", () => {
  const [input, toolbar] = [document.createElement("input"), document.createElement("div")];
  document.body.append(input, toolbar);
  const scroll = vi.spyOn(toolbar, "scrollIntoView").mockReturnValue();
  const remove = installMobileInputScroll(input, toolbar);

  input.focus();
  vi.advanceTimersByTime(1_000);
  expect(scroll).toHaveBeenCalledTimes(2);

  input.blur();
  input.focus();
  // One of the two scrolls has come by 999 ms, and the blur calls off the other, so the count goes
  // from 2 to 3 and not to 4.
  vi.advanceTimersByTime(999);
  input.blur();
  vi.advanceTimersByTime(1_000);
  expect(scroll).toHaveBeenCalledTimes(3);

  remove();
  input.focus();
  vi.advanceTimersByTime(1_000);
  expect(scroll).toHaveBeenCalledTimes(3);
});

test("small changes of the visible height are no keyboard, and neither is a zoomed page", () => {
  const viewport = Object.assign(new EventTarget(), { height: 800, scale: 1 });
  vi.stubGlobal("visualViewport", viewport);
  vi.stubGlobal("innerHeight", 800);
  const heights: number[] = [];
  watchKeyboardHeight((height) => heights.push(height));

  // Against an inner height of 800, 790 leaves 10, too little for a keyboard. 500 leaves 300,
  // which is told; 495 changes that by only 5 and is not; 820 ends it with 0.
  for (const height of [790, 500, 495, 820]) {
    viewport.height = height;
    viewport.dispatchEvent(new Event("resize"));
  }
  // A zoom of 2 halves 820 to 410 with no keyboard on the screen.
  Object.assign(viewport, { height: 410, scale: 2 }).dispatchEvent(new Event("resize"));
  expect(heights).toEqual([300, 0]);
});
