import { parseRecord } from "#common";
import { translate } from "#QEPKit";

import { readCustomData, type ReceivedMessage } from "./alertable-message.ts";

export interface CallNotice {
  readonly content: string;
  /** Nobody is waiting any more, so the notice may go by itself. */
  readonly callEnd: boolean;
}

const CALL_BUSINESS_IDS: readonly unknown[] = [1, "av_call"];
const INVITE = 1;
const CANCEL = 2;
const switchCommands: readonly unknown[] = ["switchToAudio", "switchToVideo"];
const NOTHING_TO_SAY: CallNotice = { content: "", callEnd: false };

export function isCallMessage(message: ReceivedMessage): boolean {
  return CALL_BUSINESS_IDS.includes(readCustomData(message).businessID);
}

/** What to tell of a call. The record that a call leaves when it has ended says nothing. */
export function describeCall(message: ReceivedMessage, hasPreview: boolean): CallNotice {
  const signaling = readCustomData(message);
  if (signaling.businessID !== 1) {
    console.warn("No call can be told from the message", message.ID);
    return NOTHING_TO_SAY;
  }

  const tell = (text: string): string =>
    hasPreview ? `${String(signaling.inviter)} ${translate(text)}` : translate(text);

  switch (signaling.actionType) {
    case INVITE:
      return isInvitation(signaling)
        ? { content: tell("QEPChat.发起通话"), callEnd: false }
        : NOTHING_TO_SAY;
    case CANCEL:
      return { content: tell("QEPChat.取消通话"), callEnd: true };
    default:
      console.warn("Nothing is told of this step of a call:", signaling.actionType);
      return NOTHING_TO_SAY;
  }
}

/** Others of the same kind switch between voice and video, or record how long a call has taken. */
function isInvitation({ groupID, timeout, data }: Readonly<Record<string, unknown>>): boolean {
  if (groupID) return Number(timeout) > 0;

  const call = parseRecord(data) ?? {};
  const { cmd } = (call.data ?? {}) as { readonly cmd?: unknown };
  return !call.call_end && !switchCommands.includes(cmd);
}
