import {
  KitConstants,
  QEPCore,
  QEPStore,
  type CallableService,
  type ExtensionItem,
  type ExtensionProvider,
} from "#chat-engine";

const { SERVICE } = KitConstants.QEPEmojiPlugin;
const { MSG_POP_MENU } = KitConstants.QEPChat.EXTENSION;

/** Says only that reactions are there: the chat screen draws them itself. */
const reactionItem: ExtensionItem = {
  weight: 0,
  text: "QEPEmojiPlugin",
  icon: "",
  data: { name: "" },
  listener: { onClicked() {} },
};

/** Tells the other kits that one can react to messages, and closes for them what shows who has. */
class EmojiReactionService implements CallableService, ExtensionProvider {
  private conversationID: string | null = "";

  constructor() {
    const core = QEPCore.getInstance();
    core.registerService(SERVICE.NAME, this);
    core.registerExtension(MSG_POP_MENU.EXT_ID, this);
    QEPStore.getInstance().watch("conversation", {
      currentConversationID: (conversationID) => this.handleConversation(conversationID),
    });
  }

  onCall(method: string): void {
    if (method === SERVICE.METHOD.CLOSE_EMOJI_DETAIL) this.closeDetail();
  }

  onGetExtension(extensionID: string): readonly ExtensionItem[] {
    if (extensionID !== MSG_POP_MENU.EXT_ID) return [];
    return [reactionItem];
  }

  /** The store also tells of conversations that stay open. */
  private handleConversation(conversationID: string | null): void {
    if (conversationID === this.conversationID) return;
    this.conversationID = conversationID;
    this.closeDetail();
  }

  private closeDetail(): void {
    QEPStore.getInstance().update("custom", "selectedReactionMessageID", "");
  }
}

new EmojiReactionService();
