import type { Flag } from "./connection.ts";
import type { RemindTypeNumber } from "./shared-values.ts";

export interface SetC2cRemindTypeRequest {
  /** At most 30. */
  Peer_Account: string[];
  /** Clients leave it out for the type that lets only mentions disturb: they have no number for that one. */
  Mute_Notifications?: RemindTypeNumber;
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
