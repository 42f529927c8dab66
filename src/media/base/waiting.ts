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
