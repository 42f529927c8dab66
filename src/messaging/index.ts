/** The messaging client: connects, logs in, sends and receives, and keeps conversations, groups and friends. */
import { VERSION } from "./core/constants/internal-constants.ts";

export { TYPES } from "./core/constants/public-types.ts";
export { create, type CreateOptions } from "./core/create-client.ts";
export { runInMiniApp } from "./core/mini-app/run-in-mini-app.ts";
export { EVENT, SignalingEvent as QSignaling } from "./core/events/event-names.ts";
export type { ChatPlugin } from "./core/plugin-manager.ts";
export type { ChatInstance, CreateMessageOptions, MessageListPage } from "./chat-instance.ts";
export type { ChatMessage } from "./message/chat-message.ts";
export type { ChatConversation } from "./plugins/conversation/chat-conversation.ts";
export { Conversation } from "./plugins/conversation/index.ts";
export { Friend } from "./plugins/friend/index.ts";
export type { FriendApplication, FriendApplicationList } from "./plugins/friend/applications.ts";
export type { FriendGroup } from "./plugins/friend/friend-groups.ts";
export type { FriendProfile } from "./plugins/friend/friend-profile.ts";
export { setServiceSites, type ServiceSettings } from "./core/packets/service-sites.ts";
export type * from "./records.ts";
export { VERSION };

console.log("QuelmarCloudLiteChat.VERSION:", VERSION);
