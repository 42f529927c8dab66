import { TYPES } from "../core/constants/public-types.ts";
import { EVENT } from "../core/events/event-names.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { isC2CConv, isConversationWithNobody } from "../core/shared/conversation-ids.ts";
import type { ConversationStore } from "../core/stores/conversation-store.ts";
import type { ConversationUpdateEntry } from "../records.ts";
import { ChatConversation, type ConversationItem } from "./chat-conversation.ts";
import { ConversationOrder } from "./conversation-order.ts";
import { NewConversations } from "./new-conversations.ts";

/** What travels with a batch of new messages. */
export interface BatchOptions {
  /** False for messages that are too old to be shown as the last ones. */
  readonly isInstantMessage?: boolean;
  /** The counts of one-to-one conversations are whole numbers and not additions. */
  readonly isUnreadC2CMessage?: boolean;
  readonly updateUnreadCount?: boolean;
}

/** Rooms and live groups have conversations that can be asked for, but the list leaves them out. */
const HIDDEN_GROUP_TYPES: readonly unknown[] = [TYPES.GRP_ROOM, TYPES.GRP_LIVE];

/**
 * Keeps the conversation list and tells the application about it. The records live in the client's
 * conversation store. A message costs the same however many there are: the list in its order is made only
 * when somebody reads it, and the number of unread messages goes on from the last one.
 */
export class ConversationDataHandler {
  private readonly store: ConversationStore;
  private readonly conversations: Map<string, ChatConversation>;
  private readonly order: ConversationOrder;
  private readonly newConversations: NewConversations;
  private announcedUnreadCount = 0;
  /** Undefined when changes were made that only a new count can find. */
  private totalUnreadCount?: number;
  /** Mostly there is nothing to leave out. Undefined when that has to be looked at again. */
  private isAnyHidden?: boolean;

  constructor(private readonly core: PluginCore) {
    this.store = core.appStore.conversationStore;
    this.conversations = this.store.getConversationMap();
    this.order = new ConversationOrder(this.conversations);
    this.newConversations = new NewConversations(core, this);
  }

  getLocalConversationList(): ChatConversation[] {
    const list = this.order.getList();
    this.isAnyHidden ??= !list.every(isShown);
    return this.isAnyHidden ? list.filter(isShown) : list.slice();
  }

  hasLocalConversation(conversationID: string): boolean {
    return this.conversations.has(conversationID);
  }

  getLocalConversation(conversationID: string): ChatConversation | undefined {
    return this.conversations.get(conversationID);
  }

  /** Those of the given ones that are on the list. */
  getLocalConversations(conversationIDs: readonly string[]): ChatConversation[] {
    return conversationIDs
      .map((conversationID) => this.conversations.get(conversationID))
      .filter((conversation) => conversation !== undefined);
  }

  /** Those that the list leaves out included, in no order. */
  getAllConversations(): Iterable<ChatConversation> {
    return this.conversations.values();
  }

  /** Adds a conversation that the list doesn't have, at its end. */
  addLocalConversation(conversation: ChatConversation): void {
    this.conversations.set(conversation.conversationID, conversation);
    this.order.append(conversation);
    this.isAnyHidden = undefined;
  }

  /** A conversation that the user has just opened stands on top until there are news of others. */
  appendToPinnedConversation(conversation: ChatConversation): void {
    this.order.insertAfterPinned(conversation);
    this.conversations.set(conversation.conversationID, conversation);
    this.emitConversationListUpdate();
  }

  /** One that was deleted at the same moment comes back, as it does at the service. */
  setPinned(conversationIDs: readonly string[], isPinned: boolean): void {
    const unlisted = isPinned ? conversationIDs.filter((id) => !this.conversations.has(id)) : [];
    const entries = unlisted.map((conversationID) => ({
      conversationID,
      type: isC2CConv(conversationID) ? TYPES.CONV_C2C : TYPES.CONV_GROUP,
      unreadCount: 0,
      lastMessage: "" as const,
    }));
    this.updateLocalConversationList(entries, {});
    for (const conversation of this.getLocalConversations(conversationIDs)) {
      conversation.isPinned = isPinned;
    }
    this.emitConversationListUpdate(true);
  }

  /** Forgets their messages too. Answers those that were on the list. */
  deleteLocalConversations(conversationIDs: readonly string[]): string[] {
    const listedIDs = conversationIDs.filter((id) => this.conversations.delete(id));
    for (const conversationID of listedIDs) {
      this.core.message.messageHistory.forgetConversation(conversationID);
    }
    if (listedIDs.length > 0) this.emitConversationListUpdate();
    return listedIDs;
  }

  /** Takes in a page of the service's list. */
  mergeListedConversations(items: readonly ConversationItem[]): void {
    for (const item of items) {
      const known = this.conversations.get(item.conversationID ?? "");
      if (known) {
        updateFromList(known, item);
        this.order.noteMoved(known);
      } else this.addLocalConversation(new ChatConversation(item));
    }
    this.emitConversationListUpdate(true);
  }

  /** Takes in what new messages change, and tells the application when it is shown any of it. */
  updateLocalConversationList(
    entries: readonly ConversationUpdateEntry[],
    options: BatchOptions,
  ): void {
    const added: ChatConversation[] = [];
    for (const entry of entries) {
      const known = this.conversations.get(entry.conversationID);
      if (known) this.merge(known, entry, options);
      else if (!isConversationWithNobody(entry.conversationID)) {
        added.push(this.addFromMessage(entry));
      }
    }
    this.order.requestSort();
    if (added.length > 0) this.newConversations.complete(added);

    const isAnyShown = entries.some(({ conversationID }) => {
      const conversation = this.conversations.get(conversationID);
      return conversation && isShown(conversation);
    });
    if (isAnyShown) this.announceList();
  }

  /** For changes of any kind. Without a sort every conversation keeps its place. */
  emitConversationListUpdate(needSort = false): void {
    this.totalUnreadCount = undefined;
    this.isAnyHidden = undefined;
    this.order.noteDisorder();
    if (needSort) this.order.requestSort();
    this.announceList();
  }

  /** Muted conversations and the one with the system's notices don't count. */
  getTotalUnreadMessageCount(): number {
    let total = 0;
    for (const conversation of this.conversations.values()) total += getCountedUnread(conversation);
    return total;
  }

  /** Counts the unread messages that are held here, and answers whether that is another number than before. */
  updateUnreadCount(conversationID: string, emit = true): boolean {
    const before = this.conversations.get(conversationID)?.unreadCount;
    const messages = this.core.message.messageDataHandler.getLocalMessageList(conversationID);
    const count = messages.filter((message) => message.isUnread()).length;
    if (!this.store.setUnreadCount(conversationID, count, { emit })) return false;

    this.core.ssoLog.debug("updateUnreadCount", `${conversationID} ${before} -> ${count}`);
    return true;
  }

  patchMessageRemindType(conversationIDs: readonly string[], messageRemindType: string): void {
    const changed = this.getLocalConversations(conversationIDs).filter(
      (conversation) => conversation.messageRemindType !== messageRemindType,
    );
    for (const conversation of changed) conversation.messageRemindType = messageRemindType;
    if (changed.length > 0) this.emitConversationListUpdate();
  }

  /** Forgets everything about a user who has logged out. */
  reset(): void {
    this.store.clear();
    this.order.clear();
    this.newConversations.reset();
    this.announcedUnreadCount = 0;
    this.totalUnreadCount = 0;
  }

  private addFromMessage(entry: ConversationUpdateEntry): ChatConversation {
    const conversation = new ChatConversation(entry);
    this.addLocalConversation(conversation);
    this.countAnew(conversation, 0);
    return conversation;
  }

  /** An entry without a last message, such as that of a call signal, leaves the one that is shown alone. */
  private merge(
    conversation: ChatConversation,
    { subType, lastMessage, unreadCount }: ConversationUpdateEntry,
    { isInstantMessage = true, isUnreadC2CMessage, updateUnreadCount = true }: BatchOptions,
  ): void {
    const countedBefore = getCountedUnread(conversation);
    // What the profile says may have changed with the message: it is asked for when it is needed again.
    conversation._isInfoCompleted = false;
    if (subType && subType !== conversation.subType) {
      conversation.subType = subType;
      if (conversation.groupProfile) conversation.groupProfile.type = subType;
      this.isAnyHidden = undefined;
    }
    const { conversationID } = conversation;
    const quietly = { emit: false };
    if (lastMessage && isInstantMessage) {
      this.store.showNewMessage(conversationID, lastMessage, quietly);
    }
    if (updateUnreadCount) {
      const change = { nextUnreadCount: unreadCount, isUnreadC2CMessage };
      this.store.addUnreadMessages(conversationID, change, quietly);
    }
    this.order.noteMoved(conversation);
    this.countAnew(conversation, countedBefore);
  }

  private countAnew(conversation: ChatConversation, countedBefore: number): void {
    if (this.totalUnreadCount === undefined) return;

    this.totalUnreadCount += getCountedUnread(conversation) - countedBefore;
  }

  private announceList(): void {
    const { notificationCenter, conversation, ssoLog } = this.core;
    const name = EVENT.CONVERSATION_LIST_UPDATED;
    if (notificationCenter.getOuterEventEmitter().hasListeners(name)) {
      const isSyncCompleted = conversation.syncConversationHandler.isSyncCompleted();
      notificationCenter.emitOuterEvent(name, new ListNews(this, isSyncCompleted));
    }

    const total = (this.totalUnreadCount ??= this.getTotalUnreadMessageCount());
    if (total === this.announcedUnreadCount) return;

    if (ssoLog.isDebugOn()) {
      ssoLog.debug("_emitTotalUnreadCountUpdate", `${this.announcedUnreadCount} -> ${total}`);
    }
    this.announcedUnreadCount = total;
    const totalEvent = EVENT.TOTAL_UNREAD_MESSAGE_COUNT_UPDATED;
    notificationCenter.emitOuterEvent(totalEvent, { name: totalEvent, data: total });
  }
}

/** A class, because an object that is written with a getter takes as long to make as half a message. */
class ListNews {
  readonly name = EVENT.CONVERSATION_LIST_UPDATED;
  /** Hidden from whoever copies the event or writes it out: all of the client hangs on it. */
  readonly #source: ConversationDataHandler;
  #list?: ChatConversation[];

  constructor(
    source: ConversationDataHandler,
    readonly isSyncCompleted: boolean,
  ) {
    this.#source = source;
  }

  /** Made when it is read: nobody needs the whole list for each message. */
  get data(): ChatConversation[] {
    return (this.#list ??= this.#source.getLocalConversationList());
  }
}

function isShown({ type, groupProfile }: ChatConversation): boolean {
  return type !== TYPES.CONV_GROUP || !HIDDEN_GROUP_TYPES.includes(groupProfile?.type);
}

function getCountedUnread(conversation: ChatConversation): number {
  const { messageRemindType: remindType, unreadCount, type } = conversation;
  if (unreadCount === 0 || type === TYPES.CONV_SYSTEM || !isShown(conversation)) return 0;
  return !remindType || remindType === TYPES.MSG_REMIND_ACPT_AND_NOTE ? unreadCount : 0;
}

/**
 * The service's list is right about everything but what lives only here: drafts, open mentions and, one to
 * one, the number of unread messages.
 */
function updateFromList(conversation: ChatConversation, item: ConversationItem): void {
  const { draftText, groupAtInfoList, groupProfile, unreadCount } = conversation;
  const isOneToOne = item.type === TYPES.CONV_C2C;
  const listed = new ChatConversation(isOneToOne ? { ...item, unreadCount } : item);
  Object.assign(conversation, listed, { draftText, groupAtInfoList });
  if (!isOneToOne && groupProfile) {
    const { name = groupProfile.name, avatar = groupProfile.avatar } = listed.groupProfile ?? {};
    // Others may hold the record, too.
    conversation.groupProfile = Object.assign(groupProfile, { name, avatar });
  }
}
