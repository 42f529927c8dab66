import { ChatCore } from "../../core/client-hub.ts";
import type { MessageModification } from "../parsing/modification-notice.ts";
import { EVENT } from "../../core/events/event-names.ts";
import type { ConversationUpdateEntry, UserProfile } from "../../records.ts";
import type { ChatMessage } from "../chat-message.ts";
import { updateConversationFields } from "../parsing/received-messages.ts";
import { readRecords } from "./received-message.ts";

/** What the steps behind the receiving of messages go by. */
export interface ReceivedMessages {
  readonly conversationUpdateFieldList: ConversationUpdateEntry[];
  readonly messages: ChatMessage[];
}

/**
 * Takes in the new messages of a push: keeps them, and sums up what they change in each conversation. Those that
 * this client has already, and those of which nothing is made, are left out.
 */
export function receiveMessages<WireRecord>(
  records: readonly WireRecord[],
  createMessage: (record: WireRecord) => ChatMessage | undefined,
): ReceivedMessages {
  const { messageDataHandler } = ChatCore.message;
  const messages: ChatMessage[] = [];
  const conversationUpdateFields = new Map<string, ConversationUpdateEntry>();
  readRecords(records, (record) => {
    const message = createMessage(record);
    if (!message || messageDataHandler.isMessageSentByCurrentInstance(message)) return;

    if (!message._onlineOnlyFlag) {
      if (!messageDataHandler.storeConversationMessage(message)) return;
      updateConversationFields({ conversationUpdateFields, message });
    }
    messages.push(message);
  });
  return { conversationUpdateFieldList: [...conversationUpdateFields.values()], messages };
}

/** What the service pushes with a version is told as a changed message. */
export function emitMessages(messages: readonly ChatMessage[] = []): void {
  if (!messages.some(isModified)) {
    emitReceived(messages);
    return;
  }
  emit(EVENT.MESSAGE_MODIFIED, messages.filter(isModified));
  emitReceived(messages.filter((message) => !message.isModified));
}

/** For messages that are new to the application in any case, though they may have been changed meanwhile. */
export function emitReceived(messages: readonly ChatMessage[]): void {
  if (messages.length > 0) emit(EVENT.MESSAGE_RECEIVED, messages);
}

/**
 * Brings the local copy, the application and the conversation list in line with a changed message. Answers
 * the local copy.
 */
export function applyModification(
  conversationID: string,
  modification: MessageModification,
): ChatMessage | null {
  const { messageDataHandler, messageAction } = ChatCore.message;
  const { isUpdated, message } = messageDataHandler.modifyConversationMessage(
    conversationID,
    modification,
  );
  if (isUpdated && message) emit(EVENT.MESSAGE_MODIFIED, [message]);
  messageAction.updateConversationLastMessageByModify(conversationID, modification);
  return message;
}

/** When the user has a new name or picture, all messages that the user has sent here show it. */
export function renameOwnMessages(message: ChatMessage): void {
  const { messageDataHandler } = ChatCore.message;
  const { conversationID, nick, avatar } = message;
  if (!conversationID) return;

  if (isRenamed(messageDataHandler.getLatestMsgSentByMe(conversationID), message)) {
    messageDataHandler.updateNickAndAvatarOfSentMessage({
      conversationID,
      latestNick: nick,
      latestAvatar: avatar,
    });
  }
}

/** Whether a message brings another name or picture of its sender than the one that is known. */
export function isRenamed(
  known: Partial<Pick<UserProfile, "nick" | "avatar">> | undefined,
  { nick, avatar }: ChatMessage,
): boolean {
  return known !== undefined && (known.nick !== nick || known.avatar !== avatar);
}

function isModified(message: ChatMessage): boolean {
  return message.isModified;
}

function emit(
  name: typeof EVENT.MESSAGE_RECEIVED | typeof EVENT.MESSAGE_MODIFIED,
  messages: readonly ChatMessage[],
): void {
  ChatCore.notificationCenter.emitOuterEvent(name, { name, data: messages });
}
