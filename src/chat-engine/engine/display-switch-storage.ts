import { getMiniApp } from "#messaging";

const KEY_PREFIX = "chat_engine_";

/** The user's display switches outlive the page. A page that may not store anything works without them. */
export function setStorageItem(key: string, value: unknown, isPrefixed = true): void {
  const miniApp = getMiniApp();
  if (miniApp) miniApp.setStorage(storedKey(key, isPrefixed), value);
  if (miniApp || !isStorageUsable()) return;

  try {
    localStorage.setItem(storedKey(key, isPrefixed), JSON.stringify(value) ?? "undefined");
  } catch (error) {
    console.warn("Storage.setStorageItem error:", error);
  }
}

export function getStorageItem(key: string, isPrefixed = true): unknown {
  const miniApp = getMiniApp();
  if (miniApp) {
    const value = miniApp.getStorage(storedKey(key, isPrefixed));
    // Hosts answer an empty text for what they don't have.
    return value === "" ? undefined : value;
  }
  if (!isStorageUsable()) return undefined;

  try {
    const text = localStorage.getItem(storedKey(key, isPrefixed));
    return text === null || text === "undefined" ? undefined : JSON.parse(text);
  } catch (error) {
    console.warn("Storage.getStorageItem error:", error);
    return undefined;
  }
}

/** The key as it stands in the storage. */
export function removeStorageItem(key: string): void {
  const miniApp = getMiniApp();
  if (miniApp) miniApp.setStorage(key, "");
  else if (isStorageUsable()) localStorage.removeItem(key);
}

function storedKey(key: string, isPrefixed: boolean): string {
  return isPrefixed ? KEY_PREFIX + key : key;
}

function isStorageUsable(): boolean {
  try {
    return navigator.cookieEnabled && Boolean(globalThis.localStorage);
  } catch {
    // Reading the property itself fails where the browser forbids storage.
    return false;
  }
}
