/*
 * Shapes the sending of read receipts for one-to-one messages, and the counts and names of a group
 * message's readers. Names come in pages: `Cursor` of an answer goes into the next request until
 * `IsFinish` says that there are no more.
 */
import type { Flag } from "./connection.ts";

export interface SendC2cReceiptsRequest {
  /** The sender of the messages. */
  Peer_Account: string;
  C2CMsgInfo: {
    From_Account: string;
    To_Account: string;
    MsgSeq: number;
    MsgRandom: number;
    MsgTime: number;
    MsgClientTime: number;
  }[];
}

export interface GroupReceiptsRequest {
  GroupId: string;
  MsgSeqList: { MsgSeq: number }[];
}

export interface GroupReceiptsAnswer {
  GroupMsgReceiptList: { Code: number; MsgSeq: number; ReadNum: number; UnreadNum: number }[];
}

export interface GroupReadersRequest {
  GroupId: string;
  MsgSeq: number;
  /** 0 who has read it, 1 who has not. */
  Filter: Flag;
  /** Empty first. */
  Cursor?: string;
  /** At most 100. */
  Num?: number;
}

export interface GroupReadersAnswer {
  Cursor: string;
  IsFinish: Flag;
  ReadList?: { Read_Account: string }[];
  UnreadList?: { Unread_Account: string }[];
}
