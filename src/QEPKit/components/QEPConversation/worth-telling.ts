import { isTypingNotice, QEPChatEngine, QEPStore, type StoreState } from "#chat-engine";

const { TYPES } = QEPChatEngine.getInstance();
const quietTypes: readonly unknown[] = [TYPES.MSG_GRP_TIP, TYPES.MSG_GRP_SYS_NOTICE];

/** Whether somebody who isn't looking at its chat should be told of a message. */
export function isWorthTelling(message: StoreState["chat"]["newMessageList"][number]): boolean {
  const { type, conversationID, isRevoked, isDeleted } = message;
  if (isRevoked || isDeleted || quietTypes.includes(type) || isTypingNotice(message)) return false;

  return !QEPStore.getInstance().getConversationModel(conversationID ?? "")?.isMuted;
}
