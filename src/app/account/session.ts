import { parseRecord } from "#common";

import { settings } from "../settings.ts";

/** What the account service answers when somebody registers, logs in or renews the signature. */
export interface AppSession {
  /** The user's identity in the messaging service. */
  readonly userID: string;
  /** Logs the messaging client in. Never to be logged. */
  readonly userSig: string;
  readonly SDKAppID: number;
  /** End of the session: a date-time text, or milliseconds. */
  readonly expire: string | number;
  readonly username: string;
  /** Tells the account service who asks. Never to be logged. */
  readonly token?: string;
  readonly [field: string]: unknown;
}

/** Why a session has ended by itself: the services refuse it, or another device has taken its place. */
export type SessionEndReason = "refused" | "replaced";

const MAX_SESSION_LENGTH = 2048;
const END_REASON_KEY = `${settings.sessionStorageKey}_end`;

/** Whether the browser has room for another session. */
export function canSaveSession(): boolean {
  const probeKey = `${settings.sessionStorageKey}_probe`;
  try {
    localStorage.setItem(probeKey, "x".repeat(MAX_SESSION_LENGTH));
    return true;
  } catch {
    return false;
  } finally {
    localStorage.removeItem(probeKey);
  }
}

export function saveSession(session: AppSession): void {
  localStorage.removeItem(END_REASON_KEY);
  localStorage.setItem(settings.sessionStorageKey, JSON.stringify(session));
}

export function readSession(): AppSession | undefined {
  const session = parseRecord(localStorage.getItem(settings.sessionStorageKey));
  return typeof session?.userID === "string" ? (session as AppSession) : undefined;
}

/** Without a reason the user has logged out. */
export function clearSession(reason?: SessionEndReason): void {
  // Other tabs hear of the session alone, and then look for the reason.
  if (reason) localStorage.setItem(END_REASON_KEY, reason);
  localStorage.removeItem(settings.sessionStorageKey);
}

/** Known until the next login. */
export function readSessionEnd(): SessionEndReason | undefined {
  const reason = localStorage.getItem(END_REASON_KEY);
  return reason === "refused" || reason === "replaced" ? reason : undefined;
}

export function hasValidSession(): boolean {
  const { expire } = readSession() ?? {};
  return expire !== undefined && new Date(expire).getTime() > Date.now();
}

/**
 * Whether this is still the login that the page keeps. Slow work for a session must not touch the one
 * of whoever has logged in since; renewing a session keeps its token.
 */
export function isStoredSession(session: AppSession): boolean {
  const stored = readSession();
  return stored?.userID === session.userID && stored.token === session.token;
}
