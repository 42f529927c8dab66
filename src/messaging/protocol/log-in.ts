export interface LogInRequest {
  State: "Online";
  is_web_uniapp: number;
  InstType: number;
  CustomInfo?: string;
}

export interface LogInAnswer {
  /** Digits below 2^53, fixed per user for ever. */
  TinyId: string;
  A2Key: string;
  InstId: number;
  /** Whole seconds; the client sets its clock by it. */
  TimeStamp: number;
  /** Seconds between two presence requests, 120 when absent. */
  HelloInterval?: number;
  /** Base64 of the user's custom status. */
  CustomStatus?: string;
  RichMsgAuthKey?: string;
}

export interface PresenceRequest {
  isWebUniapp: number;
}

export const LogOutReason = { USER: 0, KICKED_OUT: 1 } as const;

export interface LogOutRequest {
  wslogout_type: number;
  isWebUniapp: number;
}

/** Never answered. */
export interface PushAcknowledgement {
  SessionData: string;
}
