import { isNetworkFailure } from "#chat-engine";
import { delay } from "es-toolkit";

import { AccountError } from "../account/account-client.ts";
import { isStoredSession, readSession } from "../account/session.ts";
import { endSession } from "./log-out.ts";
import { LIMITS } from "./limits.ts";

/**
 * Tries to log in until it works. A bad network, however long, never ends the session; refusals do.
 * Answers false when the session has ended, here or elsewhere.
 */
export async function logInPersistently(logIn: () => Promise<void>): Promise<boolean> {
  const session = readSession();
  let refusals = 0;
  while (session && isStoredSession(session)) {
    try {
      await logIn();
      return true;
    } catch (error) {
      console.warn("The messaging login failed:", error);
      refusals = isRefusal(error) ? refusals + 1 : 0;
      // Without the account service's consent there is no new signature: trying again changes nothing.
      if (error instanceof AccountError && error.isRefusal) break;
      if (refusals === LIMITS.REFUSALS) break;
    }
    await delay(LIMITS.PAUSE_AFTER_FAILURE_MS);
  }

  if (!session || isStoredSession(session)) await endSession("refused");
  return false;
}

function isRefusal(error: unknown): boolean {
  return error instanceof AccountError ? error.isRefusal : !isNetworkFailure(error);
}
