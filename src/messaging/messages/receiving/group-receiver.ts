/*
 * Takes pushed group messages into the client and applies pushed changes to messages that are held
 * already. A push starts a workflow in which one step builds the messages and another tells
 * listeners about them, reading the first step's return value from `result`. Changes skip the
 * workflow and go straight to `applyModification`. `init` registers the steps and subscribes to
 * the pushes, so nothing is received before it has run.
 */
import { ChatCore } from "../../core/client-hub.ts";
import { TYPES } from "../../core/constants/public-types.ts";
import { InnerEvent, InnerEventSubType } from "../../core/events/event-names.ts";
import type { PushedItem } from "../../core/events/inner-event-contents.ts";
import { WorkflowManager } from "../../core/workflows/workflow-manager.ts";
import { WORKFLOW_NAME, WORKFLOW_STEP } from "../../core/workflows/workflow-table.ts";
import type { ModifiedGroupMessagePush, NewGroupMessagePush } from "../../protocol/index.ts";
import type { ChatMessage } from "../chat-message.ts";
import { parseServerPushGroupModifyMessage } from "../parsing/modification-notice.ts";
import { createGroupMessage, readRecords } from "./received-message.ts";
import {
  applyModification,
  emitMessages,
  receiveMessages,
  type ReceivedMessages,
  renameOwnMessages,
} from "./received-news.ts";

const { MESSAGE_PUSH } = InnerEvent;
const { GROUP_REALTIME_MESSAGE, GROUP_MESSAGE_MODIFIED } = InnerEventSubType;
const { RECEIVE_GROUP_NEW_MESSAGE } = WORKFLOW_NAME;
const { HANDLE_GROUP_NEW_MESSAGE, EMIT_GROUP_MESSAGE_EVENT } = WORKFLOW_STEP;

/** Takes in the messages of groups. Those of live groups that are joined come on a way of their own. */
export class GroupMessageReceiver {
  init(): void {
    const workflows = WorkflowManager.getInstance();
    workflows.registerWorkflowStep(
      RECEIVE_GROUP_NEW_MESSAGE,
      HANDLE_GROUP_NEW_MESSAGE,
      this.handleNewMessages,
      this,
    );
    // The `?.` covers a run in which the handling step left no result.
    workflows.registerWorkflowStep(
      RECEIVE_GROUP_NEW_MESSAGE,
      EMIT_GROUP_MESSAGE_EVENT,
      ({ result }) => emitMessages(result[HANDLE_GROUP_NEW_MESSAGE]?.messages),
    );

    const { notificationCenter: news } = ChatCore;
    news.subscribeInnerEvent(MESSAGE_PUSH, GROUP_REALTIME_MESSAGE, this.handlePush, this);
    news.subscribeInnerEvent(MESSAGE_PUSH, GROUP_MESSAGE_MODIFIED, this.handleModifications, this);
  }

  /** In a group each message keeps its sender's name of then, but the user's own show the present one. */
  updateMessageProfile(message: ChatMessage): void {
    if (message.flow === "out") renameOwnMessages(message);
  }

  private handlePush(item: PushedItem<typeof GROUP_REALTIME_MESSAGE>): void {
    // The first record speaks for the whole push.
    const group = item.GroupMsgArray?.[0]?.GroupInfo;
    // A live group counts as foreign when the group store does not know it. A push without
    // `GroupInfo` is not held back here.
    const isForeignLiveGroup =
      group?.GroupType === TYPES.GRP_AVCHATROOM &&
      !ChatCore.appStore.groupStore.getGroup(group.GroupId);
    if (isForeignLiveGroup) return;

    // The promise is not awaited, so the handler returns without the outcome of the workflow.
    void WorkflowManager.getInstance().executeWorkflow(RECEIVE_GROUP_NEW_MESSAGE, item);
  }

  private handleNewMessages({ data }: { data: NewGroupMessagePush }): ReceivedMessages {
    return receiveMessages(data.GroupMsgArray, (record) => {
      // A hidden record yields no message. Of two records with the second hidden, the conversation
      // gains one unread message and listeners hear of one.
      const isHidden = record.GroupInfo?.NotVisible === 1;
      if (isHidden) return undefined;

      const message = createGroupMessage(record);
      this.updateMessageProfile(message);
      return message;
    });
  }

  private handleModifications({ GroupMsgModNotifys: notices }: ModifiedGroupMessagePush): void {
    // Each notice is read on its own, so one that throws, such as null, is logged and the next
    // still takes effect.
    readRecords(notices, (notice) => {
      const modification = parseServerPushGroupModifyMessage(notice);
      // A topic has a conversation of its own and goes before its group. Without a topic, group g
      // leads to conversation GROUPg, and `to` is set to the same target.
      const to = modification.topicID || modification.groupID;
      applyModification(`${TYPES.CONV_GROUP}${to}`, { ...modification, to });
    });
  }
}
