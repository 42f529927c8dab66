/** Path of the signal socket; "/" serves clients with one connection per stream and socket proxies. */
export const SIGNAL_PATH = "/v2/ws";

export const CloseCode = {
  /** Closed on purpose: the member has left. */
  NORMAL: 1000,
  /** The tab was closed or reloaded, or the service ends. */
  GOING_AWAY: 1001,
  POLICY_VIOLATED: 1008,
  /** The client heard nothing for too long and connects again. */
  SILENT: 4011,
} as const;

/** A frame of the client. */
export interface OutgoingSignalFrame<Data = unknown> {
  cmd: string;
  data: Data;
  userId: string;
  /** Left out until a join was answered. */
  tinyId?: string;
  /** Counts from 1 for the life of the client's channel, over reconnections too. */
  seq: number;
}

/** A frame of the service: the answer to the request with the same `seq`, or a push without one. */
export interface IncomingSignalFrame<Data = unknown> {
  cmd: number;
  code: number;
  message?: string;
  data: Data;
  /** On the join answer only: the number that the service gave this user. */
  tinyId?: string;
  seq?: number;
}
