/*
 * Keeps the read counts on shown messages current, answers who has read a message, and passes the
 * user's own receipts to the client. Two client events drive it once init has run: receipts, whose
 * messages are looked up again, and received messages that tell of a departure, after which the
 * counts are fetched anew. Either way the outcome reaches the screen through the shared message
 * list, as an "edit".
 */
import { EVENT, TYPES, type ChatMessage, type ChatResponse, type UserProfile } from "#messaging";

import { ClientAccess } from "../engine/client-access.ts";
import { tellsOfDeparture } from "../groups/departures.ts";
import type { MessageModel } from "../models/message-model.ts";
import type { MessageList } from "./message-list.ts";
import type { ReadMemberOptions, ReadMembers } from "./message-options.ts";

/** Shows who has read the user's messages, and tells others that the user has read theirs. */
export class ReadReceiptHandler extends ClientAccess {
  constructor(private readonly messageList: MessageList) {
    super();
  }

  init(): void {
    const { eventCenter } = this.getEngine();
    eventCenter.addEvent(EVENT.MESSAGE_READ_RECEIPT_RECEIVED, (receipts) =>
      this.onMessageReadReceiptReceived(receipts),
    );
    eventCenter.addEvent(EVENT.MESSAGE_RECEIVED, (messages) => this.handleDepartures(messages));
  }

  async sendMessageReadReceipt(models: readonly MessageModel[]): Promise<ChatResponse<unknown>> {
    const messages = models.map((model) => model.getMessage());
    return this.untilAnswered(() => this.ask("sendMessageReadReceipt", messages));
  }

  /** Only groups count their readers. */
  async getMessageReadReceiptList(messages: readonly ChatMessage[]): Promise<void> {
    const isShown = this.store.getData("user", "displayMessageReadReceipt");
    // The first message speaks for the whole batch, so callers must pass messages of one
    // conversation. An empty batch ends here too, because its first type is undefined.
    if (!isShown || messages[0]?.conversationType !== TYPES.CONV_GROUP) return;

    // A failure is only logged, which is why callers may start this method with void and never
    // handle a rejection.
    try {
      const { data } = await this.untilAnswered(() =>
        this.ask("getMessageReadReceiptList", messages),
      );
      this.messageList.update(data.messageList, "edit");
    } catch (error) {
      console.warn(`ReadReceiptHandler.getMessageReadReceiptList error: ${error}`);
    }
  }

  async getGroupMessageReadMemberList(
    options: ReadMemberOptions,
  ): Promise<ChatResponse<ReadMembers>> {
    const message = options.message.getMessage();
    const { data } = await this.ask("getGroupMessageReadMemberList", { ...options, message });
    const { cursor, isCompleted, messageID, unreadUserIDList, readUserIDList } = data;
    // The numbers come with the receipts, and nobody may have sent one yet.
    const hasNumbers = Boolean(message.readReceiptInfo?.unreadCount);
    // A count of 0 looks the same as a missing one and also leads to a fetch. The page of members
    // is returned without waiting for it.
    if (!isCompleted && !hasNumbers) void this.getMessageReadReceiptList([message]);

    const userIDList = [...unreadUserIDList, ...readUserIDList];
    const users = userIDList.length > 0 ? await this.getUsers(userIDList) : [];
    // An answer counts as one kind of reader only: with unread IDs [a, b] both profiles go to the
    // unread list and the read list stays empty.
    const isUnreadAsked = unreadUserIDList.length > 0;
    return {
      code: 0,
      data: {
        cursor,
        isCompleted,
        messageID,
        unreadUserInfoList: isUnreadAsked ? users : [],
        readUserInfoList: isUnreadAsked ? [] : users,
      },
    };
  }

  /** Whoever has left will read nothing more, and may have been the last who hadn't. */
  private handleDepartures(messages: readonly ChatMessage[]): void {
    const conversationID = this.store.getData("conversation", "currentConversationID");
    const isDeparture = (message: ChatMessage) =>
      message.conversationID === conversationID && tellsOfDeparture(message);
    if (!messages.some(isDeparture)) return;

    // Messages whose unread count is 0 or unknown are left out, since a departure cannot lower
    // them.
    const awaiting = this.store
      .getData("chat", "messageList")
      .filter(({ flow, readReceiptInfo }) => flow === "out" && readReceiptInfo?.unreadCount);
    if (awaiting.length > 0) {
      void this.getMessageReadReceiptList(awaiting.map((model) => model.getMessage()));
    }
  }

  private async getUsers(
    userIDList: readonly string[],
  ): Promise<Pick<UserProfile, "userID" | "nick" | "avatar">[]> {
    const { data } = await this.getEngine().QEPUser.getUserProfile({ userIDList });
    return data.map(({ userID, nick, avatar }) => ({ userID, nick, avatar }));
  }

  /** By now the client has counted the new readers in its own messages. */
  private onMessageReadReceiptReceived(receipts: readonly { readonly messageID: string }[]): void {
    // Receipts for messages that the client no longer finds are dropped.
    const messages = receipts
      .map(({ messageID }) => this.ask("findMessage", messageID))
      .filter((message) => message !== undefined && message !== null);
    this.messageList.update(messages, "edit");
  }
}
