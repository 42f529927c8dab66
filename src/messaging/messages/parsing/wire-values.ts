const MOST_SHARED_TEXTS = 10_000;
const sharedTexts = new Map<string, string>();

/**
 * For texts that come again with every message of a sender: IDs, names, picture addresses. All messages
 * then hold the same copy, which saves memory, and maps find it by a hash that is already known.
 */
export function readSharedText(value: string): string;
export function readSharedText(value: unknown): string | undefined;
export function readSharedText(value: unknown): string | undefined {
  if (typeof value !== "string") return typeof value === "number" ? String(value) : undefined;

  const shared = sharedTexts.get(value);
  if (shared !== undefined) return shared;

  if (sharedTexts.size >= MOST_SHARED_TEXTS) sharedTexts.clear();
  sharedTexts.set(value, value);
  return value;
}
