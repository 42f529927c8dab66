import { QEPChatEngine, QEPLogin } from "#chat-engine";
import { delay } from "es-toolkit";

import { readSession } from "../account/session.ts";
import { LIMITS } from "./limits.ts";
import { isLoginUnderWay, waitForLoginEnd } from "./login-slot.ts";

/** Whom the messaging client is logged in as; empty for nobody. */
export function getCurrentImUserID(): string {
  return QEPLogin.getInstance().getContext().chat?.getLoginUser() ?? "";
}

/** Whether this user can chat: the client is logged in, and the engine works for them too. */
export function isImReady(userID = readSession()?.userID): boolean {
  const engine = QEPChatEngine.getInstance();
  return engine.isReady() && engine.getMyUserID() === userID && getCurrentImUserID() === userID;
}

/** Answers whether the stored session's user can chat, at the latest after the limit or when no login is under way. */
export async function waitForImReady(limitMs: number = LIMITS.READY_MS): Promise<boolean> {
  await Promise.race([watchLogins(), delay(limitMs)]);
  return isImReady();
}

async function watchLogins(): Promise<void> {
  while (!isImReady() && isLoginUnderWay()) {
    await Promise.race([QEPLogin.getInstance().waitForNews(), waitForLoginEnd()]);
  }
}
