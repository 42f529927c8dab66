/*
 * Wraps methods with limits: one wrapper watches how long a promise takes, the other refuses calls
 * beyond a budget for each second. State hangs on the object a method is called on, in weak maps,
 * so one wrapped function serves many objects without keeping them alive. Timers are shared by all
 * watched methods of an owner, so that one call can clear them together, while call counters
 * belong to a single wrapped method.
 */
import { CoreRtcError } from "./errors/core-rtc-error.ts";
import { CoreErrorCode } from "./errors/error-codes.ts";
import { composeErrorMessage } from "./errors/error-message.ts";
import { loggerManager } from "./reports/logger.ts";

type Method<Owner, Arguments extends unknown[], Result> = (
  this: Owner,
  ...args: Arguments
) => Result;

/** What becomes of a call that takes too long; it is logged in every case. */
export const LateCall = { LOG: 0, RESOLVE: 1, REJECT: 2 } as const;

interface TimeoutOptions {
  seconds?: number;
  mode?: (typeof LateCall)[keyof typeof LateCall];
}

interface FrequencyOptions<Arguments extends unknown[]> {
  timesInSecond: number;
  maxSizeInSecond?: number;
  /** The bytes of one call. */
  getSize?: (...args: Arguments) => number;
}

interface CallCounter {
  timestamp: number;
  callCountInSecond: number;
  totalSizeInSecond: number;
}

const WINDOW_MS = 1000;

const timersByOwner = new WeakMap<object, Set<ReturnType<typeof setTimeout>>>();

/** The method, watched for calls that never end. With `LateCall.RESOLVE` a late call brings nothing. */
export function pendingPromiseTimeout<Owner extends object, Arguments extends unknown[], Result>(
  name: string,
  method: Method<Owner, Arguments, Promise<Result>>,
  { seconds = 30, mode = LateCall.REJECT }: TimeoutOptions = {},
): Method<Owner, Arguments, Promise<Result>> {
  return function (...args) {
    return new Promise((resolve, reject) => {
      const timers = timersByOwner.get(this) ?? new Set();
      timersByOwner.set(this, timers);
      const timer = setTimeout(() => {
        timers.delete(timer);
        const error = new CoreRtcError({
          code: CoreErrorCode.API_CALL_TIMEOUT,
          message: `checkPendingPromise ${name}() timeout ${seconds}s`,
        });
        findLog(this).warn(error);
        // In `LOG` mode neither line applies, and the caller goes on waiting for the method
        // itself.
        if (mode === LateCall.REJECT) reject(error);
        if (mode === LateCall.RESOLVE) resolve(undefined as Result);
      }, seconds * 1000);
      timers.add(timer);

      const settle = () => {
        clearTimeout(timer);
        timers.delete(timer);
      };
      // The timer goes before the caller hears the outcome. After a timeout has settled the outer
      // promise, a late result still passes through here but changes nothing.
      method.apply(this, args).finally(settle).then(resolve, reject);
    });
  };
}

/** For an object that ends: its late calls are no news any more. */
export function clearPendingPromiseTimeouts(owner: object): void {
  // Only the watch ends: the calls themselves go on, and one whose method never settles now stays
  // pending even in `REJECT` mode.
  timersByOwner.get(owner)?.forEach((timer) => clearTimeout(timer));
  timersByOwner.delete(owner);
}

/** The method, refusing at once what exceeds its budget. A second begins with its first call. */
export function callFrequencyLimit<Owner extends object, Arguments extends unknown[]>(
  name: string,
  method: Method<Owner, Arguments, unknown>,
  { timesInSecond, maxSizeInSecond = Infinity, getSize }: FrequencyOptions<Arguments>,
): Method<Owner, Arguments, void> {
  // Made once for each wrapping, so two methods of one object don't use up each other's budget.
  const counters = new WeakMap<object, CallCounter>();

  return function (...args) {
    const now = Date.now();
    let counter = counters.get(this);
    if (!counter || now - counter.timestamp > WINDOW_MS) {
      counter = { timestamp: now, callCountInSecond: 0, totalSizeInSecond: 0 };
      counters.set(this, counter);
    }

    // Added before the check and kept when the call is refused: with a budget of 100, a call of
    // 101 leaves no room for the rest of its window.
    counter.totalSizeInSecond += getSize?.(...args) ?? 0;
    const isSize = counter.totalSizeInSecond > maxSizeInSecond;
    // The count holds earlier calls only, hence `>=`: with a limit of 3 the fourth call finds 3
    // and is refused. The size above already includes this call, hence `>`, and exactly 100 of 100
    // passes.
    const isTimes = counter.callCountInSecond >= timesInSecond;
    if (now - counter.timestamp < WINDOW_MS && (isSize || isTimes)) {
      throw new CoreRtcError({
        code: CoreErrorCode.INVALID_OPERATION,
        message: composeErrorMessage({
          key: "CALL_FREQUENCY_LIMIT",
          data: { isTimes, isSize, name, timesInSecond, maxSizeInSecond },
        }),
      });
    }

    counter.callCountInSecond++;
    // The result is dropped, so a caller can't wait for a promise that the method returns.
    method.apply(this, args);
  };
}

function findLog(owner: object): { warn(...parts: unknown[]): void } {
  const { log, _log } = owner as Partial<Record<"log" | "_log", typeof loggerManager>>;
  return log ?? _log ?? loggerManager;
}
