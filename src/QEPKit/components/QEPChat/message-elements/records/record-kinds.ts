import { parseRecord } from "#common";
import { payloadOf, QEPChatEngine, readCallSignaling, type MessageModel } from "#chat-engine";

/** Calls and rooms leave custom messages in the chat. */
type RecordKind = "call" | "room" | "invitation";

const { TYPES } = QEPChatEngine.getInstance();

const GROUP_ROOM = "group_room_message";
const ROOM_INVITATIONS: readonly unknown[] = ["ROOM_INVITE_ACTION", "qepkit_engine_room"];

/** Of whose life a message is a record; undefined for what somebody has written. */
export function recordKindOf(message: Partial<MessageModel>): RecordKind | undefined {
  const data = dataOf(message);
  if (readCallSignaling(data)?.call) return "call";

  const businessID = parseRecord(data)?.businessID;
  if (businessID === GROUP_ROOM) return "room";
  return ROOM_INVITATIONS.includes(businessID) ? "invitation" : undefined;
}

/** 1 for a voice call, 2 for a video call, 0 for any other. */
export function callTypeOf(message: Partial<MessageModel>): 0 | 1 | 2 {
  return readCallSignaling(dataOf(message))?.call?.mediaType ?? 0;
}

function dataOf({ type = "", payload = {} }: Partial<MessageModel>): unknown {
  return payloadOf({ type, payload }, TYPES.MSG_CUSTOM)?.data;
}
