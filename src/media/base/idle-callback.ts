/** How long a page without idle callbacks waits, and how long one may then take. */
const FALLBACK_DELAY_MS = 1000;
const IDLE_PERIOD_MS = 50;

/** `requestIdleCallback`, also where the page has none. */
export function requestIdle(callback: IdleRequestCallback, options?: IdleRequestOptions): number {
  if (typeof globalThis.requestIdleCallback === "function") {
    return requestIdleCallback(callback, options);
  }

  const requestTime = performance.now();
  const answer = () =>
    callback({
      didTimeout: false,
      timeRemaining: () => Math.max(0, IDLE_PERIOD_MS - (performance.now() - requestTime)),
    });
  return setTimeout(answer, FALLBACK_DELAY_MS) as unknown as number;
}

export function cancelIdle(handle: number): void {
  if (typeof globalThis.cancelIdleCallback === "function") cancelIdleCallback(handle);
  else clearTimeout(handle);
}
