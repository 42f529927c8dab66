import { isRecord, parseRecord, readNumber, readText } from "#common";
import { MAX_ROOM_ID_LENGTH } from "#media-cloud";

import { type CallMediaType, QEPCallType } from "./values.ts";

/** By this the chat knows a message as a call's. */
const CALL_BUSINESS_ID = "av_call";
/** The messaging client keeps signals with this word in them out of the chat's list. */
const INSECURE_PAGE = "insecurePage";
const HIDING_WORD = "excludeFromHistoryMessage";

export type CallCommand = "audioCall" | "videoCall" | "switchToAudio" | "switchToVideo" | "hangup";

const COMMANDS: readonly string[] = [
  "audioCall",
  "videoCall",
  "switchToAudio",
  "switchToVideo",
  "hangup",
] satisfies CallCommand[];

/** What a call's signals say. */
export interface CallContent {
  readonly command: CallCommand;
  readonly callId: string;
  readonly roomId: number;
  readonly strRoomId: string;
  readonly mediaType: CallMediaType;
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

/** Readers take an empty `line_busy` for busy: whatever isn't said is left out. */
export function writeCallContent(content: CallContent): string {
  const { command, starter, members, present, leftCall, isBusy, isPageInsecure, isHidden } =
    content;
  const message = isBusy ? "lineBusy" : isPageInsecure ? INSECURE_PAGE : undefined;
  return JSON.stringify({
    businessID: CALL_BUSINESS_ID,
    call_type: content.mediaType,
    call_id: content.callId,
    room_id: content.roomId,
    str_room_id: content.strRoomId,
    call_end: content.duration,
    timeout: content.timeout,
    user_data: content.userData || undefined,
    line_busy: isBusy ? "line_busy" : undefined,
    note: isHidden ? HIDING_WORD : undefined,
    data: { cmd: command, inviter: starter, members, present, left_call: leftCall, message },
  });
}

/** Anything else than a call gives undefined. Between two only who has sent the invitation can have begun the call. */
export function readCallContent(text: unknown, inviter?: string): CallContent | undefined {
  const call = parseRecord(text);
  const details = isRecord(call?.data) ? call.data : {};
  const command = readText(details.cmd);
  if (call?.businessID !== CALL_BUSINESS_ID || !COMMANDS.includes(command)) return undefined;

  return {
    command: command as CallCommand,
    callId: readID(call.call_id),
    roomId: readNumber(call.room_id) ?? 0,
    strRoomId: readID(call.str_room_id),
    mediaType: call.call_type === QEPCallType.VIDEO_CALL ? 2 : 1,
    starter: inviter ?? readID(details.inviter),
    members: readIDs(details.members),
    present: readIDs(details.present),
    timeout: readNumber(call.timeout),
    userData: readText(call.user_data),
    leftCall: readID(details.left_call),
    duration: readNumber(call.call_end),
    isBusy: call.line_busy === "line_busy",
    isPageInsecure: details.message === INSECURE_PAGE,
  };
}

function readIDs(list: unknown): readonly string[] {
  return Array.isArray(list) ? list.map(readID).filter((id) => id !== "") : [];
}

/** Answers repeat it, so nobody may fill it with text. A call has the ID of its room. */
function readID(value: unknown): string {
  const text = readText(value);
  return text.length <= MAX_ROOM_ID_LENGTH ? text : "";
}

export function isInvitation({ command }: CallContent): boolean {
  return command === "audioCall" || command === "videoCall";
}
