// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";

import { QEPStore } from "../store/store.ts";
import { Attention } from "./attention.ts";

test.each([
  ["another window", "visible"],
  ["another tab", "hidden"],
] as const)("whoever looks at %s sees the open chat only on return", (_, visibilityWhenGone) => {
  // Presence needs both a visible page and focus. The first row takes away focus alone, the second
  // takes away both.
  const hasFocus = vi.spyOn(document, "hasFocus").mockReturnValue(true);
  const visibility = vi.spyOn(document, "visibilityState", "get").mockReturnValue("visible");
  const store = new QEPStore();
  const handleReturn = vi.fn();
  const attention = new Attention(() => store, handleReturn);
  const isSeen = () => store.getData("application", "isOpenChatSeen");

  hasFocus.mockReturnValue(false);
  visibility.mockReturnValue(visibilityWhenGone);
  // Changing the spies tells nobody: `Attention` reads them when its update runs, here through the
  // event.
  window.dispatchEvent(new Event("blur"));
  expect(isSeen()).toBe(false);
  attention.handleEndInView(false);
  hasFocus.mockReturnValue(true);
  visibility.mockReturnValue("visible");
  window.dispatchEvent(new Event("focus"));
  expect(store.getData("application", "isUserPresent")).toBe(true);
  expect(isSeen()).toBe(false);
  expect(handleReturn).not.toHaveBeenCalled();

  // The user is back already, but the end was out of view. Its return turns seen from false to
  // true, and that change calls `handleReturn` once.
  attention.handleEndInView(true);
  expect(isSeen()).toBe(true);
  expect(handleReturn).toHaveBeenCalledOnce();
});
