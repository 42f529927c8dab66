import { delay } from "es-toolkit";

import { keepThroughReloads, takeKept } from "../updates/kept-view.ts";
import { reloadWhenFree } from "../updates/reload-when-free.ts";
import { untilServed } from "./line.ts";

/** A page that a new one doesn't help must not be loaded anew all the time. */
const RELOAD_PAUSE_MS = 60_000;
const KEPT_NAME = "reloadedForParts";

const FILE = /https?:\/\/\S+\.js/;

const awaitedFiles = new Set<string>();

/**
 * A browser may remember that the line was away when it asked for a part of the page, as Firefox does, and never ask
 * again. Then only a new page gets it.
 */
export function reloadForForgottenParts(): void {
  let reloadedAt = Number(takeKept(KEPT_NAME) ?? 0);
  keepThroughReloads(KEPT_NAME, () => reloadedAt);

  window.addEventListener("vite:preloadError", async ({ payload }) => {
    const [file] = FILE.exec(payload.message) ?? [];
    if (!file || awaitedFiles.has(file)) return;

    awaitedFiles.add(file);
    await untilServed(file);
    if (await canImport(file)) {
      awaitedFiles.delete(file);
      return;
    }
    await delay(Math.max(0, reloadedAt + RELOAD_PAUSE_MS - Date.now()));
    reloadedAt = Date.now();
    await reloadWhenFree("正在恢复页面...");
  });
}

async function canImport(file: string): Promise<boolean> {
  try {
    await import(/* @vite-ignore */ file);
    return true;
  } catch {
    return false;
  }
}
