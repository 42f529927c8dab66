import type { ChatMessage } from "../chat-message.ts";
import { emitReceived } from "../receiving/received-news.ts";
import type { ConversationItem } from "../../conversations/chat-conversation.ts";
import type { GroupMessageRecord } from "../../protocol/index.ts";
import { TYPES } from "../../core/constants/public-types.ts";
import { InnerEvent } from "../../core/events/event-names.ts";
import type { PluginCore } from "../../core/plugin-services.ts";
import { safeStringify } from "../../core/utils/safe-json.ts";
import type { StepInput } from "../../core/workflows/workflow-contents.ts";
import { WORKFLOW_NAME, WORKFLOW_STEP } from "../../core/workflows/workflow-table.ts";

type ReOnline = "sync-server-info-after-re-online";

const PAGE_SIZE = 20;
/** From here on the newest page takes the place of everything older. */
const TOO_WIDE_GROUP_GAP = 300;
/** Groups that were never opened are looked into as well: for calls, and for who came and went. The latest are enough. */
const MAX_UNOPENED_GROUPS = 20;
/** Wider ones are filled by the sync of unread messages. */
const WIDEST_C2C_GAP_SECONDS = 600;

/** Fetches what was said while there was no connection, so that the lists of messages have no gaps. */
export class HistoryMessageRecovery {
  /** The sequence of each group's newest message when the connection was lost. */
  private _lastMessageSequenceMapOnDisconnect = new Map<string, number>();
  /** The same of groups that the page holds no messages of, as the list told it. */
  private lastSequencesOfUnopened = new Map<string, number>();
  /** For one-to-one conversations the time, in seconds. */
  private _lastMessageTimeMapOnDisconnect = new Map<string, number>();

  constructor(private readonly core: PluginCore) {}

  start(): void {
    const { notificationCenter, helper } = this.core;
    const { SYNC_SERVER_INFO_AFTER_RE_ONLINE } = WORKFLOW_NAME;
    const { HISTORY_MESSAGE_RECOVER, C2C_HISTORY_MESSAGE_RECOVER } = WORKFLOW_STEP;
    helper.registerWorkflowStep(
      SYNC_SERVER_INFO_AFTER_RE_ONLINE,
      HISTORY_MESSAGE_RECOVER,
      this._syncGroupOfflineMessage,
      this,
    );
    helper.registerWorkflowStep(
      SYNC_SERVER_INFO_AFTER_RE_ONLINE,
      C2C_HISTORY_MESSAGE_RECOVER,
      this._syncC2COfflineMessage,
      this,
    );
    notificationCenter.subscribeInnerEvent(
      InnerEvent.SOCKET_DISCONNECTED,
      this._updateLastMessageSequenceMapOnDisconnect,
      this,
    );
    notificationCenter.subscribeInnerEvent(InnerEvent.LOGOUT, this.reset, this);
  }

  /** A gap that is still open when the next interruption comes begins where it began. */
  private _updateLastMessageSequenceMapOnDisconnect(): void {
    const { messageDataHandler, messageHistory } = this.core.message;
    for (const conversationID of new Set([
      ...messageDataHandler.getContinuousMessagesByConversation().keys(),
      ...messageHistory.completedHistoryConversations,
    ])) {
      const marks = this.core.common.isC2CConv(conversationID)
        ? this._lastMessageTimeMapOnDisconnect
        : this._lastMessageSequenceMapOnDisconnect;
      const newest = this.getNewestMark(conversationID);
      if (newest !== undefined && !marks.has(conversationID)) marks.set(conversationID, newest);
    }

    const known = this.lastSequencesOfUnopened;
    for (const [
      conversationID,
      conversation,
    ] of this.core.appStore.conversationStore.getConversationMap()) {
      const { type, lastMessage } = conversation;
      if (type === TYPES.CONV_GROUP && !known.has(conversationID)) {
        known.set(conversationID, lastMessage.lastSequence);
      }
    }
  }

  private async _syncGroupOfflineMessage({
    result,
  }: StepInput<ReOnline, "history-message-recover">) {
    const { CONV_GROUP, GRP_AVCHATROOM } = TYPES;
    const groups = result?.conversationList?.filter(
      ({ type, groupProfile }) => type === CONV_GROUP && groupProfile?.type !== GRP_AVCHATROOM,
    );
    const groupTipList: GroupMessageRecord[] = [];
    const known = this.lastSequencesOfUnopened;
    const unopened = this.takeUnopened(groups ?? []);
    const lookedInto = unopened.slice(0, MAX_UNOPENED_GROUPS);
    let areTipsMissing =
      // Where the news of a group begin that had no conversation yet, nobody can tell.
      groups?.some(({ conversationID = "" }) => !known.has(conversationID)) ||
      unopened.length > lookedInto.length ||
      lookedInto.some(({ missedCount }) => missedCount > PAGE_SIZE);
    await Promise.all([
      this.recoverAll(
        groups,
        this._lastMessageSequenceMapOnDisconnect,
        (conversationID, sequence, group) => {
          const newest = newestSequenceOf(group);
          areTipsMissing ||= newest - sequence >= TOO_WIDE_GROUP_GAP;
          return this._recoverGroupHistory(conversationID, sequence, newest, groupTipList);
        },
      ),
      ...lookedInto.map(async ({ conversationID, missedCount }) => {
        try {
          await this.lookIntoUnopened(conversationID, missedCount, groupTipList);
        } catch (error) {
          areTipsMissing = true;
          const text = `${conversationID} error: ${safeStringify(error)}`;
          this.core.ssoLog.warn("recoverHistory", text);
        }
      }),
    ]);
    return {
      recoverRevokeNoticeGroupIDList: (groups ?? []).map(({ conversationID = "" }) =>
        conversationID.slice(CONV_GROUP.length),
      ),
      groupTipList,
      areTipsMissing,
    };
  }

  private async _syncC2COfflineMessage({
    result,
  }: StepInput<ReOnline, "c2c-history-message-recover">): Promise<void> {
    await this.recoverAll(
      result?.conversationList?.filter(({ type }) => type === TYPES.CONV_C2C),
      this._lastMessageTimeMapOnDisconnect,
      async (conversationID, time, { lastMessage }) => {
        const gap = ((lastMessage || undefined)?.lastTime ?? 0) - time;
        if (gap >= 1 && gap <= WIDEST_C2C_GAP_SECONDS) {
          await this._recoverC2CHistory(conversationID, time);
        }
      },
    );
  }

  /** A recovery that the logout has ended still writes into the maps that it began with. */
  private reset(): void {
    this._lastMessageSequenceMapOnDisconnect = new Map();
    this._lastMessageTimeMapOnDisconnect = new Map();
    this.lastSequencesOfUnopened = new Map();
  }

  /** The latest first. */
  private takeUnopened(groups: readonly ConversationItem[]) {
    const known = this.lastSequencesOfUnopened;
    this.lastSequencesOfUnopened = new Map();
    return groups
      .flatMap((group) => {
        const { conversationID = "" } = group;
        const before = known.get(conversationID);
        const isOpened =
          this._lastMessageSequenceMapOnDisconnect.has(conversationID) ||
          this.getNewestMark(conversationID) !== undefined;
        if (isOpened || before === undefined) return [];

        const missedCount = newestSequenceOf(group) - before;
        const time = (group.lastMessage || undefined)?.lastTime ?? 0;
        return missedCount > 0 ? [{ conversationID, missedCount, time }] : [];
      })
      .toSorted((one, other) => other.time - one.time);
  }

  /** Tells what was missed, which may be recalled later. The chat's own messages are fetched when it is opened. */
  private async lookIntoUnopened(
    conversationID: string,
    missedCount: number,
    groupTipList: GroupMessageRecord[],
  ): Promise<void> {
    const { messageDataHandler, messageHistory } = this.core.message;
    const count = Math.min(missedCount, PAGE_SIZE);
    const page = await messageHistory.getGroupRoamingMessagesByAnchor({ conversationID, count });
    if (!page) return;

    groupTipList.push(...page.serverGroupTipList);
    messageDataHandler.storeSparseMessageList(page.messageList);
    emitReceived(
      page.messageList.filter(
        (message) =>
          !messageDataHandler.isInMessageList(message) &&
          !messageDataHandler.isMessageSentByCurrentInstance(message),
      ),
    );
  }

  /** Recovers each conversation on its own: one that fails keeps its mark and is tried again the next time. */
  private async recoverAll(
    conversations: readonly ConversationItem[] | undefined,
    marks: Map<string, number>,
    recover: (conversationID: string, mark: number, listed: ConversationItem) => Promise<void>,
  ): Promise<void> {
    if (!conversations) return;

    const marksBefore = new Map(marks);
    marks.clear();
    const recoverOne = async (listed: ConversationItem) => {
      const { conversationID = "" } = listed;
      const mark = marksBefore.get(conversationID) ?? this.getNewestMark(conversationID);
      if (mark === undefined || !listed.lastMessage) return;

      try {
        await recover(conversationID, mark, listed);
      } catch (error) {
        marks.set(conversationID, mark);
        const text = safeStringify(error);
        this.core.ssoLog.error(
          "recoverHistory",
          `Recovery failed for conversation:${conversationID} error: ${text}`,
        );
      }
    };
    await Promise.all(conversations.map(recoverOne));
  }

  private async _recoverGroupHistory(
    conversationID: string,
    localSequence: number,
    lastSequence: number,
    groupTipList: GroupMessageRecord[],
  ): Promise<void> {
    if (lastSequence - localSequence >= TOO_WIDE_GROUP_GAP) {
      await this.startFromNewestPage(conversationID, groupTipList);
      return;
    }

    const { messageHistory } = this.core.message;
    let position = localSequence;
    while (position < lastSequence) {
      const count = Math.min(PAGE_SIZE, lastSequence - position);
      const page = await messageHistory.getGroupRoamingMessagesByAnchor({
        conversationID,
        count,
        sequence: position + 1,
        direction: TYPES.Direction.BACKWARD,
      });
      if (!page?.messageList.length) return;

      groupTipList.push(...page.serverGroupTipList);
      this.takeIn(conversationID, page.messageList);
      // Some of these numbers may belong to messages that the user can't see.
      position += count;
    }
  }

  /** Old messages followed by new ones, without what was said between them, would look complete. */
  private async startFromNewestPage(
    conversationID: string,
    groupTipList: GroupMessageRecord[],
  ): Promise<void> {
    const { messageDataHandler, messageHistory } = this.core.message;
    const held = messageDataHandler.getLocalMessageList(conversationID);
    messageHistory.forgetConversation(conversationID);

    const page = await messageHistory.getGroupRoamingMessagesByAnchor({
      conversationID,
      count: PAGE_SIZE,
      shouldMarkCompleted: true,
    });
    if (!page) return;

    groupTipList.push(...page.serverGroupTipList);
    this.takeIn(conversationID, page.messageList, new Set(held.map(({ ID }) => ID)));
  }

  private async _recoverC2CHistory(conversationID: string, localTime: number): Promise<void> {
    const { messageHistory } = this.core.message;
    let position = localTime;
    for (;;) {
      const page = await messageHistory.getC2CRoamingMessagesByAnchor({
        conversationID,
        count: PAGE_SIZE,
        time: position,
        direction: TYPES.Direction.BACKWARD,
      });
      const newestTime = page?.messageList.at(-1)?.time;
      if (!page || newestTime === undefined) return;

      this.takeIn(conversationID, page.messageList);
      if (page.hasNoMoreHistoryMessage || newestTime <= position) return;

      position = newestTime;
    }
  }

  /** Stores a page, brings the conversation up to date, and tells the application of what is new to it. */
  private takeIn(
    conversationID: string,
    messageList: readonly ChatMessage[],
    heardMessageIDs: ReadonlySet<string> = new Set(),
  ): void {
    const { message: messages } = this.core;
    const { messageDataHandler, messageReceiver } = messages;
    for (const message of messageList) {
      if (message.from === TYPES.CONV_SYSTEM) message.isSystemMessage = false;
      messageReceiver.groupMessageReceiver.updateMessageProfile(message);
    }
    const missed = messageDataHandler
      .insertMissedMessages({ conversationID, messageList })
      .filter(
        (message) =>
          !heardMessageIDs.has(message.ID) &&
          !messageDataHandler.isMessageSentByCurrentInstance(message),
      );
    if (missed.length === 0) return;

    const held = messageDataHandler.getLocalMessageList(conversationID);
    this.core.appStore.conversationStore.showMissedMessages(conversationID, held);
    this.countUnread(conversationID, missed);
    emitReceived(missed);
  }

  /** Groups come with their numbers. Of a one-to-one chat whoever hears of the messages may already read them. */
  private countUnread(conversationID: string, missed: readonly ChatMessage[]): void {
    const { conversationStore } = this.core.appStore;
    const conversation = conversationStore.getConversation(conversationID);
    const count = missed.filter((message) => message.isUnread()).length;
    if (conversation?.type !== TYPES.CONV_C2C || count === 0) return;

    conversationStore.addUnreadMessages(conversationID, { nextUnreadCount: count });
  }

  /**
   * A group that is known to have no messages begins at 0; one-to-one the sync of unread messages fills such a gap.
   * A message that could not be sent has no place in the service's order, nor has one for those online alone.
   */
  private getNewestMark(conversationID: string): number | undefined {
    const { messageDataHandler, messageHistory } = this.core.message;
    const newest = messageDataHandler
      .getLocalMessageList(conversationID)
      .findLast(({ status, _onlineOnlyFlag }) => status === "success" && !_onlineOnlyFlag);
    if (this.core.common.isC2CConv(conversationID)) return newest?.time;

    const isComplete = messageHistory.isHistoryMessageFetchCompleted(conversationID);
    return newest?.sequence ?? (isComplete ? 0 : undefined);
  }
}

/** Some messages, such as the signals of calls, are never the last one of the list. */
function newestSequenceOf({ lastMessage, groupProfile }: ConversationItem): number {
  const nextSequence = groupProfile?.nextMessageSeq ?? 1;
  return Math.max((lastMessage || undefined)?.lastSequence ?? 0, nextSequence - 1);
}
