import { ChatCore } from "../../core/client-hub.ts";
import { TYPES } from "../../core/constants/public-types.ts";
import { buildLastMessage } from "../../core/shared/last-message.ts";
import { PlaceMark } from "../../protocol/index.ts";
import type { ConversationUpdateEntry } from "../../records.ts";
import type { ChatMessage } from "../chat-message.ts";

/** The messages that can be shown: those that have content, in their order. */
export function filterValidMessages(messages: readonly ChatMessage[]): ChatMessage[] {
  return messages.filter((message) => {
    if (!message.getElements()?.length) {
      const { from, to, sequence } = message;
      ChatCore.ssoLog.error("emptyMessageBody", `from:${from} to:${to} sequence:${sequence}`);
      return false;
    }
    return message.isPlaceMessage !== PlaceMark.PLACEHOLDER;
  });
}

/** Answers whether this client has neither sent the message nor holds it already. */
export function shouldStoreMessage(message: ChatMessage): boolean {
  const { messageDataHandler } = ChatCore.message;
  return (
    !messageDataHandler.isMessageSentByCurrentInstance(message) &&
    !messageDataHandler.isInMessageList(message)
  );
}

/** Adds a message to what a batch changes in each conversation. */
export function updateConversationFields({
  conversationUpdateFields,
  message,
}: {
  conversationUpdateFields: Map<string, ConversationUpdateEntry>;
  message: ChatMessage;
}): void {
  const conversationID = message.conversationID ?? "";
  const lastMessage = message._isExcludedFromLastMessage ? "" : buildLastMessage(message);
  const unreadCount = isNewlyUnread(message) ? 1 : 0;
  const entry = conversationUpdateFields.get(conversationID);
  if (!entry) {
    conversationUpdateFields.set(conversationID, {
      conversationID,
      type: message.conversationType,
      subType: message.conversationSubType,
      unreadCount,
      lastMessage,
    });
    return;
  }

  entry.unreadCount += unreadCount;
  // A call signal behind a text must not keep the text out of the conversation list.
  if (lastMessage) entry.lastMessage = lastMessage;
}

/** After an interruption the service's list may have counted a message before it comes. */
function isNewlyUnread(message: ChatMessage): boolean {
  if (message.flow !== "in" || message._isExcludedFromUnreadCount) return false;
  if (message.conversationType !== TYPES.CONV_GROUP) return true;

  const { conversationStore } = ChatCore.appStore;
  const listed = conversationStore.getConversation(message.conversationID ?? "");
  return message.sequence > (listed?._countedSequence ?? 0);
}
