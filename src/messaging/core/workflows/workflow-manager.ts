import { ChatCore } from "../client-hub.ts";
import type { StepHandler, StepOf, WorkflowData } from "./workflow-contents.ts";
import {
  WORKFLOW_DEFINITIONS,
  type WorkflowName,
  type WorkflowStepDefinition,
} from "./workflow-table.ts";
import { type WorkflowHandler, WorkflowRun, type WorkflowStep } from "./workflow-run.ts";

/**
 * Runs what follows a login, a reconnection or a new message. Modules and plug-ins bring the handlers of
 * the steps; the table says what waits for what.
 */
export class WorkflowManager {
  private static instance?: WorkflowManager;

  static getInstance(): WorkflowManager {
    return (this.instance ??= new WorkflowManager());
  }

  static setInstance(manager: WorkflowManager): void {
    this.instance = manager;
  }

  private readonly workflows = new Map<string, readonly WorkflowStep[]>();
  /** Every run holds the object that was there at its start; a reset marks that one and brings a new one. */
  private cancelToken = { isCancelled: false };

  init(): void {
    for (const [name, definitions] of Object.entries(WORKFLOW_DEFINITIONS)) {
      if (this.workflows.has(name)) continue;

      const order = definitions.toSorted(
        (left, right) => depthOf(left, definitions) - depthOf(right, definitions),
      );
      const steps = order.map((definition, index) => ({
        definition,
        index,
        dependencies: [],
        handler: undefined,
        waitsFor: 0,
      }));
      planSteps(steps);
      this.workflows.set(name, steps);
    }
  }

  /** The first handler of a step stays. */
  registerWorkflowStep<Workflow extends WorkflowName, Step extends StepOf<Workflow>>(
    workflow: Workflow,
    stepId: Step,
    handler: StepHandler<Workflow, Step>,
    context?: unknown,
  ): void {
    const steps = this.workflows.get(workflow);
    const step = steps?.find(({ definition }) => definition.stepId === stepId);
    if (!steps || !step) {
      const text = steps
        ? `Step '${stepId}' not defined in workflow '${workflow}'`
        : `Workflow '${workflow}' not defined in core`;
      ChatCore.ssoLog.debug("registerWorkflowStep", text);
      return;
    }
    if (step.handler) return;

    step.handler = context === undefined ? handler : (handler.bind(context) as WorkflowHandler);
    planSteps(steps);
  }

  /** Resolves when everything that could run has run, also after failures. */
  executeWorkflow<Workflow extends WorkflowName>(
    workflow: Workflow,
    ...data: undefined extends WorkflowData[Workflow] ? [] : [data: WorkflowData[Workflow]]
  ): Promise<void> {
    const steps = this.workflows.get(workflow);
    if (!steps) return Promise.resolve();

    return new WorkflowRun(workflow, steps, data[0], this.cancelToken).start();
  }

  /** Stops all runs from starting further steps. */
  reset(): void {
    this.cancelToken.isCancelled = true;
    this.cancelToken = { isCancelled: false };
  }

  /** Until the next `init` nothing runs and nothing can be registered. */
  destroy(): void {
    this.reset();
    this.workflows.clear();
  }
}

/** All bits, also those of steps that no workflow has. */
const NEVER = -1;

/** How many steps have to end before this one, one after another. */
function depthOf(
  { dependency }: WorkflowStepDefinition,
  definitions: readonly WorkflowStepDefinition[],
): number {
  const depths = definitions
    .filter(({ stepId }) => [dependency].flat().includes(stepId))
    .map((definition) => depthOf(definition, definitions) + 1);
  return Math.max(0, ...depths);
}

/** Works out once, and not for each run, what every step waits for. A set of steps is a number with a bit for each. */
function planSteps(steps: readonly WorkflowStep[]): void {
  for (const step of steps) {
    const { dependency, skipIfDependencyMissing = true } = step.definition;
    step.dependencies = steps.filter(({ definition }) =>
      [dependency].flat().includes(definition.stepId),
    );
    const isAnyMissing = step.dependencies.some(({ handler }) => !handler);
    // A single missing step is nothing to wait for; one of a list is done once its turn has come.
    const waitsForNothing = isAnyMissing && !Array.isArray(dependency);
    if (isAnyMissing && skipIfDependencyMissing) step.waitsFor = NEVER;
    else if (waitsForNothing) step.waitsFor = 0;
    else step.waitsFor = step.dependencies.reduce((mask, { index }) => mask | (1 << index), 0);
  }
}

export const registerWorkflowStep: WorkflowManager["registerWorkflowStep"] = (...registration) =>
  WorkflowManager.getInstance().registerWorkflowStep(...registration);
