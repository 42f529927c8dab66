import type { StoredMessage } from "./stored-messages.ts";

/** A hundred messages can hold thirty times as much. Everybody waits while a page is written out and compressed. */
const MAX_PAGE_LENGTH = 512 * 1024;

export interface MessagePage<Message> {
  readonly messages: readonly Message[];
  readonly hasMore: boolean;
}

/** Reads messages until a page is full, by number or by length. One always fits. */
export function readPage<Message extends StoredMessage>(
  rows: Iterable<Message>,
  maxCount: number,
): MessagePage<Message> {
  const messages: Message[] = [];
  let length = 0;
  for (const row of rows) {
    length += row.body.length + row.cloudData.length + row.quoteData.length;
    const isFull = messages.length === maxCount || length > MAX_PAGE_LENGTH;
    if (isFull && messages.length > 0) return { messages, hasMore: true };
    messages.push(row);
  }
  return { messages, hasMore: false };
}
