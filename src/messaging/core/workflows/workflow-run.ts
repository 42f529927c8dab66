import { ChatCore } from "../client-hub.ts";
import { toChatError } from "../errors/operation-failure.ts";
import { safeStringify } from "../utils/safe-json.ts";
import type { WorkflowName, WorkflowStepDefinition } from "./workflow-table.ts";

/** A handler is stored without its types; its step fixes what it is called with. */
export type WorkflowHandler = (input: never) => unknown;

export interface WorkflowStep {
  readonly definition: WorkflowStepDefinition;
  readonly index: number;
  handler?: WorkflowHandler;
  /** The steps that must be complete before this one, one bit each. */
  waitsFor: number;
  dependencies: readonly WorkflowStep[];
  /** Those that may start when this one is complete. */
  followers: readonly WorkflowStep[];
}

const FINISHED = Promise.resolve();

/**
 * One run of a workflow. Every received message takes this way, so a run whose handlers answer at once
 * ends within `start`: promises and log lines come only with handlers that wait and with somebody who reads.
 */
export class WorkflowRun {
  private readonly results: unknown[];
  /** Steps that have ended well, in this order. Those from `handledCount` on may still let others start. */
  private readonly ended: WorkflowStep[] = [];
  private handledCount = 0;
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
    this.startSteps(this.steps);
    this.advance();
    return this.isFinished ? FINISHED : new Promise((resolve) => (this.resolve = resolve));
  }

  private advance(): void {
    while (this.handledCount < this.ended.length) {
      const { index, followers } = this.ended[this.handledCount++];
      this.completed |= 1 << index;
      this.startSteps(followers);
    }
    if (this.runningCount === 0 || this.cancelToken.isCancelled) this.finish();
  }

  /** Starts those that wait for nothing any more, in the order of the table. */
  private startSteps(steps: readonly WorkflowStep[]): void {
    for (let index = 0; index < steps.length; index++) {
      const step = steps[index];
      const isReady = (this.completed & step.waitsFor) === step.waitsFor;
      if (isReady && !this.cancelToken.isCancelled) this.runStep(step);
    }
  }

  private runStep(step: WorkflowStep): void {
    const { handler } = step;
    if (!handler) {
      this.ended.push(step);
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
    this.ended.push(step);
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
      if (this.ended.length < this.steps.length) {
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
    for (const {
      definition: { stepId },
      index,
    } of dependencies) {
      results[stepId] = this.results[index];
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
