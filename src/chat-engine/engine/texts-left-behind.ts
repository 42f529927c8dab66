import { getStorageItem, removeStorageItem, setStorageItem } from "./display-switch-storage.ts";

export const DRAFTS_PREFIX = "chat_engine_drafts_";
export const UNSENT_PREFIX = "chat_engine_unsent_";

const LAST_LOGIN_KEY = "last_login";
const LIFETIME_MS = 30 * 24 * 60 * 60 * 1000;

/**
 * A session that ends by itself leaves in the browser what its user has written and not sent. It waits for that user,
 * until somebody else logs in.
 */
export function forgetTextsOfOthers(userID: string): void {
  setStorageItem(LAST_LOGIN_KEY, Date.now());
  for (const key of findTextKeys((owner) => owner !== userID)) removeStorageItem(key);
}

/** For browsers in which nobody has logged in for long. */
export function forgetOldTexts(): void {
  const lastLogin = getStorageItem(LAST_LOGIN_KEY);
  if (typeof lastLogin !== "number") setStorageItem(LAST_LOGIN_KEY, Date.now());
  else if (Date.now() - lastLogin > LIFETIME_MS)
    findTextKeys(() => true).forEach(removeStorageItem);
}

export function findTextKeys(isMeant: (userID: string) => boolean): string[] {
  try {
    return Object.keys(localStorage).filter((key) => {
      const owner = ownerOf(key);
      return owner !== undefined && isMeant(owner);
    });
  } catch {
    // Reading the property itself fails where the browser forbids storage.
    return [];
  }
}

function ownerOf(key: string): string | undefined {
  // The conversation stands between. It has no such sign, and was missing in earlier builds.
  if (key.startsWith(DRAFTS_PREFIX)) {
    return key.slice(Math.max(DRAFTS_PREFIX.length, key.indexOf("/") + 1));
  }
  // The numbers of a message stand between. They have no such sign.
  if (key.startsWith(UNSENT_PREFIX)) return key.slice(key.indexOf("_", UNSENT_PREFIX.length) + 1);
  return undefined;
}
