import { isPC } from "#QEPKit";

/** By then the open chat and all that belongs to it are there. */
const QUIET_TIME_MS = 5_000;

/** The menu with the log-out is small, and whoever has lost the network must still get to it. */
export function loadWayOutWhenIdle(): void {
  setTimeout(() => {
    // Not every browser says when it is idle.
    const whenIdle = globalThis.requestIdleCallback ?? setTimeout;
    whenIdle(() => void loadWayOut());
  }, QUIET_TIME_MS);
}

async function loadWayOut(): Promise<void> {
  try {
    await (isPC ? import("../profile/SettingMenu.vue") : import("../profile/SettingList.vue"));
  } catch (error) {
    console.debug("The settings are loaded when they are opened.", error);
  }
}
