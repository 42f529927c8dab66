import type { Flag } from "./connection.ts";
import type { RemindType, RemindTypeNumber } from "./shared-values.ts";

export interface SetC2cRemindTypeRequest {
  /** At most 30. */
  Peer_Account: string[];
  Mute_Notifications: RemindTypeNumber;
}

export interface SetC2cRemindTypeAnswer {
  ErrorList: { Peer_Account: string; ErrorCode: number }[];
}

export interface C2cRemindTypeRequest {
  To_Account: string;
  Peer_Account: string[];
}

export interface C2cRemindTypeAnswer {
  MuteNotificationsList: { Peer_Account: string; MuteNotifications: RemindTypeNumber }[];
}

/** The part of the member command that sets one's own remind type. */
export interface SetGroupRemindTypeRequest {
  GroupId: string;
  Member_Account: string;
  MsgFlag: RemindType;
}

/** The part of the group profile command that asks for one's own remind types. */
export interface GroupRemindTypeRequest {
  GroupIdList: string[];
  ResponseFilter?: { MemberInfoFilter?: string[] };
}

export interface GroupRemindTypeAnswer {
  GroupInfo: { GroupId: string; MemberList: { MsgFlag: RemindType }[] }[];
}

export interface DoNotDisturb {
  /** Seconds. */
  StartTime: number;
  EndTime: number;
  IsRepeated: Flag;
  Level: number;
}

export interface DoNotDisturbRequest {
  To_Account: string;
}
