import { QEPConversationService, QEPStore, type JumpTarget, type MessageModel } from "#chat-engine";
import { isPC } from "#common";

import { showToast } from "../../../common/toast/show-toast.ts";
import { ToastType } from "../../../shared/constants.ts";
import { translate } from "../../../shared/translate.ts";
import { searchView } from "../search-view.ts";

const FAILURE_TOAST_MS = 1_000;

/** Leaves the search for a conversation. When that fails the search stays as it is. */
export async function enterConversationFromSearch(conversationID: string): Promise<void> {
  if (!(await openConversation(conversationID))) return;

  searchView.setSearching(false, "global");
  searchView.setText("", "global");
}

/**
 * Leaves either search for the place of a message in its chat. The words that led there stay for the next look. On a
 * phone the chat only covers what was found: the way back leads there.
 */
export async function showInChat(message: MessageModel): Promise<void> {
  if (!message.conversationID || !(await openConversation(message.conversationID))) return;

  if (isPC) {
    searchView.setSearching(false, "global");
    searchView.showInConversation(false);
  }
  QEPStore.getInstance().update("chat", "messageSource", message as JumpTarget);
}

async function openConversation(conversationID: string): Promise<boolean> {
  try {
    await QEPConversationService.getInstance().switchConversation(conversationID);
    return true;
  } catch (error) {
    console.warn(`Search: the conversation ${conversationID} cannot be opened.`, error);
    showToast({
      message: translate("QEPSearch.进入会话失败"),
      type: ToastType.ERROR,
      duration: FAILURE_TOAST_MS,
    });
    return false;
  }
}
