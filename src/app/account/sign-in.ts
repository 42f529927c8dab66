import { loadOnce } from "../load-once.ts";
import { postponeReloadsWhile } from "../reloads/reload-when-free.ts";
import { canInteractWith, loginAccount, registerAccount } from "./account-service.ts";
import { hasValidSession } from "./session.ts";

/**
 * Loads everything behind the login screen. That screen asks for it when it is drawn, so that it comes while
 * the user types.
 */
export const loadChat = loadOnce(async () => {
  const [login, { restartStillFiles }, { askBeforeLoss }, { keepOpenChat }, kit] =
    await Promise.all([
      import("../messaging-login/index.ts"),
      import("../lost-line/still-files.ts"),
      import("../reloads/busy-user.ts"),
      import("../reloads/open-chat.ts"),
      // Logs the engine in after each login of the messaging client.
      import("#QEPKit"),
    ]);
  const { ensureImReady, requireImReady } = login;
  kit.provideAppServices({ canInteractWith, ensureImReady, requireImReady });
  postponeReloadsWhile(kit.isSavingFiles);
  askBeforeLoss();
  restartStillFiles();
  keepOpenChat();
  login.watchKickOuts();
  login.installImReconnect();
  return login;
});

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
  // Nobody should get an account and hear of a failure.
  const chat = await loadConnectedChat();
  await chat.logInNewUserForHome(await registerAccount(username, nickname, password));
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

/** The connection is made while the account service checks the password. */
async function loadConnectedChat(): ReturnType<typeof loadChat> {
  const chat = await loadChat();
  void chat.connect();
  return chat;
}
