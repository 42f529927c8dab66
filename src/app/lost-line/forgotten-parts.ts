import { isRecord, isServed, keepThroughReloads, takeKept, untilLineIsBack } from "#common";
import { delay } from "es-toolkit";

import { reloadWhenFree } from "../reloads/reload-when-free.ts";

/** Between the first two reloads, and twice as long before each further one: a new page may not help. */
const FIRST_PAUSE_MS = 60_000;
const KEPT_NAME = "reloadForParts";

const FILE = /https?:\/\/\S+\.js/;

const awaitedFiles = new Set<string>();
const harmlessFailures = new WeakSet<object>();

/**
 * A browser may remember that the line was away when it asked for a part of the page, as Firefox does, and never ask
 * again. Then only a new page gets it.
 */
export function reloadForForgottenParts(): void {
  const kept = takeKept(KEPT_NAME);
  let { time, pause } = isRecord(kept)
    ? { time: Number(kept.time), pause: Number(kept.pause) }
    : { time: 0, pause: 0 };
  keepThroughReloads(KEPT_NAME, () => ({ time, pause }));

  window.addEventListener("vite:preloadError", async ({ payload }) => {
    const [file] = FILE.exec(payload.message) ?? [];
    if (!file || awaitedFiles.has(file)) return;

    awaitedFiles.add(file);
    await untilLineIsBack();
    if (harmlessFailures.has(payload) || !(await isForgotten(file))) {
      awaitedFiles.delete(file);
      return;
    }
    await delay(Math.max(0, time + pause - Date.now()));
    const isSoon = Date.now() < time + 2 * pause;
    pause = isSoon ? 2 * pause : FIRST_PAUSE_MS;
    time = Date.now();
    await reloadWhenFree("正在恢复页面...");
  });
}

/** Of a part that was only fetched ahead. Whoever needs it asks again. */
export function ignoreLostPart(failure: unknown): void {
  if (failure instanceof Error) harmlessFailures.add(failure);
}

async function isForgotten(file: string): Promise<boolean> {
  if (!(await isServed(file))) return false;

  try {
    await import(/* @vite-ignore */ file);
    return false;
  } catch {
    return true;
  }
}
