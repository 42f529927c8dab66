/** The service answers only the fields that a request names. */
const PUBLIC_FIELDS = [
  "Type",
  "Name",
  "Introduction",
  "Notification",
  "FaceUrl",
  "CreateTime",
  "Owner_Account",
  "LastInfoTime",
  "LastMsgTime",
  "NextMsgSeq",
  "MemberNum",
  "MaxMemberNum",
  "ApplyJoinOption",
  "InviteJoinOption",
];

export const GROUP_PUBLIC_INFO_FILTER: readonly string[] = PUBLIC_FIELDS;
export const GROUP_BASE_INFO_FILTER: readonly string[] = [
  ...PUBLIC_FIELDS,
  "InfoSeq",
  "ShutUpAllMember",
  "LastRecallTime",
];

/** Of the user in the list of joined groups. */
export const SELF_INFO_FILTER: readonly string[] = ["Role", "JoinTime", "MsgFlag", "MsgSeq"];
/** Of the user in a group's profile. */
export const MEMBER_INFO_FILTER: readonly string[] = [...SELF_INFO_FILTER, "NameCard"];
export const MEMBER_LIST_INFO_FILTER: readonly string[] = [
  "Role",
  "JoinTime",
  "NameCard",
  "ShutUpUntil",
  "OnlineStatus",
];
