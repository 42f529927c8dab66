import { isRecord, parseRecord, readNumber, readText } from "#common";

const SIGNAL_MARK = '"type":"qsignaling"';

/** Whether a custom message is an invitation to a call or an answer to one, by its data and its attached data. */
export function isSignal(data: string, cloudCustomData = ""): boolean {
  const hasSignalFields = data.includes("inviteID") && data.includes("actionType");
  return hasSignalFields || cloudCustomData.includes(SIGNAL_MARK);
}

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

/** Nothing when the text is no record. What is missing in it counts as empty. */
export function readSignal(text: unknown): ReceivedSignal | undefined {
  const signal = parseRecord(text);
  if (!signal) return undefined;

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

/** What the caller's own text tells of a call. Anything else has no command. */
export function readCall(text: string | undefined) {
  const call = parseRecord(text);
  const command = isRecord(call?.data) ? readText(call.data.cmd) : "";
  return {
    callID: readText(call?.call_id),
    command,
    /** Whether people are called, and not told of a call that runs or has ended. */
    isInvitation: command === "audioCall" || command === "videoCall",
    isSwitch: command === "switchToAudio" || command === "switchToVideo",
    isOver: command === "hangup",
  };
}

/** Whether the sender may say this. An invitation speaks for itself; all else is about an invitation that is known. */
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
