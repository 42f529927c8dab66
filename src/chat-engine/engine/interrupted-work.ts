import type { ChatMessage } from "#messaging";

import { ClientAccess } from "./client-access.ts";

/**
 * What the user has open or has not sent when a login is lost. The messaging client forgets all of it; the same
 * user's next login brings it back.
 */
export class InterruptedWork extends ClientAccess {
  private openID = "";
  private unsentMessages: readonly ChatMessage[] = [];
  /** Those that were under way. The service may have taken them, though its answer never came. */
  private interruptedMessages: readonly ChatMessage[] = [];

  /** An emptied store takes nothing back of what was remembered before. */
  remember(): void {
    const openID = this.store.getData("conversation", "currentConversationID");
    if (openID) {
      this.openID = openID;
      this.unsentMessages = this.store
        .getData("chat", "messageList")
        .filter(({ status }) => status !== "success")
        .map((model) => model.getMessage());
      const interrupted = new Set(this.getEngine().QEPChat.getInterruptedMessages());
      this.interruptedMessages = this.unsentMessages.filter(
        (message) => message.status === "unSend" || interrupted.has(message),
      );
    }
  }

  restore(): void {
    const { openID, unsentMessages, interruptedMessages } = this;
    if (openID) void this.reopen(openID, unsentMessages, interruptedMessages);
    this.forget();
  }

  forget(): void {
    this.openID = "";
    this.unsentMessages = [];
    this.interruptedMessages = [];
  }

  /** The store has forgotten the chat that the user still sees, and would drop its messages. */
  private async reopen(
    conversationID: string,
    unsentMessages: readonly ChatMessage[],
    interruptedMessages: readonly ChatMessage[],
  ): Promise<void> {
    const { QEPChat, QEPConversation } = this.getEngine();
    try {
      await QEPConversation.switchConversation(conversationID);
      QEPChat.updateMessageList(unsentMessages, "send");
      await this.settle(interruptedMessages);
    } catch (error) {
      console.warn(`QEPChatEngine could not take up ${conversationID} again.`, error);
    }
  }

  /** The service takes each message once, and says of one that it has when that was sent: there it then stands. */
  private async settle(messages: readonly ChatMessage[]): Promise<void> {
    const { QEPChat } = this.getEngine();
    const open = messages.filter(({ ID }) => this.store.getMessageModel(ID)?.status !== "success");
    if (open.length === 0) return;

    await Promise.all(open.map((message) => QEPChat.resendMessage(message)));
    QEPChat.updateMessageList(open, "unshift");
  }
}
