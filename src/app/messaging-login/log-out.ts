import { QEPChatService, QEPConversationService } from "#chat-engine";

import {
  clearSession,
  readSession,
  readSessionEnd,
  type SessionEndReason,
} from "../account/session.ts";
import { leaveMessaging } from "./login.ts";

let openLoginScreen: () => unknown = () => {};
let endCall: () => Promise<void> = async () => {};

/** The app calls this once, with its way to the login screen. */
export function provideLoginScreen(open: () => unknown): void {
  openLoginScreen = open;
}

/** The app calls this once calls can be made, with its way to end the one that runs. */
export function provideCallEnd(end: () => Promise<void>): void {
  endCall = end;
}

/** For users who leave by themselves: what they have written and not sent goes as well. */
export async function logOut(): Promise<void> {
  const userID = readSession()?.userID ?? "";
  clearSession();
  await leaveHome(userID);
}

/** For sessions that end by themselves. The login screen says why. */
export async function endSession(reason: SessionEndReason): Promise<void> {
  clearSession(reason);
  await leaveHome();
}

/** Another tab has ended the user's session. */
export async function followLogOut(userID: string): Promise<void> {
  await leaveHome(readSessionEnd() ? "" : userID);
}

/**
 * Logs the user out here, at once and whatever the services say. The screens go first, so that nobody
 * sees them being emptied, and the editor can leave its draft.
 */
async function leaveHome(forgottenUserID = ""): Promise<void> {
  // Whoever is logged out can't tell the others any more, and they would ring on.
  await endCall();
  try {
    await openLoginScreen();
    if (forgottenUserID) {
      QEPConversationService.getInstance().forgetDrafts(forgottenUserID);
      QEPChatService.getInstance().forgetUnsentMessages(forgottenUserID);
    }
  } finally {
    await leaveMessaging();
  }
}
