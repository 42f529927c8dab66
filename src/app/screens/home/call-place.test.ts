// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { createApp, nextTick } from "vue";

import { callCallbacks } from "./call-view.ts";
import CallPlace from "./CallPlace.vue";

/** Answers the call view of a home screen. */
function openHome(): { readonly view: HTMLElement; close(): void } {
  const page = document.createElement("div");
  document.body.replaceChildren(page);
  const home = createApp(CallPlace);
  home.mount(page);
  return { view: page.querySelector(".callkit-drag-container")!, close: () => home.unmount() };
}

/**
 * The display is set on the element around the view, so the view's own style would tell nothing.
 */
function isInSight(view: HTMLElement): boolean {
  return view.parentElement!.style.display !== "none";
}

function moveMouse(view: HTMLElement, type: string, clientX: number, clientY: number): void {
  // The events bubble, so that a listener further up, such as at the document, gets them too.
  view.dispatchEvent(new MouseEvent(type, { clientX, clientY, bubbles: true }));
}

test("the call view is in sight while there is a call, also at a home screen made anew", async () => {
  const home = openHome();
  expect(isInSight(home.view)).toBe(false);

  callCallbacks.beforeCalling();
  await nextTick();
  expect(isInSight(home.view)).toBe(true);
  home.close();
  // The state lives in call-view.ts and outlasts the unmounted screen, so the new one shows the
  // call from its first rendering, without a nextTick.
  const nextHome = openHome();
  expect(isInSight(nextHome.view)).toBe(true);

  callCallbacks.afterCalling();
  await nextTick();
  expect(isInSight(nextHome.view)).toBe(false);
  nextHome.close();
});

test("the mouse drags the call view, and minimising puts it back", async () => {
  const { view, close } = openHome();
  callCallbacks.beforeCalling();
  await nextTick();
  // happy-dom lays nothing out, so the place where the view stands has to be given.
  vi.spyOn(view, "offsetLeft", "get").mockReturnValue(100);
  vi.spyOn(view, "offsetTop", "get").mockReturnValue(50);

  // Pressed at 110, 60 on a view at 100, 50, the mouse holds it 10 px from both edges. Moved to
  // 210, 90 it puts the view at 200, 80. The move to 500, 500 comes after the release and must
  // change nothing.
  moveMouse(view, "mousedown", 110, 60);
  moveMouse(view, "mousemove", 210, 90);
  moveMouse(view, "mouseup", 210, 90);
  moveMouse(view, "mousemove", 500, 500);
  expect([view.style.left, view.style.top]).toEqual(["200px", "80px"]);

  callCallbacks.onMinimized(false, true);
  await nextTick();
  expect([view.style.left, view.style.top]).toEqual(["", ""]);
  expect(view.className).toContain("callkit-drag-container-mini");
  // The call state is shared by the tests of this file, so the call has to be ended here.
  callCallbacks.afterCalling();
  close();
});
