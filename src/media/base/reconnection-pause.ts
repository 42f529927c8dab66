const FIRST_PAUSE_MS = 500;
const LONGEST_PAUSE_MS = 5000;

/** Until the service says otherwise. */
let retryCount = 30;

/** Attempts until a lost connection is given up. */
export function getRetryCount(): number {
  return retryCount;
}

export function setRetryCount(count: number): void {
  retryCount = count;
}

/** How long to wait after the given number of failed attempts: short at first, for a call waits in silence. */
export function getReconnectionTimeout(count: number): number {
  return Math.min(FIRST_PAUSE_MS * 2 ** Math.max(0, count - 1), LONGEST_PAUSE_MS);
}
