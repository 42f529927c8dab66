import type { ChatMessage } from "../../../message/chat-message.ts";

/**
 * How many messages stand in front of an anchor, which is a message's ID or its sequence as text. The
 * message may have been deleted since; then its own number still tells where it stood.
 */
export function countMessagesBefore(messages: readonly ChatMessage[], anchor: string): number {
  const isID = anchor.includes("-");
  const exact = messages.findIndex(({ ID, sequence }) =>
    isID ? ID === anchor : String(sequence) === anchor,
  );
  if (exact !== -1) return exact;

  const position = Number(isID ? anchor.split("-").at(-2) : anchor);
  const next = messages.findIndex(
    ({ clientTime, sequence }) => (isID ? clientTime : sequence) > position,
  );
  return next === -1 ? messages.length : next;
}
