import type { Flag } from "./connection.ts";
import type {
  GroupMessageGroupInfo,
  GroupTipBody,
  MessageElement,
  Revoker,
} from "./message-records.ts";
import type { GroupType, RemindTypeNumber } from "./shared-values.ts";

export const ConversationKind = { C2C: 1, GROUP: 2 } as const;

export interface ConversationListRequest {
  From_Account: string;
  AssistFlags?: number;
  MsgAssistFlags?: number;
  OrderType?: number;
  /** The four cursors are 0 at log-in and later those of the last answer. */
  TimeStamp: number;
  StartIndex: number;
  TopTimeStamp: number;
  TopStartIndex: number;
}

export interface ConversationListAnswer {
  /** 1 on the last page; anything else asks for the next at once. */
  CompleteFlag: Flag;
  TimeStamp: number;
  StartIndex: number;
  TopTimeStamp: number;
  TopStartIndex: number;
  SessionItem: (C2cConversationRecord | GroupConversationRecord)[];
}

/** `LastMsgFlags` of a revoked last message. */
export const RevokedLastMessageFlag = { C2C: 8, GROUP: 2 } as const;

export interface LastMessageRecord {
  MsgBody: MessageElement[];
  CloudCustomData?: string;
  RevokerInfo?: Revoker;
}

/** A group tip as last message. `Event` stands in no other. */
export interface LastGroupTipRecord {
  Event: 4;
  GroupTips: [
    {
      MsgBody: GroupTipBody;
      GroupInfo: Partial<GroupMessageGroupInfo> & { From_Account?: string };
    },
  ];
}

interface ConversationFields {
  MsgTimeStamp: number;
  MsgSeq: number;
  LastMsgFlags?: number;
  TopFlags: Flag;
  MsgRecvOption?: RemindTypeNumber;
  /** Text of 0 and 1. */
  StandardMark?: string;
  CustomMark?: string;
}

export interface C2cConversationRecord extends ConversationFields {
  Type: 1;
  To_Account: string;
  LastMsg?: LastMessageRecord;
  LastC2cMsgFrom_Account: string;
  C2cNick?: string;
  C2cImage?: string;
  C2cRemark?: string;
  C2cPeerReadTime?: number;
  /** Not on the pages of the list: the offline messages bring these numbers there. */
  UnreadMsgCount?: number;
}

export interface GroupConversationRecord extends ConversationFields {
  Type: 2;
  /** The group ID, spelled without the underscore here. */
  ToAccount: string;
  LastMsg?: LastMessageRecord | LastGroupTipRecord;
  MsgGroupFrom_Account?: string;
  MsgGroupFromNickName?: string;
  MsgGroupFromCardName?: string;
  GroupNick?: string;
  GroupImage?: string;
  GroupType: GroupType;
  /** The newest sequence plus one. */
  GroupNextMsgSeq: number;
  UnreadMsgCount: number;
  /** Subtracted from the unread count. */
  GroupIgnoredUnreadSeqCount?: number;
}

export interface ReadC2cMessagesRequest {
  C2CMsgReaded: {
    Cookie?: string;
    C2CMsgReadedItem: {
      To_Account: string;
      /** Seconds, perhaps of the client's own clock. */
      LastedMsgTime: number;
      Receipt?: number;
    }[];
  };
}

/** Up to which message a one-to-one conversation is read. */
export interface C2cReadPosition {
  From_Account: string;
  LastReadTime: number;
  /** The `MsgOrder` of that message. */
  LastReadOrder?: number;
}

export interface ReadC2cMessagesAnswer {
  UinPairReadArray?: C2cReadPosition[];
}

export interface ReadGroupMessagesRequest {
  GroupId: string;
  TopicId?: string;
  MsgReadedSeq: number;
}

export interface ReadAllMessagesRequest {
  C2CReadAllMsg: Flag;
  GroupReadInfo?: { GroupId: string; MsgSeq: number }[];
}

export interface ReadAllMessagesAnswer {
  C2CReadAllMsg: Flag;
  GroupReadInfoArray: { GroupId: string; MsgSeq: number; RetCode: number }[];
}

/** Clears mention notices and deletes no message, whatever the command is called. */
export interface ClearMentionsRequest {
  DelMsgList: {
    From_Account?: string;
    To_Account?: string;
    GroupId: string;
    /** `ClientSeq` and `MsgRandom` of the notice; without both, all notices of the group go. */
    MsgSeq?: number;
    MsgRandom?: number;
  }[];
}

/** Hides the history so far from this user alone. */
export interface ClearHistoryRequest {
  From_Account: string;
  Type: 1 | 2;
  To_Account?: string;
  ToGroupid?: string;
}

export const PinOperationType = { PIN: 1, UNPIN: 2 } as const;

export interface PinConversationRequest {
  From_Account: string;
  OperationType: 1 | 2;
  RecentContactItem: { Type: 1 | 2; To_Account?: string; GroupId?: string }[];
}

export interface DeleteConversationsRequest {
  From_Account: string;
  /** At most 100. */
  ContactItem: { Type: 1 | 2; To_Account?: string; ToGroupid?: string }[];
  /** 1 clears the history for this user too. */
  ClearRamble?: Flag;
}

export interface DeleteConversationsAnswer {
  ResultItem: { Type: 1 | 2; To_Account?: string; ToGroupid?: string; ResultCode: number }[];
}
