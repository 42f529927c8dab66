/** The messaging client: connects, logs in, sends and receives, and keeps conversations, groups and friends. */
export { TYPES } from "./core/constants/public-types.ts";
export { EVENT } from "./core/events/event-names.ts";
export type { ChatInstance, CreateMessageOptions, MessageListPage } from "./chat-instance.ts";
export type { ChatMessage } from "./message/chat-message.ts";
export type { ChatConversation } from "./plugins/conversation/chat-conversation.ts";
export type * from "./records.ts";
