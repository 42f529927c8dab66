let isAvailable: boolean | undefined;

/** Some browsers forbid it, and say so with an exception. */
export function isLocalStorageAvailable(): boolean {
  isAvailable ??= canTouchLocalStorage();
  return isAvailable;
}

function canTouchLocalStorage(): boolean {
  try {
    return globalThis.localStorage.length >= 0;
  } catch {
    return false;
  }
}
