import { payloadOf, TYPES, type ChatMessage } from "#messaging";

const DEPARTURES: readonly unknown[] = [
  TYPES.GRP_TIP_MBR_QUIT,
  TYPES.GRP_TIP_MBR_KICKED_OUT,
  TYPES.GRP_TIP_BAN_AVCHATROOM_MEMBER,
];

/** Whether a message tells that members have left its group. */
export function tellsOfDeparture(message: ChatMessage): boolean {
  return DEPARTURES.includes(payloadOf(message, TYPES.MSG_GRP_TIP)?.operationType);
}
