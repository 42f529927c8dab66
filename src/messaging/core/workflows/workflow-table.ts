/**
 * The steps of each workflow in the order in which they start. Their handlers come from modules and plug-ins. A
 * step with `skipIfDependencyMissing` unset never starts while a step that it depends on has no handler.
 */
const DEFINITIONS = {
  "sync-server-info-after-login": [
    { stepId: "cloud-config-sync" },
    { stepId: "user-profile-sync" },
    { stepId: "unread-message-sync" },
    { stepId: "friend-and-blacklist-sync" },
    { stepId: "group-list-sync" },
    { stepId: "conversation-list-sync" },
    { stepId: "signaling-message-recover", dependency: "unread-message-sync" },
    {
      stepId: "update-topic-after-unread-sync-finished",
      dependency: ["unread-message-sync"],
    },
    {
      stepId: "conversation-update-after-unread-sync-finished",
      dependency: ["unread-message-sync", "conversation-list-sync"],
    },
    {
      stepId: "conversation-update-after-group-list-sync-finished",
      dependency: ["group-list-sync", "conversation-list-sync"],
    },
    { stepId: "conversation-group-list-sync" },
    {
      stepId: "conversation-group-update",
      dependency: ["conversation-list-sync", "conversation-group-list-sync"],
    },
    { stepId: "quality-report" },
  ],
  "sync-server-info-after-re-online": [
    { stepId: "user-status-update" },
    { stepId: "group-attribute-cache-clear" },
    { stepId: "unread-message-sync", dependency: "c2c-history-message-recover" },
    { stepId: "signaling-message-recover", dependency: "unread-message-sync" },
    { stepId: "conversation-recover" },
    { stepId: "history-message-recover", dependency: "conversation-recover" },
    { stepId: "blacklist-recover" },
    { stepId: "friend-recover" },
    { stepId: "friend-application-list-recover" },
    { stepId: "group-revoked-notice-recover", dependency: "history-message-recover" },
    { stepId: "group-tips-recover", dependency: "history-message-recover" },
    { stepId: "topic-request-info-reset" },
    {
      stepId: "handle-c2c-revoked-message-from-sync-unread",
      dependency: "unread-message-sync",
    },
    { stepId: "handle-group-tips-from-sync-unread", dependency: "unread-message-sync" },
    {
      stepId: "conversation-update-after-unread-sync-finished",
      dependency: ["unread-message-sync", "conversation-recover"],
    },
    {
      stepId: "emit-c2c-message-event",
      dependency: ["unread-message-sync", "conversation-update-after-unread-sync-finished"],
      skipIfDependencyMissing: false,
    },
    { stepId: "c2c-history-message-recover", dependency: "conversation-recover" },
    { stepId: "stream-message-recover" },
  ],
  "receive-c2c-new-message": [
    { stepId: "handle-c2c-new-message" },
    { stepId: "unread-message-sync" },
    {
      stepId: "create-or-update-conversation-by-receive-new-message",
      dependency: "handle-c2c-new-message",
    },
    {
      stepId: "emit-c2c-message-event",
      dependency: [
        "handle-c2c-new-message",
        "create-or-update-conversation-by-receive-new-message",
      ],
      skipIfDependencyMissing: false,
    },
    {
      stepId: "conversation-update-after-unread-sync-finished",
      dependency: ["unread-message-sync"],
    },
  ],
  "receive-group-new-message": [
    { stepId: "handle-group-new-message" },
    {
      stepId: "create-or-update-conversation-by-receive-new-message",
      dependency: "handle-group-new-message",
    },
    { stepId: "update-group-next-sequence", dependency: "handle-group-new-message" },
    { stepId: "update-topic-by-received-new-message", dependency: "handle-group-new-message" },
    {
      stepId: "emit-group-message-event",
      dependency: [
        "handle-group-new-message",
        "create-or-update-conversation-by-receive-new-message",
      ],
      skipIfDependencyMissing: false,
    },
  ],
  "receive-group-tips-notification": [
    { stepId: "handle-group-tips-notification" },
    {
      stepId: "create-or-update-conversation-by-receive-new-message",
      dependency: "handle-group-tips-notification",
    },
    {
      stepId: "emit-group-tips-event",
      dependency: [
        "create-or-update-conversation-by-receive-new-message",
        "handle-group-tips-notification",
      ],
      skipIfDependencyMissing: false,
    },
  ],
} as const;

/**
 * The table is declared `as const`, so identifiers and dependencies survive as literal types. The
 * input and result types of the handlers are worked out from them, and a changed dependency
 * changes what a handler is typed to receive.
 */
export type WorkflowDefinitions = typeof DEFINITIONS;
/**
 * `WorkflowData` is indexed with these names, so a new workflow needs an entry there as well.
 */
export type WorkflowName = keyof WorkflowDefinitions;
/**
 * The steps of all workflows together. One identifier may stand in several, as
 * "unread-message-sync" does, but a handler is registered for one workflow at a time.
 */
export type WorkflowStepId = WorkflowDefinitions[WorkflowName][number]["stepId"];

/**
 * The wider form in which the manager and the runs read a step. A dependency must stand in the
 * same workflow, which this type doesn't check: a step from elsewhere isn't found when the plan is
 * made. Dependencies must not form a circle either, as working out their depth would never end.
 */
export interface WorkflowStepDefinition {
  readonly stepId: WorkflowStepId;
  /**
   * The form decides the input: a single identifier hands on that step's result itself, a list
   * hands on an object by identifier, even with one entry as in
   * "update-topic-after-unread-sync-finished".
   */
  readonly dependency?: WorkflowStepId | readonly WorkflowStepId[];
  /**
   * Unset means true. With false, a listed step without a handler counts as complete when its turn
   * comes, and its result is undefined. That turn may never come: if "handle-c2c-new-message" has
   * no handler, the conversation update that depends on it never starts, and so neither does
   * "emit-c2c-message-event".
   */
  readonly skipIfDependencyMissing?: boolean;
}

/**
 * Each step takes one bit of a 32-bit number in a run, so a workflow can't grow freely. The
 * longest has 18 steps; with 31, `1 << 31` is negative and the check for skipped steps no longer
 * works.
 */
export const WORKFLOW_DEFINITIONS: Record<WorkflowName, readonly WorkflowStepDefinition[]> =
  DEFINITIONS;

/** "unread-message-sync" is known as `UNREAD_MESSAGE_SYNC`. */
type ConstantName<Id extends string> = Id extends `${infer Word}-${infer Rest}`
  ? `${Uppercase<Word>}_${ConstantName<Rest>}`
  : Uppercase<Id>;
/**
 * The value type stays the exact identifier, so `WORKFLOW_STEP.FRIEND_RECOVER` is "friend-recover"
 * to the compiler and selects the right handler type.
 */
type Constants<Id extends string> = { readonly [Item in Id as ConstantName<Item>]: Item };

/**
 * `Object.keys` is typed as plain strings; the cast brings the names back.
 */
export const WORKFLOW_NAME = nameConstants(Object.keys(DEFINITIONS) as WorkflowName[]);
/**
 * A step that several workflows share comes up more than once in the flattened list. Its entries
 * are equal, so they fall together into one constant.
 */
export const WORKFLOW_STEP = {
  ...nameConstants(
    Object.values(WORKFLOW_DEFINITIONS).flatMap((steps) => steps.map(({ stepId }) => stepId)),
  ),
  // Names that plug-ins may know: another one for a step above, and two that no workflow has any more.
  UPDATE_TOPIC_BY_RECEIVE_NEW_MESSAGE: "update-topic-by-received-new-message",
  HANDLE_NEW_MESSAGE: "handle-new-message",
  HANDLE_CONVERSATION_PROFILE_UPDATED: "handle-conversation-profile-updated",
} as const;

/**
 * Does at run time what `ConstantName` does for types. The cast hides any difference between the
 * two, so they must change together.
 */
function nameConstants<Id extends string>(ids: readonly Id[]): Constants<Id> {
  return Object.fromEntries(
    ids.map((id) => [id.toUpperCase().replaceAll("-", "_"), id]),
  ) as Constants<Id>;
}
