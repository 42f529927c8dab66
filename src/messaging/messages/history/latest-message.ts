import type { ChatMessage } from "../chat-message.ts";
import type { PluginCore } from "../../core/plugin-services.ts";

/** Lets the conversation list show the last of the missed messages, unless it shows that one or a newer one already. */
export function showLatest(
  { appStore, common }: PluginCore,
  conversationID: string,
  missed: readonly ChatMessage[],
): void {
  const newest = missed.findLast((message) => !message._isExcludedFromLastMessage);
  if (!newest) return;

  const shown = appStore.conversationStore.getConversation(conversationID)?.lastMessage;
  const isNewer =
    !shown ||
    newest.time > shown.lastTime ||
    (newest.time === shown.lastTime && newest.sequence > shown.lastSequence);
  if (!isNewer) return;

  const lastMessage = common.buildLastMessage(newest);
  appStore.conversationStore.updateConversation(
    conversationID,
    { lastMessage },
    { needSort: true },
  );
}
