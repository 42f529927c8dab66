export const WORKFLOW_NAME = {
  SYNC_SERVER_INFO_AFTER_LOGIN: "sync-server-info-after-login",
  SYNC_SERVER_INFO_AFTER_RE_ONLINE: "sync-server-info-after-re-online",
  RECEIVE_C2C_NEW_MESSAGE: "receive-c2c-new-message",
  RECEIVE_GROUP_NEW_MESSAGE: "receive-group-new-message",
  RECEIVE_GROUP_TIPS_NOTIFICATION: "receive-group-tips-notification",
} as const;

export type WorkflowName = (typeof WORKFLOW_NAME)[keyof typeof WORKFLOW_NAME];

export const WORKFLOW_STEP = {
  CLOUD_CONFIG_SYNC: "cloud-config-sync",
  USER_PROFILE_SYNC: "user-profile-sync",
  UNREAD_MESSAGE_SYNC: "unread-message-sync",
  FRIEND_AND_BLACKLIST_SYNC: "friend-and-blacklist-sync",
  GROUP_LIST_SYNC: "group-list-sync",
  CONVERSATION_LIST_SYNC: "conversation-list-sync",
  SIGNALING_MESSAGE_RECOVER: "signaling-message-recover",
  UPDATE_TOPIC_AFTER_UNREAD_SYNC_FINISHED: "update-topic-after-unread-sync-finished",
  CONVERSATION_UPDATE_AFTER_UNREAD_SYNC_FINISHED: "conversation-update-after-unread-sync-finished",
  CONVERSATION_UPDATE_AFTER_GROUP_LIST_SYNC_FINISHED:
    "conversation-update-after-group-list-sync-finished",
  CONVERSATION_GROUP_LIST_SYNC: "conversation-group-list-sync",
  CONVERSATION_GROUP_UPDATE: "conversation-group-update",
  QUALITY_REPORT: "quality-report",
  USER_STATUS_UPDATE: "user-status-update",
  GROUP_ATTRIBUTE_CACHE_CLEAR: "group-attribute-cache-clear",
  CONVERSATION_RECOVER: "conversation-recover",
  HISTORY_MESSAGE_RECOVER: "history-message-recover",
  BLACKLIST_RECOVER: "blacklist-recover",
  FRIEND_RECOVER: "friend-recover",
  FRIEND_APPLICATION_LIST_RECOVER: "friend-application-list-recover",
  GROUP_REVOKED_NOTICE_RECOVER: "group-revoked-notice-recover",
  GROUP_TIPS_RECOVER: "group-tips-recover",
  TOPIC_REQUEST_INFO_RESET: "topic-request-info-reset",
  HANDLE_C2C_REVOKED_MESSAGE_FROM_SYNC_UNREAD: "handle-c2c-revoked-message-from-sync-unread",
  HANDLE_GROUP_TIPS_FROM_SYNC_UNREAD: "handle-group-tips-from-sync-unread",
  EMIT_C2C_MESSAGE_EVENT: "emit-c2c-message-event",
  C2C_HISTORY_MESSAGE_RECOVER: "c2c-history-message-recover",
  STREAM_MESSAGE_RECOVER: "stream-message-recover",
  HANDLE_C2C_NEW_MESSAGE: "handle-c2c-new-message",
  CREATE_OR_UPDATE_CONVERSATION_BY_RECEIVE_NEW_MESSAGE:
    "create-or-update-conversation-by-receive-new-message",
  HANDLE_GROUP_NEW_MESSAGE: "handle-group-new-message",
  UPDATE_GROUP_NEXT_SEQUENCE: "update-group-next-sequence",
  UPDATE_TOPIC_BY_RECEIVE_NEW_MESSAGE: "update-topic-by-received-new-message",
  EMIT_GROUP_MESSAGE_EVENT: "emit-group-message-event",
  HANDLE_GROUP_TIPS_NOTIFICATION: "handle-group-tips-notification",
  EMIT_GROUP_TIPS_EVENT: "emit-group-tips-event",
  HANDLE_NEW_MESSAGE: "handle-new-message",
  HANDLE_CONVERSATION_PROFILE_UPDATED: "handle-conversation-profile-updated",
} as const;

export type WorkflowStepId = (typeof WORKFLOW_STEP)[keyof typeof WORKFLOW_STEP];

export interface WorkflowStepDefinition {
  readonly stepId: WorkflowStepId;
  readonly dependency?: WorkflowStepId | readonly WorkflowStepId[];
  /** True unless given: the step never starts while a step that it depends on has no handler. */
  readonly skipIfDependencyMissing?: boolean;
}

const STEP = WORKFLOW_STEP;

/** The steps of each workflow in the order in which they start. Their handlers come from modules and plug-ins. */
export const WORKFLOW_DEFINITIONS: Record<WorkflowName, readonly WorkflowStepDefinition[]> = {
  [WORKFLOW_NAME.SYNC_SERVER_INFO_AFTER_LOGIN]: [
    { stepId: STEP.CLOUD_CONFIG_SYNC },
    { stepId: STEP.USER_PROFILE_SYNC },
    { stepId: STEP.UNREAD_MESSAGE_SYNC },
    { stepId: STEP.FRIEND_AND_BLACKLIST_SYNC },
    { stepId: STEP.GROUP_LIST_SYNC },
    { stepId: STEP.CONVERSATION_LIST_SYNC },
    { stepId: STEP.SIGNALING_MESSAGE_RECOVER, dependency: STEP.UNREAD_MESSAGE_SYNC },
    {
      stepId: STEP.UPDATE_TOPIC_AFTER_UNREAD_SYNC_FINISHED,
      dependency: [STEP.UNREAD_MESSAGE_SYNC],
    },
    {
      stepId: STEP.CONVERSATION_UPDATE_AFTER_UNREAD_SYNC_FINISHED,
      dependency: [STEP.UNREAD_MESSAGE_SYNC, STEP.CONVERSATION_LIST_SYNC],
    },
    {
      stepId: STEP.CONVERSATION_UPDATE_AFTER_GROUP_LIST_SYNC_FINISHED,
      dependency: [STEP.GROUP_LIST_SYNC, STEP.CONVERSATION_LIST_SYNC],
    },
    { stepId: STEP.CONVERSATION_GROUP_LIST_SYNC },
    {
      stepId: STEP.CONVERSATION_GROUP_UPDATE,
      dependency: [STEP.CONVERSATION_LIST_SYNC, STEP.CONVERSATION_GROUP_LIST_SYNC],
    },
    { stepId: STEP.QUALITY_REPORT },
  ],
  [WORKFLOW_NAME.SYNC_SERVER_INFO_AFTER_RE_ONLINE]: [
    { stepId: STEP.USER_STATUS_UPDATE },
    { stepId: STEP.GROUP_ATTRIBUTE_CACHE_CLEAR },
    { stepId: STEP.UNREAD_MESSAGE_SYNC, dependency: STEP.C2C_HISTORY_MESSAGE_RECOVER },
    { stepId: STEP.CONVERSATION_RECOVER },
    { stepId: STEP.HISTORY_MESSAGE_RECOVER, dependency: STEP.CONVERSATION_RECOVER },
    { stepId: STEP.BLACKLIST_RECOVER },
    { stepId: STEP.FRIEND_RECOVER },
    { stepId: STEP.FRIEND_APPLICATION_LIST_RECOVER },
    { stepId: STEP.GROUP_REVOKED_NOTICE_RECOVER, dependency: STEP.HISTORY_MESSAGE_RECOVER },
    { stepId: STEP.GROUP_TIPS_RECOVER, dependency: STEP.HISTORY_MESSAGE_RECOVER },
    { stepId: STEP.TOPIC_REQUEST_INFO_RESET },
    {
      stepId: STEP.HANDLE_C2C_REVOKED_MESSAGE_FROM_SYNC_UNREAD,
      dependency: STEP.UNREAD_MESSAGE_SYNC,
    },
    { stepId: STEP.HANDLE_GROUP_TIPS_FROM_SYNC_UNREAD, dependency: STEP.UNREAD_MESSAGE_SYNC },
    {
      stepId: STEP.CONVERSATION_UPDATE_AFTER_UNREAD_SYNC_FINISHED,
      dependency: [STEP.UNREAD_MESSAGE_SYNC, STEP.CONVERSATION_RECOVER],
    },
    {
      stepId: STEP.EMIT_C2C_MESSAGE_EVENT,
      dependency: [STEP.UNREAD_MESSAGE_SYNC, STEP.CONVERSATION_UPDATE_AFTER_UNREAD_SYNC_FINISHED],
      skipIfDependencyMissing: false,
    },
    { stepId: STEP.C2C_HISTORY_MESSAGE_RECOVER, dependency: STEP.CONVERSATION_RECOVER },
    { stepId: STEP.STREAM_MESSAGE_RECOVER },
  ],
  [WORKFLOW_NAME.RECEIVE_C2C_NEW_MESSAGE]: [
    { stepId: STEP.HANDLE_C2C_NEW_MESSAGE },
    { stepId: STEP.UNREAD_MESSAGE_SYNC },
    {
      stepId: STEP.CREATE_OR_UPDATE_CONVERSATION_BY_RECEIVE_NEW_MESSAGE,
      dependency: STEP.HANDLE_C2C_NEW_MESSAGE,
    },
    {
      stepId: STEP.EMIT_C2C_MESSAGE_EVENT,
      dependency: [
        STEP.HANDLE_C2C_NEW_MESSAGE,
        STEP.CREATE_OR_UPDATE_CONVERSATION_BY_RECEIVE_NEW_MESSAGE,
      ],
      skipIfDependencyMissing: false,
    },
    {
      stepId: STEP.CONVERSATION_UPDATE_AFTER_UNREAD_SYNC_FINISHED,
      dependency: [STEP.UNREAD_MESSAGE_SYNC],
    },
  ],
  [WORKFLOW_NAME.RECEIVE_GROUP_NEW_MESSAGE]: [
    { stepId: STEP.HANDLE_GROUP_NEW_MESSAGE },
    {
      stepId: STEP.CREATE_OR_UPDATE_CONVERSATION_BY_RECEIVE_NEW_MESSAGE,
      dependency: STEP.HANDLE_GROUP_NEW_MESSAGE,
    },
    { stepId: STEP.UPDATE_GROUP_NEXT_SEQUENCE, dependency: STEP.HANDLE_GROUP_NEW_MESSAGE },
    { stepId: STEP.UPDATE_TOPIC_BY_RECEIVE_NEW_MESSAGE, dependency: STEP.HANDLE_GROUP_NEW_MESSAGE },
    {
      stepId: STEP.EMIT_GROUP_MESSAGE_EVENT,
      dependency: [
        STEP.HANDLE_GROUP_NEW_MESSAGE,
        STEP.CREATE_OR_UPDATE_CONVERSATION_BY_RECEIVE_NEW_MESSAGE,
      ],
      skipIfDependencyMissing: false,
    },
  ],
  [WORKFLOW_NAME.RECEIVE_GROUP_TIPS_NOTIFICATION]: [
    { stepId: STEP.HANDLE_GROUP_TIPS_NOTIFICATION },
    {
      stepId: STEP.CREATE_OR_UPDATE_CONVERSATION_BY_RECEIVE_NEW_MESSAGE,
      dependency: STEP.HANDLE_GROUP_TIPS_NOTIFICATION,
    },
    {
      stepId: STEP.EMIT_GROUP_TIPS_EVENT,
      dependency: [
        STEP.CREATE_OR_UPDATE_CONVERSATION_BY_RECEIVE_NEW_MESSAGE,
        STEP.HANDLE_GROUP_TIPS_NOTIFICATION,
      ],
      skipIfDependencyMissing: false,
    },
  ],
};
