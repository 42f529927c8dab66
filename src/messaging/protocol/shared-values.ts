import type { ValueOf } from "./connection.ts";

/*
 * The keys are the public constants of the messaging client, so that its own table can spread these in.
 */

export const ConversationType = {
  CONV_C2C: "C2C",
  CONV_GROUP: "GROUP",
  CONV_TOPIC: "TOPIC",
  CONV_SYSTEM: "@KOV#SYSTEM",
} as const;

/** Sender of group tips and notices. */
export const SYSTEM_ACCOUNT = "@KOV#SYSTEM";

export const USER_NOT_FOUND = "@OXR#NOT_FOUND";

export const ElementType = {
  MSG_TEXT: "KOVTextElem",
  MSG_IMAGE: "KOVImageElem",
  MSG_AUDIO: "KOVSoundElem",
  MSG_FILE: "KOVFileElem",
  MSG_FACE: "KOVFaceElem",
  MSG_VIDEO: "KOVVideoFileElem",
  MSG_LOCATION: "KOVLocationElem",
  MSG_GRP_TIP: "KOVGroupTipElem",
  MSG_GRP_SYS_NOTICE: "KOVGroupSystemNoticeElem",
  MSG_CUSTOM: "KOVCustomElem",
  MSG_MERGER: "KOVRelayElem",
  MSG_STREAM: "KOVStreamElem",
} as const;
export type ElementType = ValueOf<typeof ElementType>;

/** What only the service itself says. People's messages hold none of these. */
export function isSystemElement(type: string): boolean {
  return type === ElementType.MSG_GRP_TIP || type === ElementType.MSG_GRP_SYS_NOTICE;
}

export const GroupType = {
  GRP_WORK: "Private",
  GRP_PUBLIC: "Public",
  GRP_MEETING: "ChatRoom",
  GRP_AVCHATROOM: "AVChatRoom",
  GRP_COMMUNITY: "Community",
  GRP_ROOM: "Room",
  GRP_LIVE: "Live",
} as const;
export type GroupType = ValueOf<typeof GroupType>;

export const GroupIdPrefix = { COMMUNITY: "@HDX#_", TOPIC: "@TOPIC#_" } as const;

/** `GroupInfo.MillionGroupFlag` of a topic's message. */
export const IS_TOPIC_MESSAGE = 2;

export const GroupRole = {
  GRP_MBR_ROLE_OWNER: "Owner",
  GRP_MBR_ROLE_ADMIN: "Admin",
  GRP_MBR_ROLE_MEMBER: "Member",
  GRP_MBR_ROLE_CUSTOM: "Custom",
} as const;
export type GroupRole = ValueOf<typeof GroupRole>;

/** `Role` numbers of group tips; anything else is a member. */
export const GroupTipRole = { OWNER: 400, ADMIN: 300, MEMBER: 200 } as const;

export const GroupTipOperation = {
  GRP_TIP_MBR_JOIN: 1,
  GRP_TIP_MBR_QUIT: 2,
  GRP_TIP_MBR_KICKED_OUT: 3,
  GRP_TIP_MBR_SET_ADMIN: 4,
  GRP_TIP_MBR_CANCELED_ADMIN: 5,
  GRP_TIP_GRP_PROFILE_UPDATED: 6,
  GRP_TIP_MBR_PROFILE_UPDATED: 7,
  GRP_TIP_TOPIC_PROFILE_UPDATED: 8,
  GRP_TIP_BAN_AVCHATROOM_MEMBER: 10,
  GRP_TIP_UNBAN_AVCHATROOM_MEMBER: 11,
} as const;
export type GroupTipOperation = ValueOf<typeof GroupTipOperation>;

/** `OpType` of the push that tells of pinned group messages. */
export const PinOperation = { PINNED: 16, UNPINNED: 17 } as const;
export type PinOperation = ValueOf<typeof PinOperation>;

export const GroupNoticeType = {
  APPLICATION: 1,
  JOINED: 2,
  APPLICATION_REFUSED: 3,
  REMOVED: 4,
  DISMISSED: 5,
  CREATED: 6,
  INVITED: 7,
  QUIT: 8,
  MADE_ADMIN: 9,
  NO_LONGER_ADMIN: 10,
  /** These three come from hosted services alone. */
  ASKED_TO_JOIN: 12,
  INVITATION_ACCEPTED: 13,
  INVITATION_REFUSED: 14,
  REMIND_TYPE_CHANGED: 20,
  BANNED_FROM_LIVE_GROUP: 21,
  /** Tells those who may decide about it that somebody waits no more. */
  APPLICATION_SETTLED: 22,
  /** Written by the application's own server. */
  CUSTOM: 255,
} as const;
export type GroupNoticeType = ValueOf<typeof GroupNoticeType>;

export const JoinOption = {
  JOIN_OPTIONS_FREE_ACCESS: "FreeAccess",
  JOIN_OPTIONS_NEED_PERMISSION: "NeedPermission",
  JOIN_OPTIONS_DISABLE_APPLY: "DisableApply",
} as const;
export type JoinOption = ValueOf<typeof JoinOption>;

export const JoinStatus = {
  JOIN_STATUS_SUCCESS: "JoinedSuccess",
  JOIN_STATUS_WAIT_APPROVAL: "WaitAdminApproval",
  JOIN_STATUS_ALREADY_IN_GROUP: "AlreadyInGroup",
} as const;
export type JoinStatus = ValueOf<typeof JoinStatus>;

export const InviteOption = {
  FREE_ACCESS: "FreeAccess",
  NEED_PERMISSION: "NeedPermission",
  DISABLE_INVITE: "DisableInvite",
} as const;
export type InviteOption = ValueOf<typeof InviteOption>;

/** `GroupAtType` of a mention and `groupAtType` of a conversation. */
export const MentionType = { CONV_AT_ME: 1, CONV_AT_ALL: 2, CONV_AT_ALL_AT_ME: 3 } as const;
export type MentionType = ValueOf<typeof MentionType>;

/** `PushType` of the push that tells of changed conversations. */
export const ConvModifyPushType = {
  CONV_DELETED: 1,
  CONV_PINED: 2,
  CONV_UNPINED: 3,
  CONV_MARK_UPDATED: 4,
  CONV_GROUP_ADDED: 5,
  CONV_GROUP_DELETED: 6,
  CONV_GROUP_UPDATED: 7,
  /** Clients that don't know it go on as before. */
  MESSAGES_DELETED: 8,
} as const;
export type ConvModifyPushType = ValueOf<typeof ConvModifyPushType>;

/** Remind types as group commands carry them in `MsgFlag`. */
export const RemindType = {
  MSG_REMIND_ACPT_AND_NOTE: "ReceiveAndNotify",
  MSG_REMIND_DISCARD: "DoNotReceive",
  MSG_REMIND_ACPT_NOT_NOTE: "ReceiveSilently",
  NOT_RECEIVE_OFFLINE_PUSH_EXCEPT_AT: "NotifyMentionsOnly",
} as const;
export type RemindType = ValueOf<typeof RemindType>;

/** The same remind types as one-to-one commands and `MsgRecvOption` carry them. */
export const RemindTypeNumber = {
  MSG_REMIND_ACPT_AND_NOTE: 0,
  MSG_REMIND_DISCARD: 1,
  MSG_REMIND_ACPT_NOT_NOTE: 2,
  NOT_RECEIVE_OFFLINE_PUSH_EXCEPT_AT: 3,
} as const;
export type RemindTypeNumber = ValueOf<typeof RemindTypeNumber>;

export const AllowType = {
  ALLOW_TYPE_ALLOW_ANY: "AllowType_Type_AllowAny",
  ALLOW_TYPE_NEED_CONFIRM: "AllowType_Type_NeedConfirm",
  ALLOW_TYPE_DENY_ANY: "AllowType_Type_DenyAny",
} as const;
export type AllowType = ValueOf<typeof AllowType>;

export const Gender = {
  GENDER_UNKNOWN: "Gender_Type_Unknown",
  GENDER_FEMALE: "Gender_Type_Female",
  GENDER_MALE: "Gender_Type_Male",
} as const;
export type Gender = ValueOf<typeof Gender>;

export const UserStatus = {
  USER_STATUS_UNKNOWN: 0,
  USER_STATUS_ONLINE: 1,
  USER_STATUS_OFFLINE: 2,
  USER_STATUS_UNLOGINED: 3,
} as const;
export type UserStatus = ValueOf<typeof UserStatus>;

/** `KickType` of the forced-offline push. */
export const KickType = {
  OTHER_ACCOUNT_LOG_IN: 1,
  OTHER_DEVICE_LOG_IN: 2,
  ADMINISTRATION: 3,
} as const;
export type KickType = ValueOf<typeof KickType>;

/** `AddType` of a friend request. */
export const FriendAddType = {
  SNS_ADD_TYPE_SINGLE: "Add_Type_Single",
  SNS_ADD_TYPE_BOTH: "Add_Type_Both",
} as const;
export type FriendAddType = ValueOf<typeof FriendAddType>;

export const FriendDeleteType = {
  SNS_DELETE_TYPE_SINGLE: "Delete_Type_Single",
  SNS_DELETE_TYPE_BOTH: "Delete_Type_Both",
} as const;
export type FriendDeleteType = ValueOf<typeof FriendDeleteType>;

export const FriendCheckType = {
  SNS_CHECK_TYPE_SINGLE: "CheckResult_Type_Single",
  SNS_CHECK_TYPE_BOTH: "CheckResult_Type_Both",
} as const;
export type FriendCheckType = ValueOf<typeof FriendCheckType>;

/** `Relation`: A is the asking user, "A with B" means that only A has B as a friend. */
export const FriendRelation = {
  SNS_TYPE_NO_RELATION: "Relation_Type_None",
  SNS_TYPE_A_WITH_B: "Relation_Type_AWithB",
  SNS_TYPE_B_WITH_A: "Relation_Type_BWithA",
  SNS_TYPE_BOTH_WAY: "Relation_Type_BothWay",
} as const;
export type FriendRelation = ValueOf<typeof FriendRelation>;

/** `PendencyType`: `_TYPE_BOTH` is only asked for, the other two stand in answers too. */
export const FriendApplicationType = {
  SNS_APPLICATION_TYPE_BOTH: "Pendency_Type_Both",
  SNS_APPLICATION_SENT_TO_ME: "Pendency_Type_ComeIn",
  SNS_APPLICATION_SENT_BY_ME: "Pendency_Type_SendOut",
} as const;
export type FriendApplicationType = ValueOf<typeof FriendApplicationType>;

/** `ResponseAction` to a friend request. */
export const FriendResponse = {
  SNS_APPLICATION_AGREE: "Response_Action_Agree",
  SNS_APPLICATION_AGREE_AND_ADD: "Response_Action_AgreeAndAdd",
  SNS_APPLICATION_REJECT: "Response_Action_Reject",
} as const;
export type FriendResponse = ValueOf<typeof FriendResponse>;

/** `UpdateType` of a friend group's members. */
export const FriendGroupUpdate = { ADD: "Update_Type_Add", DELETE: "Update_Type_Delete" } as const;
export type FriendGroupUpdate = ValueOf<typeof FriendGroupUpdate>;

/** `NeedFriend` of the request for friend groups. */
export const NEED_FRIENDS = "Need_Friend_Type_Yes";

export const ProfileTag = {
  NICK: "Tag_Profile_IM_Nick",
  GENDER: "Tag_Profile_IM_Gender",
  BIRTHDAY: "Tag_Profile_IM_BirthDay",
  LOCATION: "Tag_Profile_IM_Location",
  SELF_SIGNATURE: "Tag_Profile_IM_SelfSignature",
  ALLOW_TYPE: "Tag_Profile_IM_AllowType",
  LANGUAGE: "Tag_Profile_IM_Language",
  AVATAR: "Tag_Profile_IM_Image",
  MESSAGE_SETTINGS: "Tag_Profile_IM_MsgSettings",
  ADMIN_FORBID_TYPE: "Tag_Profile_IM_AdminForbidType",
  LEVEL: "Tag_Profile_IM_Level",
  ROLE: "Tag_Profile_IM_Role",
} as const;
export type ProfileTag = ValueOf<typeof ProfileTag>;

export const CUSTOM_PROFILE_TAG_PREFIX = "Tag_Profile_Custom";

export const FriendTag = {
  REMARK: "Tag_SNS_IM_Remark",
  GROUP: "Tag_SNS_IM_Group",
  ADD_SOURCE: "Tag_SNS_IM_AddSource",
  ADD_WORDING: "Tag_SNS_IM_Wording",
  ADD_TIME: "Tag_SNS_IM_AddTime",
} as const;
export type FriendTag = ValueOf<typeof FriendTag>;

export const CUSTOM_FRIEND_TAG_PREFIX = "Tag_SNS_Custom";
