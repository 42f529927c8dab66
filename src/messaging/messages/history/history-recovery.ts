import type { ChatMessage } from "../chat-message.ts";
import { emitReceived } from "../receiving/received-news.ts";
import { HistoryGaps } from "./history-gaps.ts";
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
const NO_ANSWER = "The service has not answered with a page";
/** Wider ones are filled by the sync of unread messages. */
const WIDEST_C2C_GAP_SECONDS = 600;

/** Fetches what was said while there was no connection, so that the lists of messages have no gaps. */
export class HistoryMessageRecovery {
  private readonly groupGaps: HistoryGaps;
  private readonly oneToOneGaps: HistoryGaps;
  /** Of all groups: the newest message's sequence when the connection was lost, until the gaps are known. */
  private lastSequences = new Map<string, number>();

  constructor(private readonly core: PluginCore) {
    const getNewestMark = (conversationID: string) => this.getNewestMark(conversationID);
    this.groupGaps = new HistoryGaps(core, getNewestMark);
    this.oneToOneGaps = new HistoryGaps(core, getNewestMark);
  }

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
      this.handleDisconnect,
      this,
    );
    notificationCenter.subscribeInnerEvent(InnerEvent.LOGOUT, this.reset, this);
  }

  private handleDisconnect(): void {
    const { messageDataHandler, messageHistory } = this.core.message;
    const { isC2CConv, isGroupConv } = this.core.common;
    const held = [
      ...messageDataHandler.getContinuousMessagesByConversation().keys(),
      ...messageHistory.completedHistoryConversations,
    ];
    this.oneToOneGaps.handleInterruption(held.filter(isC2CConv));
    this.groupGaps.handleInterruption(held.filter(isGroupConv));

    const known = this.lastSequences;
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
    const known = this.lastSequences;
    const unopened = this.findUnopened(groups ?? []);
    const filling = this.fillGroupGaps(groups, groupTipList);
    // Each gap knows by now where it begins.
    if (groups) this.lastSequences = new Map();
    const lookedInto = unopened.slice(0, MAX_UNOPENED_GROUPS);
    let areTipsMissing =
      // Where the news of a group begin that had no conversation yet, nobody can tell.
      groups?.some(({ conversationID = "" }) => !known.has(conversationID)) ||
      unopened.length > lookedInto.length ||
      lookedInto.some(({ missedCount }) => missedCount > PAGE_SIZE);
    await Promise.all([
      filling.then((areFilled) => (areTipsMissing ||= !areFilled)),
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
    const conversations = result?.conversationList?.filter(({ type }) => type === TYPES.CONV_C2C);
    if (!conversations) return;

    await this.oneToOneGaps.fill(conversations, async ({ mark: time, listed }) => {
      const { conversationID = "", lastMessage } = listed;
      const gap = ((lastMessage || undefined)?.lastTime ?? 0) - time;
      if (gap >= 1 && gap <= WIDEST_C2C_GAP_SECONDS) {
        await this._recoverC2CHistory(conversationID, time);
      }
    });
  }

  private reset(): void {
    this.groupGaps.reset();
    this.oneToOneGaps.reset();
    this.lastSequences.clear();
  }

  /** Answers whether all tips have come: what tells of the groups themselves. */
  private async fillGroupGaps(
    groups: readonly ConversationItem[] | undefined,
    groupTipList: GroupMessageRecord[],
  ): Promise<boolean> {
    if (!groups) return true;

    let isAnyTooWide = false;
    const areFilled = await this.groupGaps.fill(groups, async ({ mark, listed }) => {
      const newest = newestSequenceOf(listed);
      isAnyTooWide ||= newest - mark >= TOO_WIDE_GROUP_GAP;
      await this._recoverGroupHistory(listed.conversationID ?? "", mark, newest, groupTipList);
    });
    return areFilled && !isAnyTooWide;
  }

  /** The latest first. */
  private findUnopened(groups: readonly ConversationItem[]) {
    return groups
      .flatMap((group) => {
        const { conversationID = "" } = group;
        const before = this.lastSequences.get(conversationID);
        const isOpened =
          this.groupGaps.has(conversationID) || this.getNewestMark(conversationID) !== undefined;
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
      if (!page) throw new Error(NO_ANSWER);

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
    if (!page) throw new Error(NO_ANSWER);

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
      if (!page) throw new Error(NO_ANSWER);

      const newestTime = page.messageList.at(-1)?.time;
      if (newestTime === undefined) return;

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
   * A message that could not be sent has no place in the service's order, nor has one for those online alone. What has
   * come to a group since an interruption stands behind a gap, also when the next interruption comes at once.
   */
  private getNewestMark(conversationID: string): number | undefined {
    const { messageDataHandler, messageHistory } = this.core.message;
    const lastSequence = this.lastSequences.get(conversationID) ?? Infinity;
    const newest = messageDataHandler
      .getLocalMessageList(conversationID)
      .findLast(
        ({ status, sequence, _onlineOnlyFlag }) =>
          status === "success" && !_onlineOnlyFlag && sequence <= lastSequence,
      );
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
