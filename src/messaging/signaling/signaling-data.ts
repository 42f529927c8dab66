import { parseRecord, readNumber, readText } from "#common";

import { TYPES } from "../core/constants/public-types.ts";
import type { ChatMessage } from "../messages/chat-message.ts";
import type { CustomContent } from "../payloads.ts";
import { isSignal } from "../protocol/index.ts";

export const SignalingActionType = {
  INVITE: 1,
  CANCEL_INVITE: 2,
  ACCEPT_INVITE: 3,
  REJECT_INVITE: 4,
  INVITE_TIMEOUT: 5,
} as const;

/** What a signal says. It travels as JSON text in a custom message, its keys in this order. */
export interface SignalingData {
  readonly businessID: number;
  /** Seconds until the invitation runs out; 0 for never, and in every other signal. */
  readonly timeout: number;
  /** The caller's own text. */
  readonly data: string;
  readonly inviteID: string;
  /** Empty between two. */
  readonly groupID: string;
  readonly actionType: number;
  readonly inviter: string;
  /** Whom the signal is about. */
  readonly inviteeList: readonly string[];
}

/** A signal of another client, which may have left out its text. */
export type ReceivedSignal = Omit<SignalingData, "data"> & { readonly data?: string };

export function filterSignalingMessages(messages: readonly ChatMessage[]): ChatMessage[] {
  return messages.filter(
    ({ type, payload, cloudCustomData }) =>
      type === TYPES.MSG_CUSTOM &&
      isSignal(readText((payload as Partial<CustomContent>).data), cloudCustomData),
  );
}

/** Nothing when the message holds no record. What is missing in it counts as empty. */
export function parseSignalingData({ ID, payload }: ChatMessage): ReceivedSignal | undefined {
  const signal = parseRecord((payload as Partial<CustomContent>).data);
  if (!signal) {
    console.warn(`The signal in message ${ID} can't be read`);
    return undefined;
  }

  const { data, inviteeList } = signal;
  return {
    businessID: readNumber(signal.businessID) ?? 0,
    timeout: readNumber(signal.timeout) ?? 0,
    data: typeof data === "string" ? data : undefined,
    inviteID: readText(signal.inviteID),
    groupID: readText(signal.groupID),
    actionType: readNumber(signal.actionType) ?? 0,
    inviter: readText(signal.inviter),
    inviteeList: Array.isArray(inviteeList) ? inviteeList.map(readText) : [],
  };
}

/**
 * Whether the sender, whom the service names, may say this. An invitation speaks for itself; all else is about one that
 * the client already has.
 */
export function isEntitled(
  { actionType, inviteeList }: ReceivedSignal,
  sender: string | null,
  { inviter, inviteeList: openInvitees }: Pick<SignalingData, "inviter" | "inviteeList">,
): boolean {
  if (sender === null) return false;

  const isForSender = inviteeList.every((userID) => userID === sender);
  const isOpenInvitee = openInvitees.includes(sender) && isForSender;
  switch (actionType) {
    case SignalingActionType.INVITE:
    case SignalingActionType.CANCEL_INVITE:
      return sender === inviter;
    case SignalingActionType.ACCEPT_INVITE:
    case SignalingActionType.REJECT_INVITE:
      return isOpenInvitee;
    case SignalingActionType.INVITE_TIMEOUT:
      return sender === inviter || isOpenInvitee;
    default:
      return false;
  }
}
