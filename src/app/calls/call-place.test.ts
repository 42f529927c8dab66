// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { createApp, nextTick } from "vue";

import { callCallbacks } from "./call-callbacks.ts";
import CallPlace from "./CallPlace.vue";

function openPlace(): HTMLElement {
  const page = document.createElement("div");
  document.body.replaceChildren(page);
  createApp(CallPlace, { callKit: () => "" }).mount(page);
  return page.querySelector(".callkit-drag-container")!;
}

/**
 * The view's parent is hidden and not the view itself, so the style is read there.
 */
function isInSight(view: HTMLElement): boolean {
  return view.parentElement!.style.display !== "none";
}

function moveMouse(view: HTMLElement, type: string, clientX: number, clientY: number): void {
  // The event must bubble: otherwise a listener on the document would never hear it, and the test
  // of presses below the call view would pass whatever the view did.
  view.dispatchEvent(new MouseEvent(type, { clientX, clientY, bubbles: true }));
}

test("the call view is in sight while there is a call", async () => {
  const view = openPlace();
  expect(isInSight(view)).toBe(false);

  callCallbacks.beforeCalling();
  // Vue changes the page only after the current step, so the style is still the old one until the
  // next tick.
  await nextTick();
  expect(isInSight(view)).toBe(true);

  callCallbacks.afterCalling();
  await nextTick();
  expect(isInSight(view)).toBe(false);
});

test("a press in the call view closes nothing below it", () => {
  const closeSheet = vi.fn();
  document.addEventListener("mousedown", closeSheet);
  moveMouse(openPlace(), "mousedown", 0, 0);
  expect(closeSheet).not.toHaveBeenCalled();
  document.removeEventListener("mousedown", closeSheet);
});

test("the mouse drags the call view, and minimising puts it back", async () => {
  const view = openPlace();
  callCallbacks.beforeCalling();
  await nextTick();
  // Nothing is laid out in this environment, so the place where the drag starts is given by hand.
  vi.spyOn(view, "offsetLeft", "get").mockReturnValue(100);
  vi.spyOn(view, "offsetTop", "get").mockReturnValue(50);

  moveMouse(view, "mousedown", 110, 60);
  moveMouse(view, "mousemove", 210, 90);
  moveMouse(view, "mouseup", 210, 90);
  moveMouse(view, "mousemove", 500, 500);
  // The mouse went 100 to the right and 30 down, so 100 and 50 become 200 and 80. The move to 500,
  // 500 comes after the release and changes nothing.
  expect([view.style.left, view.style.top]).toEqual(["200px", "80px"]);

  callCallbacks.onMinimized(false, true);
  await nextTick();
  expect([view.style.left, view.style.top]).toEqual(["", ""]);
  expect(view.className).toContain("callkit-drag-container-mini");
  // `callView` is shared by the whole module, so the call is ended for whatever comes next.
  callCallbacks.afterCalling();
});
