import { QEPFriendService, QEPGroupService } from "#chat-engine";

import type { AppSession } from "../account/session.ts";
import { reopenChat, watchForPress } from "../reloads/open-chat.ts";
import { LIMITS } from "./limits.ts";
import { loginImShared, loginImWithRetry } from "./login.ts";
import { logInPersistently } from "./persistent-login.ts";
import { waitForImReady } from "./readiness.ts";
import { ensureImReady } from "./recovery.ts";

/**
 * Logs in for the home screen, and ends as soon as that can open: when the user can chat, or when the
 * network turns out to be slow. A login that is refused until then fails.
 */
export async function logInForHome(session: AppSession): Promise<void> {
  await Promise.race([loginImShared(session), waitForImReady(LIMITS.HOME_OPENS_MS)]);
}

/** The same after a registration. Nothing is refused: the new account exists, and home goes on trying. */
export async function logInNewUserForHome(session: AppSession): Promise<void> {
  const login = loginImWithRetry(session, {
    retries: LIMITS.LOGIN_RETRIES_AFTER_REGISTRATION,
    delayMs: LIMITS.LOGIN_RETRY_PAUSE_AFTER_REGISTRATION_MS,
  });
  login.catch((error: unknown) => console.warn("The first messaging login failed:", error));
  await waitForImReady(LIMITS.HOME_OPENS_MS);
}

/** What the home screen does when it opens: logs in if need be, then has the client fetch people and groups. */
export async function startHome(): Promise<void> {
  const hasPressed = watchForPress();
  if (!(await logInPersistently(ensureImReady))) return;

  void reopenChat(hasPressed);

  const friends = QEPFriendService.getInstance();
  await Promise.allSettled([
    friends.getFriendList(),
    friends.getFriendApplicationList(),
    QEPGroupService.getInstance().getGroupList(),
  ]);
}
