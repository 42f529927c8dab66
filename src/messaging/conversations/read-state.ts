/*
 * Tells the service when the user reads a conversation, and brings local message flags and unread
 * counts in step with reading done here or on other devices. These paths meet in a `ReadMark`,
 * which `markMessageAsRead` applies to the messages held locally before the list's unread count is
 * updated. For the user's own reading, the service is asked first and local state follows its
 * answer; pushes take the local steps alone. News that a peer has read the user's messages takes a
 * separate path that ends in an outer event. `init` has to run before the operations can be called
 * or its pushes arrive.
 */
import { answerWithLog } from "../core/api/logged-answer.ts";
import { TYPES } from "../core/constants/public-types.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import { EVENT, InnerEventSubType } from "../core/events/event-names.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { isCommunity, isTopic } from "../core/shared/conversation-ids.ts";
import { safeStringify } from "../core/utils/safe-json.ts";
import type { ChatMessage } from "../messages/chat-message.ts";
import { markReadByPeer } from "../messages/peer-reading.ts";
import type {
  C2cReadPosition,
  OwnGroupReadPush,
  OwnReadAllPush,
  OwnReadPush,
  PeerReadPush,
  ReadAllMessagesAnswer,
} from "../protocol/index.ts";
import type { ChatResponse } from "../records.ts";
import type { ChatConversation } from "./chat-conversation.ts";
import type { ConversationDataHandler } from "./conversation-list.ts";
import { listen } from "./subscriptions.ts";

/** Up to where a conversation is read. Groups go by sequence, one-to-one conversations by time. */
interface ReadMark {
  /** Seconds since the epoch. */
  readonly time?: number;
  /** Which of the messages of that second is the last one read. Without it they are all read. */
  readonly order?: number;
  /**
   * Used for groups alone; a mark for a one-to-one conversation leaves it undefined, which sets no
   * limit by sequence.
   */
  readonly sequence?: number;
}

/**
 * Both shapes carry the same news, so the push and the answer to the user's own request can share
 * `takeReadAll`.
 */
type ReadAllNews = OwnReadAllPush | ReadAllMessagesAnswer;

/** Keeps in step what the user has read, here and on other devices, and what others have read of the user's. */
export class SetMessageRead {
  constructor(
    private readonly core: PluginCore,
    private readonly list: ConversationDataHandler,
  ) {}

  init(): void {
    const { helper } = this.core;
    helper.registerApi({
      apiName: "setMessageRead",
      context: this,
      // Topics are read elsewhere.
      matcher: ([options]) => !isTopic((options as { conversationID?: unknown })?.conversationID),
    });
    // The module is imported only when `load` runs. It receives this instance, so that its answer
    // ends in the same `takeReadAll` as the push does.
    helper.registerLateApi({
      apiNames: ["setAllMessageRead"],
      load: async () =>
        new (await import("./reading-all.ts")).ReadingAll(this.core, this.list, this),
    });
    listen(this.core, {
      pushes: {
        [InnerEventSubType.ALL_MESSAGE_READ]: (item: OwnReadAllPush) => this.takeReadAll(item),
        [InnerEventSubType.C2C_MESSAGE_PEER_READ]: (item: PeerReadPush) =>
          this.handleMessageRead(item),
      },
    });
  }

  /**
   * Resolves with code 0 and sends no report when the conversation is unknown or has nothing
   * unread. A failed report rejects before any message flag or count is touched, so the call can
   * be repeated.
   */
  async setMessageRead({
    conversationID,
    isPeerTold = true,
  }: {
    conversationID: string;
    /** Of a one-to-one conversation, whether the peer may know that it was read. */
    isPeerTold?: boolean;
  }): Promise<ChatResponse<object>> {
    const conversation = this.list.getLocalConversation(conversationID);
    // Comes before the unread check, because mentions can still be there when the count is already
    // 0. It is not awaited, so clearing them neither delays the report nor makes the reading fail.
    if (conversation?.type === TYPES.CONV_GROUP && conversation.groupAtInfoList.length > 0) {
      void this.deleteGroupAtTips(conversation);
    }
    if (!conversation?.unreadCount) return { code: 0, data: {} };

    // Fixed before the request: a group message with a higher sequence that arrives while the
    // report is under way is not covered and stays unread.
    const mark = this.getNewestMark(conversation);
    const text = `conversationID:${conversationID} unreadCount:${conversation.unreadCount} time:${mark.time} sequence:${mark.sequence}`;
    // Nothing is reported for a system conversation; its count goes straight to 0 in the store.
    // The update after both branches announces the change.
    if (conversation.type === TYPES.CONV_SYSTEM) {
      this.core.appStore.conversationStore.setUnreadCount(conversationID, 0, { emit: false });
    } else {
      let reached: ReadMark;
      try {
        reached = await this.report(conversation, mark, isPeerTold);
      } catch (error) {
        throw toChatError("setMessageRead", error, { moreMessage: text });
      }
      // `reached` can lie before `mark`, as the service's own position wins. Messages beyond it
      // keep their flag.
      this.markMessageAsRead(conversationID, reached);
      this.list.updateUnreadCount(conversationID, false);
    }
    this.list.emitConversationListUpdate();
    return answerWithLog({}, text);
  }

  /** The user has read one-to-one messages on another device. */
  handleC2CMessageReadSync(notices: OwnReadPush["C2cNotifyMsgArray"]): void {
    for (const { ReadC2cMsgNotify: notice } of notices) {
      // A notice without a position list counts as empty, so the other notices are still handled.
      for (const position of notice?.UinPairReadArray ?? []) {
        const conversationID = `${TYPES.CONV_C2C}${position.From_Account}`;
        this.markMessageAsRead(conversationID, toMark(position));
        this.list.updateUnreadCount(conversationID);
      }
    }
  }

  /** The same for groups. Whoever has read a group has seen its mentions too. */
  handleGroupMessageReadSync(tips: OwnGroupReadPush["GroupTips"]): void {
    for (const { MsgBody: body } of tips) {
      for (const { GroupId: groupID, LastReadMsgSeq: sequence } of body?.GroupReadInfoArray ?? []) {
        const conversationID = `${TYPES.CONV_GROUP}${groupID}`;
        // May be undefined. Messages and count are then still brought up to date, but there are no
        // mentions to clear and no list update is sent from here.
        const conversation = this.list.getLocalConversation(conversationID);
        this.markMessageAsRead(conversationID, { sequence });
        this.list.updateUnreadCount(conversationID, false);
        conversation?.clearGroupAtInfoList();
        // Sent after the mentions are cleared, so that listeners find both changes in place.
        if (conversation) this.list.emitConversationListUpdate();
      }
    }
  }

  /** Others have read what the user has written to them. */
  private handleMessageRead({ C2cNotifyMsgArray: notices }: PeerReadPush): void {
    for (const { C2cReadedReceipt: receipt } of notices ?? []) {
      // Without a receipt the loop has nothing to run over, so `receipt.To_Account` is read only
      // when there is one.
      for (const { LastReadTime: time } of receipt?.UinPairReadArray ?? []) {
        this.markReadByPeer(`${TYPES.CONV_C2C}${receipt.To_Account}`, time);
      }
    }
  }

  private markReadByPeer(conversationID: string, time: number): void {
    const { message: messages, notificationCenter } = this.core;
    const { messageDataHandler } = messages;
    // Joins both lists, so that the peer's reading also reaches messages held only in the sparse
    // one.
    const held = [
      ...messageDataHandler.getLocalMessageList(conversationID),
      ...messageDataHandler.getSparseMessageList(conversationID),
    ];
    const name = EVENT.MESSAGE_READ_BY_PEER;
    // This calls the imported function, not the method of the same name. What it returns becomes
    // the event's data.
    const data = markReadByPeer(this.core, conversationID, held, time);
    notificationCenter.emitOuterEvent(name, { name, data });
  }

  /**
   * Touches only what the service says is read: the others still count there. A group that it refuses is
   * shown as read all the same, since the user has seen it.
   */
  takeReadAll(news: ReadAllNews): void {
    const groupMarks = new Map<string, ReadMark>();
    for (const group of news.GroupReadInfoArray ?? []) {
      // The push and the answer name a group's sequence differently; testing for the field tells
      // the two shapes apart.
      const sequence = "LastReadMsgSeq" in group ? group.LastReadMsgSeq : group.MsgSeq;
      groupMarks.set(`${TYPES.CONV_GROUP}${group.GroupId}`, { sequence });
    }

    let isAnyChanged = false;
    for (const conversation of this.list.getAllConversations()) {
      const { conversationID, type, unreadCount } = conversation;
      // The flag covers all one-to-one conversations at once and gives no position, so the newest
      // one known locally stands in. Groups need an entry of their own.
      const isOneToOneRead = type === TYPES.CONV_C2C && news.C2CReadAllMsg === 1;
      const mark = isOneToOneRead
        ? this.getNewestMark(conversation)
        : groupMarks.get(conversationID);
      // If the flag is 0 and the only group entry has sequence 40, one-to-one conversations and
      // all other groups find no mark and are skipped; that one group is read up to 40.
      if (!mark || unreadCount === 0) continue;

      this.markMessageAsRead(conversationID, mark);
      // Collected over the loop, so that many changed conversations lead to a single list update.
      if (this.list.updateUnreadCount(conversationID, false)) isAnyChanged = true;
    }
    if (isAnyChanged) this.list.emitConversationListUpdate();
  }

  /**
   * Flags every local message that does not lie beyond the mark, and never takes a flag back. With
   * time 100 and order 2, second 99 is read, second 100 up to order 2, and second 101 not at all.
   * Without an order, `Infinity` lets the whole of second 100 count as read.
   */
  private markMessageAsRead(
    conversationID: string,
    { time, order = Infinity, sequence }: ReadMark,
  ): void {
    const messages = this.core.message.messageDataHandler.getLocalMessageList(conversationID);
    const isBeyond = (message: ChatMessage) =>
      Boolean(
        (time && message.time > time) ||
        (message.time === time && message._order > order) ||
        (sequence && message.sequence > sequence),
      );
    for (const message of messages) if (!isBeyond(message)) message.setIsRead(true);
  }

  /**
   * Starts from the conversation's last message and lets local messages raise the value: with
   * `lastSequence` 12 and local sequences 10 and 14 the mark is 14, and with no local messages it
   * is 12.
   */
  getNewestMark({ conversationID, type, lastMessage }: ChatConversation): ReadMark {
    const messages = this.core.message.messageDataHandler.getLocalMessageList(conversationID);
    const findNewest = (field: "time" | "sequence", known: number) =>
      messages.reduce((newest, message) => Math.max(newest, message[field]), known);
    return type === TYPES.CONV_GROUP
      ? { sequence: findNewest("sequence", lastMessage.lastSequence) }
      : { time: findNewest("time", lastMessage.lastTime) };
  }

  /** Answers up to where the service has everything as read. */
  private async report(
    { conversationID, type }: ChatConversation,
    mark: ReadMark,
    isPeerTold: boolean,
  ): Promise<ReadMark> {
    const { time = 0, sequence = 0 } = mark;
    const { buildAndSendPacket } = this.core.common;
    // A conversation ID is its type followed by the group's or user's ID, so cutting off the
    // type's length leaves the partner.
    const partnerID = conversationID.slice(type.length);
    if (type === TYPES.CONV_GROUP) {
      await buildAndSendPacket({
        servcmd: "group_open_http_svc.msg_read_report",
        data: { GroupId: partnerID, MsgReadedSeq: sequence },
      });
      return mark;
    }
    const item = { To_Account: partnerID, LastedMsgTime: time, Receipt: isPeerTold ? 1 : 0 };
    const answer = await buildAndSendPacket({
      servcmd: "openim.msgreaded",
      data: { C2CMsgReaded: { Cookie: "", C2CMsgReadedItem: [item] } },
    });
    const position = answer?.UinPairReadArray?.[0];
    // The service's position also carries an order within the second, which the local mark lacks.
    // Without a position, the reported mark stands.
    return position ? toMark(position) : mark;
  }

  /** Clears the notices of mentions that the service keeps. A community keeps none of those to everybody. */
  private async deleteGroupAtTips(conversation: ChatConversation): Promise<void> {
    const { common, ssoLog } = this.core;
    const groupID = conversation.conversationID.slice(TYPES.CONV_GROUP.length);
    // In a community, a mention whose types include `CONV_AT_ALL` is left out of the request; in
    // other groups all mentions stay in.
    const kept = conversation.groupAtInfoList.filter(
      ({ atTypeArray }) => !isCommunity({ groupID }) || !atTypeArray.includes(TYPES.CONV_AT_ALL),
    );
    // Nothing is left for the service to delete. No `await` has been reached yet, so the mentions
    // are gone before the caller goes on.
    if (kept.length === 0) {
      conversation.clearGroupAtInfoList();
      return;
    }

    try {
      await common.buildAndSendPacket({
        servcmd: "openim.deletemsg",
        data: {
          DelMsgList: kept.map((mention) => ({
            From_Account: mention.from,
            To_Account: common.getCurrentUserID(),
            MsgSeq: mention.__sequence,
            MsgRandom: mention.__random,
            GroupId: mention.groupID,
          })),
        },
      });
      // Cleared only once the service has accepted. After a failure the mentions stay, and the
      // next `setMessageRead` tries again.
      conversation.clearGroupAtInfoList();
      this.list.emitConversationListUpdate();
    } catch (error) {
      // Logged rather than thrown, since the caller does not wait and nobody would handle the
      // rejection.
      ssoLog.error("_deleteGroupAtTips", safeStringify(error));
    }
  }
}

/**
 * A missing `LastReadOrder` stays undefined, which lets the default in `markMessageAsRead` apply.
 */
function toMark({ LastReadTime: time, LastReadOrder: order }: C2cReadPosition): ReadMark {
  return { time, order };
}
