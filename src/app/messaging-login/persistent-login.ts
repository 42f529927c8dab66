import { delay } from "es-toolkit";

import { AccountError } from "../account/account-client.ts";
import { isStoredSession, readSession } from "../account/session.ts";
import { endSession } from "./log-out.ts";
import { LIMITS } from "./limits.ts";

/** What the messaging client reports when no service has answered. */
const NETWORK_FAILURE_CODES: readonly unknown[] = [2800, 2801, 2805];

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
      refusals = isNetworkFailure(error) ? 0 : refusals + 1;
      // Without the account service's consent there is no new signature: trying again changes nothing.
      if (error instanceof AccountError && error.isRefusal) break;
      if (refusals === LIMITS.REFUSALS) break;
    }
    await delay(LIMITS.PAUSE_AFTER_FAILURE_MS);
  }

  if (!session || isStoredSession(session)) await endSession("refused");
  return false;
}

function isNetworkFailure(error: unknown): boolean {
  if (error instanceof AccountError) return !error.isRefusal;

  return NETWORK_FAILURE_CODES.includes((error as { code?: unknown }).code);
}
