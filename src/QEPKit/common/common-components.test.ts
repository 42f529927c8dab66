// @vitest-environment happy-dom
import dayjs from "dayjs";
import { createApp, defineComponent, h, nextTick, reactive, type Component } from "vue";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import CommonAvatar from "./CommonAvatar.vue";
import CommonDialog from "./CommonDialog.vue";
import CommonOverlay from "./CommonOverlay.vue";
import DatePicker from "./date-picker/DatePicker.vue";
import { showToast } from "./toast/show-toast.ts";

/**
 * Filled with each mounted app and emptied after each test.
 */
let unmount: (() => void)[] = [];

beforeEach(() => {
  vi.useFakeTimers();
});
// Apps are unmounted while their elements are still in the document, and only then is the body
// emptied.
afterEach(() => {
  for (const end of unmount) end();
  unmount = [];
  vi.useRealTimers();
  document.body.replaceChildren();
});

/**
 * Mounts a component in an element of its own. The props are given once and are not reactive, so
 * events such as "onUpdate:show" are recorded but change no prop.
 */
function show(
  component: Component,
  props: object = {},
  slot: () => unknown = () => undefined,
): void {
  const app = createApp(defineComponent(() => () => h(component, props, { default: slot })));
  app.mount(document.body.appendChild(document.createElement("main")));
  unmount.push(() => app.unmount());
}

function find<Found extends HTMLElement>(selector: string): Found {
  const element = document.querySelector<Found>(selector);
  if (!element) throw new Error(`Nothing matches ${selector}.`);
  return element;
}

/**
 * The whole text of the dialog that holds the focus, title included, or undefined when the focus
 * is outside any dialog.
 */
function focusedDialog(): string | null | undefined {
  return document.activeElement?.closest('[role="dialog"]')?.textContent;
}

/** It has discarded its candidates with the key. */
const KEY_OF_INPUT_METHOD = 229;

/**
 * Sent from the body and bubbling, so listeners on the document or window hear it, wherever the
 * focus is.
 */
function press(key: string, keyCode = 0): void {
  document.body.dispatchEvent(new KeyboardEvent("keydown", { key, keyCode, bubbles: true }));
}

test("a dialog answers before it closes, and lets links and labels inside it work", async () => {
  const events: string[] = [];
  const label = () => h("label", [h("input", { type: "checkbox" }), "Remember"]);
  show(
    CommonDialog,
    {
      show: true,
      onSubmit: () => events.push("submit"),
      "onUpdate:show": (isShown: boolean) => events.push(`show ${isShown}`),
    },
    label,
  );

  // The tick would be undone if a handler on the way up prevented the default action of the click.
  find("input").click();
  expect(find<HTMLInputElement>("input").checked).toBe(true);
  expect(events).toEqual([]);

  find(".button-primary").click();
  expect(events).toEqual(["submit", "show false"]);
});

test("Escape closes the topmost dialog alone, and the focus returns to where it was", async () => {
  const opener = document.body.appendChild(document.createElement("button"));
  opener.focus();
  const closed: string[] = [];
  show(CommonDialog, { show: true, title: "first", "onUpdate:show": () => closed.push("first") });
  await nextTick();
  show(CommonDialog, { show: true, title: "second", "onUpdate:show": () => closed.push("second") });
  await nextTick();
  expect(focusedDialog()).toContain("second");

  // An Escape with this key code belongs to the input method, so neither dialog may close.
  press("Escape", KEY_OF_INPUT_METHOD);
  await nextTick();
  expect(closed).toEqual([]);

  press("Escape");
  await nextTick();
  expect(closed).toEqual(["second"]);
  expect(focusedDialog()).toContain("first");

  press("Escape");
  await nextTick();
  expect(closed).toEqual(["second", "first"]);
  expect(document.activeElement).toBe(opener);
});

test("an overlay stays for its fade, and throughout when it is wanted again", async () => {
  // Visibility has to change after mounting, so this test mounts its own app around reactive
  // state.
  const state = reactive({ visible: true });
  const app = createApp(() => h(CommonOverlay, { visible: state.visible }));
  app.mount(document.body.appendChild(document.createElement("main")));
  unmount.push(() => app.unmount());
  // Changes the visibility, lets Vue render, lets the time pass and then tells whether the overlay
  // is still in the document.
  const isPresent = async (visible: boolean, waitMs: number) => {
    state.visible = visible;
    await nextTick();
    await vi.advanceTimersByTimeAsync(waitMs);
    return document.querySelector(".overlay") !== null;
  };

  // The fade ends between 140 and 160 ms. Showing the overlay again at 140 ms and waiting 200 more
  // passes the end of the first fade, which must not remove it any more.
  expect(await isPresent(false, 140)).toBe(true);
  expect(await isPresent(true, 200)).toBe(true);
  expect(await isPresent(false, 160)).toBe(false);
});

test("a picture that cannot be loaded gives way to the default one, even when that fails too", async () => {
  const onError = vi.fn();
  show(CommonAvatar, { url: "http://files.localhost/gone.png", onOnError: onError });

  for (let failure = 0; failure < 5; failure++) find("img").dispatchEvent(new Event("error"));

  await nextTick();
  // Five failures are sent and three are reported, so reporting stops although the errors go on.
  expect(onError).toHaveBeenCalledTimes(3);
  expect(find<HTMLImageElement>("img").src).not.toContain("gone");
});

test("nobody makes the page load an avatar from elsewhere", () => {
  // No error event is needed here: the foreign address is replaced at the first rendering.
  show(CommonAvatar, { url: "https://example.com/who-has-seen-me.png" });
  expect(find<HTMLImageElement>("img").src).toContain("avatar_21.png");
});

test("toasts stand one below the other, close by themselves and move up", async () => {
  // The test document has no layout, so a height must be supplied for the toasts to be stacked by.
  vi.spyOn(HTMLElement.prototype, "offsetHeight", "get").mockReturnValue(40);
  showToast({ message: "Sent", duration: 1000 });
  showToast({ message: "Copied" });
  const [first, second] = document.querySelectorAll<HTMLElement>(".toast");
  expect(first.id).toBe("message_2");
  expect(first.style.transform).toContain("40px");
  expect(second.style.transform).toContain("100px");

  await vi.advanceTimersByTimeAsync(1000);
  // Only the first toast has run out after 1000 ms, and the second moves up from 100px to 44px.
  expect(second.style.transform).toContain("44px");
  showToast.close(second.id);
});

test("two days make a range from the first to the last moment, whichever comes first", async () => {
  // Months count from zero, so this is 20 March, and both days picked below are already past.
  vi.setSystemTime(new Date(2027, 2, 20));
  const onPick = vi.fn();
  show(DatePicker, { onPick });
  // Looks only at days of the shown month, since the weeks also hold days of its neighbours with
  // the same numbers.
  const press = async (day: string) => {
    const days = [...document.querySelectorAll<HTMLElement>("td.normal button")];
    days.find(({ textContent }) => textContent?.trim() === day)?.click();
    await nextTick();
  };
  find(".fields").click();
  await nextTick();

  await press("10");
  expect(onPick).not.toHaveBeenCalled();
  await press("3");

  const [{ startDate, endDate }] = onPick.mock.calls[0];
  expect(startDate.valueOf()).toBe(dayjs("2027-03-03").valueOf());
  // The end is the last millisecond of the 10th, which is midnight of the 11th less one.
  expect(endDate.valueOf()).toBe(dayjs("2027-03-11").valueOf() - 1);
  await vi.advanceTimersByTimeAsync(200);
  expect(document.querySelector("table")).toBeNull();
});

test("a calendar without a chosen day marks none, and offers none after today", async () => {
  vi.setSystemTime(new Date(2027, 2, 15));
  show(DatePicker, { type: "single" });
  find(".fields").click();
  await nextTick();

  expect(document.querySelector("[aria-selected=true]")).toBeNull();
  // The 1st to the 15th of March can be chosen, today included.
  expect(document.querySelectorAll("td.normal button:not([disabled])")).toHaveLength(15);
});

test("a birthday long ago is found by its year", async () => {
  vi.setSystemTime(new Date(2027, 2, 15));
  const onPick = vi.fn();
  show(DatePicker, { type: "single", onPick });
  find(".fields").click();
  await nextTick();

  const year = find<HTMLSelectElement>("select");
  year.value = "1985";
  // Setting the value from code fires no event, so the change has to be announced by hand.
  year.dispatchEvent(new Event("change"));
  await nextTick();
  find("td.normal button").click();

  // Only the year has changed: the first day of the shown month is now 1 March 1985.
  expect(onPick.mock.calls[0][0].format("YYYY-MM-DD")).toBe("1985-03-01");
});
