import { ChatCore } from "../client-hub.ts";
import { toChatError } from "../errors/operation-failure.ts";
import { safeStringify } from "../utils/safe-json.ts";
import type { WorkflowName, WorkflowStepDefinition } from "./workflow-table.ts";

/** A handler is stored without its types; its step fixes what it is called with. */
export type WorkflowHandler = (input: never) => unknown;

export interface WorkflowStep {
  readonly definition: WorkflowStepDefinition;
  handler?: WorkflowHandler;
  /** The steps that must be complete before this one, one bit each. */
  waitsFor: number;
  /** False while a step that it needs has no handler. */
  canStart: boolean;
}

const FINISHED = Promise.resolve();

/**
 * One run of a workflow. Every received message takes this way, so a run whose handlers answer at once
 * ends within `start`: promises and log lines come only with handlers that wait and with somebody who reads.
 */
export class WorkflowRun {
  private readonly results: unknown[] = [];
  /** Steps that have ended well, in this order. Those from `handledCount` on may still let others start. */
  private readonly ended: number[] = [];
  private handledCount = 0;
  private completed = 0;
  private pending: number;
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
    this.pending = (1 << steps.length) - 1;
  }

  start(): Promise<void> {
    if (this.isLogged) this.logRun(`Started execution at ${now()}`);
    this.startSteps();
    this.advance();
    return this.isFinished ? FINISHED : new Promise((resolve) => (this.resolve = resolve));
  }

  private advance(): void {
    while (this.handledCount < this.ended.length) {
      this.completed |= 1 << this.ended[this.handledCount++];
      this.startSteps();
    }
    if (this.runningCount === 0 || this.cancelToken.isCancelled) this.finish();
  }

  /** Starts everything that waits for nothing any more, in the order of the table. */
  private startSteps(): void {
    for (let index = 0; index < this.steps.length; index++) {
      if (this.cancelToken.isCancelled) return;

      const { canStart, waitsFor } = this.steps[index];
      const isPending = (this.pending & (1 << index)) !== 0;
      if (isPending && canStart && (this.completed & waitsFor) === waitsFor) this.runStep(index);
    }
  }

  private runStep(index: number): void {
    this.pending &= ~(1 << index);
    const { handler, definition } = this.steps[index];
    if (!handler) {
      this.ended.push(index);
      return;
    }

    const startTime = this.isLogged ? Date.now() : 0;
    if (this.isLogged) this.logStep(index, `started at ${now()}`);
    try {
      const input = { data: this.data, result: this.gatherResults(definition.dependency) };
      const result = handler(input as never);
      if (isPromise(result)) this.waitFor(result, index, startTime);
      else this.complete(index, result, startTime);
    } catch (error) {
      this.fail(index, error, startTime);
    }
  }

  private waitFor(promise: Promise<unknown>, index: number, startTime: number): void {
    this.runningCount++;
    const settle = (end: () => void) => {
      this.runningCount--;
      end();
      if (!this.isFinished) this.advance();
    };
    promise.then(
      (result) => settle(() => this.complete(index, result, startTime)),
      (error: unknown) => settle(() => this.fail(index, error, startTime)),
    );
  }

  private complete(index: number, result: unknown, startTime: number): void {
    this.results[index] = result;
    this.ended.push(index);
    if (this.isLogged) {
      this.logStep(index, `completed successfully at ${now()} (${Date.now() - startTime}ms)`);
    }
  }

  /** What depends on a failed step never starts; the other steps go on. */
  private fail(index: number, error: unknown, startTime: number): void {
    const { stepId } = this.steps[index].definition;
    const functionName = `[Workflow].${this.name}.${stepId}`;
    const details = { error: toChatError(functionName, error) };
    const text = details.error.errorMessage || `${functionName} failed`;
    ChatCore.ssoLog.error(functionName, text, details);
    if (this.isLogged) {
      const duration = Date.now() - startTime;
      this.logStep(index, `failed at ${now()} (${duration}ms) ${safeStringify(error)}`);
    }
    if (this.hasFailed) return;

    this.hasFailed = true;
    const failure = `[Workflow ${this.name}] Failed execution at ${now()}`;
    ChatCore.ssoLog.error("executeWorkflow", failure, details);
  }

  private finish(): void {
    this.isFinished = true;
    if (this.isLogged && !this.hasFailed) {
      if (this.pending !== 0) {
        const text = `Workflow ${this.name} completed with some steps skipped due to dependency failures`;
        ChatCore.ssoLog.debug("executeWorkflow", text);
      }
      this.logRun(`Completed execution at ${now()}`);
    }
    this.resolve?.();
  }

  private gatherResults(dependency: WorkflowStepDefinition["dependency"]): unknown {
    if (!dependency) return null;
    if (typeof dependency === "string") return this.resultOf(dependency);

    const results: Record<string, unknown> = {};
    for (const stepId of dependency) results[stepId] = this.resultOf(stepId);
    return results;
  }

  private resultOf(stepId: string): unknown {
    for (let index = 0; index < this.steps.length; index++) {
      if (this.steps[index].definition.stepId === stepId) return this.results[index];
    }
    return undefined;
  }

  private logRun(text: string): void {
    ChatCore.ssoLog.debug("executeWorkflow", `[Workflow ${this.name}] ${text}`);
  }

  private logStep(index: number, text: string): void {
    const { stepId } = this.steps[index].definition;
    ChatCore.ssoLog.debug("_executeWorkflowStep", `[Workflow ${this.name}] Step ${stepId} ${text}`);
  }
}

function now(): string {
  return new Date().toISOString();
}

function isPromise(value: unknown): value is Promise<unknown> {
  return typeof (value as Promise<unknown> | null | undefined)?.then === "function";
}
