import type { ChatMessage } from "../chat-message.ts";

/**
 * How many messages stand in front of an anchor, which is a message's ID or its sequence as text. The
 * message may have been deleted since; then its own number still tells where it stood.
 */
export function countMessagesBefore(messages: readonly ChatMessage[], anchor: string): number {
  const exact = messages.findIndex((message) => isAt(message, anchor));
  if (exact !== -1) return exact;

  const isID = isMessageID(anchor);
  const position = Number(isID ? anchor.split("-").at(-2) : anchor);
  const next = messages.findIndex(
    ({ clientTime, sequence }) => (isID ? clientTime : sequence) > position,
  );
  return next === -1 ? messages.length : next;
}

/** Whether the anchor means this very message. */
export function isAt(message: ChatMessage, anchor: string): boolean {
  return (isMessageID(anchor) ? message.ID : String(message.sequence)) === anchor;
}

function isMessageID(anchor: string): boolean {
  return anchor.includes("-");
}
