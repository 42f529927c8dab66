import { QEPChatEngine } from "#chat-engine";
import { debounce } from "es-toolkit";

import { readSession } from "../account/session.ts";
import { LIMITS } from "./limits.ts";
import { followLogOut } from "./log-out.ts";
import { ensureImReady } from "./recovery.ts";

let isInstalled = false;
let isReconnecting = false;

/** Makes sure of the messaging login when the user comes back to the page, or the page to the network. */
export function installImReconnect(): void {
  if (isInstalled || typeof document === "undefined") return;

  isInstalled = true;
  const scheduleReconnect = debounce(reconnect, LIMITS.RETURN_PAUSE_MS);
  document.addEventListener("visibilitychange", () => {
    if (document.visibilityState === "visible") scheduleReconnect("visibility");
  });
  window.addEventListener("online", () => scheduleReconnect("online"));
  window.addEventListener("pageshow", () => scheduleReconnect("pageshow"));
}

async function reconnect(reason: string): Promise<void> {
  if (isReconnecting) return;

  isReconnecting = true;
  try {
    const userID = QEPChatEngine.getInstance().getMyUserID();
    if (readSession()) await ensureImReady();
    // A page that was put away hears nothing of other tabs.
    else if (userID) await followLogOut(userID);
  } catch (error) {
    console.warn(`IM reconnect failed (${reason})`, error);
  } finally {
    isReconnecting = false;
  }
}
