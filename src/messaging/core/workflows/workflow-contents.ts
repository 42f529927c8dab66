import type { ConversationItem } from "../../conversations/chat-conversation.ts";
import type { ChatMessage } from "../../messages/chat-message.ts";
import type { ReceivedMessages } from "../../messages/receiving/received-news.ts";
import type { UnreadSyncResult } from "../../messages/receiving/unread-sync.ts";
import type { GroupMessageRecord } from "../../protocol/index.ts";
import type { ConversationUpdateEntry, GroupProfile } from "../../records.ts";
import type { PushedItem } from "../events/inner-event-contents.ts";
import type { WorkflowDefinitions, WorkflowName, WorkflowStepId } from "./workflow-table.ts";

/** What each workflow is started with. */
export interface WorkflowData {
  "sync-server-info-after-login": undefined;
  /** The user's status as the new log-in found it. */
  "sync-server-info-after-re-online": {
    readonly customStatus?: string;
    readonly statusType?: number;
  };
  "receive-c2c-new-message": PushedItem<"c2c_realtime_message">;
  "receive-group-new-message": PushedItem<"group_realtime_message">;
  "receive-group-tips-notification": PushedItem<"group_tips_notification">;
}

/** What steps hand on to those that depend on them. The others answer nothing that anybody reads. */
interface StepResults {
  /** Undefined when a new message says that no more is waiting. */
  "unread-message-sync": UnreadSyncResult | undefined;
  /** Undefined when the sync has failed or another one has taken its place. */
  "conversation-list-sync": ListedConversations | undefined;
  "conversation-recover": ListedConversations | undefined;
  /** The joined groups. */
  "group-list-sync": readonly GroupProfile[];
  "history-message-recover": {
    readonly recoverRevokeNoticeGroupIDList: readonly string[];
    readonly groupTipList: readonly GroupMessageRecord[];
    /** More has happened in the groups than was looked into. */
    readonly areTipsMissing: boolean;
  };
  "handle-c2c-new-message": ReceivedMessages;
  "handle-group-new-message": ReceivedMessages;
  "handle-group-tips-notification": {
    readonly conversationUpdateFieldList: readonly ConversationUpdateEntry[];
    readonly messageList: readonly ChatMessage[];
  };
}

interface ListedConversations {
  readonly conversationList: readonly ConversationItem[];
}

export type StepOf<Workflow extends WorkflowName> = WorkflowDefinitions[Workflow][number]["stepId"];

/**
 * A step gets the run's data and what its dependencies gave: null without any, the value itself for one,
 * an object by step identifier for a list.
 */
export interface StepInput<Workflow extends WorkflowName, Step extends StepOf<Workflow>> {
  readonly data: WorkflowData[Workflow];
  readonly result: ResultOfDependency<
    Extract<WorkflowDefinitions[Workflow][number], { readonly stepId: Step }>
  >;
}

export type StepHandler<Workflow extends WorkflowName, Step extends StepOf<Workflow>> = (
  input: StepInput<Workflow, Step>,
) => StepResult<Step> | Promise<StepResult<Step>>;

type StepResult<Step extends WorkflowStepId> = Step extends keyof StepResults
  ? StepResults[Step]
  : unknown;

type ResultOfDependency<Definition> = Definition extends { readonly dependency: infer Dependency }
  ? Dependency extends WorkflowStepId
    ? StepResult<Dependency>
    : { readonly [Step in ListedStep<Dependency>]?: StepResult<Step> }
  : null;

type ListedStep<Dependency> = Dependency extends readonly (infer Step extends WorkflowStepId)[]
  ? Step
  : never;
