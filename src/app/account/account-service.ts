import type { JsonRecord } from "#common";

import { pageText } from "../languages/page-language.ts";
import { AccountError, askAccountService } from "./account-client.ts";
import {
  canSaveSession,
  isStoredSession,
  readSession,
  saveSession,
  type AppSession,
} from "./session.ts";

/** The user's wish to delete the account, as long as nobody has answered it. */
let cancellation: Promise<unknown> = Promise.resolve();

/** User name and nickname come without blanks around them, the password as it was typed. */
export async function registerAccount(
  username: string,
  nickname: string,
  password: string,
): Promise<AppSession> {
  return startSession("/api/auth/register", { username, password, nickname });
}

export async function loginAccount(username: string, password: string): Promise<AppSession> {
  return startSession("/api/auth/login", { username, password });
}

/** Renews the stored session. It fails when the user has logged out, or somebody else in, meanwhile. */
export async function refreshUserSig(): Promise<AppSession> {
  // The service throws out whoever cancels the account, often before it answers. Then nothing is to be renewed.
  await cancellation.catch(() => {});
  const session = requireSession();
  const data = await askAccountService("/api/auth/usersig", { token: session.token });
  if (!isStoredSession(session)) throw notLoggedIn();

  return storeSession(data);
}

/** Answers the address of the stored picture. The profile does not change by it. */
export async function uploadAvatar(picture: File): Promise<string> {
  const form = new FormData();
  form.set("avatar", picture);
  const { token } = requireSession();
  const { avatar } = await askAccountService("/api/user/avatar", { body: form, token });
  return String(avatar);
}

/** Whether the logged-in user may talk to somebody. It fails when the service can't say. */
export async function canInteractWith(userID: string): Promise<boolean> {
  if (!userID) return false;

  try {
    const path = `/api/permission/interact/${encodeURIComponent(userID)}`;
    const { allowed } = await askAccountService(path, {
      method: "GET",
      token: requireSession().token,
    });
    return Boolean(allowed);
  } catch (error) {
    if (error instanceof AccountError && !error.isRefusal) throw error;
    return false;
  }
}

/** Deletes the account at the service. The session here ends with `logOut`. */
export async function cancelAccount(): Promise<void> {
  cancellation = askAccountService("/api/auth/cancel", { token: requireSession().token });
  await cancellation;
}

async function startSession(path: string, body: JsonRecord): Promise<AppSession> {
  // Nobody should get an account, or give the right password, and then hear of a failure.
  if (!canSaveSession()) throw new AccountError(pageText("浏览器存储已满"), true);

  return storeSession(await askAccountService(path, { body }));
}

function storeSession(data: JsonRecord): AppSession {
  const session = data as AppSession;
  saveSession(session);
  return session;
}

export function requireSession(): AppSession {
  const session = readSession();
  if (!session) throw notLoggedIn();
  return session;
}

export function notLoggedIn(): AccountError {
  return new AccountError(pageText("未登录"), true);
}
