import type { Emits, EventTable, Listener } from "#common";

export const performanceNow = (): number => performance.now();

/** `onStart` gets the timer, for those who may want to stop waiting. */
export function delay(
  ms: number,
  onStart?: (timer: ReturnType<typeof setTimeout>) => void,
): Promise<void> {
  return new Promise((resolve) => {
    const timer = setTimeout(resolve, ms);
    onStart?.(timer);
  });
}

/** `delay` that fails as soon as the signal is aborted. */
export function delayUnlessAborted(ms: number, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    signal.throwIfAborted();
    const abort = () => {
      clearTimeout(timer);
      reject(signal.reason);
    };
    const timer = setTimeout(() => {
      signal.removeEventListener("abort", abort);
      resolve();
    }, ms);
    signal.addEventListener("abort", abort, { once: true });
  });
}

interface WaitOptions<Events extends EventTable<Events>, Event extends keyof Events> {
  /** Without it the next one will do. */
  isAwaited?: (...contents: Events[Event]) => boolean;
  timeout?: { ms: number; createError: () => unknown };
  signal?: AbortSignal;
  /** What else may happen, and the error that it means; without one the wait goes on. */
  failOn?: { [Other in keyof Events]?: (...contents: Events[Other]) => unknown };
}

/** Waits for an event and answers what it brings first, or fails with whatever ends the wait before. */
export function waitFor<Events extends EventTable<Events>, Event extends keyof Events>(
  emitter: Emits<Events>,
  event: Event,
  { isAwaited = () => true, timeout, signal, failOn = {} }: WaitOptions<Events, Event> = {},
): Promise<Events[Event][0]> {
  return new Promise((resolve, reject) => {
    const cleanUps: (() => void)[] = [];
    const stopWaiting = () => {
      for (const cleanUp of cleanUps) cleanUp();
    };
    const fail = (error: unknown) => {
      stopWaiting();
      reject(error);
    };
    const listen = <Heard extends keyof Events>(heard: Heard, handler: Listener<Events[Heard]>) => {
      emitter.on(heard, handler);
      cleanUps.push(() => emitter.off(heard, handler));
    };

    listen(event, (...contents) => {
      if (!isAwaited(...contents)) return;
      stopWaiting();
      resolve(contents[0]);
    });
    for (const other of Object.keys(failOn) as (keyof Events)[]) {
      listen(other, (...contents) => {
        const error = failOn[other]?.(...contents);
        if (error) fail(error);
      });
    }
    if (timeout) {
      const timer = setTimeout(() => fail(timeout.createError()), timeout.ms);
      cleanUps.push(() => clearTimeout(timer));
    }
    if (signal) {
      const abort = () => fail(signal.reason);
      signal.addEventListener("abort", abort);
      cleanUps.push(() => signal.removeEventListener("abort", abort));
      if (signal.aborted) abort();
    }
  });
}

/** While one call runs, further ones get its result. */
export function throttlePromise<Arguments extends unknown[], Result>(
  run: (...args: Arguments) => Promise<Result>,
): (...args: Arguments) => Promise<Result> {
  let pending: Promise<Result> | undefined;
  return (...args) => {
    pending ??= run(...args).finally(() => {
      pending = undefined;
    });
    return pending;
  };
}

/** 1, 1, 2, 3, 5 … from position 1 on. */
export function fibonacci(position: number): number {
  let [current, next] = [0, 1];
  for (let count = 0; count < position; count++) [current, next] = [next, current + next];
  return current;
}
