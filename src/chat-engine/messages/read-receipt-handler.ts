import { EVENT, TYPES, type ChatMessage, type ChatResponse, type UserProfile } from "#messaging";

import { ClientAccess } from "../engine/client-access.ts";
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
  }

  async sendMessageReadReceipt(models: readonly MessageModel[]): Promise<ChatResponse<unknown>> {
    const messages = models.map((model) => model.getMessage());
    return this.untilAnswered(() => this.ask("sendMessageReadReceipt", messages));
  }

  /** Only groups count their readers. */
  async getMessageReadReceiptList(messages: readonly ChatMessage[]): Promise<void> {
    const isShown = this.store.getData("user", "displayMessageReadReceipt");
    if (!isShown || messages[0]?.conversationType !== TYPES.CONV_GROUP) return;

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
    if (!isCompleted && !hasNumbers) void this.getMessageReadReceiptList([message]);

    const userIDList = [...unreadUserIDList, ...readUserIDList];
    const users = userIDList.length > 0 ? await this.getUsers(userIDList) : [];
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

  private async getUsers(
    userIDList: readonly string[],
  ): Promise<Pick<UserProfile, "userID" | "nick" | "avatar">[]> {
    const { data } = await this.getEngine().QEPUser.getUserProfile({ userIDList });
    return data.map(({ userID, nick, avatar }) => ({ userID, nick, avatar }));
  }

  /** By now the client has counted the new readers in its own messages. */
  private onMessageReadReceiptReceived(receipts: readonly { readonly messageID: string }[]): void {
    const messages = receipts
      .map(({ messageID }) => this.ask("findMessage", messageID))
      .filter((message) => message !== undefined && message !== null);
    this.messageList.update(messages, "edit");
  }
}
