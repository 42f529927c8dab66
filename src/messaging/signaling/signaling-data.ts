/*
 * Picks signals out of a list of messages and reads a single one, going by the text of the custom
 * payload rather than by who sent it.
 */
import { readText } from "#common";

import { TYPES } from "../core/constants/public-types.ts";
import type { ChatMessage } from "../messages/chat-message.ts";
import type { CustomContent } from "../payloads.ts";
import {
  isSignal,
  MAX_CALL_ID_LENGTH,
  type ReceivedSignal,
  readSignal,
} from "../protocol/index.ts";

export function filterSignalingMessages(messages: readonly ChatMessage[]): ChatMessage[] {
  return messages.filter(
    ({ type, payload, cloudCustomData }) =>
      type === TYPES.MSG_CUSTOM &&
      isSignal(readText((payload as Partial<CustomContent>).data), cloudCustomData),
  );
}

/** Nothing when the message holds no record. The group is the one that has brought it: the text could name any. */
export function parseSignalingData(message: ChatMessage): ReceivedSignal | undefined {
  const { ID, payload, conversationType, to = "" } = message;
  const signal = readSignal((payload as Partial<CustomContent>).data);
  // An ID over the length limit counts as unreadable too, so it ends in undefined and never in a
  // signal.
  if (!signal || signal.inviteID.length > MAX_CALL_ID_LENGTH) {
    console.warn(`The signal in message ${ID} can't be read`);
    return undefined;
  }
  // Order matters: groupID comes after the spread, so it replaces the text's own.
  return { ...signal, groupID: conversationType === TYPES.CONV_GROUP ? to : "" };
}
