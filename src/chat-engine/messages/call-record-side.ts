import { payloadOf, TYPES, type ChatMessage } from "#messaging";

import { readCallSignaling } from "./call-signaling.ts";

interface CallPeople {
  readonly ownUserID: string;
  readonly ownAvatar: string;
  readonly peerAvatar: string;
}

/**
 * Whoever ends a call sends its record. This puts it on the side of the one who began the call, and answers
 * whether the message is shown at all: the other steps of a call are not.
 */
export function placeCallRecord(message: ChatMessage, getPeople: () => CallPeople): boolean {
  if (message.conversationType !== TYPES.CONV_C2C) return true;

  const signaling = readCallSignaling(payloadOf(message, TYPES.MSG_CUSTOM)?.data);
  if (!signaling) return true;
  if (message._isExcludedFromUnreadCount && message._isExcludedFromLastMessage) return false;

  const { call } = signaling;
  const inviter = (!call?.isBusy && call?.starter) || signaling.inviter;
  if (inviter && !call?.isConsumed) moveToSideOf(inviter, message, getPeople());
  return true;
}

function moveToSideOf(inviter: string, message: ChatMessage, people: CallPeople): void {
  const { ownUserID, ownAvatar, peerAvatar } = people;
  const isOwnCall = inviter === ownUserID;
  if (isOwnCall === (message.from === ownUserID)) return;

  const { from, to } = message;
  message.from = to ?? null;
  message.to = from ?? undefined;
  message.flow = isOwnCall ? "out" : "in";
  message.avatar = isOwnCall ? ownAvatar : peerAvatar;
  // Words that the sender quotes would seem to be quoted by the caller.
  message.cloudCustomData = "";
  console.log(
    `QEPChatService.handleC2CCallSignaling userID:${ownUserID} inviter:${inviter} from:${from}`,
  );
}
