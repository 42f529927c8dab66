import { QEPConversationService, QEPStore } from "#chat-engine";

import { keepThroughUpdates, takeKept } from "./kept-view.ts";

const KEPT_NAME = "openChat";

/** The open chat is there again in a newer build, with what is written in it. */
export function keepOpenChat(): void {
  keepThroughUpdates(KEPT_NAME, () => {
    const store = QEPStore.getInstance();
    const conversationID = store.getData("conversation", "currentConversationID");
    // The editor leaves its text as a draft.
    store.update("conversation", "currentConversationID", "");
    return conversationID;
  });
}

export async function reopenChat(): Promise<void> {
  const conversationID = takeKept(KEPT_NAME);
  if (typeof conversationID !== "string" || !conversationID) return;

  try {
    await QEPConversationService.getInstance().switchConversation(conversationID);
  } catch (error) {
    console.warn(`[app-update] ${conversationID} could not be opened again.`, error);
  }
}
