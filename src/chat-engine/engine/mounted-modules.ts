/*
 * Puts the engine together as a side effect of being imported: it mounts the single instance of
 * each service on the engine, clears texts that have waited too long, and then replaces the
 * methods that need a login with guarded ones. The guards read the services from the engine, so
 * mounting has to come first. Each guard looks at the engine's isInited at the time of the call,
 * so one wrapping serves through log-in and log-out. The engine's login is not in the lists, since
 * it must work while nobody is logged in.
 */
import { QEPConversationService } from "../conversations/conversation-service.ts";
import { QEPCore } from "../core-kit/core.ts";
import { QEPLogin } from "../core-kit/login-bridge.ts";
import { QEPFriendService } from "../friends/friend-service.ts";
import { QEPGroupService } from "../groups/group-service.ts";
import { QEPChatService } from "../messages/chat-service.ts";
import { QEPSearch } from "../search/cloud-search.ts";
import { QEPStore } from "../store/store.ts";
import { QEPTranslateService } from "../translation/translate-service.ts";
import { QEPUserService } from "../users/user-service.ts";
import { QEPChatEngine } from "./chat-engine.ts";
import { guardServiceMethods } from "./service-guard.ts";
import { forgetOldTexts } from "./texts-left-behind.ts";
import { QEPReport } from "./usage-report.ts";

/** Loading this file puts the engine together, once for each page. */
const engine = QEPChatEngine.getInstance();

// The services find each other through the engine under these names, as in getEngine().QEPChat,
// and not by importing one another.
engine.mount("QEPStore", QEPStore.getInstance());
engine.mount("QEPTranslate", QEPTranslateService.getInstance());
engine.mount("QEPConversation", QEPConversationService.getInstance());
engine.mount("QEPChat", QEPChatService.getInstance());
engine.mount("QEPGroup", QEPGroupService.getInstance());
engine.mount("QEPUser", QEPUserService.getInstance());
engine.mount("QEPFriend", QEPFriendService.getInstance());
engine.mount("QEPReport", QEPReport.getInstance());
engine.mount("QEPSearch", QEPSearch.getInstance());
// Runs on every load, before any login. If no login time is stored it only notes the present one;
// after more than 30 days it removes the drafts and unsent messages of all users.
forgetOldTexts();

// These refuse until somebody has logged in. A new method that needs a login is named here as well.
guardServiceMethods(engine, engine, ["logout", "destroy"]);
// The guard replaces the method on the instance, so calls from inside the engine meet it too:
// InterruptedWork reopens a chat with switchConversation, which must therefore happen once
// isInited is true.
guardServiceMethods(engine, engine.QEPConversation, [
  "deleteConversation",
  "pinConversation",
  "muteConversation",
  "switchConversation",
  "getConversationProfile",
  "clearHistoryMessage",
  "setMessageRead",
]);
// Methods left out stay callable without a login. getInterruptedMessages is one of them:
// InterruptedWork asks for it when a login is lost, and needs its list at once, not a rejected
// promise.
guardServiceMethods(engine, engine.QEPChat, [
  "modifyMessage",
  "revokeMessage",
  "resendMessage",
  "deleteMessage",
  "quoteMessage",
  "replyMessage",
  "setMessageExtensions",
  "deleteMessageExtensions",
  "getMessageExtensions",
  "sendTextMessage",
  "sendTextAtMessage",
  "sendImageMessage",
  "sendAudioMessage",
  "sendVideoMessage",
  "sendFileMessage",
  "sendCustomMessage",
  "sendFaceMessage",
  "sendLocationMessage",
  "sendForwardMessage",
  "enterTypingState",
  "leaveTypingState",
  "sendMessageReadReceipt",
  "getGroupMessageReadMemberList",
  "getMessageList",
  "downloadMergedMessages",
  "setTranslationLanguage",
  "translateText",
  "searchCloudMessages",
  "addMessageReaction",
  "removeMessageReaction",
  "getMessageReactions",
  "getAllUserListOfMessageReaction",
]);
// The compiler refuses a name that is no method of the service, but it does not notice a method
// that is absent from the list.
guardServiceMethods(engine, engine.QEPGroup, [
  "switchGroup",
  "getGroupProfile",
  "updateGroupProfile",
  "createGroup",
  "dismissGroup",
  "searchGroupByID",
  "joinGroup",
  "quitGroup",
  "getGroupApplicationList",
  "handleGroupApplication",
  "getGroupOnlineMemberCount",
  "changeGroupOwner",
  "initGroupAttributes",
  "setGroupAttributes",
  "deleteGroupAttributes",
  "getGroupAttributes",
  "setGroupCounters",
  "increaseGroupCounter",
  "decreaseGroupCounter",
  "getGroupCounters",
  "getGroupMemberList",
  "getGroupMemberProfile",
  "addGroupMember",
  "loadMoreMembers",
  "deleteGroupMember",
  "setGroupMemberMuteTime",
  "setGroupMemberRole",
  "setGroupMemberNameCard",
  "setGroupMemberCustomField",
  "markGroupMemberList",
]);
guardServiceMethods(engine, engine.QEPUser, [
  "switchUserStatus",
  "switchMessageReadStatus",
  "getUserProfile",
  "updateMyProfile",
  "addToBlacklist",
  "removeFromBlacklist",
]);
// A refused call gives a rejected promise with a plain record, code -100000 and the method's name
// before the message, so callers must handle the rejection.
guardServiceMethods(engine, engine.QEPFriend, [
  "getFriendList",
  "addFriend",
  "deleteFriend",
  "checkFriend",
  "getFriendProfile",
  "updateFriend",
  "acceptFriendApplication",
  "refuseFriendApplication",
  "deleteFriendApplication",
  "setFriendApplicationRead",
]);

// The login bridge must exist before any part registers for the login.
QEPLogin.getInstance(QEPCore.getInstance());
