import { isTypingNotice, QEPChatEngine, QEPStore, type StoreState } from "#chat-engine";

export type ReceivedMessage = StoreState["chat"]["newMessageList"][number];

const { TYPES } = QEPChatEngine.getInstance();
const quietTypes: readonly string[] = [TYPES.MSG_GRP_TIP, TYPES.MSG_GRP_SYS_NOTICE];

/** Whether a message is worth disturbing the user, who may be reading it already. */
export function isMessageNeedNotification(message: ReceivedMessage | undefined): boolean {
  if (!message?.ID || !message.type || message.isRevoked || message.isDeleted) return false;
  if (quietTypes.includes(message.type) || isTypingNotice(message)) return false;

  const store = QEPStore.getInstance();
  const conversationID = message.conversationID ?? "";
  if (store.getConversationModel(conversationID)?.isMuted) return false;

  const isOpen = conversationID === store.getData("conversation", "currentConversationID");
  return !(isOpen && document.hasFocus());
}
