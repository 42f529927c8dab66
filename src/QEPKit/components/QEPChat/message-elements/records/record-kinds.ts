import { isRecord, parseRecord } from "#common";
import { payloadOf, QEPChatEngine, type MessageModel } from "#chat-engine";

/** Calls and rooms leave custom messages in the chat. */
type RecordKind = "call" | "room" | "invitation";

const { TYPES } = QEPChatEngine.getInstance();

const CALL_BUSINESS_ID = 1;
const KINDS_OF_CALLS: readonly unknown[] = ["av_call", "rtc_call"];
const GROUP_ROOM = "group_room_message";
const ROOM_INVITATIONS: readonly unknown[] = ["ROOM_INVITE_ACTION", "qepkit_engine_room"];

/** Of whose life a message is a record; undefined for what somebody has written. */
export function recordKindOf(message: Partial<MessageModel>): RecordKind | undefined {
  const data = readData(message);
  if (!data) return undefined;

  const { businessID } = data;
  if (businessID === CALL_BUSINESS_ID) return readCall(data) && "call";
  if (businessID === GROUP_ROOM) return "room";
  return ROOM_INVITATIONS.includes(businessID) ? "invitation" : undefined;
}

/** 1 for a voice call, 2 for a video call, 0 for any other. */
export function callTypeOf(message: Partial<MessageModel>): 0 | 1 | 2 {
  const type = readCall(readData(message) ?? {})?.call_type;
  return type === 1 || type === 2 ? type : 0;
}

function readData({ type = "", payload = {} }: Partial<MessageModel>) {
  return parseRecord(payloadOf({ type, payload }, TYPES.MSG_CUSTOM)?.data);
}

function readCall({ data }: Record<string, unknown>) {
  const call = isRecord(data) ? data : parseRecord(data);
  return KINDS_OF_CALLS.includes(call?.businessID) ? call : undefined;
}
