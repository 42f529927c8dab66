import { clearSession } from "../account/session.ts";
import { leaveMessaging } from "./login.ts";

let openLoginScreen: () => unknown = () => {};

/** The app calls this once, with its way to the login screen. */
export function provideLoginScreen(open: () => unknown): void {
  openLoginScreen = open;
}

/**
 * Logs the user out here, at once and whatever the services say. The screens go first, so that nobody
 * sees them being emptied.
 */
export async function logOut(): Promise<void> {
  clearSession();
  try {
    await openLoginScreen();
  } finally {
    await leaveMessaging();
  }
}
