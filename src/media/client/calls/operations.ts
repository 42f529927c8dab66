/*
 * Wraps methods so that their calls go through a state machine, which decides whether a call runs,
 * waits, is merged or is refused. A wrapper looks up the machine for the object and the group,
 * then hands it the kind of operation, a function that runs the method, and the arguments. Updates
 * may first be held back by a timer of their own. A refusal by the machine reaches the caller as a
 * public error, while errors of the method itself pass through unchanged.
 */
import { ErrorCode } from "../../base/errors/error-codes.ts";
import { appendTrace, RtcError } from "../../base/errors/public-error.ts";
import type { Method, MethodWrapper } from "./method-wrappers.ts";
import { ApiCallStateMachine, OperationAbort, OperationType } from "./operation-queue.ts";

/** The thing that an operation concerns. An empty name lets the call run at once. */
type Group<Arguments> = string | ((args: Arguments) => string);

interface UpdateOptions<Arguments> {
  /**
   * Joins the arguments of a waiting update with those of a newer one. Without it the machine
   * keeps the rule it has.
   */
  merge?: (waitingArgs: Arguments, args: Arguments) => Arguments;
  /** Of calls that come close together only the last one runs; the others are done without it. */
  debounce?: {
    delay: number;
    isNeedToDebounce: (args: Arguments) => boolean;
    /** Whether a call that runs at once leaves nothing to do for the one that waits. */
    isReplacing: (args: Arguments) => boolean;
  };
}

/**
 * What a later call needs to cancel a waiting one and still settle the promise its caller holds.
 */
interface DebouncedCall {
  readonly timer: ReturnType<typeof setTimeout>;
  readonly resolve: (value: undefined) => void;
}

export function asStartOperation<Owner extends object, Arguments extends unknown[]>(
  group: Group<NoInfer<Arguments>>,
  startSame?: (runningArgs: NoInfer<Arguments>, args: NoInfer<Arguments>) => boolean,
): MethodWrapper<Owner, Arguments> {
  // The inner function is no arrow function, because it needs the object of the call as its
  // "this".
  return (name, method) =>
    function (...args) {
      const machine = findMachine(this, group, args);
      // Set before the operation starts, so that the machine already has the rule when it compares
      // this start with a running one.
      if (machine && startSame)
        machine.startSame = startSame as unknown as typeof machine.startSame;
      return operate(machine, OperationType.START, name, method, this, args);
    };
}

export function asUpdateOperation<Owner extends object, Arguments extends unknown[]>(
  group: Group<NoInfer<Arguments>>,
  { merge, debounce }: UpdateOptions<NoInfer<Arguments>> = {},
): MethodWrapper<Owner, Arguments> {
  // One waiting call at most for each object; the weak keys do not keep the objects alive.
  const waitingCalls = new WeakMap<Owner, DebouncedCall>();

  return (name, method) =>
    function (...args) {
      const machine = findMachine(this, group, args);
      if (machine && merge) machine.mergeUpdate = merge as unknown as typeof machine.mergeUpdate;
      const update = () => operate(machine, OperationType.UPDATE, name, method, this, args);
      if (!machine || !debounce) return update();

      const canWait = debounce.isNeedToDebounce(args);
      if (canWait || debounce.isReplacing(args)) {
        // The entry may belong to a call that was already replaced. Clearing its timer and
        // resolving it once more then has no effect.
        const replaced = waitingCalls.get(this);
        clearTimeout(replaced?.timer);
        replaced?.resolve(undefined);
      }
      // A call that neither waits nor replaces runs at once and leaves a waiting one in place.
      if (!canWait) return update();

      // Remembered at the time of the call. After a stop and a new start the machine is no longer
      // stopped, and the changed count is what shows the update to be outdated.
      const { stopCount } = machine;
      return new Promise((resolve) => {
        const timer = setTimeout(() => {
          waitingCalls.delete(this);
          const isOutdated = machine.isStoppingOrStopped || machine.stopCount !== stopCount;
          // Resolving with the promise of the update passes on its result, or its failure, to the
          // caller who waited.
          resolve(isOutdated ? undefined : update());
        }, debounce.delay);
        waitingCalls.set(this, { timer, resolve });
      });
    };
}

/** With a `findAll` that answers the beginning of groups, all of them are stopped before the one call. */
export function asStopOperation<Owner extends object, Arguments extends unknown[]>(
  group: Group<NoInfer<Arguments>>,
  findAll?: (args: NoInfer<Arguments>) => string | undefined,
): MethodWrapper<Owner, Arguments> {
  return (name, method) =>
    async function (...args) {
      const prefix = findAll?.(args);
      if (prefix === undefined) {
        const machine = findMachine(this, group, args);
        return operate(machine, OperationType.STOP, name, method, this, args);
      }

      // Each group gets a stop that does nothing itself but takes its turn in the queue. If one of
      // them is refused, the wait rejects and the method below is not called.
      const machines = ApiCallStateMachine.gets(this, prefix);
      await Promise.all(
        machines.map((machine) =>
          operate(machine, OperationType.STOP, name, () => undefined, this, []),
        ),
      );
      return method.apply(this, args);
    };
}

function findMachine<Owner extends object, Arguments extends unknown[]>(
  owner: Owner,
  group: Group<Arguments>,
  args: Arguments,
): ApiCallStateMachine | undefined {
  const name = typeof group === "string" ? group : group(args);
  return ApiCallStateMachine.get(owner, name);
}

async function operate<Owner, Arguments extends unknown[]>(
  machine: ApiCallStateMachine | undefined,
  type: OperationType,
  name: string,
  method: Method<Owner, Arguments>,
  owner: Owner,
  args: Arguments,
): Promise<unknown> {
  // Because the function is async, even an error thrown at once by the method arrives as a
  // rejection.
  if (!machine) return method.apply(owner, args);

  // Takes its arguments from the machine, not from the call: three waiting updates can end in one
  // run with merged arguments.
  const run = (...finalArgs: unknown[]) => method.apply(owner, finalArgs as Arguments);
  try {
    // The await is needed here; without it a rejection would leave the function past the catch.
    return await machine.action(type, run, args);
  } catch (error) {
    throw error instanceof OperationAbort ? toPublicError(error, name) : error;
  }
}

/**
 * A second start gives a message such as "start abort: already started".
 */
function toPublicError(abort: OperationAbort, fnName: string): RtcError {
  const message = `${fnName} abort: ${abort.message}`;
  return appendTrace(new RtcError({ code: ErrorCode.OPERATION_ABORT, message, fnName }), abort);
}
