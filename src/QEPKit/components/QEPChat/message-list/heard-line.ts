import {
  isInvitation,
  payloadOf,
  QEPChatEngine,
  readCallSignaling,
  readRobotAnswer,
  SignalingActionType,
  type MessageModel,
} from "#chat-engine";

import { isHidden, isTip } from "../message-elements/message-elements.ts";
import { recordKindOf } from "../message-elements/records/record-kinds.ts";
import { summarizeMessage } from "../message-summary.ts";

const { TYPES } = QEPChatEngine.getInstance();

/**
 * What somebody who listens is told of a new message: what others read there. Notices and calls have lines of their own,
 * to which nobody's name belongs. Empty for what nobody sees, and for a call that is heard already.
 */
export function heardLine(message: MessageModel): string {
  if (isHidden(message) || isRinging(message)) return "";

  const content = message.getMessageContent();
  if (isTip(message, content) || recordKindOf(message) === "call") {
    return String(content.text || content.custom || "");
  }
  const answer = readRobotAnswer(message)?.text;
  if (answer) return `${message.nick || message.from}: ${answer}`;

  const fileName = payloadOf(message, TYPES.MSG_FILE)?.fileName ?? "";
  return `${summarizeMessage(message)} ${fileName}`.trimEnd();
}

function isRinging(message: MessageModel): boolean {
  const engine = QEPChatEngine.getInstance();
  const signaling = readCallSignaling(payloadOf(message, TYPES.MSG_CUSTOM)?.data);
  return (
    signaling?.actionType === SignalingActionType.INVITE &&
    isInvitation(signaling.call) &&
    signaling.inviteeList.includes(engine.getMyUserID())
  );
}
