import {
  isCallMessage,
  isInvitation,
  payloadOf,
  QEPChatEngine,
  readCallSignaling,
  SignalingActionType,
} from "#chat-engine";

import { translate, type AppTextKey } from "../languages/translate.ts";
import type { ReceivedMessage } from "./alertable-message.ts";

export interface CallNotice {
  readonly content: string;
  /** Nobody is waiting any more, so the notice may go by itself. */
  readonly callEnd: boolean;
}

const { TYPES } = QEPChatEngine.getInstance();
const NOTHING_TO_SAY: CallNotice = { content: "", callEnd: false };

/** What to tell of a call. The record that a call leaves when it has ended says nothing. */
export function describeCall(message: ReceivedMessage, hasPreview: boolean): CallNotice {
  const signaling = readCallSignaling(payloadOf(message, TYPES.MSG_CUSTOM)?.data);
  if (!signaling) {
    console.warn("No call can be told from the message", message.ID);
    return NOTHING_TO_SAY;
  }

  // The message itself could name anybody.
  const tell = (text: AppTextKey): string =>
    hasPreview ? `${message.from} ${translate(text)}` : translate(text);

  switch (signaling.actionType) {
    case SignalingActionType.INVITE:
      return isInvitation(signaling.call)
        ? { content: tell("QEPChat.发起通话"), callEnd: false }
        : NOTHING_TO_SAY;
    case SignalingActionType.CANCEL_INVITE:
      return { content: tell("QEPChat.取消通话"), callEnd: true };
    default:
      console.warn("Nothing is told of this step of a call:", signaling.actionType);
      return NOTHING_TO_SAY;
  }
}

/** Answers and records come while the user is in the call, or has just been: a notice of them would say nothing. */
export function isQuietCallStep(message: ReceivedMessage): boolean {
  return isCallMessage(message) && describeCall(message, false).content === "";
}
