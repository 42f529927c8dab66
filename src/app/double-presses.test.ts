// @vitest-environment happy-dom
import { beforeAll, beforeEach, expect, test, vi } from "vitest";

import { ignoreStrayPresses } from "./double-presses.ts";

let now = 0;
const pressed = vi.fn<(name: string) => void>();

beforeAll(() => {
  ignoreStrayPresses();
  document.elementFromPoint = () => document.body.querySelector("button");
  document.addEventListener("click", ({ target }) => pressed((target as Element).id));
});

beforeEach(() => {
  now += 10_000;
  pressed.mockClear();
});

function send(type: string, clientX: number, detail = 0): void {
  const options = { bubbles: true, cancelable: true, clientX, detail, pointerType: "mouse" };
  const event = new PointerEvent(type, options);
  Object.defineProperty(event, "timeStamp", { value: now });
  document.querySelector("button")!.dispatchEvent(event);
}

/** Each press shows the next buttons, and lasts no time. */
function press(pages: readonly string[], pauseMs: number, clicks: readonly number[]): void {
  for (const [index, page] of pages.entries()) {
    if (document.body.innerHTML !== page) document.body.innerHTML = page;
    send("pointerdown", 0);
    send("pointerup", 0);
    send("click", 0, clicks[index]);
    now += pauseMs;
  }
}

const emoji = `<button id="smile"></button>`;
const mark = `<button id="mark" role="checkbox"></button>`;
const stop = `<button id="stop"></button>`;
const write = `<button id="send"></button>`;

test.each([
  [
    "an emoji ten times in a second",
    Array(10).fill(emoji),
    100,
    [1, 2, 3, 4, 5, 6, 7, 8, 9, 10],
    10,
  ],
  ["a mark twice at once", [mark, mark], 200, [1, 1], 1],
  ["a mark that is taken back", [mark, mark], 400, [1, 1], 2],
  ["what has just come there", [stop, write], 200, [1, 1], 1],
  ["what has just come there, with slow hands", [stop, write], 400, [1, 2], 1],
  ["what has come there before", [stop, write], 400, [1, 1], 2],
])("%s", (_, pages, pauseMs, clicks, count) => {
  press(pages, pauseMs, clicks);
  expect(pressed).toHaveBeenCalledTimes(count);
});

test("pictures can be turned as quickly as fingers swipe", () => {
  const turned = vi.fn();
  document.addEventListener("pointerdown", turned);
  for (const picture of [stop, write]) {
    document.body.innerHTML = picture;
    send("pointerdown", 200);
    send("pointerup", 50);
    now += 200;
  }
  expect(turned).toHaveBeenCalledTimes(2);
});
