import { isRecord, parseRecord, readNumber, readText } from "#common";
import { payloadOf, TYPES } from "#messaging";

const CALL_BUSINESS_ID = 1;
/** Marks a call too, of which nothing more can be told. */
const OTHER_CALL_BUSINESS_ID = "av_call";

/** What kind of step in a call's life a signaling message stands for. */
export const CallAction = { INVITE: 1, CANCEL: 2, ACCEPT: 3, REJECT: 4, NO_ANSWER: 5 } as const;

/** A message that travels between the clients of a call, and stays in the chat as the call's record. */
export interface CallSignaling {
  readonly actionType: number;
  readonly inviter: string;
  readonly inviteeList: readonly string[];
  /** Empty for a call between two. */
  readonly groupID: string;
  readonly command: string;
  /** How long the others have for an answer, in seconds; 0 when nobody is asked. */
  readonly timeout: number;
  /** Who began the call, by the description inside. */
  readonly caller: string;
  readonly isBusy: boolean;
  /** Whether the record has been put on its side already. */
  readonly isConsumed: boolean;
  /** In seconds; missing until the call has ended. */
  readonly duration: number | undefined;
}

/** Reads a custom message's data, which other clients have written. Anything else than a call gives undefined. */
export function readCallSignaling(data: unknown): CallSignaling | undefined {
  const signaling = parseRecord(data);
  if (signaling?.businessID !== CALL_BUSINESS_ID) return undefined;

  const call = parseRecord(signaling.data) ?? {};
  const details = isRecord(call.data) ? call.data : {};
  return {
    actionType: Number(signaling.actionType),
    inviter: readText(signaling.inviter),
    inviteeList: asTexts(signaling.inviteeList),
    groupID: readText(signaling.groupID),
    command: readText(details.cmd),
    timeout: readNumber(signaling.timeout) ?? 0,
    caller: readText(details.inviter),
    isBusy: call.line_busy === "line_busy" || details.message === "lineBusy",
    isConsumed: details.consumed === true,
    duration: readNumber(call.call_end),
  };
}

export function isCallMessage(message: Parameters<typeof payloadOf>[0]): boolean {
  const businessID = parseRecord(payloadOf(message, TYPES.MSG_CUSTOM)?.data)?.businessID;
  return businessID === CALL_BUSINESS_ID || businessID === OTHER_CALL_BUSINESS_ID;
}

function asTexts(value: unknown): string[] {
  return Array.isArray(value) ? value.filter((entry) => typeof entry === "string") : [];
}
