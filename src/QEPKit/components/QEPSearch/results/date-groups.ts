/*
 * Cuts a list of messages into runs of one calendar day, comparing each message with the last
 * group alone; a day that returned later in the list would get a second group.
 */
import type { MessageModel } from "#chat-engine";

export interface DateGroup {
  /** As in "2027-01-31". */
  readonly date: string;
  readonly list: MessageModel[];
}

/** The messages come in the order of their time. */
export function groupMessagesByDate(messages: readonly MessageModel[]): DateGroup[] {
  const groups: DateGroup[] = [];
  for (const message of messages) {
    const date = formatDateLabel(message.time);
    // Before the first group at(-1) is undefined, which equals no label, so the first message
    // opens one.
    if (groups.at(-1)?.date !== date) groups.push({ date, list: [] });
    groups.at(-1)!.list.push(message);
  }
  return groups;
}

/** The reader's own day. */
function formatDateLabel(seconds: number): string {
  const time = new Date(seconds * 1000);
  // Months count from 0: January gives 0 + 1, padded to "01".
  const numbers = [time.getFullYear(), time.getMonth() + 1, time.getDate()];
  return numbers.map((number) => String(number).padStart(2, "0")).join("-");
}
