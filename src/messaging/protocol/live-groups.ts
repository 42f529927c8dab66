import type { Flag } from "./connection.ts";
import type { GroupMessageRecord, Revoker } from "./message-records.ts";
import type { MessageIdentity, GroupNoticeEntry, GroupTipEntry } from "./pushes.ts";
import type { JoinStatus } from "./shared-values.ts";

/** The answer to somebody who joins a group. The keys and messages come with live groups alone. */
export interface JoinGroupAnswer {
  Type: string;
  JoinedStatus: JoinStatus;
  HugeGroupFlag?: Flag;
  LongPollingKey?: string;
  StartSeq?: number;
  /** The key of its attributes. */
  AVChatRoomKey?: string;
  RspMsgList?: PolledItem[];
}

/** Values of `Event` in the items of a poll. */
export const PolledEvent = {
  MESSAGE: 3,
  TIP: 4,
  NOTICE: 5,
  ONLINE_TIP: 6,
  BROADCAST: 17,
  REVOKED: 20,
  REACTION: 21,
  CUSTOM_DATA: 100,
} as const;

export type PolledItem =
  | (Omit<GroupMessageRecord, "Event"> & {
      Event: typeof PolledEvent.MESSAGE | typeof PolledEvent.BROADCAST;
    })
  | (GroupTipEntry & { Event: typeof PolledEvent.TIP | typeof PolledEvent.ONLINE_TIP })
  | (GroupNoticeEntry & { Event: typeof PolledEvent.NOTICE })
  | {
      Event: typeof PolledEvent.REVOKED;
      MsgSeq: number;
      ToGroupId: string;
      MsgBody: {
        RevokeMsgList: (MessageIdentity & { Random: number; MsgSeq: number })[];
        RevokerInfo: Revoker;
      };
    }
  | { Event: typeof PolledEvent.REACTION; MsgSeq: number }
  | {
      Event: typeof PolledEvent.CUSTOM_DATA;
      MsgSeq: number;
      ToGroupId: string;
      MsgBody: { Content: string };
    };

export interface PollRequest {
  /** Names the group and the user. A secret. */
  Key: string;
  StartSeq: number;
  StartBroadcastSeq?: number;
  DownsizeFlag?: Flag;
  USP?: number;
  /** Seconds for which the service may hold the request. */
  HoldTime?: number;
}

export interface PollAnswer {
  Key: string;
  NextSeq: number;
  NextBroadcastSeq?: number;
  RspMsgList?: PolledItem[];
  RspBroadcastMsgList?: PolledItem[];
}

export interface LiveGroupHistoryRequest {
  GroupId: string;
  LongPollingKey: string;
  /** Messages before this one. */
  PullPreSeq: number;
}

export interface LiveGroupHistoryAnswer {
  RspMsgList?: PolledItem[];
}

export interface LiveGroupMembersRequest {
  GroupId: string;
  /** 0, then `NextTimestamp`. */
  Timestamp: number;
}

export interface LiveGroupMembersAnswer {
  MemberList: {
    Member_Account: string;
    NickName?: string;
    Avatar?: string;
    Remark?: string;
    JoinTime?: number;
    Marks?: number[];
    /** Seconds. */
    ShutUpUntil?: number;
  }[];
  /** 0 at the end. */
  NextTimestamp: number;
}

export interface BanGroupMembersRequest {
  GroupId: string;
  Members_Account: string[];
  /** Seconds. */
  Duration: number;
  Description?: string;
}

export interface MarkLiveGroupMembersRequest {
  GroupId: string;
  /** 1 set, 2 clear. */
  CommandType: 1 | 2;
  MemberList: { Member_Account: string; Marks: number[] }[];
}

export interface MarkLiveGroupMembersAnswer {
  /** Exactly those who were marked. */
  MemberList: { Member_Account: string }[];
}
