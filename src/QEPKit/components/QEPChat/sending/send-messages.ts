import { QEPChatEngine, QEPChatService, QEPStore, type ConversationModel } from "#chat-engine";

import { markTaskDone } from "../../../shared/onboarding-tasks.ts";
import type { EditorPart } from "../message-input/editor-part.ts";
import { OfflinePushInfoManager } from "./offline-push-info.ts";
import { showFailure } from "../../../shared/failure-texts.ts";
import { translate } from "../../../shared/translate.ts";
import { targetOf } from "./message-target.ts";

const { TYPES } = QEPChatEngine.getInstance();

/** Words behind a file wait for it, so that all read them in their order, but not for a long upload. */
const LONGEST_WAIT_MS = 5000;

/**
 * Sends the pieces of what the user has composed, each as a message. All are in the list, in their order,
 * when this returns; what becomes of them shows there.
 */
export function sendMessages(parts: readonly EditorPart[], conversation: ConversationModel): void {
  returnToNewestMessages();
  const patience = new Promise((resolve) => setTimeout(resolve, LONGEST_WAIT_MS));
  let before: Promise<void> | undefined;
  for (const part of parts) {
    before = sendPart(part, conversation, before && Promise.race([before, patience]));
  }
}

/** While the list stands at a found message, new ones have no place in it. */
export function returnToNewestMessages(): void {
  const store = QEPStore.getInstance();
  if (store.getData("chat", "messageSource")) store.update("chat", "messageSource", undefined);
}

async function sendPart(
  part: EditorPart,
  conversation: ConversationModel,
  after?: Promise<unknown>,
): Promise<void> {
  try {
    await startSending(part, conversation, after);
    markTaskDone("sendMessage");
  } catch (error) {
    showFailure(error, translate("QEPChat.发送失败"));
    QEPStore.getInstance().update("chat", "quoteMessage", {});
  }
}

export function startSending(
  part: EditorPart,
  conversation: ConversationModel,
  after?: Promise<unknown>,
): Promise<unknown> | undefined {
  const service = QEPChatService.getInstance();
  const target = targetOf(conversation);
  const pushed = (messageType: string, payload = {}) => ({
    ...(after && { after }),
    offlinePushInfo: OfflinePushInfoManager.getInstance().create({
      conversation,
      messageType,
      payload,
    }),
  });

  switch (part.type) {
    case "text": {
      const { text, atUserList } = part.payload;
      // Blanks alone say nothing.
      if (!text.trim()) return undefined;

      const options = pushed(TYPES.MSG_TEXT, part.payload);
      return atUserList?.length
        ? service.sendTextAtMessage({ ...target, payload: { text, atUserList } }, options)
        : service.sendTextMessage({ ...target, payload: { text } }, options);
    }
    case "image":
      return service.sendImageMessage(
        { ...target, payload: part.payload },
        pushed(TYPES.MSG_IMAGE),
      );
    case "video":
      return service.sendVideoMessage(
        { ...target, payload: part.payload },
        pushed(TYPES.MSG_VIDEO),
      );
    case "file":
      return service.sendFileMessage({ ...target, payload: part.payload }, pushed(TYPES.MSG_FILE));
  }
}
