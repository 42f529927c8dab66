import { parseRecord } from "#common";

import { settings } from "../settings.ts";
import { loadChat } from "./sign-in.ts";

/** All tabs show the same user: what one of them does with the stored session, the others follow at once. */
export function followStoredSession(): void {
  window.addEventListener("storage", ({ key, oldValue, newValue }) => {
    if (key !== settings.sessionStorageKey) return;

    const formerUserID = userOf(oldValue);
    const userID = userOf(newValue);
    if (userID !== formerUserID) void follow(formerUserID, userID);
  });
}

async function follow(formerUserID: string, userID: string): Promise<void> {
  if (formerUserID) {
    const { followLogOut } = await loadChat();
    await followLogOut(formerUserID);
  }
  // The next user begins with a page that has never known anybody else.
  if (userID) location.reload();
}

function userOf(storedSession: string | null): string {
  return String(parseRecord(storedSession)?.userID ?? "");
}
