import { QEPChatEngine, QEPConversationService, QEPStore } from "#chat-engine";
import { isRecord } from "#common";

import { keepThroughReloads, takeKept } from "./kept-view.ts";

const KEPT_NAME = "openChat";

const store = QEPStore.getInstance();

/** The open chat is there again when the page has been loaded anew. What is written in it comes back as a draft. */
export function keepOpenChat(): void {
  keepThroughReloads(KEPT_NAME, () => ({
    userID: QEPChatEngine.getInstance().getMyUserID(),
    conversationID: store.getData("conversation", "currentConversationID"),
  }));
}

export async function reopenChat(): Promise<void> {
  const kept = takeKept(KEPT_NAME);
  if (!isRecord(kept) || !kept.conversationID) return;
  // Somebody else may have logged in since, or opened another chat from a notice.
  const isSameUser = kept.userID === QEPChatEngine.getInstance().getMyUserID();
  if (!isSameUser || store.getData("conversation", "currentConversationID")) return;

  const conversationID = String(kept.conversationID);
  try {
    await QEPConversationService.getInstance().switchConversation(conversationID);
  } catch (error) {
    console.warn(`${conversationID} could not be opened again.`, error);
  }
}
