/*
 * Keeps values in `localStorage` under a common prefix, each with the moment it expires. `setItem`
 * only queues in memory; the timer that `checkStorage` starts writes the queue every 20 seconds,
 * while `getItem` reads the storage alone. Importing the module already cleans up and starts that
 * timer.
 */
import { parseRecord } from "#common";

import { isLocalStorageAvailable } from "./local-storage.ts";
import { loggerManager } from "./reports/logger.ts";

const FLUSH_INTERVAL_MS = 20_000;
export const STORAGE_EXPIRES_TIME = 7 * 24 * 60 * 60 * 1000;

interface StoredEntry {
  /**
   * A point in time in epoch milliseconds, not a duration.
   */
  expiresIn: number;
  value: unknown;
}

/** Values that outlive the page for a week. What is set is written a little later, all at once. */
export class ExpiringStorage {
  private readonly _prefix = "QVMR";
  /**
   * Keyed by the prefixed key, so setting one twice before a flush writes only the later value.
   */
  private readonly _queue = new Map<string, StoredEntry>();
  private isFlushing = false;

  getRealKey(key: string): string {
    return `${this._prefix}_${key}`;
  }

  getItem(key: string): unknown {
    if (!isLocalStorageAvailable()) return undefined;

    const entry = this.attempt(() => readEntry(this.getRealKey(key)));
    return entry && entry.expiresIn >= Date.now() ? entry.value : undefined;
  }

  setItem(key: string, value: unknown): void {
    if (!isLocalStorageAvailable()) return;

    const expiresIn = Date.now() + STORAGE_EXPIRES_TIME;
    this._queue.set(this.getRealKey(key), { expiresIn, value });
  }

  deleteItem(key: string): boolean {
    if (!isLocalStorageAvailable()) return false;

    const realKey = this.getRealKey(key);
    // Without this the next flush would write the deleted value back.
    this._queue.delete(realKey);
    const isDone = this.attempt(() => {
      localStorage.removeItem(realKey);
      return true;
    });
    return isDone ?? false;
  }

  /** Removes what has expired, and begins to write. */
  checkStorage(): void {
    if (!isLocalStorageAvailable()) return;

    // Later calls clean up again but start no second timer.
    if (!this.isFlushing) setInterval(() => this.doFlush(), FLUSH_INTERVAL_MS);
    this.isFlushing = true;
    this.attempt(() => {
      // `Object.keys` takes a snapshot, so removing entries does not disturb the loop.
      for (const key of Object.keys(localStorage)) {
        const entry = key.startsWith(this._prefix) ? readEntry(key) : undefined;
        if (entry && entry.expiresIn < Date.now()) localStorage.removeItem(key);
      }
    });
  }

  doFlush(): void {
    for (const [key, entry] of this._queue) {
      // Tried one by one, so that a full storage failing one entry does not hold up the rest.
      this.attempt(() => localStorage.setItem(key, JSON.stringify(entry)));
    }
  }

  private attempt<Result>(action: () => Result): Result | undefined {
    try {
      return action();
    } catch (error) {
      loggerManager.warn("storage failed", error);
      return undefined;
    }
  }
}

function readEntry(realKey: string): StoredEntry | undefined {
  const entry = parseRecord(localStorage.getItem(realKey) ?? "");
  if (typeof entry?.expiresIn !== "number") return undefined;
  return { expiresIn: entry.expiresIn, value: entry.value };
}

export const expiringStorage = new ExpiringStorage();
expiringStorage.checkStorage();
