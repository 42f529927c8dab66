/*
 * Keeps messages in nested maps and changes them by key. The maps are handed out live, and no
 * method here adds or removes entries, so whoever fills them does it through getMessages. An
 * update writes into the held objects first and then emits a single event that carries them all.
 */
import type { ChatMessage } from "../../messages/chat-message.ts";
import { InnerEvent } from "../events/event-names.ts";
import type { NotificationCenter } from "../events/notification-center.ts";
import { isTopic } from "../shared/conversation-ids.ts";

const TOPIC_EVENTS = {
  [InnerEvent.MESSAGE_MODIFIED]: InnerEvent.TOPIC_MESSAGE_MODIFIED,
  [InnerEvent.MESSAGE_DELETED]: InnerEvent.TOPIC_MESSAGE_DELETED,
  [InnerEvent.MESSAGE_REVOKED]: InnerEvent.TOPIC_MESSAGE_REVOKED,
} as const;

type MessageOperation = keyof typeof TOPIC_EVENTS;

type MessageUpdate = Partial<ChatMessage> & {
  readonly operation: MessageOperation;
  readonly updateUnreadCount?: boolean;
};

/** The messages that this client holds: conversation ID to message key to message, oldest first. */
export class MessageStore {
  private readonly messages = new Map<string, Map<string, ChatMessage>>();

  constructor(private readonly notificationCenter: NotificationCenter) {}

  getMessages(): Map<string, Map<string, ChatMessage>> {
    return this.messages;
  }

  getMessagesByConversation(conversationID: string): ChatMessage[] {
    // The array is new at each call and empty for an unknown conversation, but its messages are
    // the held objects themselves.
    return [...(this.messages.get(conversationID)?.values() ?? [])];
  }

  /** Changes the messages in place and tells the others. Answers false when one of them is not held here. */
  updateMessage(
    conversationID: string,
    keys: readonly string[],
    { operation, updateUnreadCount = true, ...fields }: MessageUpdate,
  ): ChatMessage[] | false {
    const messageList: ChatMessage[] = [];
    for (const key of keys) {
      const message = this.messages.get(conversationID)?.get(key);
      if (!message) return false;

      // Object.assign returns its first argument, so the list carries the stored message, not a
      // copy.
      messageList.push(Object.assign(message, fields));
    }

    // The operation is itself an event name; only topics need it translated.
    const event = isTopic(conversationID) ? TOPIC_EVENTS[operation] : operation;
    this.notificationCenter.emitInnerEvent(event, {
      conversationID,
      messageList,
      updateUnreadCount,
    });
    return messageList;
  }
}
