import { QEPStore } from "#chat-engine";

import { endSession } from "./log-out.ts";
import { LIMITS } from "./limits.ts";
import { logInPersistently } from "./persistent-login.ts";
import { recoverImSession } from "./recovery.ts";

const rivalDeviceKicks: readonly string[] = ["multipleAccount", "multipleDevice"];

let isRecovering = false;
/** When this device last logged in again after another one had taken its place. */
let retakenAt = -Infinity;

/** Logs in again whenever the messaging service ends the login. The user stays where they are. */
export function watchKickOuts(): void {
  QEPStore.getInstance().watch("user", { kickedOut: handleKickedOut });
}

async function handleKickedOut(type: string): Promise<void> {
  if (!type || isRecovering) return;

  isRecovering = true;
  try {
    const isRival = rivalDeviceKicks.includes(type);
    // Two devices that log in again and again would throw each other out for ever.
    if (isRival && Date.now() - retakenAt < LIMITS.RIVAL_DEVICE_MS) await endSession("replaced");
    else if ((await logInPersistently(recoverImSession)) && isRival) retakenAt = Date.now();
  } finally {
    isRecovering = false;
  }
}
