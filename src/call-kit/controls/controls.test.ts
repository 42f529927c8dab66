// @vitest-environment happy-dom
import { createApp, defineComponent, h, nextTick, reactive, type VNode } from "vue";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import Col from "./Col.vue";
import Popover from "./Popover.vue";
import Row from "./Row.vue";
import TKImage from "./TKImage.vue";

/**
 * Set by show and called after each test, so every test has to show something.
 */
let unmount: () => void;

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  // The component is taken down while its elements and the fake clock are still there; only then
  // is the page emptied.
  unmount();
  vi.useRealTimers();
  document.body.replaceChildren();
});

/**
 * A function returned from setup becomes the render function, so reactive values read in it redraw
 * the view.
 */
function show(render: () => VNode): void {
  const app = createApp(defineComponent(() => render));
  app.mount(document.body.appendChild(document.createElement("main")));
  unmount = () => app.unmount();
}

/**
 * Throws instead of answering null, so looking an element up also checks that it is there.
 */
function find<Found extends HTMLElement>(selector: string): Found {
  const element = document.querySelector<Found>(selector);
  if (!element) throw new Error(`Nothing matches ${selector}.`);
  return element;
}

test("a column takes its share of the row, with half a gutter on each side", () => {
  show(() => h(Row, { gutter: 16 }, () => h(Col, { span: 6, offset: 12 })));

  const { width, marginLeft, paddingInline } = find(".tk-col").style;
  // Span and offset count in 24ths of the row: 6 / 24 is 25% and 12 / 24 is 50%. Half of the
  // gutter of 16 is 8px.
  expect([width, marginLeft, paddingInline]).toEqual(["25%", "50%", "8px"]);
});

test("a picture that can't be loaded gives way to the default one until it comes or there is another", async () => {
  const props = reactive({ src: "/broken.png", defaultSrc: "/default.png" });
  show(() => h(TKImage, props));
  const shown = () => find("img").getAttribute("src");

  find("img").dispatchEvent(new Event("error"));
  await nextTick();
  expect(shown()).toBe("/default.png");
  // The wanted picture must still be in the page while the default one shows, or find throws. Its
  // load event brings it back.
  find(`img[src="/broken.png"]`).dispatchEvent(new Event("load"));
  await nextTick();
  expect(shown()).toBe("/broken.png");

  props.src = "/new.png";
  await nextTick();
  expect(shown()).toBe("/new.png");
});

test("a popover stays open while the pointer moves into it, and closes after it has left", async () => {
  const slots = { trigger: () => "trigger", content: () => "box" };
  show(() => h(Popover, { trigger: "hover", show: true }, slots));
  const isOpen = () => document.querySelector(".tk-popover_content") !== null;
  const move = async (type: string, part: string, timeMs = 0) => {
    find(`.tk-popover_${part}`).dispatchEvent(new MouseEvent(type));
    await vi.advanceTimersByTimeAsync(timeMs);
  };

  await move("mouseenter", "trigger");
  // After 900 ms the box must still be open, or the next find throws. The 5000 ms inside it then
  // show that the pending close was cancelled, not just put off.
  await move("mouseleave", "trigger", 900);
  await move("mouseenter", "content", 5000);
  expect(isOpen()).toBe(true);

  await move("mouseleave", "content", 1000);
  expect(isOpen()).toBe(false);

  await move("mouseenter", "trigger");
  // A press outside closes the box without any time passing on the clock.
  document.body.click();
  await nextTick();
  expect(isOpen()).toBe(false);
});
