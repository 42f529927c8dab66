import type {
  SendC2cMessageRequest,
  SendGroupMessageRequest,
  SendMessageAnswer,
} from "./sending.ts";

/** Sent like any other message, with a "KOVStreamElem" that holds the first chunks. */
export type SendC2cStreamRequest = SendC2cMessageRequest;
export type SendGroupStreamRequest = SendGroupMessageRequest;

export interface SendStreamAnswer extends SendMessageAnswer {
  StreamMsgID: string;
}

export interface StreamChunk {
  /** Numbers, or the text "data" for 0. */
  EventType?: number | string;
  /** From 1 on. */
  Index: number;
  Markdown: string;
  IsLast?: boolean;
}

export interface FetchStreamRequest {
  From_Account: string;
  /** Of the message; a group ID for groups. */
  To_Account: string;
  StreamMsgID: string;
  /** All later chunks follow as pushes. */
  AckIndex: number;
}

export interface AcknowledgeStreamRequest {
  StreamMsgID: string;
  AckIndex: number;
}

export interface CreateStreamRequest {
  From_Account: string;
  To_Account: string;
  Chunks: StreamChunk[];
}

export interface AppendStreamRequest extends CreateStreamRequest {
  StreamMsgID: string;
}

export interface CreateStreamAnswer {
  StreamMsgID: string;
}
