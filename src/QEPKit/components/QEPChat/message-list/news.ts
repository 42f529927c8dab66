import { isTypingNotice, type StoreState } from "#chat-engine";

type NewMessage = StoreState["chat"]["newMessageList"][number];

/** Those that somebody who looks at the conversation has to see. */
export function findNews(
  messages: readonly NewMessage[],
  openConversationID: string | undefined,
): readonly NewMessage[] {
  return messages.filter((message) => {
    const { conversationID, isDeleted, isRevoked } = message;
    const isHere = conversationID === openConversationID && !isDeleted && !isRevoked;
    return isHere && !isTypingNotice(message);
  });
}
