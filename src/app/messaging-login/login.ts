import {
  findServices,
  getStorageItem,
  QEPChatEngine,
  QEPLogin,
  QEPUserService,
} from "#chat-engine";
import { delay } from "es-toolkit";

import { notLoggedIn } from "../account/account-service.ts";
import { isStoredSession, type AppSession } from "../account/session.ts";
import { registerNativePush } from "../native/register-push.ts";
import { settings } from "../settings.ts";
import { LIMITS } from "./limits.ts";
import { shareLogin } from "./login-slot.ts";
import { getCurrentImUserID, isImReady, waitForImReady } from "./readiness.ts";
import { isRepeatLoginError } from "./repeat-login.ts";

const clientOptions = { framework: "vue3", useUploadPlugin: true };

/** Connects to the messaging service before it is known who logs in. */
export async function connect(): Promise<void> {
  await findServices();
  QEPLogin.getInstance().prepare({ SDKAppID: settings.messagingAppId, ...clientOptions });
}

/** Logs the stored session's user in, or joins the login under way. */
export function loginImShared(session: AppSession): Promise<void> {
  return shareLogin(session, () => loginIm(session));
}

export async function loginImWithRetry(
  session: AppSession,
  {
    retries = LIMITS.LOGIN_RETRIES,
    delayMs = LIMITS.LOGIN_RETRY_PAUSE_MS,
  }: { readonly retries?: number; readonly delayMs?: number } = {},
): Promise<void> {
  for (let retriesLeft = retries; ; retriesLeft -= 1) {
    try {
      await loginImShared(session);
      return;
    } catch (error) {
      if (isRepeatLoginError(error)) return;
      if (retriesLeft === 0 || !isStoredSession(session)) throw error;
    }
    await delay(delayMs);
  }
}

/** One login, for work that holds the login slot already. */
export async function loginIm(session: AppSession): Promise<void> {
  if (!isImReady(session.userID)) {
    await leaveMessaging(session.userID);
    await logInClient(session);
  }
  // A user who has never chosen sees who is online.
  if (getStorageItem("displayOnlineStatus") === undefined) {
    QEPUserService.getInstance().switchUserStatus({ displayOnlineStatus: true });
  }
  void registerNativePush(session.userID);
}

/**
 * Ends what client and engine do for anybody but the next user, in whatever state that is: logged in,
 * still logging in, or logged in without the engine's knowledge.
 */
export async function leaveMessaging(nextUserID = ""): Promise<void> {
  const engine = QEPChatEngine.getInstance();
  const userID = engine.getMyUserID();
  if (userID && userID !== nextUserID) engine.forgetUser();

  const bridge = QEPLogin.getInstance();
  // Also when the service has ended the login already, or never answers.
  if (bridge.getContext().userID !== nextUserID) bridge.forgetUser();
  try {
    if (bridge.isLoggingIn()) await bridge.destroy();
    else if (getCurrentImUserID()) await bridge.logout();
  } catch (error) {
    // The client is logged out here, whatever the service says.
    console.warn("The messaging service did not confirm the log-out.", error);
  }
}

async function logInClient(session: AppSession): Promise<void> {
  await findServices();
  // The user may have left while this login was prepared.
  if (!isStoredSession(session)) throw notLoggedIn();

  const { SDKAppID, userID, userSig } = session;
  try {
    await QEPLogin.getInstance().login({ SDKAppID, userID, userSig, ...clientOptions });
  } catch (error) {
    if (isRepeatLoginError(error)) await waitForImReady();
    if (!isImReady(userID)) throw error;
  }
  if (!isImReady(userID)) throw new Error("IM not ready");
}
