import type { ChatConversation } from "../../conversations/chat-conversation.ts";
import type { ChatMessage } from "../../messages/chat-message.ts";
import { InnerEvent } from "../events/event-names.ts";
import type { NotificationCenter } from "../events/notification-center.ts";

/** A message, or the little that a notice tells of one that is not held here. */
export type RevokedMessage = Partial<ChatMessage> &
  Pick<ChatMessage, "conversationID" | "sequence">;

interface UpdateOptions {
  readonly emit?: boolean;
  readonly needSort?: boolean;
}

/** The conversations by ID, in no order. The Conversation plug-in fills it and knows in which order they are shown. */
export class ConversationStore {
  private readonly conversations = new Map<string, ChatConversation>();

  constructor(private readonly notificationCenter: NotificationCenter) {}

  getConversationMap(): Map<string, ChatConversation> {
    return this.conversations;
  }

  getConversation(conversationID: string): ChatConversation | undefined {
    return this.conversations.get(conversationID);
  }

  updateConversation(
    conversationID: string,
    fields: Partial<ChatConversation>,
    { emit = true, needSort = false }: UpdateOptions = {},
  ): void {
    const conversation = this.conversations.get(conversationID);
    if (!conversation || Object.keys(fields).length === 0) return;

    Object.assign(conversation, fields);
    if (emit) this.notificationCenter.emitInnerEvent(InnerEvent.CONVERSATION_UPDATED, { needSort });
  }

  deleteConversation(conversationID: string): void {
    if (this.conversations.delete(conversationID)) {
      this.notificationCenter.emitInnerEvent(InnerEvent.CONVERSATION_UPDATED);
    }
  }
}
