import { createApp, shallowReactive } from "vue";

import ToastList from "./ToastList.vue";

const DURATION_MS = 3000;

export interface Toast {
  readonly id: number;
  readonly type: "info" | "error";
  readonly message: string;
}

/** The oldest comes first, and goes first. */
const toasts = shallowReactive<Toast[]>([]);
let count = 0;

/** Short messages at the top of the page. They outlive the call view. */
export const CallToast = {
  info: (message: string) => show("info", message),
  error: (message: string) => show("error", message),
};

function show(type: Toast["type"], message: string): void {
  if (count === 0) {
    const place = document.body.appendChild(document.createElement("div"));
    createApp(ToastList, { toasts }).mount(place);
  }
  count += 1;
  toasts.push({ id: count, type, message });
  setTimeout(() => toasts.shift(), DURATION_MS);
}
