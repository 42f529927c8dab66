import { parseRecord } from "#common";

import { BUILD_ID } from "../build-id.ts";
import { isReloadPending, areReloadsPostponed, reloadWhenFree } from "./reload-when-free.ts";

const CHECK_INTERVAL_MS = 60_000;
const FIRST_CHECK_MS = 5_000;

let isInstalled = false;
let isChecking = false;

/** Reloads the page when a newer build has been published: looks now and then, and when the user comes back. */
export function installUpdateCheck(): void {
  if (isInstalled || typeof window === "undefined") return;

  isInstalled = true;
  setTimeout(() => void checkForUpdate("startup"), FIRST_CHECK_MS);
  setInterval(() => void checkForUpdate("interval"), CHECK_INTERVAL_MS);
  document.addEventListener("visibilitychange", () => {
    if (document.visibilityState === "visible") void checkForUpdate("visibility");
  });
  for (const event of ["online", "pageshow", "focus"]) {
    window.addEventListener(event, () => void checkForUpdate(event));
  }
  // A part of the page that cannot be loaded may have gone with an older build.
  window.addEventListener("vite:preloadError", () => void checkForUpdate("missing part"));
}

export async function checkForUpdate(reason: string): Promise<void> {
  if (isChecking || isReloadPending() || areReloadsPostponed()) return;

  isChecking = true;
  const buildID = await fetchBuildID();
  isChecking = false;
  // The user may have begun something while the answer was on its way; the next check comes soon.
  if (!buildID || buildID === BUILD_ID || areReloadsPostponed()) return;

  console.info("[app-update] reloading for new version:", reason);
  void reloadWhenFree("发现新版本，正在更新...");
}

/** The newest build's, from beside the page. Nothing without a network or a readable record. */
async function fetchBuildID(): Promise<string | undefined> {
  try {
    const response = await fetch(`version.json?t=${Date.now()}`, {
      cache: "no-store",
      headers: { "Cache-Control": "no-cache" },
    });
    const buildID = response.ok && parseRecord(await response.text())?.buildId;
    return typeof buildID === "string" ? buildID : undefined;
  } catch {
    return undefined;
  }
}
