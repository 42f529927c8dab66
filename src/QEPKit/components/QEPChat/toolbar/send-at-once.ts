import { QEPStore, type ConversationModel } from "#chat-engine";

import { showFailure } from "../../../shared/failure-texts.ts";
import { translate } from "../../../shared/translate.ts";
import { returnToNewestMessages } from "../sending/send-messages.ts";

/** Sends what a tool offers to the open chat. The message in the list shows what becomes of it. */
export async function sendAtOnce(
  send: (conversation: ConversationModel) => Promise<unknown> | undefined,
  conversation = QEPStore.getInstance().getData("conversation", "currentConversation"),
): Promise<void> {
  if (!conversation) return;

  returnToNewestMessages();
  try {
    await send(conversation);
  } catch (error) {
    showFailure(error, translate("QEPChat.发送失败"));
  }
}
