/** Names one of the values of an `as const` table. */
export type ValueOf<Table> = Table[keyof Table];

/** 0 and 1 stand for no and yes wherever the wire has no boolean. */
export type Flag = 0 | 1;

/** The four bytes "COMP" before a deflated binary frame of the service. */
export const COMPRESSED_FRAME_MARK = [67, 79, 77, 80] as const;

/** Paths of the socket address: text frames, and the usual binary ones. */
export const SocketPath = { Text: "/info", Binary: "/binfo" } as const;

export const PLATFORM_WEB = 1;

/** Constants that every request head carries. */
export const REQUEST_HEAD_CONSTANTS = {
  ver: "v4",
  websdkappid: 537048168,
  websdkversion: "1.7.3",
  sdkability: 478343027,
  sdkability_ext: "",
  tjgID: "",
} as const;

export interface RequestHead {
  servcmd: string;
  /** Shared by all packets of a client, one more each. */
  seq: number;
  ver: string;
  /** "json", or the empty text in reports. */
  contenttype: string;
  websdkappid: number;
  websdkversion: string;
  sdkability: number;
  sdkability_ext: string;
  tjgID: string;
  platform: number;
  sdkappid: number;
  cappid: number;
  /** Seconds. */
  reqtime: number;
  /** CRC-32 of the body text exactly as it stands in the frame; 0 means not computed. */
  cs: number;
  /** User ID and signature travel only while the client has no session key, and with upload commands. */
  identifier?: string;
  usersig?: string;
  /** The session key of the log-in answer. */
  a2?: string;
  tinyid?: string;
  /** `InstId` of the log-in answer, 0 before. */
  status_instid?: number;
}

export interface AnswerHead {
  servcmd: string;
  seq: number;
}

export interface Packet<Head, Body> {
  head: Head;
  body: Body;
}

/** Every answer carries these beside its own fields. */
export interface AnswerStatus {
  ErrorCode: number;
  ErrorInfo?: string;
  ErrorDisplay?: string;
  ActionStatus?: "OK" | "FAIL";
}

/** An answer that says no more than that it worked. */
export type NoFields = Record<never, never>;
