import type { StoredMessage } from "./stored-messages.ts";

/** A hundred messages can hold thirty times as much. Everybody waits while a page is written out and compressed. */
const MAX_PAGE_LENGTH = 512 * 1024;

/**
 * So many messages of a chat are looked at for one answer. Everybody waits meanwhile, and those that somebody may not see
 * are without number.
 */
export const MAX_LOOKED_AT = 3000;

export interface MessagePage<Message> {
  readonly messages: readonly Message[];
  readonly hasMore: boolean;
}

/** Reads messages until a page is full, by number, by length or by the work that it takes. One always fits. */
export function readPage<Message extends StoredMessage & { readonly skipped?: number }>(
  rows: Iterable<Message>,
  maxCount: number,
): MessagePage<Message> {
  const messages: Message[] = [];
  let length = 0;
  let skipped = 0;
  for (const row of rows) {
    length += row.body.length + row.cloudData.length + row.quoteData.length;
    skipped += row.skipped ?? 0;
    const isFull =
      messages.length === maxCount || length > MAX_PAGE_LENGTH || skipped > MAX_LOOKED_AT;
    if (isFull && messages.length > 0) return { messages, hasMore: true };
    messages.push(row);
  }
  return { messages, hasMore: false };
}
