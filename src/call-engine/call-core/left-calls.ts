import { isRecord, parseRecord } from "#common";

const STORAGE_KEY = "zorvik_left_calls";

/**
 * The last call with each person that this page has left, or that was left by the page before its reload. Without a
 * line the other one hasn't heard of it.
 */
export class LeftCalls {
  private readonly callIDs = new Map(takeKept());

  add(userID: string, callID: string): void {
    this.callIDs.set(userID, callID);
  }

  find(userID: string): string | undefined {
    return this.callIDs.get(userID);
  }

  /** For the next page of this tab. */
  keep(): void {
    try {
      globalThis.sessionStorage?.setItem(
        STORAGE_KEY,
        JSON.stringify(Object.fromEntries(this.callIDs)),
      );
    } catch {
      // A browser that keeps nothing has nothing to give back.
    }
  }
}

/** Once: a copy of the tab has left no call. */
function takeKept(): [string, string][] {
  try {
    const kept = parseRecord(globalThis.sessionStorage?.getItem(STORAGE_KEY));
    globalThis.sessionStorage?.removeItem(STORAGE_KEY);
    return isRecord(kept)
      ? Object.entries(kept).map(([userID, callID]) => [userID, String(callID)])
      : [];
  } catch {
    return [];
  }
}
