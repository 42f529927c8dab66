import { isPC } from "#common";
import { nextTick, type Ref, watch } from "vue";

/**
 * Gives the focus to the call view itself when it opens, not to one of its buttons: whoever presses Enter at that moment
 * must not answer or end the call. Afterwards the focus goes back to where it was. At a desktop, where the view covers no
 * text field, whoever is writing just goes on.
 */
export function useCallFocus(
  view: Readonly<Ref<HTMLElement | null>>,
  isInSight: () => boolean,
): void {
  let focusedBefore: Element | null = null;

  watch(isInSight, async (isShown) => {
    // Until then, the place of the view may be hidden.
    await nextTick();
    const { activeElement, body } = document;
    if (isShown) {
      if (isPC && activeElement?.matches("input, textarea, [contenteditable=true]")) return;
      // The button that brings a minimised call back is gone by now.
      if (activeElement !== body) focusedBefore = activeElement;
      view.value?.focus({ preventScroll: true });
      return;
    }
    const isFocusLost = activeElement === body || view.value?.contains(activeElement);
    if (isFocusLost && focusedBefore instanceof HTMLElement) focusedBefore.focus();
  });
}
