import type { Flag } from "./connection.ts";
import type { C2cMessageRecord, GroupMessageRecord } from "./message-records.ts";
import type { OpenMention, RevokedC2cMessagePush } from "./pushes.ts";

export const HistoryDirection = { OLDER: 0, NEWER: 1 } as const;

export interface C2cHistoryRequest {
  Peer_Account: string;
  /** At most 21. */
  MaxCnt: number;
  WithRecalledMsg?: number;
  /** Seconds, 0 for the newest. */
  LastMsgTime: number;
  /** The empty text asks by time alone. */
  MsgKey: string;
  GetDirection?: Flag;
}

export interface C2cHistoryAnswer {
  /** Oldest first in both directions. */
  MsgList: C2cMessageRecord[];
  /** 1 when nothing more lies in that direction. */
  Complete: Flag;
  /** This and the next are the position of the page's farthest message. */
  MsgKey: string;
  LastMsgTime: number;
}

export interface GroupHistoryRequest {
  GroupId: string;
  TopicId?: string;
  ReqMsgNumber: number;
  WithRecalledMsg?: number;
  Version?: number;
  GetType?: number;
  /** Absent for the newest. */
  ReqMsgSeq?: number;
  ReqMsgSeqList?: number[];
}

export interface GroupHistoryAnswer {
  /** Newest first. */
  RspMsgList: GroupMessageRecord[];
  /** The lowest returned sequence minus one, 0 at the start. */
  NextReqMsgSeq: number;
  /** 2 when nothing older is left, else 1. */
  IsFinished: 1 | 2;
  /** Ascending sequences that this user may not see. */
  InvisibleMsgSeq?: number[];
}

export interface OfflineMessagesRequest {
  /** The empty text at log-in, later that of the last answer. */
  Cookie: string;
  SyncFlag: Flag;
  /** 0 after a log-in, 1 after a push that asked for it. */
  IsOnlineSync?: Flag;
  NeedAbstract?: number;
  NeedSignaling?: number;
  NeedCachedMsg?: number;
}

export interface OfflineMessagesAnswer {
  /** 2 on the last page. 0 would be asked again without end. */
  SyncFlag: 1 | 2;
  Cookie: string;
  MsgList?: (C2cMessageRecord | { EventArray: [RevokedC2cMessagePush] })[];
  /** Absolute counts: the client's only source of them. */
  C2CPairUnreadCount?: { From_Account: string; UnreadCount: number }[];
  /** Peers with more unread messages than the service counts. */
  C2CRemainingUnreadCount?: { From_Account: string; LastMsgTime: number }[];
  EventArray?: OpenMention[];
}

export interface PeerReadTimeRequest {
  To_Account: string[];
}

export interface PeerReadTimeAnswer {
  /** Seconds up to which each peer has read, 0 for never. */
  ReadTime: number[];
}
