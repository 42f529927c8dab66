import type { ConversationListAnswer } from "./conversations.ts";
import type { MessageElement } from "./message-records.ts";

/** Deletes for this user alone. */
export interface DeleteC2cMessagesRequest {
  From_Account: string;
  To_Account: string;
  /** At most 30 times "MsgSeq_MsgRandom_MsgTimeStamp". */
  MsgKeyList: string[];
}

export interface DeleteGroupMessagesRequest {
  GroupId: string;
  Deleter_Account: string;
  /** At most 30, as texts. */
  Seqs: string[];
}

/** With the conversation as the list shows it now. */
export type DeleteMessagesAnswer = Partial<Pick<ConversationListAnswer, "SessionItem">>;

export interface RevokeC2cMessageRequest {
  MsgInfo: {
    From_Account: string;
    To_Account: string;
    MsgSeq: number;
    MsgRandom: number;
    MsgTimeStamp: number;
  };
}

export interface RevokeGroupMessageRequest {
  GroupId: string;
  TopicId?: string;
  MsgSeqList: { MsgSeq: number }[];
  Reason?: string;
}

export interface RevokeMessageAnswer {
  RecallRetList?: { RetCode: number }[];
}

/** A message within a merged forward. The service keeps it untouched. */
export interface RelayItem {
  ClientSeq?: number;
  CloudCustomData?: string;
  From_Account: string;
  From_AccountHeadurl?: string;
  From_AccountNick?: string;
  To_Account?: string;
  GroupId?: string;
  Id?: string;
  TinyId?: string;
  SenderId?: string;
  MsgBody: MessageElement[];
  MsgClientTime?: number;
  MsgRandom?: number;
  Random?: number;
  MsgSeq?: number;
  MsgTimeStamp?: number;
}

export interface SaveRelayRequest {
  MsgList: RelayItem[];
}

/** Whoever knows the key may read: it can't be guessed. */
export interface SaveRelayAnswer {
  JsonMsgKey: string;
  PbMsgKey: string;
}

export interface RelayRequest {
  JsonMsgKey: string;
}

export interface RelayAnswer {
  MsgList: RelayItem[];
}

export interface PinGroupMessageRequest {
  GroupId: string;
  MsgSeq: number;
  Pinner_Account: string;
}

export interface UnpinGroupMessageRequest {
  GroupId: string;
  MsgSeq: number;
  UnPinner_Account: string;
}

export interface PinnedGroupMessagesAnswer {
  PinnedMsgList?: { Pinner_Account: string; MsgSeq: number }[];
}
