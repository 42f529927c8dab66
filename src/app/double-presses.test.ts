// @vitest-environment happy-dom
import { beforeAll, beforeEach, expect, test, vi } from "vitest";

import { ignoreStrayPresses } from "./double-presses.ts";

let now = 0;
const pressed = vi.fn<(name: string) => void>();

beforeAll(() => {
  ignoreStrayPresses();
  // Nothing is laid out here, so whatever button the page now has stands for what lies under the
  // pointer.
  document.elementFromPoint = () => document.body.querySelector("button");
  document.addEventListener("click", ({ target }) => pressed((target as Element).id));
});

beforeEach(() => {
  // The listeners are installed once and remember the last press, so ten seconds pass to keep it
  // from pairing with the next test's first.
  now += 10_000;
  pressed.mockClear();
});

type Pointer = "mouse" | "touch";

function send(type: string, pointerType: Pointer, clientX: number, detail = 0): void {
  const options = { bubbles: true, cancelable: true, clientX, detail, pointerType };
  const event = new PointerEvent(type, options);
  // An event's own time can't be set through its options, and the pauses are measured by it.
  Object.defineProperty(event, "timeStamp", { value: now });
  document.querySelector("button")!.dispatchEvent(event);
}

/** Each press shows the next buttons, and lasts no time. */
function press(
  pointer: Pointer,
  pages: readonly string[],
  pauseMs: number,
  clicks: readonly number[],
): void {
  for (const [index, page] of pages.entries()) {
    // Writing the same markup again would create a new button. Controls are compared by identity,
    // so a repeated emoji would look like something that has just come there.
    if (document.body.innerHTML !== page) document.body.innerHTML = page;
    send("pointerdown", pointer, 0);
    if (pointer === "mouse") send("mousedown", pointer, 0, clicks[index]);
    send("pointerup", pointer, 0);
    send("click", pointer, 0, clicks[index]);
    now += pauseMs;
  }
}

const emoji = `<button id="smile"></button>`;
const mark = `<button id="mark" role="checkbox"></button>`;
const stop = `<button id="stop"></button>`;
const write = `<button id="send"></button>`;

const toTen = Array.from({ length: 10 }, (_, index) => index + 1);

// With touch, 200 ms is below the limit of 300 and 400 is not. With the mouse the click count
// decides: a count of 2 after 400 ms is still a double click, while ten emoji pass because their
// button stays and is no switch.
test.each<[string, Pointer, string[], number, number[], number]>([
  ["an emoji ten times in a second", "mouse", Array(10).fill(emoji), 100, toTen, 10],
  ["a mark that is tapped twice at once", "touch", [mark, mark], 200, [1, 1], 1],
  ["a mark that is tapped and taken back", "touch", [mark, mark], 400, [1, 1], 2],
  ["a double tap on what has just come there", "touch", [stop, write], 200, [1, 1], 1],
  [
    "a double click of slow hands on what has just come there",
    "mouse",
    [stop, write],
    400,
    [1, 2],
    1,
  ],
  ["a click on what has come there before", "mouse", [stop, write], 400, [1, 1], 2],
])("%s", (_, pointer, pages, pauseMs, clicks, count) => {
  press(pointer, pages, pauseMs, clicks);
  expect(pressed).toHaveBeenCalledTimes(count);
});

test("pictures can be turned as quickly as fingers swipe", () => {
  const turned = vi.fn();
  document.addEventListener("pointerdown", turned);
  for (const picture of [stop, write]) {
    document.body.innerHTML = picture;
    send("pointerdown", "touch", 200);
    // The finger has moved 150 px, beyond the 24 of a press, so the first touch is forgotten and
    // the next one, 200 ms later, has nothing to pair with.
    send("pointerup", "touch", 50);
    now += 200;
  }
  expect(turned).toHaveBeenCalledTimes(2);
});
