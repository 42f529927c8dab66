// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";

import { addLongPressEventListener } from "./long-press.ts";

const PRESS_MS = 500;

/** The list scrolls at these times in milliseconds; the finger comes at 0 and stays. */
test.each([
  { name: "opens a menu", scrolls: [], count: 1 },
  { name: "opens one after a new message has moved the list", scrolls: [-50], count: 1 },
  { name: "opens one while others move the list", scrolls: [-50, 100, 200, 300], count: 1 },
  { name: "only stops a list that glides", scrolls: [-48, -32, -16], count: 0 },
])("a finger that lies still $name", ({ scrolls, count }) => {
  vi.useFakeTimers();
  const element = document.createElement("div");
  const onLongPress = vi.fn();
  addLongPressEventListener({ element, onLongPress, options: { duration: PRESS_MS } });
  // The fake clock only moves forward, so the finger's time 0 lies a second ahead: a scroll at -50
  // is sent after 950 ms.
  const start = performance.now() + 1000;
  const send = (type: string, time: number) => {
    vi.advanceTimersByTime(start + time - performance.now());
    const event = new PointerEvent(type, { pointerType: "touch" });
    // The listener compares the time stamps of scrolls and presses, so they must follow the fake
    // clock.
    Object.defineProperty(event, "timeStamp", { value: performance.now() });
    element.dispatchEvent(event);
  };
  // With -48, -32 and -16 the third-latest scroll is less than 200 ms old when the finger comes,
  // which counts as a stop. A single scroll at -50 leaves no third one, and the menu opens.
  for (const time of scrolls.filter((time) => time < 0)) send("scroll", time);
  send("pointerdown", 0);
  for (const time of scrolls.filter((time) => time > 0)) send("scroll", time);
  vi.advanceTimersByTime(PRESS_MS);
  expect(onLongPress).toHaveBeenCalledTimes(count);
});
