/*
 * Turns a chat message into the text, media type and invitees that stand for a call.
 * readCallSignaling decides whether the payload is about a call at all, and its action type then
 * picks the wording. The user ID in CallStore decides from which side it is told. An invitation,
 * and a switch of media that is accepted or times out, are worded by their command instead.
 */
import { type CallSignaling, readCallSignaling, SignalingActionType } from "#chat-engine";
import { parseRecord } from "#common";

import type { TextKey } from "../languages/text-lookup.ts";
import { CallStore } from "../store/call-store.ts";
import { formatDuration } from "./call-timer.ts";

export interface CallRecord {
  readonly messageCardContent: string;
  /** 1 voice, 2 video. */
  readonly callMediaType: number | undefined;
  readonly inviteeList: readonly string[];
}

const COMMAND_TEXTS = new Map<string, TextKey>([
  ["audioCall", "Voice call"],
  ["videoCall", "Video call"],
  ["switchToAudio", "Switch audio call"],
  ["switchToVideo", "Switch video call"],
]);

/**
 * What a message says of a call, or nothing when it is about something else. The texts are keys of the language tables.
 * Those of an answered call and of one that has ended are translated already.
 */
export function getCallKitMessage(message: {
  readonly payload: object | null;
}): CallRecord | Record<string, never> {
  // A payload of null is read as an empty one, so it ends in the empty answer below.
  const { data } = (message.payload ?? {}) as { readonly data?: unknown };
  const signaling = readCallSignaling(data);
  if (!signaling) return {};

  return {
    messageCardContent: describe(signaling),
    callMediaType: signaling.call?.mediaType || undefined,
    inviteeList: signaling.inviteeList,
  };
}

function describe({ actionType, call, data }: CallSignaling): string {
  const { localUserInfo, translate } = CallStore.getInstance().getData("call");
  // Compares with who placed the call, not with who sent this signal: when ben is busy, anna as
  // the starter reads "Other Side Line Busy" and ben reads "Line Busy".
  const isMine = call?.starter === localUserInfo.userId;
  const isSwitch = call?.command.startsWith("switchTo");

  switch (actionType) {
    case SignalingActionType.INVITE:
      return describeCommand(call);
    case SignalingActionType.CANCEL_INVITE:
      return isMine ? "Call Cancel" : "Other Side Cancel";
    case SignalingActionType.ACCEPT_INVITE:
      return isSwitch ? describeCommand(call) : translate("Answered");
    case SignalingActionType.REJECT_INVITE:
      // Some clients write the mark without a word.
      if (call?.isBusy || parseRecord(data)?.line_busy === "") {
        return isMine ? "Other Side Line Busy" : "Line Busy";
      }
      return isMine ? "Other Side Decline" : "Decline";
    case SignalingActionType.INVITE_TIMEOUT:
      if (isSwitch) return describeCommand(call);
      return isMine ? "Other Side No Answer" : "No answer";
    default:
      return "";
  }
}

function describeCommand(call: CallSignaling["call"]): string {
  // A command without an entry, or missing call data, gives an empty text.
  if (call?.command !== "hangup") return COMMAND_TEXTS.get(call?.command ?? "") ?? "";

  const { translate } = CallStore.getInstance().getData("call");
  // A hang-up that carries no duration counts as 0 seconds.
  return `${translate("Call duration")}：${formatDuration(call.duration ?? 0)}`;
}
