import type { Flag } from "./connection.ts";
import type {
  Mention,
  MessageElement,
  MessagePriorityName,
  SendControlOption,
} from "./message-records.ts";

interface SendRequest {
  From_Account: string;
  MsgBody: MessageElement[];
  CloudCustomData?: string;
  InnerSdkCustomData?: string;
  MsgClientTime: number;
  SendMsgControl?: SendControlOption[];
  SupportMessageExtension?: number;
  IsRelayMsg?: number;
  CustomModerationConfigID?: string;
  OfflinePushInfo?: unknown;
  ForbidCallbackControl?: string[];
}

export interface SendC2cMessageRequest extends SendRequest {
  To_Account: string;
  MsgSeq: number;
  MsgRandom: number;
  /** 0 for a message that is delivered now and never stored, else absent. */
  MsgLifeTime?: number;
  From_AccountNick?: string;
  From_AccountHeadurl?: string;
  IsNeedReadReceipt?: Flag;
}

export interface SendGroupMessageRequest extends SendRequest {
  GroupId: string;
  TopicId?: string;
  Random: number;
  MsgPriority?: MessagePriorityName;
  ClientSeq: number;
  GroupAtInfo?: Mention[];
  OnlineOnlyFlag?: Flag;
  NeedReadReceipt?: Flag;
  /** Only these members get it. */
  To_Account?: string[];
}

export interface SendMessageAnswer {
  /** Seconds; the stored and pushed `MsgTimeStamp`. */
  MsgTime: number;
  /** As in the records of one-to-one messages. */
  MsgOrder?: number;
  /** The sequence of a group message. A one-to-one message keeps the sender's. */
  MsgSeq: number;
  MsgDropReason?: string;
}

export interface ModifyC2cMessageRequest {
  /** Sender and receiver of the message, not of the modification. */
  From_Account: string;
  To_Account: string;
  /** The version that the client knows. */
  MsgVersion: number;
  MsgSeq: number;
  MsgRandom: number;
  MsgTime: number;
  MsgType?: string;
  MsgBody?: MessageElement[];
  CloudCustomData?: string;
}

export interface ModifyGroupMessageRequest {
  GroupId: string;
  TopicId?: string;
  MsgVersion: number;
  MsgSeq: number;
  MsgBody?: MessageElement[];
  CloudCustomData?: string;
}

export interface ModifyMessageAnswer {
  MsgBody: MessageElement[];
  /** Higher than before, or the client keeps its old text. */
  MsgVersion: number;
  CloudCustomData: string;
}
