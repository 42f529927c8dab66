import { isRecord, parseRecord, readNumber, readText } from "#common";

const SIGNAL_MARK = '"type":"qsignaling"';
/** In every signal of a call. */
export const SIGNAL_BUSINESS_ID = 1;
/** By the first of these a signal's text is known as a call's. Some clients write the second. */
const CALL_BUSINESS_IDS: readonly unknown[] = ["av_call", "rtc_call"];
const COMMANDS = ["audioCall", "videoCall", "switchToAudio", "switchToVideo", "hangup"] as const;
const BUSY = "lineBusy";
const INSECURE_PAGE = "insecurePage";
/** The messaging client keeps signals with this word in them out of the chat's list. */
export const HIDING_WORD = "excludeFromHistoryMessage";
/** Of invitations, calls, rooms and people: answers repeat them, so nobody may fill them with text. */
export const MAX_CALL_ID_LENGTH = 64;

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
  /** What the call is, as `writeCall` describes it. */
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

  const { businessID, data, inviteeList } = signal;
  return {
    // Other messages name their business with a text.
    businessID: typeof businessID === "number" ? businessID : 0,
    timeout: readNumber(signal.timeout) ?? 0,
    data: typeof data === "string" ? data : undefined,
    inviteID: readText(signal.inviteID),
    groupID: readText(signal.groupID),
    actionType: readNumber(signal.actionType) ?? 0,
    inviter: readText(signal.inviter),
    inviteeList: readTexts(inviteeList),
  };
}

/** Whether the sender may say this. An invitation speaks for itself; all else is about an invitation that is known. */
export function isEntitled(
  { actionType, inviteeList }: Pick<ReceivedSignal, "actionType" | "inviteeList">,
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

export type CallCommand = (typeof COMMANDS)[number];

/** What the signals of a call say of it. */
export interface CallContent {
  readonly command: CallCommand;
  readonly callId: string;
  readonly roomId: number;
  readonly strRoomId: string;
  /** 1 voice, 2 video. */
  readonly mediaType: 1 | 2;
  /** Who began the call, in all its signals: the chat shows the record on that side. */
  readonly starter: string;
  /** In an invitation: who else is in the call or invited to it, without its sender. */
  readonly members?: readonly string[];
  /** In an invitation: who has been in the room by then, its sender too. */
  readonly present?: readonly string[];
  /** In an invitation, in seconds: the signaling events don't tell it. */
  readonly timeout?: number;
  readonly userData?: string;
  /** In an invitation between two: their last call, if its sender has left it. The other one may not know that. */
  readonly leftCall?: string;
  /** In the record of a call that has ended, in seconds. */
  readonly duration?: number;
  /** In the answer of somebody who is in another call. */
  readonly isBusy?: boolean;
  /** In the answer of somebody whose page gets no microphone, since it came unencrypted. */
  readonly isPageInsecure?: boolean;
  /** Nobody needs to read of it in the chat. */
  readonly isHidden?: boolean;
}

/** What another client has written. It may know commands and kinds of calls that this one doesn't. */
export interface ReceivedCall extends Omit<CallContent, "command" | "mediaType" | "isHidden"> {
  readonly command: CallCommand | "";
  readonly mediaType: CallContent["mediaType"] | 0;
  /** Whether the chat's line stands on its side already. */
  readonly isConsumed: boolean;
}

/** Readers take an empty `line_busy` for busy: whatever isn't said is left out. */
export function writeCall(call: Partial<CallContent>): string {
  const { command, starter, members, present, leftCall, isBusy, isPageInsecure, isHidden } = call;
  const message = isBusy ? BUSY : isPageInsecure ? INSECURE_PAGE : undefined;
  return JSON.stringify({
    businessID: CALL_BUSINESS_IDS[0],
    call_type: call.mediaType,
    call_id: call.callId,
    room_id: call.roomId,
    str_room_id: call.strRoomId,
    call_end: call.duration,
    timeout: call.timeout,
    user_data: call.userData || undefined,
    line_busy: isBusy ? "line_busy" : undefined,
    note: isHidden ? HIDING_WORD : undefined,
    data: { cmd: command, inviter: starter, members, present, left_call: leftCall, message },
  });
}

/** Nothing when the text of a signal is about something else than a call. */
export function readCall(text: unknown): ReceivedCall | undefined {
  const call = parseRecord(text);
  if (!call || !CALL_BUSINESS_IDS.includes(call.businessID)) return undefined;

  const details = isRecord(call.data) ? call.data : {};
  return {
    command: COMMANDS.find((command) => command === details.cmd) ?? "",
    callId: readID(call.call_id),
    roomId: readNumber(call.room_id) ?? 0,
    strRoomId: readID(call.str_room_id),
    mediaType: call.call_type === 1 || call.call_type === 2 ? call.call_type : 0,
    starter: readID(details.inviter),
    members: readIDs(details.members),
    present: readIDs(details.present),
    timeout: readNumber(call.timeout),
    userData: readText(call.user_data),
    leftCall: readID(details.left_call),
    duration: readNumber(call.call_end),
    isBusy: call.line_busy === "line_busy" || details.message === BUSY,
    isPageInsecure: details.message === INSECURE_PAGE,
    isConsumed: details.consumed === true,
  };
}

/** Whether people are called, even if it isn't said to what, and not told of a call that runs or has ended. */
export function isInvitation(call: Pick<ReceivedCall, "command"> | undefined): boolean {
  const command = call?.command ?? "";
  return command !== "hangup" && !command.startsWith("switchTo");
}

function readIDs(list: unknown): string[] {
  return readTexts(list)
    .map(readID)
    .filter((id) => id !== "");
}

function readID(value: unknown): string {
  const text = readText(value);
  return text.length <= MAX_CALL_ID_LENGTH ? text : "";
}

function readTexts(list: unknown): string[] {
  return Array.isArray(list) ? list.filter((entry) => typeof entry === "string") : [];
}
