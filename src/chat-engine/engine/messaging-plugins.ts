import {
  Conversation,
  Friend,
  MessageEnhancer,
  RichMediaMessage,
  type ChatPlugin,
} from "#messaging";

/** What every messaging client of the page gets, in the order of installation. */
export const messagingPlugins: readonly ChatPlugin[] = [
  Conversation,
  Friend,
  MessageEnhancer,
  RichMediaMessage,
];
