import type { ValueOf } from "./shared-values.ts";

/** `code` of an answer. 70001 to 70117 mean the same as in the messaging protocol. */
export const AnswerCode = {
  OK: 0,
  /** A refused join must begin with 70, or the app reads a failure without its number. */
  SIGNATURE_EXPIRED: 70001,
  SIGNATURE_REFUSED: 70100,
  NOT_IN_ROOM: 70101,
  BAD_REQUEST: 70110,
  UNKNOWN_COMMAND: 70114,
  SERVICE_FAULT: 70115,
  NOT_ALLOWED: 70117,
  ROOM_FULL: 70120,
  /** H.264 is needed and missing. */
  NOT_SUPPORTED_H264: 1028,
  /** The client counts it as success. */
  ALREADY_SUBSCRIBED: -10036,
} as const;
export type AnswerCode = ValueOf<typeof AnswerCode>;
