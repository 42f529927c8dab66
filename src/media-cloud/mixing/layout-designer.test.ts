// @vitest-environment happy-dom
import { beforeEach, expect, test } from "vitest";

import { QVMRVideoResolutionMode } from "../types/enumerations.ts";
import { type QVMRMediaSource, QVMRMediaSourceType } from "../types/mixing.ts";
import { QVMRVideoResolution } from "../types/video-resolution.ts";
import { QVMRMediaMixingDesigner } from "./layout-designer.ts";

/** The view is half as wide and high as the canvas. */
const VIEW_SIZE = { clientWidth: 640, clientHeight: 360 };

let view: HTMLElement;
let designer: QVMRMediaMixingDesigner;
let told: unknown[];

beforeEach(() => {
  // happy-dom lays nothing out, so the sizes from which the designer gets its scale of 0.5 are set
  // by hand.
  view = Object.defineProperties(document.createElement("div"), {
    clientWidth: { value: VIEW_SIZE.clientWidth },
    clientHeight: { value: VIEW_SIZE.clientHeight },
  });
  document.body.replaceChildren(view);
  designer = new QVMRMediaMixingDesigner({
    view,
    videoResolution: QVMRVideoResolution.QVMRVideoResolution_1280_720,
    resMode: QVMRVideoResolutionMode.QVMRVideoResolutionModeLandscape,
    canExceedContainer: true,
  });
  // The later one is put in front, so a first click finds "new".
  addSource("old");
  addSource("new");
  told = [];
  designer.on("onSourceSelected", (item) => told.push(item?.id));
  designer.on("onSourceMoved", ({ id }, { left, top }) => told.push([id, left, top]));
  designer.on("onRightButtonClicked", (item) => told.push(`menu of ${item?.id}`));
  // Vitest runs the returned function after each test; the designer would otherwise go on
  // listening to the document.
  return () => designer.destroy();
});

/** All lie at the same place: 200 by 100 pixels of the page. */
function addSource(id: string): void {
  const rect = { left: 100, top: 100, right: 500, bottom: 300 };
  const origin: QVMRMediaSource = { id, type: QVMRMediaSourceType.kText };
  designer.addMedia({ id, rect, isSelected: false, origin });
}

/** Presses, goes the way from point to point, and lets go. */
function drag(target: Element, way: (readonly [x: number, y: number])[], button = 0): void {
  const send = (type: string, [clientX, clientY]: readonly [number, number]) =>
    target.dispatchEvent(
      new PointerEvent(type, { bubbles: true, pointerId: 1, button, clientX, clientY }),
    );
  send("pointerdown", way[0]);
  // The first pointermove repeats the place of the press, so a way of one point is a click.
  for (const point of way) send("pointermove", point);
  send("pointerup", way.at(-1)!);
}

test("clicks go through the sources that lie over each other, and others clear the choice", () => {
  // Both lie under the pointer: the first click takes the front one, the second the next, and the
  // third wraps around.
  for (let count = 0; count < 3; count++) drag(view, [[100, 100]]);
  drag(view, [[600, 300]]);
  // A press outside the view also counts, because the designer listens on the document.
  drag(document.body, [[100, 100]]);
  expect(told).toEqual(["new", "old", "new", undefined, undefined]);
});

test("who presses and drags takes a source along at once, and sides near the canvas snap", () => {
  const start = [100, 100] as const;
  drag(view, [start, [104, 100]]);
  expect(told).toEqual(["new"]);

  // Clears the choice, so that the next drag starts on a source that isn't selected.
  drag(view, [[600, 300]]);
  told.length = 0;
  // The first step only shows that it is no click, the second one that the frame is dragged.
  drag(view, [start, [90, 100], [80, 100], [60, 110], [59, 110]]);
  // From the press, 40 pixels to the left put the frame at 10, which is not yet near enough and
  // gives 20 on the canvas; at 9 it snaps to 0. Ten pixels down turn a top of 50 into 60, so 120.
  expect(told).toEqual(["new", ["new", 20, 120], ["new", 0, 120]]);
});

test("the right button chooses what the menu is for", () => {
  drag(view, [[100, 100]], 2);
  const menu = new MouseEvent("contextmenu", { bubbles: true, cancelable: true });
  view.dispatchEvent(menu);
  expect(menu.defaultPrevented).toBe(true);
  expect(told).toEqual(["new", "menu of new"]);
});
