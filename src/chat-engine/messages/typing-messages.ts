import { parseRecord } from "#common";
import { TYPES, type ChatMessage } from "#messaging";

import { TypingConstants } from "../engine/error-codes.ts";

/** Notices that somebody is typing travel as messages, and are never shown as such. */
export function isTypingMessage({ type, payload }: Pick<ChatMessage, "type" | "payload">): boolean {
  if (type !== TYPES.MSG_CUSTOM) return false;

  const { data } = payload as { data?: unknown };
  return parseRecord(data)?.businessID === TypingConstants.BUSINESS_ID;
}
