import type { Flag } from "./connection.ts";
import type { KeyValue } from "./groups.ts";
import type { GroupRole, RemindType } from "./shared-values.ts";

export interface GroupMembersRequest {
  GroupId: string;
  /** At most 100. */
  Limit: number;
  MemberRoleFilter?: GroupRole[];
  MemberInfoFilter?: string[];
  Offset?: number;
  /** Communities ask by this in place of the offset, "0" first. */
  Next?: string;
}

export interface GroupMemberRecord {
  Member_Account: string;
  Role: GroupRole;
  JoinTime?: number;
  NameCard?: string;
  /** Seconds until when the member may not write. */
  ShutUpUntil?: number;
  OnlineStatus?: string;
  AppMemberDefinedData?: KeyValue[];
}

/** Fewer members than asked for are the last ones. */
export interface GroupMembersAnswer {
  /** All members. */
  MemberNum: number;
  /** Some services leave out an empty one. */
  MemberList?: GroupMemberRecord[];
  /** Empty at the end. */
  Next?: string;
}

export interface SomeGroupMembersRequest {
  GroupId: string;
  /** At most 50. */
  Member_List_Account: string[];
  MemberInfoFilter?: string[];
  AppDefinedDataFilter_GroupMember?: string[];
}

export interface SomeGroupMembersAnswer {
  MemberList?: GroupMemberRecord[];
}

/** `Result` for each user who should be added. */
export const AddMemberResult = {
  FAILED: 0,
  ADDED: 1,
  ALREADY_MEMBER: 2,
  WAITS_FOR_APPROVAL: 3,
  OVER_LIMIT: 4,
} as const;

export interface AddGroupMembersRequest {
  GroupId: string;
  MemberList: { Member_Account: string }[];
}

export interface AddGroupMembersAnswer {
  MemberList?: { Member_Account: string; Result: number }[];
}

export interface RemoveGroupMembersRequest {
  GroupId: string;
  /** At most 20. */
  MemberToDel_Account: string[];
  Reason?: string;
}

/** Changes one thing or several of one member. */
export interface ModifyGroupMemberRequest {
  GroupId: string;
  Member_Account: string;
  /** Seconds from now, 0 ends it. */
  ShutUpTime?: number;
  Role?: GroupRole;
  NameCard?: string;
  /** Merged into what is there. */
  AppMemberDefinedData?: KeyValue[];
  /** One's own remind type. */
  MsgFlag?: RemindType;
}

/** `PendencyType`: somebody applies, or a member has invited somebody. */
export const GroupApplicationType = { APPLICATION: 0, INVITATION: 2 } as const;

export interface GroupApplicationsRequest {
  /** "Community" for those, else absent. */
  Type?: string;
  /** 0, then `NextStartTime`. */
  StartTime: number;
  Limit: number;
  Handle_Account: string;
}

export interface GroupApplicationRecord {
  /** Names the application within its group. */
  AddTime: number;
  GroupId: string;
  GroupName: string;
  From_Account: string;
  FromUserNickName: string;
  /** Whom it is about. */
  To_Account?: string;
  Authentication: string;
  PendencyType: number;
  ApplyInviteMsg: string;
  Handled: Flag;
}

export interface GroupApplicationsAnswer {
  /** 0 on the last page. */
  NextStartTime: number;
  PendencyList: GroupApplicationRecord[];
}

interface HandleRequest {
  GroupId: string;
  HandleMsg: "Agree" | "Reject";
  ApprovalMsg?: string;
  Authentication?: string;
}

export interface HandleGroupApplicationRequest extends HandleRequest {
  Applicant_Account: string;
  /** The application's `AddTime`. */
  MsgKey: number | string;
}

export interface HandleGroupInvitationRequest extends HandleRequest {
  Applicant_Account?: string;
  Invited_Account: string;
}
