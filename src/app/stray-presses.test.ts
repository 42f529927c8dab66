// @vitest-environment happy-dom
import { beforeAll, beforeEach, expect, test, vi } from "vitest";

import { ignoreStrayPresses } from "./stray-presses.ts";

/**
 * The pages to press on; each id is the name that a case expects. Attributes and classes decide
 * how a control is treated: aria-pressed, the roles and a label's checkbox make switches, harmful
 * and button-danger ask for the longer rest, and hangUp is harmful only through its parent.
 */
const BUTTONS = {
  emoji: `<button id="emoji"></button>`,
  accept: `<button id="accept"></button>`,
  next: `<button id="next"></button>`,
  mark: `<label id="mark">…<input type="checkbox" role="checkbox"></label>`,
  mute: `<button id="mute" aria-pressed="true"><img></button>`,
  block: `<button id="block" role="switch" class="harmful"></button>`,
  leave: `<button id="leave" class="button-danger"></button>`,
  emojiBesideLeave: `<button id="emoji"></button><button id="leave" class="harmful"></button>`,
  hangUp: `<div class="harmful"><button id="hangUp"></button></div>`,
};
type Name = keyof typeof BUTTONS;

const pressed = vi.fn<(name: string) => void>();
/** What stands in the middle of the page. */
const findMiddle = (): Element => document.querySelector("img") ?? document.querySelector("[id]")!;

beforeAll(() => {
  // The judge's interval and performance.now follow the fake clock, so waits of up to a minute
  // take no real time.
  vi.useFakeTimers();
  // Installed once, so all cases share one judge. Its listeners capture at the window and run
  // before those on the document, which therefore miss any event that is stopped.
  ignoreStrayPresses();
  // There is no layout here, so the coordinates are ignored: whatever stands in the middle counts
  // as lying under the press.
  document.elementFromPoint = findMiddle;
  document.addEventListener("click", ({ target }) => {
    // A label presses its field as well.
    if (!(target instanceof HTMLInputElement)) pressed((target as Element).closest("[id]")!.id);
  });
});
beforeEach(() => {
  // Longer than the 15 s for which a press is watched and than any pause of a series, so nothing
  // of the previous test affects the next one.
  vi.advanceTimersByTime(60_000);
  pressed.mockClear();
});

/**
 * The default target is looked up for each event, so a click goes to what stands in the middle at
 * that moment.
 */
function send(type: string, options: MouseEventInit, target = findMiddle()): void {
  const event = new MouseEvent(type, { bubbles: true, cancelable: true, ...options });
  // The judge subtracts this time from performance.now, so both must come from the same fake
  // clock.
  Object.defineProperty(event, "timeStamp", { value: performance.now() });
  target.dispatchEvent(event);
}

/** The number is that of a multiple click; taps are single ones. */
function press(count: number, clientX = 0, target?: Element): void {
  for (const type of ["mousedown", "click"]) send(type, { detail: count, clientX }, target);
}

/** At a time in milliseconds something comes into the middle of the page, or happens there. */
type Step = readonly [time: number, what: Name | (() => void)];

const tap = () => press(1);
/**
 * Only a count of 2 extends the time for a second press from 300 ms to 1000; the higher counts
 * have 300, like a tap.
 */
const [second, third, fourth, fifth] = [2, 3, 4, 5].map((count) => () => press(count));
/**
 * With a limit of 24 px, 30 px aside is another place. The neighbour's 20 px is still the same
 * one, so there the judge has to tell the two by their elements.
 */
const tapAside = () => press(1, 30);
const tapNeighbour = () => press(1, 20, document.body.lastElementChild!);
const scroll = () => dispatchEvent(new Event("wheel"));
const swipe = () => dispatchEvent(new Event("pointercancel"));
const openMenu = () => send("mousedown", { button: 2 });
const holdFingerAside = () => send("pointerdown", { clientX: 30 });
/**
 * A click with detail 0 and no mousedown before it is what a key causes. It passes even when the
 * last press was stray.
 */
const pressKey = () => send("click", { detail: 0 });

// Times count from the start of a case, and the judge looks every 50 ms, so it may notice a change
// later than the step says. In the case of five taps, "next" comes at 250 and is seen at 300. The
// tap at 500 is the second of its series, only 200 ms after that, and is stopped. The one at 1500
// also comes 200 ms after a change was seen, but is the fourth of its series and counts.
test.each<{ name: string; steps: readonly Step[]; pressed: readonly Name[] }>([
  {
    name: "an emoji is typed as quickly as somebody likes",
    steps: [
      [0, "emoji"],
      [0, tap],
      [90, second],
      [180, third],
      [270, tap],
    ],
    pressed: ["emoji", "emoji", "emoji", "emoji"],
  },
  {
    name: "a double click of slow hands lets one person in",
    steps: [
      [0, "accept"],
      [0, tap],
      [20, "next"],
      [480, second],
    ],
    pressed: ["accept"],
  },
  {
    name: "a double tap lets one person in",
    steps: [
      [0, "accept"],
      [0, tap],
      [20, "next"],
      [250, tap],
    ],
    pressed: ["accept"],
  },
  {
    name: "five clicks half a second apart let four people in",
    steps: [
      [0, "accept"],
      [0, tap],
      [20, "next"],
      [500, second],
      [1000, third],
      [1020, "accept"],
      [1500, fourth],
      [1520, "next"],
      [2000, fifth],
    ],
    pressed: ["accept", "next", "accept", "next"],
  },
  {
    name: "five taps as well, on rows that take their time",
    steps: [
      [0, "accept"],
      [0, tap],
      [250, "next"],
      [500, tap],
      [1000, tap],
      [1250, "accept"],
      [1500, tap],
      [1750, "next"],
      [2000, tap],
    ],
    pressed: ["accept", "next", "accept", "next"],
  },
  ...[second, tap].map((again) => ({
    name: "two quick presses are one, also soon after another one",
    steps: [
      [0, "accept"],
      [0, tap],
      [20, "next"],
      [600, tap],
      [620, "emoji"],
      [750, again],
    ] as Step[],
    pressed: ["accept", "next"] as Name[],
  })),
  {
    name: "a double click counts once, too, where its first click was too early",
    steps: [
      [0, "accept"],
      [0, tap],
      [2000, "next"],
      [2200, tap],
      [2600, second],
    ],
    pressed: ["accept", "next"],
  },
  {
    name: "two quick presses turn a switch once",
    steps: [
      [0, "mark"],
      [0, tap],
      [250, tap],
      [2000, tap],
      [2450, second],
    ],
    pressed: ["mark", "mark"],
  },
  {
    name: "also where they meet a picture on it",
    steps: [
      [0, "mute"],
      [0, tap],
      [250, tap],
      [2000, tap],
    ],
    pressed: ["mute", "mute"],
  },
  {
    name: "neighbours are pressed as quickly as somebody likes",
    steps: [
      [0, "emojiBesideLeave"],
      [0, tap],
      [100, tapNeighbour],
    ],
    pressed: ["emoji", "leave"],
  },
  {
    name: "also when they have come together, and one of them was pressed",
    steps: [
      [0, "accept"],
      [0, tap],
      [100, "emojiBesideLeave"],
      [500, tap],
      [600, tapNeighbour],
    ],
    pressed: ["accept", "emoji", "leave"],
  },
  {
    name: "what has come this very moment is seen",
    steps: [
      [0, "accept"],
      [0, tap],
      [610, "next"],
      [620, tap],
    ],
    pressed: ["accept"],
  },
  {
    name: "a switch can soon be turned back, whatever it does",
    steps: [
      [0, "block"],
      [0, tap],
      [350, tap],
    ],
    pressed: ["block", "block"],
  },
  {
    name: "what leaves takes no press in its first 1.5 s",
    steps: [
      [0, "accept"],
      [0, tap],
      [1000, "leave"],
      [1100, tap],
      [2400, tap],
      [2600, tap],
    ],
    pressed: ["accept", "leave"],
  },
  {
    name: "nor does what comes where something harmful was pressed",
    steps: [
      [0, "hangUp"],
      [0, tap],
      [100, "next"],
      [1400, tap],
      [1600, tap],
    ],
    pressed: ["hangUp", "next"],
  },
  {
    name: "what stands elsewhere is pressed at once",
    steps: [
      [0, "accept"],
      [0, tap],
      [100, "leave"],
      [150, tapAside],
    ],
    pressed: ["accept", "leave"],
  },
  ...[scroll, swipe, openMenu, holdFingerAside].map((move) => ({
    name: `what the user has brought there is pressed at once (${move.name})`,
    steps: [
      [0, "accept"],
      [0, tap],
      [100, "leave"],
      [100, move],
      [150, tap],
    ] as Step[],
    pressed: ["accept", "leave"] as Name[],
  })),
  {
    name: "a press long ago has nothing to do with the next one",
    steps: [
      [0, "accept"],
      [0, tap],
      [16_000, "leave"],
      [16_100, tap],
    ],
    pressed: ["accept", "leave"],
  },
  {
    name: "keys press what they want",
    steps: [
      [0, "accept"],
      [0, tap],
      [100, "leave"],
      [150, tap],
      [200, pressKey],
    ],
    pressed: ["accept", "leave"],
  },
])("$name", ({ steps, pressed: expected }) => {
  const start = performance.now();
  for (const [time, what] of steps) {
    // Moves on to the step's time and lets the looks that are due happen first. Steps at the same
    // time advance the clock by 0.
    vi.advanceTimersByTime(start + time - performance.now());
    // New markup means new elements, which is how the judge recognises a change.
    if (typeof what === "string") document.body.innerHTML = BUTTONS[what];
    else what();
  }
  expect(pressed.mock.calls.flat()).toEqual(expected);
});

test("what closes at the beginning of a press hears of no stray one", () => {
  const close = vi.fn();
  document.addEventListener("mousedown", close);
  // The clock stands still between the two presses. The second meets a new button 0 ms after the
  // first and is stopped at the window, so the listener on the document hears one mousedown.
  for (const name of ["accept", "next"] as const) {
    document.body.innerHTML = BUTTONS[name];
    tap();
  }
  expect(close).toHaveBeenCalledTimes(1);
});

test("a held Enter presses what had the focus, and turns switches once", () => {
  const handleKey = vi.fn();
  document.addEventListener("keydown", handleKey);
  // Answers as dispatchEvent does: false when the event's default was prevented, which here means
  // that it was stopped.
  const hold = (repeat: boolean, key = "Enter"): boolean =>
    findMiddle().dispatchEvent(
      new KeyboardEvent("keydown", { key, repeat, bubbles: true, cancelable: true }),
    );
  document.body.innerHTML = BUTTONS.next;
  expect([hold(false), hold(true)]).toEqual([true, true]);
  document.body.innerHTML = BUTTONS.leave;
  // Enter went down on the button that is gone, so its repeat is stopped on the new one. Tab is
  // let through.
  expect([hold(true), hold(true, "Tab")]).toEqual([false, true]);
  document.body.innerHTML = BUTTONS.block;
  // The first keydown makes the switch the remembered target; the repeat would turn it back.
  expect([hold(false), hold(true)]).toEqual([true, false]);
  // Six keydowns were sent and two of them stopped.
  expect(handleKey).toHaveBeenCalledTimes(4);
});
