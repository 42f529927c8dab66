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
 * One-to-one messages go by their time, in seconds. Those of a group go by the number that the service gives
 * them: one that is on its way, or has failed, has none.
 */
export function placeOf(message: Placed): number | undefined {
  if (message.conversationType !== TYPES.CONV_GROUP) return message.time;

  return message.status === "success" ? message.sequence : undefined;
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
