import { CallAction, type CallSignaling, readCallSignaling } from "#chat-engine";
import { isRecord, parseRecord, readNumber } from "#common";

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
  const { data } = (message.payload ?? {}) as { readonly data?: unknown };
  const signaling = readCallSignaling(data);
  if (!signaling) return {};

  const call = parseRecord(parseRecord(data)?.data) ?? {};
  return {
    messageCardContent: describe(signaling, isLineBusy(call)),
    callMediaType: readNumber(call.call_type),
    inviteeList: signaling.inviteeList,
  };
}

function describe(signaling: CallSignaling, isBusy: boolean): string {
  const { localUserInfo, translate } = CallStore.getInstance().getData("call");
  const isMine = signaling.caller === localUserInfo.userId;
  const isSwitch = signaling.command.startsWith("switchTo");

  switch (signaling.actionType) {
    case CallAction.INVITE:
      return describeCommand(signaling);
    case CallAction.CANCEL:
      return isMine ? "Call Cancel" : "Other Side Cancel";
    case CallAction.ACCEPT:
      return isSwitch ? describeCommand(signaling) : translate("Answered");
    case CallAction.REJECT:
      if (isBusy) return isMine ? "Other Side Line Busy" : "Line Busy";
      return isMine ? "Other Side Decline" : "Decline";
    case CallAction.NO_ANSWER:
      if (isSwitch) return describeCommand(signaling);
      return isMine ? "Other Side No Answer" : "No answer";
    default:
      return "";
  }
}

function describeCommand({ command, duration = 0 }: CallSignaling): string {
  if (command !== "hangup") return COMMAND_TEXTS.get(command) ?? "";

  const { translate } = CallStore.getInstance().getData("call");
  return `${translate("Call duration")}：${formatDuration(duration)}`;
}

/** Some clients write the mark without a word. */
function isLineBusy({ line_busy: mark, data }: Readonly<Record<string, unknown>>): boolean {
  return mark === "line_busy" || mark === "" || (isRecord(data) && data.message === "lineBusy");
}
