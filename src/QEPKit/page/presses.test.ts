// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";

import { addLongPressEventListener } from "./long-press.ts";
import { openAddress } from "./open-address.ts";
import { OutsideClickListener } from "./outside-press.ts";

test("only web addresses and own files are opened, and the new page gets no hold on this one", () => {
  const open = vi.spyOn(window, "open").mockReturnValue(null);
  vi.spyOn(console, "warn").mockImplementation(() => {});

  expect(openAddress("https://example.com/a")).toBe(true);
  for (const address of [
    "javascript:alert(1)",
    "data:text/html,a",
    "file:///etc",
    "/here",
    "blob:null/a",
    "",
  ]) {
    expect(openAddress(address)).toBe(false);
  }
  expect(open).toHaveBeenCalledExactlyOnceWith(
    "https://example.com/a",
    "_blank",
    "noopener,noreferrer",
  );
  expect(openAddress(`blob:${location.origin}/a`)).toBe(true);
});

test("the press outside is told once; inside, only another button counts", () => {
  const [inside, ignored] = [document.createElement("div"), document.createElement("div")];
  document.body.append(inside, ignored);
  const press = (target: Element, button = 0) =>
    target.dispatchEvent(new MouseEvent("mousedown", { button, bubbles: true }));
  const handler = vi.fn();
  OutsideClickListener.listen({ domRefs: inside, ignoreDomRefs: [ignored, undefined], handler });

  press(inside);
  press(ignored, 2);
  expect(handler).not.toHaveBeenCalled();
  press(inside, 2);
  press(document.body);
  expect(handler).toHaveBeenCalledTimes(1);
});

test("whoever ends an earlier listener leaves the present one alone", () => {
  const [first, second] = [vi.fn(), vi.fn()];
  const endFirst = OutsideClickListener.listen({ domRefs: null, handler: first });
  OutsideClickListener.listen({ domRefs: null, handler: second });
  endFirst();
  document.body.dispatchEvent(new MouseEvent("mousedown", { bubbles: true }));
  expect([first, second].map(({ mock }) => mock.calls.length)).toEqual([0, 1]);
});

test("a long press bears the little movements of a finger, and no larger ones", () => {
  vi.useFakeTimers();
  const element = document.createElement("div");
  const onLongPress = vi.fn();
  addLongPressEventListener({ element, onLongPress });

  for (const [clientX, callCount] of [
    [11, 0],
    [8, 1],
  ]) {
    element.dispatchEvent(new PointerEvent("pointerdown"));
    element.dispatchEvent(new PointerEvent("pointermove", { clientX }));
    vi.advanceTimersByTime(800);
    expect(onLongPress).toHaveBeenCalledTimes(callCount);
    element.dispatchEvent(new PointerEvent("pointerup"));
  }
  vi.useRealTimers();
});
