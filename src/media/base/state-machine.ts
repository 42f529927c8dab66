import { Emitter, type EventTable } from "#common";

/** The state of a machine at first, unless it names another. */
export const INIT = "[*]";

/** Besides these, each change emits the new state's name with the state before. */
export interface StateEvents {
  stateChanged: [state: string, previous: string, error?: Error];
}

export interface Transition<Result> {
  /** While the body runs, the state is this with "ing" behind it. */
  action: string;
  /** The states that allow it. None: any state does, and a transition that still runs is aborted. */
  from: readonly string[];
  to: string;
  /** Answers a failure in place of throwing it. */
  ignoreError?: boolean;
  success?: (result: Result) => void;
  fail?: (error: TransitionError) => void;
}

type LenientTransition<Result> = Transition<Result> & { ignoreError: true };

interface RunningTransition {
  readonly action: string;
  readonly source: string;
}

/** The `cause` is what the body threw; there is none when the state did not allow the transition. */
export class TransitionError extends Error {
  override readonly name = "TransitionError";
}

/** An object whose state changes only through declared transitions, one at a time. */
export class StateMachine<Events extends StateEvents & EventTable<Events>> extends Emitter<Events> {
  private running: RunningTransition | undefined;
  private lastResult: unknown;

  constructor(
    private readonly machineName: string,
    private currentState: string = INIT,
  ) {
    super();
  }

  get state(): string {
    return this.currentState;
  }

  /**
   * Runs a transition whose body takes its time. In the target state already, the body does not run
   * and the answer is what the last successful transition brought.
   */
  protected changeState<Result>(
    transition: LenientTransition<Result>,
    body: () => Promise<Result> | Result,
  ): Promise<Result | TransitionError>;
  protected changeState<Result>(
    transition: Transition<Result>,
    body: () => Promise<Result> | Result,
  ): Promise<Result>;
  protected async changeState<Result>(
    transition: Transition<Result>,
    body: () => Promise<Result> | Result,
  ): Promise<Result | TransitionError> {
    if (this.currentState === transition.to) return this.lastResult as Result;
    const refusal = this.findRefusal(transition);
    if (refusal) return answerFailure(transition, refusal);

    const running = this.begin(transition);
    let result: Result;
    try {
      result = await body();
    } catch (error) {
      return this.handleFailure(transition, running, error);
    }
    return this.handleSuccess(transition, running, result);
  }

  /** The same for a body that is done at once. */
  protected changeStateNow<Result>(
    transition: LenientTransition<Result>,
    body: () => Result,
  ): Result | TransitionError;
  protected changeStateNow<Result>(transition: Transition<Result>, body: () => Result): Result;
  protected changeStateNow<Result>(
    transition: Transition<Result>,
    body: () => Result,
  ): Result | TransitionError {
    if (this.currentState === transition.to) return this.lastResult as Result;
    const refusal = this.findRefusal(transition);
    if (refusal) return answerFailure(transition, refusal);

    const running = this.begin(transition);
    let result: Result;
    try {
      result = body();
    } catch (error) {
      return this.handleFailure(transition, running, error);
    }
    return this.handleSuccess(transition, running, result);
  }

  private findRefusal({ action, from, to }: Transition<never>): TransitionError | undefined {
    if (from.length === 0 || from.includes(this.currentState)) return undefined;

    return new TransitionError(
      `${this.machineName} ${action} to ${to} failed: current state ${this.currentState} not from ${from.join("|")}`,
    );
  }

  private begin({ action }: Transition<never>): RunningTransition {
    if (this.running) this.abort(this.running);

    const running = { action, source: this.currentState };
    this.running = running;
    this.setState(`${action}ing`);
    return running;
  }

  private abort({ action, source }: RunningTransition): void {
    this.running = undefined;
    this.setState(source, new Error(`action '${action}' aborted`));
  }

  /** Once aborted, a transition no longer touches the state: by then it belongs to another one. */
  private handleSuccess<Result>(
    transition: Transition<Result>,
    running: RunningTransition,
    result: Result,
  ): Result {
    if (this.running !== running) return result;

    this.running = undefined;
    this.lastResult = result;
    this.setState(transition.to);
    transition.success?.(result);
    return result;
  }

  private handleFailure(
    transition: Transition<never>,
    running: RunningTransition,
    cause: unknown,
  ): TransitionError {
    const { action, from, to } = transition;
    const error = new TransitionError(
      `${this.machineName} ${action} from ${from.join("|")} to ${to} failed: ${String(cause)}`,
      { cause },
    );
    if (this.running === running) {
      this.running = undefined;
      this.setState(running.source, error);
    }
    return answerFailure(transition, error);
  }

  private setState(state: string, error?: Error): void {
    const previous = this.currentState;
    this.currentState = state;
    this.tell(state, previous);
    this.tell("stateChanged", state, previous, error);
  }

  /** `emit` for what all machines tell: by its type it knows only what one of them does. */
  private tell(event: string, ...contents: unknown[]): void {
    this.emit(event as keyof Events, ...(contents as Events[keyof Events]));
  }
}

function answerFailure(transition: Transition<never>, error: TransitionError): TransitionError {
  transition.fail?.(error);
  if (transition.ignoreError) return error;
  throw error;
}
