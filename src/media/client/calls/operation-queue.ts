import type { ValueOf } from "../../protocol/index.ts";
import { deepClone, deepMerge } from "../../base/object-copies.ts";
import { isPlainObject } from "../../base/value-types.ts";

export const OperationType = { START: 0, UPDATE: 2, STOP: 3 } as const;
export type OperationType = ValueOf<typeof OperationType>;

/** A call that makes no sense in the current state. Callers of the client get it as a public error. */
export class OperationAbort extends Error {
  override readonly name = "OperationAbort";
}

type Run = (...args: unknown[]) => unknown;

class Operation {
  readonly result: Promise<unknown>;
  resolve!: (value: unknown) => void;
  reject!: (error: unknown) => void;

  constructor(
    readonly type: OperationType,
    public args: unknown[],
    private readonly method: Run,
  ) {
    this.result = new Promise((resolve, reject) => {
      this.resolve = resolve;
      this.reject = reject;
    });
  }

  async run(): Promise<unknown> {
    return this.method(...this.args);
  }

  abort(reason: string): void {
    this.reject(new OperationAbort(reason));
  }
}

const { START, UPDATE, STOP } = OperationType;

/**
 * The starts, updates and stops of one thing, such as the camera. Callers need not wait: one operation
 * runs at a time, updates that wait are merged, and a stop and a start that undo each other fall away.
 */
export class ApiCallStateMachine {
  private static readonly instances = new WeakMap<object, Map<string, ApiCallStateMachine>>();

  /** Without a group there is no machine: such calls run at once. */
  static get(owner: object, group: string): ApiCallStateMachine | undefined {
    if (!group) return undefined;

    const machines = this.instances.get(owner) ?? new Map<string, ApiCallStateMachine>();
    this.instances.set(owner, machines);
    const machine = machines.get(group) ?? new ApiCallStateMachine();
    machines.set(group, machine);
    return machine;
  }

  /** All machines whose group begins with the text. */
  static gets(owner: object, prefix: string): ApiCallStateMachine[] {
    const machines = [...(this.instances.get(owner) ?? [])];
    return machines.filter(([group]) => group.startsWith(prefix)).map(([, machine]) => machine);
  }

  /** Whether the last finished start was not followed by a finished stop. */
  started = false;
  /** Grows with each finished stop: what was said before one doesn't concern the next start. */
  stopCount = 0;
  /** Whether a new start repeats the operation that runs. */
  startSame: (runningArgs: never[], args: never[]) => boolean = () => true;
  /** Makes one update of two that wait. */
  mergeUpdate: (waitingArgs: never[], args: never[]) => unknown[] = mergeArguments;
  /** The first one runs, the others wait. */
  private readonly operations: Operation[] = [];

  get isStoppingOrStopped(): boolean {
    const [running] = this.operations;
    return running ? running.type === STOP : !this.started;
  }

  async action(type: OperationType, method: Run, args: unknown[]): Promise<unknown> {
    const shared = this.findSharedOperation(type, args);
    if (shared) return shared.result;

    const operation = new Operation(type, args, method);
    this.operations.push(operation);
    if (this.operations.length === 1) void this.run(operation);
    return operation.result;
  }

  private async run(operation: Operation): Promise<void> {
    const { operations } = this;
    const [outcome] = await Promise.allSettled([operation.run()]);
    const hasFailed = outcome.status === "rejected";
    operations.shift();
    if (!hasFailed && operation.type !== UPDATE) this.started = operation.type === START;
    if (!hasFailed && operation.type === STOP) this.stopCount++;
    if (hasFailed && operation.type === START && operations[0]?.type === UPDATE) {
      operations.shift()!.abort("start failed");
    }
    if (operations[0]) void this.run(operations[0]);

    if (hasFailed) operation.reject(outcome.reason);
    else operation.resolve(outcome.value);
  }

  /** The operation whose outcome a new call shares. There is none for a call that gets a turn of its own. */
  private findSharedOperation(type: OperationType, args: unknown[]): Operation | undefined {
    const [running] = this.operations;
    const last = this.operations.at(-1);
    if (!running || !last) {
      if (type === START && this.started) throw new OperationAbort("already started");
      if (type === UPDATE && !this.started) throw new OperationAbort("not started");
      return undefined;
    }
    if (last === running) return joinRunning(type, running);
    if (type === STOP) return this.joinStop(running, last);
    if (type === UPDATE) return this.joinUpdate(last, args);
    this.checkStart(running, last, args);
    return undefined;
  }

  private joinStop(running: Operation, last: Operation): Operation | undefined {
    if (last.type === STOP) return last;

    for (const waiting of this.operations.splice(1)) waiting.abort("keep stop");
    return running.type === STOP ? running : undefined;
  }

  private joinUpdate(last: Operation, args: unknown[]): Operation | undefined {
    if (last.type === STOP) throw new OperationAbort("update not allowed after stop");
    if (last.type === START) return undefined;

    last.args = this.mergeUpdate(last.args as never[], args as never[]);
    return last;
  }

  private checkStart(running: Operation, last: Operation, args: unknown[]): void {
    if (last.type === UPDATE) throw new OperationAbort("start not allowed after update");
    if (last.type === START) throw new OperationAbort("duplicate start");
    if (!this.startSame(running.args as never[], args as never[])) return;

    this.operations.pop();
    last.abort("keep start");
    throw new OperationAbort("already start");
  }
}

function joinRunning(type: OperationType, running: Operation): Operation | undefined {
  if (running.type === STOP) {
    if (type === UPDATE) throw new OperationAbort("update not allowed when stopping");
    return type === STOP ? running : undefined;
  }
  if (type === START) throw new OperationAbort("already start");
  return undefined;
}

/** Leaves the caller's records as they are. */
function mergeArguments(waitingArgs: unknown[], args: unknown[]): unknown[] {
  const merged = deepClone(waitingArgs);
  for (const [index, argument] of args.entries()) {
    const known = merged[index];
    if (argument === undefined) continue;
    merged[index] =
      isPlainObject(known) && isPlainObject(argument) ? deepMerge(known, argument) : argument;
  }
  return merged;
}
