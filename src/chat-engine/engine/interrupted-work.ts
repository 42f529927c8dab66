import type { ChatMessage } from "#messaging";

import { ClientAccess } from "./client-access.ts";

/**
 * What the user has open or has not sent when a login is lost. The messaging client forgets all of it; the same
 * user's next login brings it back.
 */
export class InterruptedWork extends ClientAccess {
  private openID = "";
  private unsentMessages: readonly ChatMessage[] = [];
  private readonly drafts = new Map<string, string>();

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
    for (const model of this.store.getData("conversation", "conversationList")) {
      if (model.draftText) this.drafts.set(model.conversationID, model.draftText);
    }
  }

  restore(): void {
    const { openID, unsentMessages, drafts } = this;
    if (openID) void this.reopen(openID, unsentMessages);
    for (const [conversationID, draftText] of drafts) void this.putBack(conversationID, draftText);
    this.forget();
  }

  forget(): void {
    this.openID = "";
    this.unsentMessages = [];
    this.drafts.clear();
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

  private async putBack(conversationID: string, draftText: string): Promise<void> {
    const { QEPConversation } = this.getEngine();
    try {
      // The client may not have its list yet, and keeps drafts of known conversations only.
      await QEPConversation.getConversationModel(conversationID);
      await QEPConversation.setConversationDraft({ conversationID, draftText });
    } catch (error) {
      console.warn(`QEPChatEngine could not keep the draft of ${conversationID}.`, error);
    }
  }
}
