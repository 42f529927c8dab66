import { runWithRetry, type RetrySettings } from "./retry.ts";

type Method<Owner, Arguments extends unknown[], Result> = (
  this: Owner,
  ...args: Arguments
) => Result;

interface AutoRetryOptions<Owner, Arguments extends unknown[]> {
  settings?: RetrySettings;
  /** Decides after each failure; without it every failure is tried again. */
  onError?: (
    this: Owner,
    error: unknown,
    retry: () => void,
    reject: (error: unknown) => void,
    retryFuncArgs: Arguments,
  ) => void;
  onRetrying?: (this: Owner, count: number, stopRetry: () => void) => void;
  onRetryFailed?: (this: Owner, error: unknown) => void;
}

interface CancelRetryOptions<Owner, Arguments extends unknown[]> {
  /** The method whose retries end. */
  fnName: string;
  callback?: (this: Owner, ...args: Arguments) => void;
  /** Whether only calls count all of whose arguments are among the new ones. */
  validateArgs?: boolean;
}

/** One call that may still be tried again. */
interface PendingCall {
  readonly args: unknown[];
  stopRetry?: () => void;
}

const pendingCallsByOwner = new WeakMap<object, Map<string, Set<PendingCall>>>();

/** The method, tried again when it fails. `name` is what `cancelRetryOnCall` finds its calls by. */
export function autoRetry<Owner extends object, Arguments extends unknown[], Result>(
  name: string,
  method: Method<Owner, Arguments, Promise<Result>>,
  options: AutoRetryOptions<Owner, Arguments> = {},
): Method<Owner, Arguments, Promise<Result>> {
  return async function (...args) {
    const { settings, onError, onRetrying, onRetryFailed } = options;
    const pendingCalls = getPendingCalls(this, name);
    const call: PendingCall = { args };
    pendingCalls.add(call);

    const run = runWithRetry({
      retryFunction: (...attemptArgs: Arguments) => method.apply(this, attemptArgs),
      settings,
      onError: ({ error, retry, reject, retryFuncArgs }) => {
        const retryUnlessCancelled = () => (pendingCalls.has(call) ? retry() : reject(error));
        if (onError) onError.call(this, error, retryUnlessCancelled, reject, retryFuncArgs);
        else retryUnlessCancelled();
      },
      onRetrying: (count, stopRetry) => {
        call.stopRetry = stopRetry;
        onRetrying?.call(this, count, stopRetry);
      },
      onRetryFailed: (error) => onRetryFailed?.call(this, error),
    });
    try {
      return await run(...args);
    } finally {
      pendingCalls.delete(call);
    }
  };
}

/** The method, ending the retries of another one before it runs. */
export function cancelRetryOnCall<Owner extends object, Arguments extends unknown[], Result>(
  method: Method<Owner, Arguments, Result>,
  { fnName, callback, validateArgs = true }: CancelRetryOptions<Owner, Arguments>,
): Method<Owner, Arguments, Result> {
  return function (...args) {
    const pendingCalls = getPendingCalls(this, fnName);
    for (const call of pendingCalls) {
      if (validateArgs && !call.args.every((argument) => args.includes(argument))) continue;

      callback?.apply(this, args);
      pendingCalls.delete(call);
      call.stopRetry?.();
    }
    return method.apply(this, args);
  };
}

function getPendingCalls(owner: object, name: string): Set<PendingCall> {
  const callsByName = pendingCallsByOwner.get(owner) ?? new Map<string, Set<PendingCall>>();
  pendingCallsByOwner.set(owner, callsByName);
  const calls = callsByName.get(name) ?? new Set();
  callsByName.set(name, calls);
  return calls;
}
