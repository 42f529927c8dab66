import { isForInputMethod, isH5 } from "#common";
import { nextTick, onScopeDispose, watch, type Ref } from "vue";

import { closeOnBack } from "../page/close-on-back.ts";

export interface LayerOptions {
  /** The box that holds what can be reached while the layer is open. */
  readonly element: Readonly<Ref<HTMLElement | null | undefined>>;
  readonly isOpen: () => boolean;
  /** What Escape does, and the back key of a phone. */
  readonly close: () => void;
  /** The component itself says what the back key does. */
  readonly hasOwnWayBack?: boolean;
  /** A modal layer takes the focus and keeps it until it is closed. */
  readonly isModal?: () => boolean;
}

const FOCUSABLE = 'a[href], button, input, select, textarea, [contenteditable="true"], [tabindex]';

/** The open layers, the topmost last. */
const openLayers: LayerOptions[] = [];

/**
 * Makes a dialog, a drawer or a menu behave as one layer above the page: Escape and the back key close the topmost one,
 * Tab stays inside it, and when it is gone the focus returns to where it was.
 */
export function useLayer(options: LayerOptions): void {
  let focusedBefore: Element | null = null;

  const open = (): void => {
    focusedBefore = document.activeElement;
    if (openLayers.length === 0) document.addEventListener("keydown", handleKey);
    openLayers.push(options);
    if (options.isModal?.()) void nextTick(() => focusInside(options.element.value));
  };

  const leave = (): void => {
    const place = openLayers.indexOf(options);
    if (place < 0) return;

    openLayers.splice(place, 1);
    if (openLayers.length === 0) document.removeEventListener("keydown", handleKey);
    returnFocus(options.element.value, focusedBefore);
  };

  watch(options.isOpen, (isOpen) => (isOpen ? open() : leave()), { immediate: true });
  onScopeDispose(leave);
  if (isH5 && !options.hasOwnWayBack) closeOnBack(options.close, options.isOpen);
}

function handleKey(event: KeyboardEvent): void {
  if (event.defaultPrevented || isForInputMethod(event)) return;

  // One may be open in a pane that is hidden; it must not answer for the one in view.
  const layers = openLayers.filter(({ element }) => element.value?.getClientRects().length);
  if (event.key === "Escape" && layers.length > 0) {
    event.preventDefault();
    layers.at(-1)!.close();
  } else if (event.key === "Tab") {
    // Above it may lie others that hold no focus, such as the calendar of a dialog.
    const modal = layers.findLast(({ isModal }) => isModal?.());
    if (modal) keepTabInside(modal.element.value as HTMLElement, event);
  }
}

function focusInside(element: HTMLElement | null | undefined): void {
  if (!element || element.contains(document.activeElement)) return;
  const target = element.querySelector<HTMLElement>("[autofocus]") ?? element;
  target.focus({ preventScroll: true });
}

function returnFocus(element: HTMLElement | null | undefined, before: Element | null): void {
  const current = document.activeElement;
  // Somebody has moved on to another place by now: leave the focus there.
  if (current && current !== document.body && !element?.contains(current)) return;
  if (before instanceof HTMLElement && before.isConnected) before.focus({ preventScroll: true });
}

function keepTabInside(element: HTMLElement, event: KeyboardEvent): void {
  const reachable = [...element.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(
    (candidate) =>
      candidate.tabIndex >= 0 &&
      !candidate.matches(":disabled") &&
      candidate.getClientRects().length > 0,
  );
  const first = reachable[0] ?? element;
  const last = reachable.at(-1) ?? element;
  const current = document.activeElement;

  const isLeaving = event.shiftKey
    ? current === first || current === element
    : current === last || reachable.length === 0;
  if (!isLeaving && element.contains(current)) return;

  event.preventDefault();
  (event.shiftKey ? last : first).focus();
}
