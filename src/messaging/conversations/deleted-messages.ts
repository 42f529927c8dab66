/*
 * Applies a deletion pushed from another device in three steps: it flags the copies held here,
 * tells the application the IDs, and replaces the conversation's last message if the one shown was
 * among the deleted.
 */
import { EVENT } from "../core/events/event-names.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { messageIDOf } from "../messages/message-addresses.ts";
import type { MessagesDeletedPush } from "../protocol/index.ts";
import { parseListedConversation } from "./listed-conversation.ts";

type MessagesDeleted = MessagesDeletedPush["RecentContactMod"][0];

/** The user has deleted them on another device. Loaded when that happens. */
export function takeDeletedMessages(
  { appStore, message, notificationCenter }: PluginCore,
  { DeletedMessages: deleted, SessionItem: [record] }: MessagesDeleted,
): void {
  const messageIDs = deleted.map(messageIDOf);
  for (const messageID of messageIDs) {
    const held = message.messageDataHandler.findMessage(messageID);
    // Flagged before the outer event goes out, so its listeners already find the messages marked.
    if (held) held.isDeleted = true;
  }

  const name = EVENT.MESSAGES_DELETED;
  notificationCenter.emitOuterEvent(name, { name, data: messageIDs });

  // Without a record there is no last message, and the conversation stays as it is.
  const { conversationID = "", lastMessage } = (record && parseListedConversation(record)) ?? {};
  const shown = appStore.conversationStore.getConversation(conversationID)?.lastMessage;
  // The news may be late: what has come since stays.
  if (lastMessage && deleted.some(({ MsgTimeStamp: time }) => time === shown?.lastTime)) {
    appStore.conversationStore.showLastMessage(conversationID, lastMessage);
  }
}
