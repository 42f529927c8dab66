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

/** Whether a sorted list stays sorted with the message behind its first `length` ones. */
export function canFollow(list: readonly Placed[], message: Placed, length = list.length): boolean {
  const place = placeOf(message);
  if (place === undefined) return true;

  for (let index = length - 1; index >= 0; index -= 1) {
    const placeBefore = placeOf(list[index]);
    if (placeBefore !== undefined) return placeBefore <= place;
  }
  return true;
}
