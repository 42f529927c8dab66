/*
 * Ties the name of each server command to the type of its request body and the type of its answer,
 * so that the compiler can check both from the name alone. `Call` makes the pair, `CommandMap`
 * lists one pair for each name, and the lookup types at the end pick a part of it. The data runs
 * one way: a name goes into `CommandRequest` for what to send and into `AnswerBody` for what comes
 * back, status fields included. All imports are types and vanish when compiled, which leaves the
 * two constants on community service names as the only code at run time.
 */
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
  ReadC2cMessagesAnswer,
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
  SetC2cRemindTypeAnswer,
  SetC2cRemindTypeRequest,
} from "./remind-types.ts";
import type {
  ModifyC2cMessageRequest,
  ModifyGroupMessageRequest,
  ModifyMessageAnswer,
  SendC2cMessageRequest,
  SendGroupMessageRequest,
  SendMessageAnswer,
} from "./sending.ts";

import type {
  ChangedGroupAttributesAnswer,
  ChangeGroupAttributesRequest,
  DeleteGroupAttributesRequest,
  GroupAttributesAnswer,
  GroupAttributesRequest,
  GroupCountersAnswer,
  GroupCountersRequest,
  SetGroupAttributesRequest,
  UpdateGroupCountersAnswer,
  UpdateGroupCountersRequest,
} from "./group-attributes.ts";
import type {
  AddGroupMembersAnswer,
  AddGroupMembersRequest,
  GroupApplicationsAnswer,
  GroupApplicationsRequest,
  GroupMembersAnswer,
  GroupMembersRequest,
  HandleGroupApplicationRequest,
  HandleGroupInvitationRequest,
  ModifyGroupMemberRequest,
  RemoveGroupMembersRequest,
  SomeGroupMembersAnswer,
  SomeGroupMembersRequest,
} from "./group-members.ts";
import type {
  ChangeGroupOwnerRequest,
  CreateGroupAnswer,
  CreateGroupRequest,
  GroupProfileAnswer,
  GroupProfileRequest,
  GroupPublicInfoAnswer,
  GroupPublicInfoRequest,
  GroupRequest,
  JoinedGroupsAnswer,
  JoinedGroupsRequest,
  JoinGroupRequest,
  ModifyGroupRequest,
  OnlineMemberCountAnswer,
} from "./groups.ts";
import type {
  BanGroupMembersRequest,
  JoinGroupAnswer,
  LiveGroupHistoryAnswer,
  LiveGroupHistoryRequest,
  LiveGroupMembersAnswer,
  LiveGroupMembersRequest,
  MarkLiveGroupMembersAnswer,
  MarkLiveGroupMembersRequest,
  PollAnswer,
  PollRequest,
} from "./live-groups.ts";
import type {
  DeleteC2cMessagesRequest,
  DeleteGroupMessagesRequest,
  DeleteMessagesAnswer,
  PinGroupMessageRequest,
  PinnedGroupMessagesAnswer,
  RelayAnswer,
  RelayRequest,
  RevokeC2cMessageRequest,
  RevokeGroupMessageRequest,
  RevokeMessageAnswer,
  SaveRelayAnswer,
  SaveRelayRequest,
  UnpinGroupMessageRequest,
} from "./message-actions.ts";
import type {
  C2cExtensionsRequest,
  ChangeC2cExtensionsRequest,
  ChangeExtensionsAnswer,
  ChangeGroupExtensionsRequest,
  ExtensionsAnswer,
  GroupExtensionsRequest,
} from "./message-extensions.ts";
import type {
  AddC2cReactionRequest,
  AddGroupReactionRequest,
  C2cReactionsRequest,
  C2cReactionUsersRequest,
  GroupReactionsRequest,
  GroupReactionUsersRequest,
  ReactionsAnswer,
  ReactionUsersAnswer,
  RemoveC2cReactionRequest,
  RemoveGroupReactionRequest,
} from "./reactions.ts";
import type {
  GroupReadersAnswer,
  GroupReadersRequest,
  GroupReceiptsAnswer,
  GroupReceiptsRequest,
  SendC2cReceiptsRequest,
} from "./read-receipts.ts";
import type {
  SearchGroupMembersAnswer,
  SearchGroupMembersRequest,
  SearchGroupsAnswer,
  SearchGroupsRequest,
  SearchMessagesAnswer,
  SearchMessagesRequest,
  SearchUsersAnswer,
  SearchUsersRequest,
} from "./search.ts";
import type {
  AcknowledgeStreamRequest,
  AppendStreamRequest,
  CreateStreamAnswer,
  CreateStreamRequest,
  FetchStreamRequest,
  SendC2cStreamRequest,
  SendGroupStreamRequest,
  SendStreamAnswer,
} from "./streams.ts";
import type {
  SpeechToTextAnswer,
  SpeechToTextRequest,
  TranslateAnswer,
  TranslateRequest,
} from "./translation.ts";
import type {
  ImageInfoAnswer,
  ImageInfoRequest,
  SimpleUploadSignatureAnswer,
  SimpleUploadSignatureRequest,
  UploadSignatureAnswer,
  UploadSignatureRequest,
  VideoCoverAnswer,
  VideoCoverRequest,
} from "./uploads.ts";

/**
 * One line of `CommandMap`: a pair of types, not an object that anybody creates here. With a
 * single argument the answer is `NoFields`, as for "recentcontact.top", whose answer then consists
 * of the status fields alone. That default also covers the two commands marked as never answered,
 * so the types can't tell "no fields" from "no answer": code that waits for an answer to
 * "StreamMsg.AckHttp" compiles all the same. Give the second argument as soon as a caller reads a
 * field of the answer, or the compiler won't know that field.
 */
interface Call<Request, Answer = NoFields> {
  /**
   * The body only, without the command's name. Commands may share a type: `GroupRequest` serves
   * "quit_group", "destroy_group", "get_online_member_num" and "get_pinned_messages", so a field
   * added to it for one of them changes what the other three may or must send. `CommandRequest`
   * reads this property by its name, so the two have to be renamed together.
   */
  request: Request;
  /**
   * Only the fields that belong to the command; the status fields are left out here and joined in
   * by `AnswerBody`. One type can be a request in one line and an answer in another:
   * `DoNotDisturb` is what "ws_set_do_not_disturb" sends and what "ws_get_do_not_disturb" gets
   * back, so a change to it affects both directions.
   */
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
  "openim.msgreaded": Call<ReadC2cMessagesRequest, ReadC2cMessagesAnswer>;
  "group_open_http_svc.msg_read_report": Call<ReadGroupMessagesRequest>;
  "openim.read_all_unread_msg": Call<ReadAllMessagesRequest, ReadAllMessagesAnswer>;
  "openim.deletemsg": Call<ClearMentionsRequest>;

  "openim.set_c2c_peer_mute_notifications": Call<SetC2cRemindTypeRequest, SetC2cRemindTypeAnswer>;
  "openim.get_c2c_peer_mute_notifications": Call<C2cRemindTypeRequest, C2cRemindTypeAnswer>;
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

  "openim_msg_ext_http_svc.reaction_add": Call<AddC2cReactionRequest>;
  "openim_msg_ext_http_svc.group_reaction_add": Call<AddGroupReactionRequest>;
  "openim_msg_ext_http_svc.reaction_del": Call<RemoveC2cReactionRequest>;
  "openim_msg_ext_http_svc.group_reaction_del": Call<RemoveGroupReactionRequest>;
  "openim_msg_ext_http_svc.reaction_iterate": Call<C2cReactionUsersRequest, ReactionUsersAnswer>;
  "openim_msg_ext_http_svc.group_reaction_iterate": Call<
    GroupReactionUsersRequest,
    ReactionUsersAnswer
  >;
  "openim_msg_ext_http_svc.reaction_multi_stat": Call<C2cReactionsRequest, ReactionsAnswer>;
  "openim_msg_ext_http_svc.group_reaction_multi_stat": Call<GroupReactionsRequest, ReactionsAnswer>;
  "openim_msg_ext_http_svc.set_key_values": Call<
    ChangeC2cExtensionsRequest,
    ChangeExtensionsAnswer
  >;
  "openim_msg_ext_http_svc.group_set_key_values": Call<
    ChangeGroupExtensionsRequest,
    ChangeExtensionsAnswer
  >;
  "openim_msg_ext_http_svc.get_key_values": Call<C2cExtensionsRequest, ExtensionsAnswer>;
  "openim_msg_ext_http_svc.group_get_key_values": Call<GroupExtensionsRequest, ExtensionsAnswer>;

  "openim.c2c_msg_read_receipt": Call<SendC2cReceiptsRequest>;
  "group_open_http_svc.group_msg_receipt": Call<GroupReceiptsRequest>;
  "group_open_http_svc.get_group_msg_receipt": Call<GroupReceiptsRequest, GroupReceiptsAnswer>;
  "group_open_http_svc.get_group_msg_receipt_detail": Call<GroupReadersRequest, GroupReadersAnswer>;

  "openim.delete_c2c_msg_ramble": Call<DeleteC2cMessagesRequest, DeleteMessagesAnswer>;
  "group_open_http_svc.delete_group_ramble_msg_by_seq": Call<
    DeleteGroupMessagesRequest,
    DeleteMessagesAnswer
  >;
  "openim.msgwithdraw": Call<RevokeC2cMessageRequest, RevokeMessageAnswer>;
  "group_open_http_svc.group_msg_recall": Call<RevokeGroupMessageRequest, RevokeMessageAnswer>;
  "im_long_msg.save_relay_json_msg": Call<SaveRelayRequest, SaveRelayAnswer>;
  "im_long_msg.get_relay_json_msg": Call<RelayRequest, RelayAnswer>;
  "group_open_http_svc.pin_message": Call<PinGroupMessageRequest>;
  "group_open_http_svc.unpin_message": Call<UnpinGroupMessageRequest>;
  "group_open_http_svc.get_pinned_messages": Call<GroupRequest, PinnedGroupMessagesAnswer>;

  "stream_msg.send_c2c_stream_msg": Call<SendC2cStreamRequest, SendStreamAnswer>;
  "stream_msg.send_group_stream_msg": Call<SendGroupStreamRequest, SendStreamAnswer>;
  "StreamMsg.GetStreamHttp": Call<FetchStreamRequest>;
  /** Never answered. */
  "StreamMsg.AckHttp": Call<AcknowledgeStreamRequest>;
  "StreamMsg.CreateStreamHttp": Call<CreateStreamRequest, CreateStreamAnswer>;
  "StreamMsg.AppendStreamHttp": Call<AppendStreamRequest>;

  "im_open_translate.ws_batch_trans_text": Call<TranslateRequest, TranslateAnswer>;
  "im_open_speech.ws_sentence_recognition": Call<SpeechToTextRequest, SpeechToTextAnswer>;

  "im_bvs_msg.simple_sig": Call<UploadSignatureRequest, UploadSignatureAnswer>;
  "im_bvs_msg.pre_sig": Call<SimpleUploadSignatureRequest, SimpleUploadSignatureAnswer>;
  "im_bvs_msg.get_imageinfo": Call<ImageInfoRequest, ImageInfoAnswer>;
  "im_bvs_msg.video_cover": Call<VideoCoverRequest, VideoCoverAnswer>;

  "group_open_http_svc.get_joined_group_list": Call<JoinedGroupsRequest, JoinedGroupsAnswer>;
  "group_open_http_svc.create_group": Call<CreateGroupRequest, CreateGroupAnswer>;
  "group_open_http_svc.get_group_public_info": Call<GroupPublicInfoRequest, GroupPublicInfoAnswer>;
  "group_open_http_svc.get_group_self_member_info": Call<GroupProfileRequest, GroupProfileAnswer>;
  "group_open_http_svc.apply_join_group": Call<JoinGroupRequest, JoinGroupAnswer>;
  "group_open_http_svc.quit_group": Call<GroupRequest>;
  "group_open_http_svc.destroy_group": Call<GroupRequest>;
  "group_open_http_svc.modify_group_base_info": Call<ModifyGroupRequest>;
  "group_open_http_svc.change_group_owner": Call<ChangeGroupOwnerRequest>;
  "group_open_http_svc.get_online_member_num": Call<GroupRequest, OnlineMemberCountAnswer>;

  "group_open_http_svc.get_group_member_info": Call<GroupMembersRequest, GroupMembersAnswer>;
  "group_open_http_svc.get_specified_group_member_info": Call<
    SomeGroupMembersRequest,
    SomeGroupMembersAnswer
  >;
  "group_open_http_svc.add_group_member": Call<AddGroupMembersRequest, AddGroupMembersAnswer>;
  "group_open_http_svc.delete_group_member": Call<RemoveGroupMembersRequest>;
  "group_open_http_svc.modify_group_member_info": Call<ModifyGroupMemberRequest>;
  "group_open_http_svc.get_pendency": Call<GroupApplicationsRequest, GroupApplicationsAnswer>;
  "group_open_http_svc.handle_apply_join_group": Call<HandleGroupApplicationRequest>;
  "group_open_http_svc.handle_invite_join_permission_group": Call<HandleGroupInvitationRequest>;

  "group_open_http_svc.set_group_attr": Call<
    SetGroupAttributesRequest,
    ChangedGroupAttributesAnswer
  >;
  "group_open_http_svc.modify_group_attr": Call<
    SetGroupAttributesRequest,
    ChangedGroupAttributesAnswer
  >;
  "group_open_http_svc.delete_group_attr": Call<
    DeleteGroupAttributesRequest,
    ChangedGroupAttributesAnswer
  >;
  "group_open_http_svc.clear_group_attr": Call<
    ChangeGroupAttributesRequest,
    ChangedGroupAttributesAnswer
  >;
  "group_open_attr_http_svc.get_group_attr": Call<GroupAttributesRequest, GroupAttributesAnswer>;
  "group_open_http_svc.get_group_counter": Call<GroupCountersRequest, GroupCountersAnswer>;
  "group_open_http_svc.update_group_counter": Call<
    UpdateGroupCountersRequest,
    UpdateGroupCountersAnswer
  >;

  "group_open_long_polling_http_svc.get_msg": Call<PollRequest, PollAnswer>;
  "group_open_http_svc.get_huge_group_msg": Call<LiveGroupHistoryRequest, LiveGroupHistoryAnswer>;
  "group_open_avchatroom_http_svc.get_members": Call<
    LiveGroupMembersRequest,
    LiveGroupMembersAnswer
  >;
  "group_open_http_svc.ban_group_member": Call<BanGroupMembersRequest>;
  "group_open_avchatroom_http_svc.modify_user_info": Call<
    MarkLiveGroupMembersRequest,
    MarkLiveGroupMembersAnswer
  >;

  "message_search.query": Call<SearchMessagesRequest, SearchMessagesAnswer>;
  "user_search.query": Call<SearchUsersRequest, SearchUsersAnswer>;
  "group_search.query": Call<SearchGroupsRequest, SearchGroupsAnswer>;
  "group_member_search.query": Call<SearchGroupMembersRequest, SearchGroupMembersAnswer>;
}

/**
 * The union of all keys of the map, so a misspelt command fails to compile and a new line in the
 * map is enough to make its name valid. A name is the service and the command joined by a dot, as
 * in "group_open_http_svc.quit_group". No key starts with `COMMUNITY_SERVICE`: a name that arrives
 * under that service is not a `CommandName` until its service part is replaced by one of those in
 * `SERVICES_WITH_COMMUNITY_NAME`. The check exists at compile time only, so a text from the
 * network has to be tested before it is treated as one.
 */
export type CommandName = keyof CommandMap;
/**
 * For "openim.msgwithdraw" this gives `RevokeC2cMessageRequest`, for "heartbeat.alive" `NoFields`.
 * Keep the name as a type parameter in functions that take both a name and a body: with the whole
 * `CommandName` in its place the result is the union of all requests, and the compiler would
 * accept the body of one command under the name of another.
 */
export type CommandRequest<Name extends CommandName> = CommandMap[Name]["request"];
/**
 * For "sns.pendency_get" this gives `FriendApplicationsAnswer`, for "sns.pendency_report"
 * `NoFields`. It suits code that handles an answer's own content; code that also has to look at
 * the status needs `AnswerBody`. These are promises to the compiler and nothing checks them at run
 * time, so a field that the server may leave out has to be optional in the answer's type, or
 * callers will read it without a test.
 */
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
