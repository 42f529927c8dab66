/** The chat's state store, the services that change it, and the registries that join the kits. */
import "./engine/mounted-modules.ts";

export {
  ERROR_CODE,
  findServices,
  GroupNoticeType,
  isNetworkFailure,
  loadLateOperations,
  MAX_FILE_BYTES,
  MAX_GROUP_MEMBERS,
  MAX_KEYWORDS,
  isInvitation,
  MAX_MESSAGE_BYTES,
  MAX_REMOVED_MEMBERS,
  payloadOf,
  SEARCHED_TYPES,
  SignalingActionType,
  type GroupApplicationItem,
  type GroupMemberProfile,
  type GroupProfile,
  type ImageContent,
  type MergerContent,
  type MessageReaction,
  type MessageType,
  type SearchedType,
  type ServiceErrorCode,
  type UserProfile,
} from "#messaging";

export { QEPCore } from "./core-kit/core.ts";
export type { KitEventListener } from "./core-kit/event-manager.ts";
export type { ExtensionItem, ExtensionProvider } from "./core-kit/extension-manager.ts";
export { KitConstants } from "./core-kit/kit-constants.ts";
export { QEPLogin } from "./core-kit/login-bridge.ts";
export type { CallableService, ServiceCallback } from "./core-kit/service-manager.ts";

export { QEPChatEngine } from "./engine/chat-engine.ts";
export { getStorageItem } from "./engine/display-switch-storage.ts";
export { untilAnswered } from "./engine/until-answered.ts";
export { QEPReport, ReportedFeature } from "./engine/usage-report.ts";

export { QEPStore } from "./store/store.ts";
export type {
  StoreKey,
  StoreState,
  StoreValue,
  StoreWatchers,
  SubStoreName,
} from "./store/store.ts";
export type { IsLost, JumpTarget, SenderInfo } from "./store/chat-store.ts";
export type {
  FoundMessages,
  SearchParams,
  SearchTimeEntry,
  SearchType,
  SearchTypeEntry,
} from "./store/search-store.ts";
export type { ShownUserStatus } from "./store/user-store.ts";

export { ConversationModel } from "./models/conversation-model.ts";
export { MessageModel } from "./models/message-model.ts";
export { pictureAddresses } from "./models/picture-addresses.ts";

export { QEPConversationService } from "./conversations/conversation-service.ts";
export { QEPFriendService } from "./friends/friend-service.ts";
export { QEPGroupService } from "./groups/group-service.ts";
export { isCallMessage, readCallSignaling } from "./messages/call-signaling.ts";
export type { CallSignaling } from "./messages/call-signaling.ts";
export { loadForwarding, QEPChatService } from "./messages/chat-service.ts";
export type { MessageContent, TextPart } from "./messages/message-handler.ts";
export { mapService } from "./messages/map-service.ts";
export { messageKindOf, QuotedType } from "./messages/message-kinds.ts";
export type * from "./messages/message-options.ts";
export { BREAK_SOURCE, readRobotAnswer, ROBOT_PLUGIN } from "./messages/robot-answer.ts";
export { isTypingNotice } from "./messages/typing-handler.ts";
export { findCover, videoCovers } from "./messages/video-covers.ts";
export { QEPSearch } from "./search/cloud-search.ts";
export { findAvatar } from "./users/avatar-address.ts";
export { QEPUserService } from "./users/user-service.ts";

export { emojiByKey, emojiTable, findEmoji } from "./translation/emoji-table.ts";
export type { Emoji } from "./translation/emoji-table.ts";
export { QEPTranslateService } from "./translation/translate-service.ts";
export { TextLookup } from "./translation/text-lookup.ts";
export type { I18nInstance, LanguageTables } from "./translation/text-lookup.ts";
