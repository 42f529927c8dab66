import { postponeUpdatesWhile } from "../updates/update-check.ts";
import { canInteractWith, loginAccount, registerAccount } from "./account-service.ts";
import { hasValidSession } from "./session.ts";

let loading: ReturnType<typeof loadParts> | undefined;

/**
 * Loads everything behind the login screen, once. That screen asks for it when it is drawn, so that it
 * comes while the user types.
 */
export async function loadChat(): ReturnType<typeof loadParts> {
  try {
    return await (loading ??= loadParts());
  } catch (error) {
    loading = undefined;
    throw error;
  }
}

/** Ends when home can open; fails with a text for the user. */
export async function logIn(username: string, password: string): Promise<void> {
  const [chat, session] = await Promise.all([
    loadConnectedChat(),
    loginAccount(username, password),
  ]);
  await chat.logInForHome(session);
}

/** Ends when home can open; fails with a text for the user. */
export async function register(
  username: string,
  nickname: string,
  password: string,
): Promise<void> {
  const [chat, session] = await Promise.all([
    loadConnectedChat(),
    registerAccount(username, nickname, password),
  ]);
  await chat.logInNewUserForHome(session);
}

/** Called first of all when the page loads: whoever is still logged in need not wait for the screens to be drawn. */
export async function resumeSession(): Promise<void> {
  if (!hasValidSession()) return;

  try {
    const { ensureImReady } = await loadChat();
    await ensureImReady();
  } catch {
    // The home screen is about to try again, and knows what to do when that fails.
  }
}

async function loadParts() {
  const [login, { isDialogOpen }, kit] = await Promise.all([
    import("../messaging-login/index.ts"),
    import("../updates/open-dialogs.ts"),
    // Logs the engine in after each login of the messaging client.
    import("#QEPKit"),
  ]);
  const { ensureImReady, requireImReady } = login;
  kit.provideAppServices({ canInteractWith, ensureImReady, requireImReady });
  postponeUpdatesWhile(isDialogOpen);
  login.watchKickOuts();
  login.installImReconnect();
  return login;
}

/** The connection is made while the account service checks the password. */
async function loadConnectedChat(): ReturnType<typeof loadParts> {
  const chat = await loadChat();
  chat.connect();
  return chat;
}
