import { QEPConversationService } from "#chat-engine";

import { clearSession, readSession } from "../account/session.ts";
import { leaveMessaging } from "./login.ts";

let openLoginScreen: () => unknown = () => {};

/** The app calls this once, with its way to the login screen. */
export function provideLoginScreen(open: () => unknown): void {
  openLoginScreen = open;
}

/** For users who leave by themselves: what they have written and not sent goes as well. */
export async function logOut(): Promise<void> {
  const userID = readSession()?.userID ?? "";
  await endSession(() => QEPConversationService.getInstance().forgetDrafts(userID));
}

/**
 * Logs the user out here, at once and whatever the services say. The screens go first, so that nobody
 * sees them being emptied, and the editor can leave its draft.
 */
export async function endSession(handleScreensClosed = () => {}): Promise<void> {
  clearSession();
  try {
    await openLoginScreen();
    handleScreensClosed();
  } finally {
    await leaveMessaging();
  }
}
