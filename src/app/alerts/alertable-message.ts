import { QEPStore, type StoreState } from "#chat-engine";
import { isWorthTelling } from "#QEPKit";

export type ReceivedMessage = StoreState["chat"]["newMessageList"][number];

/** Whether a message is worth disturbing the user, who may be reading it already. */
export function isMessageNeedNotification(message: ReceivedMessage | undefined): boolean {
  if (!message?.ID || !message.type || !isWorthTelling(message)) return false;

  const openID = QEPStore.getInstance().getData("conversation", "currentConversationID");
  return !(message.conversationID === openID && document.hasFocus());
}
