/** The messaging client: connects, logs in, sends and receives, and keeps conversations, groups and friends. */
import { VERSION } from "./core/constants/internal-constants.ts";

export { TYPES } from "./core/constants/public-types.ts";
export { create, type CreateOptions } from "./create-client.ts";
export { ERROR_CODE } from "./core/errors/error-codes.ts";
export { setErrorLanguage } from "./core/errors/error-text-lookup.ts";
export { isLostLogin, isNetworkFailure } from "./core/errors/interruptions.ts";
export { getMiniApp } from "./core/mini-app/mini-app.ts";
export { runInMiniApp } from "./core/mini-app/run-in-mini-app.ts";
export { offerAllUtilities } from "./core/utils/all-utilities.ts";
export { EVENT, SignalingEvent as QSignaling } from "./core/events/event-names.ts";
export type { EventContents } from "./core/events/event-contents.ts";
export type { ChatPlugin } from "./core/plugin-manager.ts";
export type { ChatInstance, CreateMessageOptions, MessageListPage } from "./chat-instance.ts";
export type { PluginOperations } from "./plugin-operations.ts";
export type { ChatMessage } from "./messages/chat-message.ts";
export type { SendMessageOptions } from "./messages/message-requests.ts";
export type { ChatConversation } from "./conversations/chat-conversation.ts";
export { Conversation } from "./conversations/index.ts";
export { RichMediaMessage } from "./files/index.ts";
export { Friend } from "./friends/index.ts";
export { Group } from "./groups/index.ts";
export { AVChatRoom } from "./groups/live/index.ts";
export type { GroupApplicationItem } from "./groups/applications.ts";
export type { FriendApplication, FriendApplicationList } from "./friends/applications.ts";
export type { FriendGroup } from "./friends/friend-groups.ts";
export type { FriendProfile } from "./friends/friend-profile.ts";
export { MessageEnhancer } from "./messages/message-enhancer.ts";
export { CloudSearch } from "./search/index.ts";
export type {
  FoundGroupProfile,
  GroupSearchOptions,
  MessageSearchOptions,
  UserSearchOptions,
} from "./search/cloud-search.ts";
export { Signaling } from "./signaling/index.ts";
export {
  findServices,
  getServiceSettings,
  setServiceSites,
  type ServiceSettings,
} from "./core/packets/service-sites.ts";
export { payloadOf } from "./payloads.ts";
export {
  GroupNoticeType,
  isEntitled,
  isInvitation,
  MAX_FILE_BYTES,
  MAX_GROUP_MEMBERS,
  MAX_KEYWORDS,
  MAX_MESSAGE_BYTES,
  MAX_NAMED_MEMBERS,
  MAX_REMOVED_MEMBERS,
  readCall,
  readSignal,
  SEARCHED_TYPES,
  SIGNAL_BUSINESS_ID,
  SignalingActionType,
  writeCall,
  type CallCommand,
  type CallContent,
  type ReceivedCall,
  type ReceivedSignal,
  type SearchedType,
} from "./protocol/index.ts";
/** Checks a number, as in `10017 satisfies typeof ServiceErrorCode.SENDER_MUTED`. The table itself would weigh on every page. */
export type { ErrorCode as ServiceErrorCode } from "./protocol/index.ts";
export type * from "./payloads.ts";
export type * from "./records.ts";
export { VERSION };

/** The code that a page fetches when it is at rest. */
export const loadLateOperations = () => import("./late-operations.ts");

console.log("QuelmarCloudLiteChat.VERSION:", VERSION);
