/*
 * Sends read receipts for messages of others and asks the service how far the user's own group
 * messages have been read. Each public method selects or checks its messages, sends one request
 * through `core` and answers with code 0, while a failed request leaves through `toChatError`
 * under the name of that method. The first message of a list decides for the whole list which
 * conversation, and so which command, is used. Fresh counts are written into the given message
 * objects themselves, so whoever holds those objects sees them too.
 */
import { TYPES } from "../core/constants/public-types.ts";
import { ChatError } from "../core/errors/chat-error.ts";
import { ERROR_CODE } from "../core/errors/error-codes.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { MAX_USERS_PER_PAGE } from "../protocol/index.ts";
import type { ChatResponse } from "../records.ts";
import type { ChatMessage } from "./chat-message.ts";
import { refuseUnstored } from "./unstored-messages.ts";

/** Whom `getGroupMessageReadMemberList` lists. */
const Filter = { READ: 0, UNREAD: 1 } as const;

interface ReadMembers {
  readonly cursor: string;
  readonly isCompleted: boolean;
  readonly messageID: string;
  readonly readUserIDList: readonly string[];
  readonly unreadUserIDList: readonly string[];
}

/** Tells senders that their messages were read, and asks who has read the user's own. */
export class ReadReceiptRequests {
  constructor(private readonly core: PluginCore) {}

  /** All messages are of one conversation. */
  async sendMessageReadReceipt(
    messageList: readonly ChatMessage[],
  ): Promise<ChatResponse<Record<never, never>>> {
    const functionName = "sendMessageReadReceipt";
    const userID = this.core.common.getCurrentUserID();
    // Only messages whose sender asked for a receipt stay. The user's own messages and online-only
    // ones drop out, so a list of nothing but own messages is refused below before a request goes
    // out.
    const awaited = messageList.filter(
      ({ needReadReceipt, from, _onlineOnlyFlag }) =>
        needReadReceipt && from !== userID && !_onlineOnlyFlag,
    );
    // Stands outside the `try`, so this error reaches the caller as it is and is not passed
    // through `toChatError`.
    if (awaited.length === 0) {
      throw new ChatError({ functionName, code: ERROR_CODE.READ_RECEIPT_MSG_LIST_EMPTY });
    }

    try {
      await this.sendReceipts(awaited);
      return { code: 0, data: {} };
    } catch (error) {
      // `awaited[0]` exists here because an empty list has thrown already. The text carries the
      // whole conversation ID with its prefix, such as C2Cbob, and does so for groups as well.
      const moreMessage = `peerAccount:${awaited[0].conversationID}`;
      throw toChatError(functionName, error, { moreMessage });
    }
  }

  /** Brings the numbers of the user's own messages in a group up to date. */
  async getMessageReadReceiptList(
    messageList: readonly ChatMessage[],
  ): Promise<ChatResponse<{ messageList: ChatMessage[] }>> {
    const userID = this.core.common.getCurrentUserID();
    // Reads the first message without a check, so the list must hold at least one. In a
    // conversation that is not a group, no message passes the filter and no request is made.
    const isInGroup = messageList[0].conversationType === TYPES.CONV_GROUP;
    const ownMessages = messageList.filter(
      ({ needReadReceipt, from, status, _onlineOnlyFlag }) =>
        isInGroup && needReadReceipt && from === userID && status === "success" && !_onlineOnlyFlag,
    );
    if (ownMessages.length > 0) {
      try {
        await this.updateNumbers(ownMessages);
      } catch (error) {
        throw toChatError("getMessageReadReceiptList", error);
      }
    }
    // The array is new but holds the same message objects, including those the filter left out,
    // whose numbers stay as they were.
    return { code: 0, data: { messageList: [...messageList] } };
  }

  /**
   * Fetches one page of the members who have read the message, or with filter 1 of those who have
   * not. `cursor` and `isCompleted` of the answer let the caller go on to the next page.
   */
  async getGroupMessageReadMemberList({
    message,
    filter = Filter.READ,
    cursor = "",
    count,
  }: {
    readonly message: ChatMessage;
    readonly filter?: 0 | 1;
    readonly cursor?: string;
    readonly count?: number;
  }): Promise<ChatResponse<ReadMembers>> {
    try {
      refuseUnstored(message);
      // A count above `MAX_USERS_PER_PAGE` is cut down to it, so 150 goes out as 100. A missing
      // count stays undefined.
      const answer = await this.core.common.buildAndSendPacket({
        servcmd: "group_open_http_svc.get_group_msg_receipt_detail",
        data: {
          MsgSeq: message.sequence,
          GroupId: groupIDOf(message),
          Filter: filter,
          Cursor: cursor,
          Num: count && Math.min(count, MAX_USERS_PER_PAGE),
        },
      });
      // An answer may lack either list, and the defaults keep `map` from failing on it.
      const { Cursor, IsFinish, ReadList = [], UnreadList = [] } = answer;
      const data = {
        cursor: Cursor,
        isCompleted: IsFinish === 1,
        messageID: message.ID,
        readUserIDList:
          filter === Filter.READ ? ReadList.map(({ Read_Account }) => Read_Account) : [],
        unreadUserIDList:
          filter === Filter.UNREAD ? UnreadList.map(({ Unread_Account }) => Unread_Account) : [],
      };
      return { code: 0, data };
    } catch (error) {
      throw toChatError("getGroupMessageReadMemberList", error);
    }
  }

  private async sendReceipts(messages: readonly ChatMessage[]): Promise<void> {
    // Taken off its object and called on its own, so the function has to work without `this`.
    const { buildAndSendPacket } = this.core.common;
    const [first] = messages;
    // Whatever is not one to one goes out as a group receipt, where the sequence alone names a
    // message. One to one, each message is described by both accounts, its sequence, random number
    // and times.
    if (first.conversationType !== TYPES.CONV_C2C) {
      const MsgSeqList = messages.map(({ sequence }) => ({ MsgSeq: sequence }));
      await buildAndSendPacket({
        servcmd: "group_open_http_svc.group_msg_receipt",
        data: { GroupId: groupIDOf(first), MsgSeqList },
      });
      return;
    }

    // Cutting the prefix off the conversation ID leaves the peer: C2Cbob becomes bob.
    await buildAndSendPacket({
      servcmd: "openim.c2c_msg_read_receipt",
      data: {
        Peer_Account: first.conversationID!.slice(TYPES.CONV_C2C.length),
        C2CMsgInfo: messages.map((message) => ({
          From_Account: message.from ?? "",
          To_Account: message.to ?? "",
          MsgSeq: message.sequence,
          MsgRandom: message.random,
          MsgTime: message.time,
          MsgClientTime: message.clientTime,
        })),
      },
    });
  }

  private async updateNumbers(messages: readonly ChatMessage[]): Promise<void> {
    const { GroupMsgReceiptList: receipts } = await this.core.common.buildAndSendPacket({
      servcmd: "group_open_http_svc.get_group_msg_receipt",
      data: {
        GroupId: groupIDOf(messages[0]),
        MsgSeqList: messages.map(({ sequence }) => ({ MsgSeq: sequence })),
      },
    });
    // The answer names messages by sequence alone, so this map leads back to the objects. Should
    // two messages share a sequence, the later one in the list gets the numbers.
    const messagesBySequence = new Map(messages.map((message) => [message.sequence, message]));
    for (const { Code, MsgSeq, ReadNum, UnreadNum } of receipts) {
      const message = messagesBySequence.get(MsgSeq);
      // An entry with another code carries no usable numbers, and writing them would replace
      // counts that are good.
      if (Code !== 0 || !message) continue;

      const numbers = { readCount: ReadNum, unreadCount: UnreadNum };
      // A new object replaces the old one and keeps its other fields, such as `isPeerRead`.
      message.readReceiptInfo = { ...message.readReceiptInfo, ...numbers };
    }
  }
}

/**
 * Turns GROUPclub into club. A message without a conversation ID does not make it throw.
 */
function groupIDOf({ conversationID }: ChatMessage): string {
  return (conversationID ?? "").slice(TYPES.CONV_GROUP.length);
}
