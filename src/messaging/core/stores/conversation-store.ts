import type { ChatConversation, UnreadCountChange } from "../../conversations/chat-conversation.ts";
import type { ChatMessage } from "../../messages/chat-message.ts";
import type { LastMessage } from "../../records.ts";
import { TYPES } from "../constants/public-types.ts";
import { InnerEvent } from "../events/event-names.ts";
import type { NotificationCenter } from "../events/notification-center.ts";
import type { LastMessageSource } from "../shared/last-message.ts";
import type { CoreStore } from "./record-store.ts";

interface UpdateOptions {
  /** False for whoever changes several conversations and tells of them once. */
  readonly emit?: boolean;
  readonly needSort?: boolean;
}

/** What the list shows of a conversation changes through the verbs of the store alone. */
type FreeFields = Omit<ChatConversation, "lastMessage" | "unreadCount" | "peerReadTime">;

type EditedMessage = Pick<ChatMessage, "time" | "sequence"> &
  Pick<LastMessage, "version" | "type" | "payload" | "cloudCustomData">;

/** A message, or the little that a notice tells of one that is not held here. */
export type RevokedMessage = Partial<ChatMessage> &
  Pick<ChatMessage, "conversationID" | "sequence">;

/**
 * The conversations by ID, in no order. The Conversation plug-in fills it and knows in which order they are shown.
 * Whatever changes a conversation's last message, its number of unread ones or how far the peer has read calls a
 * verb here: each holds its rule, does nothing for an unknown conversation, and tells the list.
 */
export class ConversationStore {
  private readonly conversations = new Map<string, ChatConversation>();
  /** By their IDs. A notice may be told twice, and lowers the number of unread messages only once. */
  private readonly revokedMessages = new Set<string | undefined>();

  constructor(
    private readonly notificationCenter: NotificationCenter,
    private readonly records: CoreStore,
  ) {}

  getConversationMap(): Map<string, ChatConversation> {
    return this.conversations;
  }

  getConversation(conversationID: string): ChatConversation | undefined {
    return this.conversations.get(conversationID);
  }

  updateConversation(
    conversationID: string,
    fields: Partial<FreeFields>,
    options?: UpdateOptions,
  ): void {
    const conversation = this.conversations.get(conversationID);
    if (!conversation || Object.keys(fields).length === 0) return;

    Object.assign(conversation, fields);
    this.announce(options);
  }

  clear(): void {
    this.conversations.clear();
    this.revokedMessages.clear();
  }

  deleteConversation(conversationID: string): void {
    if (this.conversations.delete(conversationID)) {
      this.notificationCenter.emitInnerEvent(InnerEvent.CONVERSATION_UPDATED);
    }
  }

  /** Without a message the conversation shows none. */
  showLastMessage(
    conversationID: string,
    message?: LastMessageSource,
    options?: UpdateOptions,
  ): void {
    const conversation = this.conversations.get(conversationID);
    if (!conversation) return;

    conversation.updateLastMessage(message);
    this.announce(options);
  }

  /** Nothing of what the user has cleared is unread. */
  showClearedHistory(conversationID: string): void {
    const { lastTime, lastSequence } = this.conversations.get(conversationID)?.lastMessage ?? {};
    this.setUnreadCount(conversationID, 0, { emit: false });
    this.showLastMessage(conversationID, { lastTime, lastSequence });
  }

  /** Shows a message that has come, unless a newer one came before it. */
  showNewMessage(
    conversationID: string,
    message: LastMessageSource,
    options?: UpdateOptions,
  ): void {
    const conversation = this.conversations.get(conversationID);
    if (!conversation) return;

    const { lastTime, lastSequence } = conversation.lastMessage;
    const { time = message.lastTime ?? lastTime, sequence = message.lastSequence ?? 0 } = message;
    const isGroup = conversation.type === TYPES.CONV_GROUP;
    const isOld = time < lastTime || (time === lastTime && isGroup && sequence < lastSequence);
    if (!isOld) this.showLastMessage(conversationID, message, options);
  }

  /** For messages that come late. The last of all is shown, which may be one that has come meanwhile. */
  showMissedMessages(conversationID: string, messages: readonly ChatMessage[]): void {
    const newest = messages.findLast(canBeLast);
    if (newest) this.showNewMessage(conversationID, newest, { needSort: true });
  }

  /** After a deletion the last of the messages that are left is shown. Answers whether that is another one. */
  showRemainingMessages(
    conversationID: string,
    remaining: readonly ChatMessage[],
    options?: UpdateOptions,
  ): boolean {
    const newest = remaining.findLast((message) => !message.isDeleted && canBeLast(message));
    const shown = this.conversations.get(conversationID)?.lastMessage;
    if (!shown || (newest && isShown(newest, shown))) return false;

    this.showLastMessage(conversationID, newest, options);
    return true;
  }

  /** Shows the new content of an edited message if it is the last one. */
  showEditedMessage(conversationID: string, message: EditedMessage): void {
    const shown = this.conversations.get(conversationID)?.lastMessage;
    const { type, payload, cloudCustomData, version } = message;
    if (!shown || !isShown(message, shown) || shown.version === version) return;

    this.showLastMessage(conversationID, { ...shown, type, payload, cloudCustomData, version });
  }

  /**
   * A revoked message is unread no more and mentions nobody, and the last one says who has revoked it. The service may
   * know whether it was unread. Answers whether the list shows any of this.
   */
  showRevokedMessage(
    message: RevokedMessage,
    { isUnread, ...options }: UpdateOptions & { isUnread?: boolean } = {},
  ): boolean {
    const conversation = this.conversations.get(message.conversationID ?? "");
    if (!conversation) return false;

    const isLast = conversation.isLastMessageRevoked(message);
    const isCounted =
      isUnread !== false && this.isCountedAsUnread(message, conversation, isLast, isUnread);
    if (message.ID) this.revokedMessages.add(message.ID);
    const wasMention = conversation.forgetMention(message.sequence);
    const isChanged = (isCounted && conversation.reduceUnreadCount()) || isLast || wasMention;
    if (isLast) {
      conversation.setLastMessageRevoked(true);
      conversation.setLastMessageRevoker(message.revoker ?? "");
    }
    if (isChanged) this.announce(options);
    return isChanged;
  }

  /** A group may tell how far its messages go before the last of them is known. */
  raiseLastSequence(conversationID: string, sequence: number): void {
    const shown = this.conversations.get(conversationID)?.lastMessage;
    if (shown) shown.lastSequence = Math.max(shown.lastSequence, sequence);
  }

  /** The peer has read all that was sent up to a time, in seconds. Only an own last message shows it. */
  markReadByPeer(conversationID: string, time: number): void {
    const conversation = this.conversations.get(conversationID);
    if (!conversation) return;

    conversation.peerReadTime = time;
    const { lastMessage } = conversation;
    if (!this.isOwn(lastMessage) || lastMessage.lastTime > time || lastMessage.isPeerRead) return;

    lastMessage.isPeerRead = true;
    this.announce();
  }

  /** Answers whether that is another number than before. */
  setUnreadCount(conversationID: string, unreadCount: number, options?: UpdateOptions): boolean {
    const conversation = this.conversations.get(conversationID);
    if (!conversation || conversation.unreadCount === unreadCount) return false;

    conversation.unreadCount = unreadCount;
    this.announce(options);
    return true;
  }

  /** Counts new messages. Some kinds of groups never have unread ones. */
  addUnreadMessages(
    conversationID: string,
    change: UnreadCountChange,
    options?: UpdateOptions,
  ): void {
    const conversation = this.conversations.get(conversationID);
    if (!conversation) return;

    conversation.updateUnreadCount(change);
    this.announce(options);
  }

  /** Of messages that are not held here, only the last one of a conversation is known to be unread by itself. */
  private isCountedAsUnread(
    message: RevokedMessage,
    { lastMessage }: ChatConversation,
    isLast: boolean,
    isUnread = isLast && !this.isOwn(lastMessage) && !lastMessage.isRevoked,
  ): boolean {
    if (this.revokedMessages.has(message.ID)) return false;
    if (message.flow === undefined) return isUnread;
    return message.flow === "in" && !message.isRead && !message._isExcludedFromUnreadCount;
  }

  private isOwn({ fromAccount }: LastMessage): boolean {
    return fromAccount === this.records.get("login")?.userId;
  }

  private announce({ emit = true, needSort = false }: UpdateOptions = {}): void {
    if (emit) this.notificationCenter.emitInnerEvent(InnerEvent.CONVERSATION_UPDATED, { needSort });
  }
}

/** Others never see what the service has refused. */
function canBeLast({ status, _isExcludedFromLastMessage }: ChatMessage): boolean {
  return status !== "fail" && !_isExcludedFromLastMessage;
}

function isShown(
  { time, sequence }: Pick<ChatMessage, "time" | "sequence">,
  { lastTime, lastSequence }: LastMessage,
): boolean {
  return time === lastTime && sequence === lastSequence;
}
