import { ChatCore } from "../client-hub.ts";
import { toChatError } from "../errors/operation-failure.ts";
import { safeStringify } from "../utils/safe-json.ts";
import type { WorkflowName, WorkflowStepDefinition } from "./workflow-table.ts";

/** A handler is stored without its types; its step fixes what it is called with. */
export type WorkflowHandler = (input: never) => unknown;

export interface WorkflowStep {
  readonly definition: WorkflowStepDefinition;
  readonly index: number;
  dependencies: readonly WorkflowStep[];
  handler?: WorkflowHandler;
  /** The steps that must be complete before this one, one bit each. */
  waitsFor: number;
}

const FINISHED = Promise.resolve();

/**
 * One run of a workflow. Every received message takes this way, so a run whose handlers answer at once
 * ends within `start`: promises and log lines come only with handlers that wait and with somebody who reads.
 */
export class WorkflowRun {
  private readonly results: unknown[];
  /** One bit for each step that has been started, and for each that has ended well. */
  private started = 0;
  private completed = 0;
  private runningCount = 0;
  private hasFailed = false;
  private isFinished = false;
  private resolve?: () => void;
  private readonly isLogged = ChatCore.ssoLog.isDebugOn();

  constructor(
    private readonly name: WorkflowName,
    private readonly steps: readonly WorkflowStep[],
    private readonly data: unknown,
    private readonly cancelToken: { readonly isCancelled: boolean },
  ) {
    this.results = Array(steps.length);
  }

  start(): Promise<void> {
    if (this.isLogged) this.logRun(`Started execution at ${now()}`);
    this.advance();
    return this.isFinished ? FINISHED : new Promise((resolve) => (this.resolve = resolve));
  }

  /** Starts all that wait for nothing any more. None stands before those that it waits for: one pass finds them all. */
  private advance(): void {
    for (let index = 0; index < this.steps.length && !this.cancelToken.isCancelled; index++) {
      const step = this.steps[index];
      const isStarted = (this.started & (1 << index)) !== 0;
      if (!isStarted && (this.completed & step.waitsFor) === step.waitsFor) this.runStep(step);
    }
    if (this.runningCount === 0 || this.cancelToken.isCancelled) this.finish();
  }

  private runStep(step: WorkflowStep): void {
    const { handler, index } = step;
    this.started |= 1 << index;
    if (!handler) {
      this.completed |= 1 << index;
      return;
    }

    const startTime = this.isLogged ? Date.now() : 0;
    if (this.isLogged) this.logStep(step, `started at ${now()}`);
    try {
      const result = handler({ data: this.data, result: this.gatherResults(step) } as never);
      if (isPromise(result)) this.waitFor(result, step, startTime);
      else this.complete(step, result, startTime);
    } catch (error) {
      this.fail(step, error, startTime);
    }
  }

  private waitFor(promise: Promise<unknown>, step: WorkflowStep, startTime: number): void {
    this.runningCount++;
    const settle = (end: () => void) => {
      this.runningCount--;
      end();
      if (!this.isFinished) this.advance();
    };
    promise.then(
      (result) => settle(() => this.complete(step, result, startTime)),
      (error: unknown) => settle(() => this.fail(step, error, startTime)),
    );
  }

  private complete(step: WorkflowStep, result: unknown, startTime: number): void {
    this.results[step.index] = result;
    this.completed |= 1 << step.index;
    if (this.isLogged) {
      this.logStep(step, `completed successfully at ${now()} (${Date.now() - startTime}ms)`);
    }
  }

  /** What depends on a failed step never starts; the other steps go on. */
  private fail(step: WorkflowStep, error: unknown, startTime: number): void {
    const { stepId } = step.definition;
    const functionName = `[Workflow].${this.name}.${stepId}`;
    const details = { error: toChatError(functionName, error) };
    const text = details.error.errorMessage || `${functionName} failed`;
    ChatCore.ssoLog.error(functionName, text, details);
    if (this.isLogged) {
      const duration = Date.now() - startTime;
      this.logStep(step, `failed at ${now()} (${duration}ms) ${safeStringify(error)}`);
    }
    if (this.hasFailed) return;

    this.hasFailed = true;
    const failure = `[Workflow ${this.name}] Failed execution at ${now()}`;
    ChatCore.ssoLog.error("executeWorkflow", failure, details);
  }

  private finish(): void {
    this.isFinished = true;
    if (this.isLogged && !this.hasFailed) {
      if (this.started !== (1 << this.steps.length) - 1) {
        const text = `Workflow ${this.name} completed with some steps skipped due to dependency failures`;
        ChatCore.ssoLog.debug("executeWorkflow", text);
      }
      this.logRun(`Completed execution at ${now()}`);
    }
    this.resolve?.();
  }

  private gatherResults({ definition, dependencies }: WorkflowStep): unknown {
    const { dependency } = definition;
    if (!dependency) return null;
    if (typeof dependency === "string") return this.results[dependencies[0].index];

    const results: Record<string, unknown> = {};
    for (let place = 0; place < dependencies.length; place++) {
      const { definition: other, index } = dependencies[place];
      results[other.stepId] = this.results[index];
    }
    return results;
  }

  private logRun(text: string): void {
    ChatCore.ssoLog.debug("executeWorkflow", `[Workflow ${this.name}] ${text}`);
  }

  private logStep({ definition: { stepId } }: WorkflowStep, text: string): void {
    ChatCore.ssoLog.debug("_executeWorkflowStep", `[Workflow ${this.name}] Step ${stepId} ${text}`);
  }
}

function now(): string {
  return new Date().toISOString();
}

function isPromise(value: unknown): value is Promise<unknown> {
  return typeof (value as Promise<unknown> | null | undefined)?.then === "function";
}
