import { JSTimer } from "../services/timers.ts";
import { CallFailure } from "./call-failure.ts";

/** Nothing stops the timer: what it does must first look whether it is still wanted. */
export function after(delayMs: number, callback: () => void): void {
  void JSTimer.startTimeout(delayMs, { onTimeout: callback, delete() {} });
}

export function pause(lengthMs: number): Promise<undefined> {
  return new Promise((resolve) => after(lengthMs, () => resolve(undefined)));
}

/** Fails with the code when the work takes longer. The work itself goes on. */
export function withinTime<Result>(
  work: Promise<Result>,
  limitMs: number,
  code: number,
): Promise<Result> {
  return new Promise((resolve, reject) => {
    work.then(resolve, reject);
    after(limitMs, () => reject(new CallFailure(code)));
  });
}
