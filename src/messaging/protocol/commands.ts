import type { AnswerStatus, NoFields } from "./connection.ts";
import type { ConfigurationAnswer, ConfigurationRequest, ReportRequest } from "./configuration.ts";
import type {
  ClearHistoryRequest,
  ClearMentionsRequest,
  ConversationListAnswer,
  ConversationListRequest,
  DeleteConversationsAnswer,
  DeleteConversationsRequest,
  PinConversationRequest,
  ReadAllMessagesAnswer,
  ReadAllMessagesRequest,
  ReadC2cMessagesRequest,
  ReadGroupMessagesRequest,
} from "./conversations.ts";
import type {
  AccountResults,
  AddFriendGroupRequest,
  AddFriendsRequest,
  AddToBlacklistAnswer,
  AnswerFriendApplicationsRequest,
  BlacklistAnswer,
  BlacklistRequest,
  ChangeBlacklistRequest,
  CheckFriendsAnswer,
  CheckFriendsRequest,
  DeleteFriendApplicationRequest,
  DeleteFriendGroupRequest,
  DeleteFriendsRequest,
  FriendApplicationsAnswer,
  FriendApplicationsRequest,
  FriendGroupsAnswer,
  FriendGroupsRequest,
  FriendsAnswer,
  FriendsRequest,
  ReadFriendApplicationsRequest,
  SomeFriendsAnswer,
  SomeFriendsRequest,
  UpdateFriendGroupAnswer,
  UpdateFriendGroupRequest,
  UpdateFriendsRequest,
} from "./friends.ts";
import type {
  C2cHistoryAnswer,
  C2cHistoryRequest,
  GroupHistoryAnswer,
  GroupHistoryRequest,
  OfflineMessagesAnswer,
  OfflineMessagesRequest,
  PeerReadTimeAnswer,
  PeerReadTimeRequest,
} from "./history.ts";
import type {
  LogInAnswer,
  LogInRequest,
  LogOutRequest,
  PresenceRequest,
  PushAcknowledgement,
} from "./log-in.ts";
import type {
  SetCustomStatusRequest,
  SubscribeStatusAnswer,
  SubscribeStatusRequest,
  UnsubscribeStatusRequest,
  UserStatusAnswer,
  UserStatusRequest,
} from "./online-status.ts";
import type { ProfilesAnswer, ProfilesRequest, SetProfileRequest } from "./profiles.ts";
import type {
  C2cRemindTypeAnswer,
  C2cRemindTypeRequest,
  DoNotDisturb,
  DoNotDisturbRequest,
  GroupRemindTypeAnswer,
  GroupRemindTypeRequest,
  SetC2cRemindTypeAnswer,
  SetC2cRemindTypeRequest,
  SetGroupRemindTypeRequest,
} from "./remind-types.ts";
import type {
  ModifyC2cMessageRequest,
  ModifyGroupMessageRequest,
  ModifyMessageAnswer,
  SendC2cMessageRequest,
  SendGroupMessageRequest,
  SendMessageAnswer,
} from "./sending.ts";

interface Call<Request, Answer = NoFields> {
  request: Request;
  answer: Answer;
}

/**
 * Every command with the body that it asks with and the fields of its answer; `AnswerBody` adds the status fields.
 * Each group of commands that comes later adds its lines here.
 */
export interface CommandMap {
  "heartbeat.alive": Call<NoFields>;
  "im_open_status.wslogin": Call<LogInRequest, LogInAnswer>;
  "im_open_status.wshello": Call<PresenceRequest>;
  "im_open_status.wslogout": Call<LogOutRequest>;
  /** Never answered. */
  "openim.ws_msg_push_ack": Call<PushAcknowledgement>;

  "openim.sendmsg": Call<SendC2cMessageRequest, SendMessageAnswer>;
  "group_open_http_svc.send_group_msg": Call<SendGroupMessageRequest, SendMessageAnswer>;
  "openim.modify_c2c_msg": Call<ModifyC2cMessageRequest, ModifyMessageAnswer>;
  "openim.modify_group_msg": Call<ModifyGroupMessageRequest, ModifyMessageAnswer>;

  "openim.getroammsg": Call<C2cHistoryRequest, C2cHistoryAnswer>;
  "group_open_http_svc.group_msg_get": Call<GroupHistoryRequest, GroupHistoryAnswer>;
  "openim.getmsg": Call<OfflineMessagesRequest, OfflineMessagesAnswer>;
  "openim.get_peer_read_time": Call<PeerReadTimeRequest, PeerReadTimeAnswer>;

  "recentcontact.page_get": Call<ConversationListRequest, ConversationListAnswer>;
  "recentcontact.top": Call<PinConversationRequest>;
  "recentcontact.batch_delete": Call<DeleteConversationsRequest, DeleteConversationsAnswer>;
  "recentcontact.clear_msg": Call<ClearHistoryRequest>;
  "openim.msgreaded": Call<ReadC2cMessagesRequest>;
  "group_open_http_svc.msg_read_report": Call<ReadGroupMessagesRequest>;
  "openim.read_all_unread_msg": Call<ReadAllMessagesRequest, ReadAllMessagesAnswer>;
  "openim.deletemsg": Call<ClearMentionsRequest>;

  "openim.set_c2c_peer_mute_notifications": Call<SetC2cRemindTypeRequest, SetC2cRemindTypeAnswer>;
  "openim.get_c2c_peer_mute_notifications": Call<C2cRemindTypeRequest, C2cRemindTypeAnswer>;
  "group_open_http_svc.modify_group_member_info": Call<SetGroupRemindTypeRequest>;
  "group_open_http_svc.get_group_self_member_info": Call<
    GroupRemindTypeRequest,
    GroupRemindTypeAnswer
  >;
  "im_msg_db_logic.ws_set_do_not_disturb": Call<DoNotDisturb>;
  "im_msg_db_logic.ws_get_do_not_disturb": Call<DoNotDisturbRequest, DoNotDisturb>;

  "profile.portrait_get_all": Call<ProfilesRequest, ProfilesAnswer>;
  "profile.portrait_set": Call<SetProfileRequest>;

  "im_open_status.ws_set_custom_status": Call<SetCustomStatusRequest>;
  "im_open_status.ws_get_user_status": Call<UserStatusRequest, UserStatusAnswer>;
  "im_open_status.ws_status_subscribe": Call<SubscribeStatusRequest, SubscribeStatusAnswer>;
  "im_open_status.ws_status_unsubscribe": Call<UnsubscribeStatusRequest, SubscribeStatusAnswer>;

  "im_sdk_config_mgr.fetch_config": Call<ConfigurationRequest, ConfigurationAnswer>;
  "imopenstat.kov_web_report_v2": Call<ReportRequest>;

  "sns.friend_get": Call<FriendsRequest, FriendsAnswer>;
  "sns.friend_get_specified": Call<SomeFriendsRequest, SomeFriendsAnswer>;
  "sns.friend_add": Call<AddFriendsRequest, AccountResults>;
  "sns.friend_delete": Call<DeleteFriendsRequest, AccountResults>;
  "sns.friend_update": Call<UpdateFriendsRequest, AccountResults>;
  "sns.friend_check": Call<CheckFriendsRequest, CheckFriendsAnswer>;
  "sns.pendency_get": Call<FriendApplicationsRequest, FriendApplicationsAnswer>;
  "sns.friend_response": Call<AnswerFriendApplicationsRequest, AccountResults>;
  "sns.pendency_delete": Call<DeleteFriendApplicationRequest, AccountResults>;
  "sns.pendency_report": Call<ReadFriendApplicationsRequest>;
  "sns.group_get": Call<FriendGroupsRequest, FriendGroupsAnswer>;
  "sns.group_add": Call<AddFriendGroupRequest, AccountResults>;
  "sns.group_delete": Call<DeleteFriendGroupRequest>;
  "sns.group_update": Call<UpdateFriendGroupRequest, UpdateFriendGroupAnswer>;
  "sns.black_list_get": Call<BlacklistRequest, BlacklistAnswer>;
  "sns.black_list_add": Call<ChangeBlacklistRequest, AddToBlacklistAnswer>;
  "sns.black_list_delete": Call<ChangeBlacklistRequest, AccountResults>;
}

export type CommandName = keyof CommandMap;
export type CommandRequest<Name extends CommandName> = CommandMap[Name]["request"];
export type CommandAnswer<Name extends CommandName> = CommandMap[Name]["answer"];

/** The whole body of an answer. */
export type AnswerBody<Name extends CommandName> = AnswerStatus & CommandAnswer<Name>;

/** Group commands of communities and topics arrive under this service name in place of their own. */
export const COMMUNITY_SERVICE = "million_group_open_http_svc";

/** The service names that it stands for. */
export const SERVICES_WITH_COMMUNITY_NAME = [
  "group_open_http_svc",
  "group_open_attr_http_svc",
  "stream_msg",
] as const;
