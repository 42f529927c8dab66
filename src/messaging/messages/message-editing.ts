import { answerWithLog } from "../core/api/logged-answer.ts";
import { ChatCore } from "../core/client-hub.ts";
import { TYPES } from "../core/constants/public-types.ts";
import type { MessageModification } from "./parsing/modification-notice.ts";
import { ChatError } from "../core/errors/chat-error.ts";
import { ERROR_CODE } from "../core/errors/error-codes.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import { InnerEvent } from "../core/events/event-names.ts";
import { EDITABLE_TYPES } from "../protocol/index.ts";
import type { ChatResponse } from "../records.ts";
import type { ChatMessage } from "./chat-message.ts";
import { modifyC2CMessage, modifyGroupMessage, type ModifiedContent } from "./message-requests.ts";
import { applyModification } from "./receiving/received-news.ts";
import { refuseUnstored } from "./unstored-messages.ts";

/** Takes a message whose payload or custom data the caller has changed. */
export async function modifyMessage(
  message: ChatMessage,
): Promise<ChatResponse<{ message: ChatMessage }>> {
  takeEditedPayload(message);
  const content = await requestChange(message);
  const { from, to, time, random, sequence, clientTime } = message;
  const modification: MessageModification = {
    from: from ?? "",
    to,
    time,
    random,
    sequence,
    clientTime,
    ...content,
  };
  const conversationID = message.conversationID ?? "";
  const localMessage = applyModification(conversationID, modification);
  ChatCore.notificationCenter.emitInnerEvent(InnerEvent.MESSAGE_MODIFIED, {
    conversationID,
    messageList: localMessage ? [localMessage] : [],
  });
  return answerWithLog({ message }, `to:${to}`);
}

/**
 * The new payload may even be that of another type: a text can become a custom message. Of a message whose content
 * can't be edited only the custom data goes to the service.
 */
function takeEditedPayload(message: ChatMessage): void {
  const elements = message.getElements();
  const ElementClass = ChatCore.message.messageFactory.getElementClass(message.type);
  if (!elements?.length || !ElementClass || !EDITABLE_TYPES.includes(message.type)) return;

  elements[0] = new ElementClass(message.payload as never);
  message.setElement(elements);
}

async function requestChange(message: ChatMessage): Promise<ModifiedContent> {
  const { conversationType, to } = message;
  const functionName = "modifyMessage";
  const moreMessage = `to:${to}`;
  if (conversationType !== TYPES.CONV_C2C && conversationType !== TYPES.CONV_GROUP) {
    const code = ERROR_CODE.MSG_INVALID_CONV_TYPE;
    throw new ChatError({ functionName, code, moreMessage });
  }

  let content: ModifiedContent | null;
  try {
    refuseUnstored(message);
    content = await (conversationType === TYPES.CONV_C2C ? modifyC2CMessage : modifyGroupMessage)(
      message,
    );
  } catch (error) {
    throw toChatError(functionName, error, { moreMessage });
  }
  if (content) return content;

  const text = "The service has not said whether it changed the message";
  throw new ChatError({ functionName, message: text, moreMessage });
}
