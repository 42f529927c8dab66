import { TYPES, type ChatMessage } from "#messaging";

type Placed = Pick<ChatMessage, "conversationType" | "status" | "time" | "sequence">;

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
 * One-to-one messages go by their time, in seconds, and those of a group by their number. Both come from the service:
 * a message that is on its way, or has failed, has none.
 */
export function placeOf(message: Placed): number | undefined {
  if (message.status !== "success") return undefined;

  return message.conversationType === TYPES.CONV_GROUP ? message.sequence : message.time;
}

/**
 * The index at which a message belongs that the service has just answered. Of the same second, what has come before
 * the answer stands in front.
 */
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
