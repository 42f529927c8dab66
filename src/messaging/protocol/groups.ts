import type { AnswerStatus, Flag } from "./connection.ts";
import type { PushedGroupAttributes } from "./group-attributes.ts";
import type {
  GroupRole,
  GroupType,
  InviteOption,
  JoinOption,
  MentionType,
  RemindType,
} from "./shared-values.ts";

/** Custom fields of groups and members. */
export interface KeyValue {
  Key: string;
  Value: string;
}

/** What people settle of a group, now or when they create it. */
export interface GroupSettings {
  Name: string;
  FaceUrl: string;
  Introduction: string;
  Notification: string;
  ApplyJoinOption: JoinOption;
  InviteJoinOption: InviteOption;
  /** Changes are merged into what is there. */
  AppDefinedData: KeyValue[];
  /** Not of new groups. */
  ShutUpAllMember: OnOff;
}

/** What a tip tells members of a changed group. It names some settings in another way than requests do. */
export interface ChangedGroupSettings {
  GroupName: string;
  GroupFaceUrl: string;
  GroupIntroduction: string;
  GroupNotification: string;
  ApplyJoinOption: JoinOption;
  InviteJoinOption: InviteOption;
  /** The same as a number, from some services. */
  InviteOption: number;
  ShutupAll: Flag;
  MsgAppDefinedData: KeyValue[];
  /** The new owner. */
  Owner_Account: string;
  GroupAttrOption: PushedGroupAttributes;
}

/** Those that strangers may know too. */
type PublicSetting =
  | "Name"
  | "FaceUrl"
  | "Introduction"
  | "ApplyJoinOption"
  | "InviteJoinOption"
  | "AppDefinedData";

/** What everybody may know of a group. */
export interface GroupPublicRecord extends Pick<GroupSettings, PublicSetting> {
  GroupId: string;
  Type: GroupType;
  Owner_Account: string;
  /** Times are seconds. */
  CreateTime: number;
  MemberNum: number;
  MaxMemberNum: number;
}

/** What its members know of it. */
export interface GroupRecord extends GroupPublicRecord, GroupSettings {
  LastInfoTime: number;
  LastMsgTime: number;
  NextMsgSeq: number;
  /** The same as `ShutUpAllMember`: clients ask for that name and read this one. */
  MuteAllMember: OnOff;
  SupportTopic: Flag;
  LastRecallTime?: number;
}

export type OnOff = "On" | "Off";

export interface JoinedGroupsRequest {
  /** Absent for ordinary groups. */
  Type?: GroupType;
  Limit: number;
  Offset: number;
  Member_Account: string;
  ResponseFilter?: { GroupBaseInfoFilter?: readonly string[]; SelfInfoFilter?: readonly string[] };
  SupportTopic?: Flag;
  NeedAppDefineData?: Flag;
}

export interface JoinedGroupRecord extends GroupRecord {
  /** Of communities alone. */
  AtInfoList?: { AtFlagList: MentionType[]; AtMsgSeq: number; From_Account: string }[];
  SelfInfo: {
    Role: GroupRole;
    JoinTime: number;
    MsgFlag: RemindType;
    /** The user has read up to here. */
    MsgSeq: number;
    NoUnreadSeqList?: number[];
  };
}

export interface JoinedGroupsAnswer {
  /** Of all, not only of this page. */
  TotalCount: number;
  GroupIdList: JoinedGroupRecord[];
}

export interface CreateGroupRequest extends Partial<Omit<GroupSettings, "ShutUpAllMember">> {
  Name: string;
  Type: GroupType;
  /** Absent or empty: the service chooses one. */
  GroupId?: string;
  MaxMemberCount?: number;
  MemberList?: { Member_Account: string; AppMemberDefinedData?: KeyValue[] }[];
  SupportTopic?: Flag;
  webPushFlag?: Flag;
}

export interface CreateGroupAnswer {
  GroupId: string;
  /** They are in too many groups already. */
  OverJoinedGroupLimit_Account?: string[];
  MemberNum?: number;
}

export interface GroupPublicInfoRequest {
  GroupIdList: string[];
  GroupBasePublicInfoFilter?: readonly string[];
}

/** An unknown group is an entry with an error code. */
export interface GroupPublicInfoAnswer {
  GroupInfo: (Partial<GroupPublicRecord> & AnswerStatus)[];
}

export interface GroupProfileRequest {
  /** 1 to 50. */
  GroupIdList: string[];
  ResponseFilter?: {
    GroupBaseInfoFilter?: readonly string[];
    AppDefinedDataFilter_Group?: readonly string[];
    MemberInfoFilter?: readonly string[];
  };
}

/** The asking user in a group. */
export interface OwnMembership {
  Member_Account: string;
  Role: GroupRole;
  JoinTime: number;
  MsgFlag: RemindType;
  MsgSeq: number;
  NameCard: string;
  AppMemberDefinedData: KeyValue[];
}

export interface GroupProfileRecord extends GroupRecord, AnswerStatus {
  InfoSeq?: number;
  /** Seconds until when the user may not write. */
  ShutUpUntil?: number;
  MemberList: OwnMembership[];
}

/** Groups that the user is not in are entries with an error code. */
export interface GroupProfileAnswer {
  GroupInfo: (GroupProfileRecord | ({ GroupId: string; MemberList?: undefined } & AnswerStatus))[];
}

export interface JoinGroupRequest {
  GroupId: string;
  ApplyMsg?: string;
  HugeGroupHistoryMsgFlag?: Flag;
}

export interface GroupRequest {
  GroupId: string;
}

export interface ModifyGroupRequest extends Partial<GroupSettings> {
  GroupId: string;
}

export interface ChangeGroupOwnerRequest {
  GroupId: string;
  NewOwner_Account: string;
}

export interface OnlineMemberCountAnswer {
  OnlineMemberNum: number;
  /** Seconds for which the number may be kept. */
  ExpireTime?: number;
}
