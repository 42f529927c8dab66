import type { Flag } from "./connection.ts";
import type { ChangedGroupSettings } from "./groups.ts";
import type { ElementType, GroupType, MentionType } from "./shared-values.ts";

export interface MessageElement {
  MsgType: ElementType | string;
  MsgContent: unknown;
}

export interface Revoker {
  Revoker_Account: string;
  Reason?: string;
  /** Some senders name the reason so. */
  Revoke_Reason?: string;
  Revoker_FromUin?: string;
}

/** What a sender asks of a message, as the receivers read it. */
export interface SendControl {
  NoUnread?: 1;
  NoLastMsg?: 1;
}

/** The same as the sender writes it. */
export type SendControlOption = "NoUnread" | "NoLastMsg" | "NoMsgCheck";

interface MessageFields {
  From_Account: string;
  /** The sender's, as text. */
  TinyId: string;
  MsgSeq: number;
  MsgRandom: number;
  /** Exactly as the sender sent it. */
  MsgClientTime: number;
  /** Service time in seconds. */
  MsgTimeStamp: number;
  CloudCustomData?: string;
  /** Quote data, passed through. */
  InnerSdkCustomData?: string;
  SupportMessageExtension?: number;
  SendMsgControl?: SendControl;
  /** 0 when new, one more for each modification. */
  MsgVersion?: number;
  RevokerInfo?: Revoker;
  /** Above 1 means risky content. */
  MsgCheckResult?: number;
}

/** `MsgFlagBits` of a revoked one-to-one message. */
export const REVOKED_FLAG = 8;

/** A one-to-one message in pushes, history and offline messages. */
export interface C2cMessageRecord extends MessageFields {
  /** Sender and receiver are swapped in the copy for the sender's other instances. */
  To_Account: string;
  IsSyncMsg?: 1;
  From_AccountNick: string;
  From_AccountHeadurl: string;
  MsgBody: MessageElement[];
  IsNeedReadReceipt?: Flag;
  IsPeerRead?: Flag;
  /** 0 only for messages that are delivered now and never stored. */
  MsgLifeTime?: 0;
  MsgFlagBits?: number;
  /** Rises from message to message within the second of `MsgTimeStamp`, and stays below 2 ** 20. */
  MsgOrder?: number;
}

export const MessagePriority = { High: 1, Normal: 2, Low: 3, Lowest: 4 } as const;
export type MessagePriorityName = keyof typeof MessagePriority;

/** `IsPlaceMsg` of a group message without its content. */
export const PlaceMark = { PLACEHOLDER: 1, REVOKED: 2 } as const;

export type Mention = { GroupAtAllFlag: 0; GroupAt_Account: string } | { GroupAtAllFlag: 1 };

export interface GroupMessageGroupInfo {
  GroupId: string;
  GroupType: GroupType;
  GroupName?: string;
  From_AccountNick?: string;
  From_AccountHeadurl?: string;
  MsgFrom_AccountExtraInfo?: { NameCard?: string };
  /** Only in live groups. */
  From_AccountLevel?: number;
  NotVisible?: Flag;
  MillionGroupFlag?: number;
  TopicId?: string;
}

/** A group message in pushes and history. */
export interface GroupMessageRecord extends MessageFields {
  ToGroupId: string;
  ClientSeq: number;
  MsgPriority?: number;
  GroupInfo: GroupMessageGroupInfo;
  /** A kept group tip (`Event` 4) has one record in place of the list. */
  MsgBody: MessageElement[] | GroupTipBody;
  GroupAtInfo?: Mention[];
  NeedReadReceipt?: Flag;
  OnlineOnlyFlag?: 1;
  IsPlaceMsg?: number;
  Event?: 4;
}

export interface GroupMemberBrief {
  UserId: string;
  NickName?: string;
  ImageUrl?: string;
  Role?: number;
}

export interface GroupTipBody {
  OpType: number;
  Operator_Account?: string;
  List_Account?: string[];
  MemberNum?: number;
  MsgMemberExtraInfo?: GroupMemberBrief[];
  MsgOperatorMemberExtraInfo?: GroupMemberBrief;
  MsgMemberInfo?: { User_Account: string; ShutupTime: number }[];
  MsgGroupNewInfo?: Partial<ChangedGroupSettings>;
  OnlineMemberInfo?: { ExpireTime: number; OnlineMemberNum: number };
  GroupCounterInfo?: unknown;
}

/** An open mention of the user in a group. */
export interface MentionRecord {
  From_Account: string;
  GroupId: string;
  /** Of the message that mentions. */
  MsgSeq: number;
  GroupAtType: MentionType[];
}
