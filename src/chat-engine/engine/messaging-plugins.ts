import {
  AVChatRoom,
  CloudSearch,
  Conversation,
  Friend,
  Group,
  MessageEnhancer,
  RichMediaMessage,
  Signaling,
  type ChatPlugin,
} from "#messaging";

/** What every messaging client of the page gets, in the order of installation. */
export const messagingPlugins: readonly ChatPlugin[] = [
  Conversation,
  Friend,
  Group,
  AVChatRoom,
  MessageEnhancer,
  RichMediaMessage,
  Signaling,
  CloudSearch,
];
