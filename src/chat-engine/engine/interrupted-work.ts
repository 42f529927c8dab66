import type { ChatMessage } from "#messaging";

import { ClientAccess } from "./client-access.ts";

/**
 * What the user has open or has not sent when a login is lost. The messaging client forgets all of it; the same
 * user's next login brings it back.
 */
export class InterruptedWork extends ClientAccess {
  private openID = "";
  private unsentMessages: readonly ChatMessage[] = [];

  /** An emptied store takes nothing back of what was remembered before. */
  remember(): void {
    const openID = this.store.getData("conversation", "currentConversationID");
    if (openID) {
      this.openID = openID;
      this.unsentMessages = this.store
        .getData("chat", "messageList")
        .filter(({ status }) => status !== "success")
        .map((model) => model.getMessage());
    }
  }

  restore(): void {
    const { openID, unsentMessages } = this;
    if (openID) void this.reopen(openID, unsentMessages);
    this.forget();
  }

  forget(): void {
    this.openID = "";
    this.unsentMessages = [];
  }

  /** The store has forgotten the chat that the user still sees, and would drop its messages. */
  private async reopen(
    conversationID: string,
    unsentMessages: readonly ChatMessage[],
  ): Promise<void> {
    const { QEPChat, QEPConversation } = this.getEngine();
    try {
      await QEPConversation.switchConversation(conversationID);
      QEPChat.updateMessageList(unsentMessages, "send");
    } catch (error) {
      console.warn(`QEPChatEngine could not open ${conversationID} again.`, error);
    }
  }
}
