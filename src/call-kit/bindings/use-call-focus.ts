import { isPC, isWriting } from "#common";
import { nextTick, type Ref, watch } from "vue";

import type { CallStatus } from "../constants.ts";

/**
 * Gives the focus to the call view itself when it opens, not to one of its buttons: whoever presses Enter at that moment
 * must not answer or end the call. Afterwards the focus goes back to where it was. At a desktop, where the view covers no
 * text field, whoever is writing just goes on. When the pressed button is gone, such as "Answer", the view has the focus
 * again.
 */
export function useCallFocus(
  view: Readonly<Ref<HTMLElement | null>>,
  isInSight: () => boolean,
  callStatus: Readonly<Ref<CallStatus>>,
): void {
  let focusedBefore: Element | null = null;

  watch(isInSight, async (isShown) => {
    // Until then, the place of the view may be hidden.
    await nextTick();
    const { activeElement, body } = document;
    if (isShown) {
      // The button that brings a minimised call back is gone by now.
      if (activeElement !== body) focusedBefore = activeElement;
      if (isPC && isWriting()) return;
      view.value?.focus({ preventScroll: true });
      return;
    }
    const isFocusLost = activeElement === body || view.value?.contains(activeElement);
    if (isFocusLost && focusedBefore instanceof HTMLElement) focusedBefore.focus();
  });
  watch(
    callStatus,
    () => {
      const isFocusLost = document.activeElement === document.body;
      if (isFocusLost && isInSight()) view.value?.focus({ preventScroll: true });
    },
    { flush: "post" },
  );
}
