import { isServed } from "#common";
import { delay } from "es-toolkit";

import type { LoginText } from "../languages/app-texts.ts";
import { pageText } from "../languages/page-language.ts";
import { hideUpdateToast, showUpdateToast } from "./update-banner.ts";

const RELOAD_DELAY_MS = 1_200;
/** A call may come without a press. */
const BUSY_CHECK_MS = 100;
const PRESSES = ["pointerdown", "keydown"] as const;

const occupations = new Set<() => boolean>();
let isPending = false;

/** Keeps the page from reloading under a user who is busy, such as with a call or in a dialog. Answers how to end that. */
export function postponeReloadsWhile(isBusy: () => boolean): () => void {
  occupations.add(isBusy);
  return () => void occupations.delete(isBusy);
}

export function areReloadsPostponed(): boolean {
  return [...occupations].some((isBusy) => isBusy());
}

export function isReloadPending(): boolean {
  return isPending;
}

/** Says why, and loads the page anew. Whoever is busy, or has begun something since, ends that first. */
export async function reloadWhenFree(reason: LoginText): Promise<void> {
  if (isPending) return;

  isPending = true;
  for (;;) {
    hideUpdateToast();
    while (areReloadsPostponed()) await delay(RELOAD_DELAY_MS);
    showUpdateToast(pageText(reason));
    await delay(RELOAD_DELAY_MS);
    // Without a line the browser would show a page of its own in place of this one.
    if ((await isServed(location.pathname)) && !areReloadsPostponed()) await reloadUnlessUsed();
  }
}

/** This page lives until the first answer for the new one comes. Whoever begins something in it meanwhile keeps it. */
function reloadUnlessUsed(): Promise<void> {
  return new Promise((resolve) => {
    const stay = (): void => {
      window.stop();
      clearInterval(watch);
      for (const event of PRESSES) removeEventListener(event, stay, true);
      resolve();
    };
    // Before a press does anything: what it asks for would be stopped as well.
    for (const event of PRESSES) addEventListener(event, stay, true);
    const watch = setInterval(() => areReloadsPostponed() && stay(), BUSY_CHECK_MS);
    location.reload();
  });
}
