/*
 * Mounts each message as a Vue tree of its own and stacks it below the toasts that are still open.
 * The list of open toasts is the shared state: opening measures it for the new offset and then
 * appends, closing takes one entry out and moves the later ones up. The tree itself is unmounted
 * only when the component reports that it is done.
 */
import { createVNode, render, type VNode } from "vue";
import type { ToastTypeWord } from "../../shared/constants.ts";
import ToastMessage from "./ToastMessage.vue";

export interface ToastOptions {
  readonly message: string;
  readonly type?: ToastTypeWord;
  readonly duration?: number;
  readonly repeatNum?: number;
  readonly onClose?: (toast: OpenToast) => void;
  readonly id?: string;
  readonly offset?: number;
  readonly zIndex?: number;
}

export interface OpenToast {
  readonly id: string;
  readonly element: HTMLElement;
  readonly vnode: VNode;
}

const FIRST_OFFSET_PX = 20;
const STACKING_GAP_PX = 20;
const CLOSING_GAP_PX = 16;
const BASE_Z_INDEX = 20;

/** In the order of opening. */
const openToasts: OpenToast[] = [];
let counter = 1;

/** Shows a short message at the top of the page, below the ones already there. */
export function showToast(options: ToastOptions): void {
  counter += 1;
  const id = options.id ?? `message_${counter}`;
  const container = document.createElement("div");
  const vnode = createVNode(ToastMessage, {
    zIndex: BASE_Z_INDEX + counter,
    offset: nextOffset(options.offset),
    ...options,
    id,
    // This and `id` stand after the spread, so the caller's `onClose` runs through `closeToast`
    // and an undefined `id` cannot replace the generated one.
    onClose: () => closeToast(id, options.onClose),
    onDestroy: () => render(null, container),
  });
  render(vnode, container);

  const element = vnode.el as HTMLElement;
  document.body.append(element);
  openToasts.push({ id, element, vnode });
}

showToast.close = closeToast;

function closeToast(id: string, callback?: (toast: OpenToast) => void): void {
  const place = openToasts.findIndex((toast) => toast.id === id);
  if (place < 0) return;

  // The entry leaves the list before the callback runs, so a callback that closes the same toast
  // again finds nothing and returns.
  const [closed] = openToasts.splice(place, 1);
  callback?.(closed);
  closed.vnode.component?.exposed?.hide();
  const height = closed.element.offsetHeight;
  for (const { vnode } of openToasts.slice(place)) {
    const props = vnode.component?.props as { offset: number };
    props.offset -= height + CLOSING_GAP_PX;
  }
}

/**
 * With nothing open the result is 20 + 20 = 40; below one toast of 40 px it is 20 + (40 + 20) + 20
 * = 100.
 */
function nextOffset(first = FIRST_OFFSET_PX): number {
  const heights = openToasts.map(({ element }) => element.offsetHeight + STACKING_GAP_PX);
  return heights.reduce((sum, height) => sum + height, first) + STACKING_GAP_PX;
}
