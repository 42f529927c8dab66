/*
 * Runs the real workflow table with small handlers and looks at which steps start, in what order
 * and with what input. `register` wraps each handler so that its step is noted in `started`, and
 * `execute` begins a run on the manager that is new for each test. The cases cover steps without
 * handlers, failures, immediate answers and a reset.
 */
import { beforeEach, expect, test, vi } from "vitest";

import { ChatCore } from "../client-hub.ts";
import { SSOLogModule } from "../report-log/report-log.ts";
import { type WorkflowHandler } from "./workflow-run.ts";
import { WorkflowManager } from "./workflow-manager.ts";
import { WORKFLOW_NAME, WORKFLOW_STEP as STEP, type WorkflowStepId } from "./workflow-table.ts";

const { SYNC_SERVER_INFO_AFTER_RE_ONLINE, RECEIVE_C2C_NEW_MESSAGE } = WORKFLOW_NAME;
/**
 * In the order of the table, which isn't quite the order of starting. The first test takes the
 * steps out of this list by position, so both must change together.
 */
const RECEIVE_STEPS = [
  STEP.HANDLE_C2C_NEW_MESSAGE,
  STEP.UNREAD_MESSAGE_SYNC,
  STEP.CREATE_OR_UPDATE_CONVERSATION_BY_RECEIVE_NEW_MESSAGE,
  STEP.EMIT_C2C_MESSAGE_EVENT,
  STEP.CONVERSATION_UPDATE_AFTER_UNREAD_SYNC_FINISHED,
] as const;

let manager: WorkflowManager;
let started: string[];

beforeEach(() => {
  // The log must be there before anything is executed, as a run asks it on creation whether debug
  // lines are wanted.
  ChatCore.ssoLog = new SSOLogModule();
  ChatCore.ssoLog.setLogLevel(4);
  // A step keeps its first handler, so a shared manager would go on calling those of an earlier
  // test.
  manager = new WorkflowManager();
  manager.init();
  started = [];
});

function register(
  workflow: (typeof WORKFLOW_NAME)[keyof typeof WORKFLOW_NAME],
  stepId: WorkflowStepId,
  work: WorkflowHandler = () => stepId,
): void {
  const handler = (input: never) => {
    // Noted before the work is done, so a step that throws or rejects counts as started too.
    started.push(stepId);
    return work(input);
  };
  manager.registerWorkflowStep(workflow, stepId, handler as never);
}

/** The table's steps run here with stand-ins for what they really get. */
function execute(
  workflow: typeof RECEIVE_C2C_NEW_MESSAGE | typeof SYNC_SERVER_INFO_AFTER_RE_ONLINE,
  data?: unknown,
): Promise<void> {
  return manager.executeWorkflow(workflow, data as never);
}

test.each([
  ["at once", (stepId: string) => stepId],
  ["later", (stepId: string) => Promise.resolve(stepId)],
])(
  "steps that answer %s run in the order of the table and get what they wait for",
  async (_, answer) => {
    const inputs = new Map<string, unknown>();
    for (const stepId of RECEIVE_STEPS) {
      register(RECEIVE_C2C_NEW_MESSAGE, stepId, (input) => {
        inputs.set(stepId, input);
        return answer(stepId);
      });
    }
    await execute(RECEIVE_C2C_NEW_MESSAGE, "the message");

    const [handle, sync, update, emit, updateAfterSync] = RECEIVE_STEPS;
    // The update after the sync comes last in the table but waits for one level of steps, while
    // the event waits for two: handling, then the conversation update. `init` sorts by that depth,
    // so the two change places.
    expect(started).toEqual([handle, sync, update, updateAfterSync, emit]);
    expect(inputs.get(handle)).toEqual({ data: "the message", result: null });
    expect(inputs.get(update)).toEqual({ data: "the message", result: handle });
    expect(inputs.get(emit)).toEqual({
      data: "the message",
      result: { [handle]: handle, [update]: update },
    });
  },
);

test("a message is handled completely before the call returns", () => {
  for (const stepId of RECEIVE_STEPS) register(RECEIVE_C2C_NEW_MESSAGE, stepId);
  // Deliberately not awaited: all five steps must have started by the next line, which fails as
  // soon as a promise comes between two of them.
  void execute(RECEIVE_C2C_NEW_MESSAGE);
  expect(started).toHaveLength(RECEIVE_STEPS.length);
});

test("a step without a handler holds others back only where the table says so", async () => {
  register(RECEIVE_C2C_NEW_MESSAGE, STEP.HANDLE_C2C_NEW_MESSAGE);
  register(RECEIVE_C2C_NEW_MESSAGE, STEP.EMIT_C2C_MESSAGE_EVENT);
  // Its list names the unread sync, which has no handler here, so it never starts. The event also
  // depends on a step without a handler, the conversation update, but has
  // `skipIfDependencyMissing: false`; that step counts as complete once the message is handled.
  register(RECEIVE_C2C_NEW_MESSAGE, STEP.CONVERSATION_UPDATE_AFTER_UNREAD_SYNC_FINISHED);
  await execute(RECEIVE_C2C_NEW_MESSAGE);
  expect(started).toEqual([STEP.HANDLE_C2C_NEW_MESSAGE, STEP.EMIT_C2C_MESSAGE_EVENT]);
});

test("after a failure everything runs that doesn't depend on it", async () => {
  const logError = vi.spyOn(ChatCore.ssoLog as SSOLogModule, "error");
  register(SYNC_SERVER_INFO_AFTER_RE_ONLINE, STEP.CONVERSATION_RECOVER, () =>
    Promise.reject({ errorCode: 2801, errorInfo: "NETWORK_TIMEOUT" }),
  );
  const independent = [STEP.USER_STATUS_UPDATE, STEP.FRIEND_RECOVER];
  // The first two wait for the failed step directly, the sync for the second of them, and the
  // event for the sync. The event stays out although it tolerates missing handlers, because a
  // failed step is never marked complete.
  const dependent = [
    STEP.HISTORY_MESSAGE_RECOVER,
    STEP.C2C_HISTORY_MESSAGE_RECOVER,
    STEP.UNREAD_MESSAGE_SYNC,
    STEP.EMIT_C2C_MESSAGE_EVENT,
  ];
  for (const stepId of [...independent, ...dependent]) {
    register(SYNC_SERVER_INFO_AFTER_RE_ONLINE, stepId);
  }
  await execute(SYNC_SERVER_INFO_AFTER_RE_ONLINE);

  // Sorted on both sides, since what matters here is which steps ran and not when.
  expect(started.toSorted()).toEqual([STEP.CONVERSATION_RECOVER, ...independent].toSorted());
  expect(logError).toHaveBeenCalledWith(
    "[Workflow].sync-server-info-after-re-online.conversation-recover",
    "NETWORK_TIMEOUT",
    { error: expect.objectContaining({ code: 2801 }) },
  );
});

test("a reset stops every run that is under way, not only the latest", async () => {
  // Keeps both runs waiting in their first step until the test lets them go.
  const releases: (() => void)[] = [];
  register(
    RECEIVE_C2C_NEW_MESSAGE,
    STEP.HANDLE_C2C_NEW_MESSAGE,
    () => new Promise<void>((resolve) => releases.push(resolve)),
  );
  register(RECEIVE_C2C_NEW_MESSAGE, STEP.EMIT_C2C_MESSAGE_EVENT);
  const runs = [1, 2].map(() => execute(RECEIVE_C2C_NEW_MESSAGE));
  // Both runs hold the same token, so one reset marks it for the two. They end when their pending
  // handler settles, which is why the promises are released before the runs are awaited.
  manager.reset();
  releases.forEach((release) => release());
  await Promise.all(runs);
  expect(started).toEqual([STEP.HANDLE_C2C_NEW_MESSAGE, STEP.HANDLE_C2C_NEW_MESSAGE]);
});
