/*
 * Turns events, pushes and workflow results into changes of the conversation list. Handlers write
 * to the store or to the conversations themselves, mostly with the store's own notification
 * switched off, and then announce the whole batch with one list update. Nothing arrives until init
 * has registered the handlers. New messages can come both as an event and as a workflow step, and
 * both ways lead to the same handler.
 */
import { TYPES } from "../core/constants/public-types.ts";
import { InnerEvent, InnerEventSubType } from "../core/events/event-names.ts";
import type { InnerEventListener } from "../core/events/inner-event-contents.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { isTopic } from "../core/shared/conversation-ids.ts";
import type { ConversationStore } from "../core/stores/conversation-store.ts";
import { deepCopyWithMethods } from "../core/utils/deep-copy.ts";
import { WORKFLOW_NAME, WORKFLOW_STEP } from "../core/workflows/workflow-table.ts";
import type { UnreadSyncResult } from "../messages/receiving/unread-sync.ts";
import type { ConversationUpdateEntry, GroupProfile } from "../records.ts";
import type { ChatConversation } from "./chat-conversation.ts";
import type { BatchOptions, ConversationDataHandler } from "./conversation-list.ts";
import { type MentionNotice, parseMention } from "./mentions.ts";
import { listen } from "./subscriptions.ts";

interface NewMessages extends BatchOptions {
  readonly conversationUpdateFieldList?: readonly ConversationUpdateEntry[];
}

/**
 * The Event number by which mention notices are picked out of the group tips of an unread sync.
 */
const MENTION_EVENT = 12;

/** Everything that happens elsewhere and changes the conversation list comes in here. */
export class ConversationUpdates {
  private readonly store: ConversationStore;

  constructor(
    private readonly core: PluginCore,
    private readonly list: ConversationDataHandler,
  ) {
    this.store = core.appStore.conversationStore;
  }

  /**
   * The handlers passed on by name are arrow properties, so they keep this object as their "this"
   * when the emitter calls them.
   */
  init(): void {
    this.registerWorkflowSteps();

    // Wrapped so that the event's content does not reach reset as an argument.
    const reset = () => this.list.reset();
    listen(this.core, {
      events: {
        [InnerEvent.SYNC_CONVERSATION_LIST]: this.handleConversationSynced,
        [InnerEvent.NEW_MESSAGE]: this.handleNewMessage,
        [InnerEvent.MESSAGE_DELETED]: this.handleMessageDeleted,
        [InnerEvent.MESSAGE_REVOKED]: this.handleMessageRevoked,
        [InnerEvent.MESSAGE_MODIFIED]: this.handleMessageModified,
        [InnerEvent.CONVERSATION_UPDATED]: this.handleConversationUpdated,
        [InnerEvent.LOGOUT]: reset,
        [InnerEvent.DESTROY]: reset,
      },
      pushes: { [InnerEventSubType.GROUP_AT_TIPS]: this.handleNewGroupAtTips },
    });
  }

  private registerWorkflowSteps(): void {
    const { registerWorkflowStep } = this.core.helper;
    const newMessageStep = WORKFLOW_STEP.CREATE_OR_UPDATE_CONVERSATION_BY_RECEIVE_NEW_MESSAGE;
    for (const workflow of [
      WORKFLOW_NAME.RECEIVE_C2C_NEW_MESSAGE,
      WORKFLOW_NAME.RECEIVE_GROUP_NEW_MESSAGE,
      WORKFLOW_NAME.RECEIVE_GROUP_TIPS_NOTIFICATION,
    ]) {
      registerWorkflowStep(workflow, newMessageStep, this.handleNewMessage);
    }

    // The step reads what the unread sync step of the same workflow run has left in the result. If
    // that is undefined, the handler does nothing.
    for (const workflow of [
      WORKFLOW_NAME.SYNC_SERVER_INFO_AFTER_LOGIN,
      WORKFLOW_NAME.SYNC_SERVER_INFO_AFTER_RE_ONLINE,
      WORKFLOW_NAME.RECEIVE_C2C_NEW_MESSAGE,
    ]) {
      registerWorkflowStep(
        workflow,
        WORKFLOW_STEP.CONVERSATION_UPDATE_AFTER_UNREAD_SYNC_FINISHED,
        ({ result }) => this.handleUnreadSyncFinished(result[WORKFLOW_STEP.UNREAD_MESSAGE_SYNC]),
      );
    }

    registerWorkflowStep(
      WORKFLOW_NAME.SYNC_SERVER_INFO_AFTER_LOGIN,
      WORKFLOW_STEP.CONVERSATION_UPDATE_AFTER_GROUP_LIST_SYNC_FINISHED,
      ({ result }) => this.handleGroupListSyncFinished(result[WORKFLOW_STEP.GROUP_LIST_SYNC]),
    );
  }

  private readonly handleConversationSynced: InnerEventListener<"sync_conversation_list"> = ({
    conversationUpdateFieldList: items,
  }) => this.list.mergeListedConversations(items);

  /** Messages that were received, and those that the user has sent. Topics have a list of their own. */
  private readonly handleNewMessage = ({ result }: { result?: NewMessages | null }): void => {
    const entries = result?.conversationUpdateFieldList;
    // Only the first entry is tested for a topic, so a batch has to hold either topics alone or
    // none.
    if (!entries?.length || isTopic(entries[0].conversationID)) return;

    // The result itself serves as the batch options, since its type extends them.
    this.list.updateLocalConversationList(entries, result!);
  };

  private handleUnreadSyncFinished(result: UnreadSyncResult | undefined): void {
    if (!result) return;

    const { conversationUpdateFieldList, groupTipList } = result;
    let isAnyChanged = false;
    for (const { conversationID, unreadCount: nextUnreadCount } of conversationUpdateFieldList) {
      // Conversations that are not on the list are not created here, and a count of 0 changes
      // nothing.
      if (!this.list.hasLocalConversation(conversationID) || !nextUnreadCount) continue;

      // Not announced one by one: the update at the end covers all counts and mentions together.
      this.store.addUnreadMessages(conversationID, { nextUnreadCount }, { emit: false });
      isAnyChanged = true;
    }
    // The first notice of a tip decides for the whole tip: with a TopicId there, all its notices
    // are dropped. An empty tip passes the filter and adds nothing once flattened.
    const notices = groupTipList
      .filter(({ Event: event, GroupTips }) => event === MENTION_EVENT && Array.isArray(GroupTips))
      .map(({ GroupTips }): readonly MentionNotice[] => GroupTips)
      .filter(([first]) => first?.MsgBody?.TopicId === undefined)
      .flat();
    // The mentions must stand first in this condition. Behind a true isAnyChanged they would be
    // skipped and lost.
    if (this.addMentions(notices) || isAnyChanged) this.list.emitConversationListUpdate();
  }

  private handleGroupListSyncFinished(groups: readonly GroupProfile[] | undefined): void {
    let isAnyListed = false;
    // A missing result counts as no groups, and groups without a conversation on the list are
    // passed over.
    for (const group of groups ?? []) {
      const conversation = this.list.getLocalConversation(`${TYPES.CONV_GROUP}${group.groupID}`);
      if (!conversation) continue;

      this.takeGroup(conversation, group);
      isAnyListed = true;
    }
    if (isAnyListed) this.list.emitConversationListUpdate();
  }

  /**
   * Leaves the announcement to the caller, which is why the answer of addMentions is not used.
   */
  private takeGroup(conversation: ChatConversation, group: GroupProfile): void {
    const { nextMessageSeq, _groupAtInfoList: mentions } = group;
    // A copy, so that later changes to the conversation's profile do not reach the group object
    // that was handed in.
    conversation.groupProfile = deepCopyWithMethods(group);
    // Fills in a subtype that is still missing, but never replaces one.
    conversation.subType ||= group.type;
    // The group names the sequence its next message will get, so the last one used is one lower:
    // 101 gives 100.
    this.store.raiseLastSequence(conversation.conversationID, nextMessageSeq - 1);
    this.addMentions(mentions);
  }

  private readonly handleNewGroupAtTips = ({
    GroupTips: notices,
  }: {
    GroupTips: readonly MentionNotice[];
  }): void => {
    if (this.addMentions(notices)) this.list.emitConversationListUpdate();
  };

  /** Answers whether any of them belongs to a conversation on the list. */
  private addMentions(notices: readonly MentionNotice[]): boolean {
    let isAnyAdded = false;
    for (const mention of notices.map(parseMention)) {
      // Notices that cannot be parsed are skipped, as are mentions that the user has written.
      if (!mention || mention.from === this.core.common.getCurrentUserID()) continue;

      const conversationID = `${TYPES.CONV_GROUP}${mention.groupID}`;
      const conversation = this.list.getLocalConversation(conversationID);
      conversation?.updateGroupAtInfoList(mention);
      // The mention is stored in the statement before, so the short circuit of this assignment
      // skips no update.
      isAnyAdded ||= conversation !== undefined;
    }
    return isAnyAdded;
  }

  /** What comes before the deleted message is the last one now. */
  private readonly handleMessageDeleted: InnerEventListener<"message_deleted"> = ({
    conversationID,
  }) => {
    const conversation = this.list.getLocalConversation(conversationID);
    if (!conversation) return;

    // These messages decide what the conversation shows next, so the deleted one must already be
    // gone from them or marked when the event arrives.
    const remaining = this.core.message.messageDataHandler.getLocalMessageList(conversationID);
    const isOtherShown = this.store.showRemainingMessages(conversationID, remaining, {
      emit: false,
    });
    // Only one-to-one conversations have their unread count worked out again. It is done before
    // the condition below, so it happens even when another message is already shown.
    const isCountChanged =
      conversation.type === TYPES.CONV_C2C && this.list.updateUnreadCount(conversationID, false);
    if (isOtherShown || isCountChanged) this.list.emitConversationListUpdate();
  };

  private readonly handleMessageRevoked: InnerEventListener<"message_revoked"> = ({
    messageList,
    updateUnreadCount = true,
  }) => {
    // The filter does the work as well: every revoked message goes through the store, and those
    // for which it reports a change are kept. The update follows only if at least one remains.
    const changed = messageList.filter((message) =>
      this.store.showRevokedMessage(message, {
        isUnread: updateUnreadCount ? undefined : false,
        emit: false,
      }),
    );
    if (changed.length > 0) this.list.emitConversationListUpdate();
  };

  private readonly handleMessageModified: InnerEventListener<"message_modified"> = ({
    conversationID,
    messageList: [message],
  }) => {
    // Takes only the first message of the event; an empty list is ignored.
    if (message) this.store.showEditedMessage(conversationID, message);
  };

  /** Another part of the client has changed a conversation, or taken it away. */
  private readonly handleConversationUpdated: InnerEventListener<"conversation_updated"> = (
    options,
  ) => this.list.emitConversationListUpdate(options?.needSort);
}
