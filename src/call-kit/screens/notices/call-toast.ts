import { createApp, shallowReactive } from "vue";

import ToastList from "./ToastList.vue";

const SHORTEST_MS = 3000;
/** For slow readers who look up first. A Chinese or Japanese character says as much as three letters. */
const MS_PER_LETTER = 80;
const WORD_CHARACTERS = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/gu;

export interface Toast {
  readonly id: number;
  /** What is only heard is seen elsewhere. */
  readonly type: "info" | "error" | "heard";
  readonly message: string;
}

/** The oldest comes first. */
const toasts = shallowReactive<Toast[]>([]);
let count = 0;
let place: HTMLElement | undefined;

/** Short messages at the top of the page. They outlive the call view. */
export const CallToast = {
  /** Screen readers tell what changes inside an element that they know already. */
  prepare(): void {
    if (place?.isConnected) return;

    place = document.body.appendChild(document.createElement("div"));
    createApp(ToastList, { toasts }).mount(place);
  },
  info: (message: string) => show("info", message),
  error: (message: string) => show("error", message),
  tellListeners: (message: string) => show("heard", message),
};

function show(type: Toast["type"], message: string): void {
  CallToast.prepare();
  count += 1;
  const toast = { id: count, type, message };
  toasts.push(toast);
  setTimeout(() => toasts.splice(toasts.indexOf(toast), 1), findDuration(message));
}

function findDuration(message: string): number {
  const letters = message.length + 2 * (message.match(WORD_CHARACTERS)?.length ?? 0);
  return Math.max(SHORTEST_MS, letters * MS_PER_LETTER);
}
