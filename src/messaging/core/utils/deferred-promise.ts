/**
 * Hands out a promise together with the functions that settle it, for code that waits on another's
 * outcome.
 */
export interface DeferredPromise<Value> {
  readonly promise: Promise<Value>;
  readonly resolve: (value: Value | PromiseLike<Value>) => void;
  readonly reject: (reason?: unknown) => void;
}

/** A promise that somebody else settles. */
export function generatePromise<Value = void>(): DeferredPromise<Value> {
  // The promise constructor runs its callback at once, so both are set before the return.
  let resolve!: DeferredPromise<Value>["resolve"];
  let reject!: DeferredPromise<Value>["reject"];
  const promise = new Promise<Value>((onResolve, onReject) => {
    resolve = onResolve;
    reject = onReject;
  });
  return { promise, resolve, reject };
}
