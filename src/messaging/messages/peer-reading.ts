import type { PluginCore } from "../core/plugin-services.ts";
import type { ChatMessage } from "./chat-message.ts";

/**
 * Marks what the peer of a one-to-one conversation has read up to a time, in the conversation list and among the
 * given messages. Answers those of them that were not marked yet.
 */
export function markReadByPeer(
  { appStore }: PluginCore,
  conversationID: string,
  messages: readonly ChatMessage[],
  readTime: number,
): ChatMessage[] {
  appStore.conversationStore.markReadByPeer(conversationID, readTime);
  const newlyRead = messages.filter(
    ({ flow, time, isPeerRead }) => flow === "out" && time <= readTime && !isPeerRead,
  );
  for (const message of newlyRead) message.isPeerRead = true;
  return newlyRead;
}
