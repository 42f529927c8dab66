import { TYPES, type ChatMessage } from "#messaging";

type Placed = Pick<ChatMessage, "conversationType" | "status" | "time" | "sequence"> & {
  readonly _order?: number;
  readonly _message?: ChatMessage;
};

/** The service tells the messages of one second apart by numbers below this. */
const MAX_ORDER = 2 ** 20;

/** Messages without a place of their own keep their position among the sorted ones. */
export function sortMessageList<Message extends Placed>(list: readonly Message[]): Message[] {
  const sorted = list
    .filter((message) => placeOf(message) !== undefined)
    .sort((first, second) => Number(placeOf(first)) - Number(placeOf(second)))
    .values();
  return list.map((message) =>
    placeOf(message) === undefined ? message : (sorted.next().value as Message),
  );
}

/**
 * The messages of a group go by their number, and one to one by their time. A message that is on its way, or has failed,
 * has no place.
 */
export function placeOf(message: Placed): number | undefined {
  if (message.status !== "success") return undefined;

  if (message.conversationType === TYPES.CONV_GROUP) return message.sequence;
  const { _order: order = 0 } = message._message ?? message;
  return message.time + order / MAX_ORDER;
}

/** The index at which a message belongs that the service has just answered. */
export function findIndexOfAnswered(list: readonly Placed[], index: number): number {
  const place = placeOf(list[index]) ?? Infinity;
  const last = list.findLastIndex(
    (message, other) => other !== index && (placeOf(message) ?? Infinity) <= place,
  );
  if (last > index) return last;

  const newer = list.slice(last + 1, index).findIndex((message) => (placeOf(message) ?? 0) > place);
  return newer === -1 ? index : last + 1 + newer;
}

/** Sorts a list in place whose first `sortedCount` messages are in order. The cost goes by how far back the others belong. */
export function sortEnd(list: Placed[], sortedCount: number): void {
  const places = list.slice(sortedCount).map((message) => placeOf(message) ?? Infinity);
  const lowestPlace = Math.min(...places);
  let start = sortedCount;
  while (start > 0 && (placeOf(list[start - 1]) ?? Infinity) > lowestPlace) start -= 1;

  for (const [index, message] of sortMessageList(list.slice(start)).entries()) {
    list[start + index] = message;
  }
}
