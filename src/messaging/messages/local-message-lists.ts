import { ChatCore } from "../core/client-hub.ts";
import { TYPES } from "../core/constants/public-types.ts";
import type { MessageModification } from "./parsing/modification-notice.ts";
import { InnerEvent } from "../core/events/event-names.ts";
import { isC2CConv } from "../core/shared/conversation-ids.ts";
import { getCurrentUserID } from "../core/shared/instance-options.ts";
import { deepCopyWithMethods } from "../core/utils/deep-copy.ts";
import { IN_NODE } from "../core/utils/platform.ts";
import type { ChatMessage } from "./chat-message.ts";

/** By these fields two copies of a message are known to be the same one. */
type MessageIdentity = Pick<ChatMessage, "random" | "sequence" | "time"> & {
  readonly from: string | null;
  readonly to?: string;
};

interface HistoryPage {
  readonly messageList: readonly ChatMessage[];
  readonly conversationID: string;
}

const HIGHEST_HARMLESS_CHECK_RESULT = 1;

/**
 * The messages that this client holds, by conversation. A continuous list is a conversation's newest history
 * without gaps, oldest message first; a sparse one holds what was fetched around some older message.
 */
export class MessageDataHandler {
  private readonly sparseLists = new Map<string, Map<string, ChatMessage>>();
  /** With which message each continuous list ends. */
  private readonly newest = new Map<string, ChatMessage>();
  private readonly latestSentByMe = new Map<string, ChatMessage>();
  private readonly latestSentByPeer = new Map<string, ChatMessage>();
  private readonly randomsOfSentMessages = new Set<number>();
  /** Where own messages that could not be sent are kept, by message ID. */
  private readonly keysOfFailedMessages = new Map<string, string>();

  init(): void {
    ChatCore.notificationCenter.subscribeInnerEvent(InnerEvent.LOGOUT, this.reset, this);
    ChatCore.notificationCenter.subscribeInnerEvent(InnerEvent.DESTROY, this.reset, this);
  }

  /** Answers false for a message that is held already, or that belongs nowhere. */
  storeConversationMessage(message: ChatMessage, replace = false): boolean {
    if (IN_NODE) return true;

    const { conversationID } = message;
    if (!conversationID) return false;

    this.forgetFailedCopy(message);
    const key = getLocalKey(message);
    const list = this.getOrCreateList(conversationID);
    const held = list.get(key);
    if (held && (!replace || held.isModified)) return false;

    const newest = this.newest.get(conversationID);
    if (!held && newest && hasPlace(message) && isNewer(newest, message)) {
      this.insert(message);
      return true;
    }

    list.set(key, message);
    if (!held) this.newest.set(conversationID, message);
    if (message.status === "fail") this.keysOfFailedMessages.set(message.ID, key);
    this.rememberLatest(conversationID, message);
    return true;
  }

  /**
   * Keeps a message that the service has answered. When the first answer was lost it may have had it for long: then it
   * goes to its place, or comes with the page of the history that it belongs to. Answers whether it is the newest.
   */
  storeSentMessage(message: ChatMessage): boolean {
    const newest = this.newest.get(message.conversationID ?? "");
    if (!newest || !isNewer(newest, message)) {
      this.storeConversationMessage(message);
      return true;
    }
    this.forgetFailedCopy(message);
    const [first] = this.getLocalMessageList(message.conversationID ?? "");
    if (!message.isResend || isNewer(message, first)) this.insert(message);
    return false;
  }

  deleteConversationMessage(message: ChatMessage): void {
    this.getList(message.conversationID)?.delete(getLocalKey(message));
  }

  deleteConversationMessageList(conversationID: string): void {
    this.getContinuousMessagesByConversation().delete(conversationID);
    this.newest.delete(conversationID);
    this.latestSentByMe.delete(conversationID);
    this.latestSentByPeer.delete(conversationID);
    this.sparseLists.delete(conversationID);
  }

  modifyConversationMessage(
    conversationID: string,
    modification: MessageModification,
  ): { isUpdated: boolean; message: ChatMessage | null } {
    const key = getLocalKey(modification);
    const continuous = this.getList(conversationID)?.get(key);
    const message =
      continuous ?? this.findSparse(conversationID, (item) => getLocalKey(item) === key);
    if (!message) return { isUpdated: false, message: null };

    const { messageVersion } = modification;
    if (ChatCore.ssoLog.isDebugOn()) {
      const versions = `local version:${message.version} remote version:${messageVersion}`;
      ChatCore.ssoLog.debug("modifyConversationMessage", versions);
    }
    if (message.version >= messageVersion) return { isUpdated: false, message };

    const fields = readModifiedFields(modification);
    if (continuous) {
      const operation = InnerEvent.MESSAGE_MODIFIED;
      ChatCore.appStore.messageStore.updateMessage(conversationID, [key], { ...fields, operation });
    } else Object.assign(message, fields);
    return { isUpdated: true, message };
  }

  /** Without a random number the first message with the sequence is meant. */
  revokeMessage({
    conversationID,
    sequence,
    random,
    revoker,
    updateUnreadCount,
  }: {
    conversationID: string;
    sequence: number;
    random?: number;
    revoker: string;
    updateUnreadCount?: boolean;
  }): ChatMessage | undefined {
    const isMeant = (message: ChatMessage) =>
      message.sequence === sequence && (random === undefined || message.random === random);
    for (const [key, message] of this.getList(conversationID) ?? []) {
      if (!isMeant(message)) continue;

      ChatCore.appStore.messageStore.updateMessage(conversationID, [key], {
        isRevoked: true,
        revoker,
        updateUnreadCount,
        operation: InnerEvent.MESSAGE_REVOKED,
      });
      return message;
    }

    const sparse = this.findSparse(conversationID, isMeant);
    return sparse && Object.assign(sparse, { isRevoked: true, revoker });
  }

  findMessage(messageID: string): ChatMessage | null {
    // An ID ends in the random number, and numbers are compared sooner than texts are put together.
    const random = Number(messageID.slice(messageID.lastIndexOf("-") + 1));
    for (const list of this.getContinuousMessagesByConversation().values()) {
      for (const message of list.values()) {
        if (message.random === random && message.ID === messageID) return message;
      }
    }
    for (const list of this.sparseLists.values()) {
      const message = list.get(messageID);
      if (message) return message;
    }
    return null;
  }

  /**
   * Takes in a page of the history, oldest message first. The service has put it in order: a page of which nothing is
   * held yet goes in front of everything. Answers the messages that were new.
   */
  prependLocalMessageList(page: HistoryPage): ChatMessage[] {
    return this.takeIn(page, () => 0);
  }

  /** Takes in what was missed while there was no connection, and answers it as above. More may have come since. */
  insertMissedMessages(page: HistoryPage): ChatMessage[] {
    return this.takeIn(page, (list) => findPlace(list, page.messageList[0]));
  }

  /** All messages are of one conversation. */
  storeSparseMessageList(messages: readonly ChatMessage[]): void {
    const conversationID = messages[0]?.conversationID;
    if (!conversationID) return;

    const list = this.sparseLists.get(conversationID) ?? new Map<string, ChatMessage>();
    this.sparseLists.set(conversationID, list);
    for (const message of messages) {
      if (!list.has(message.ID)) list.set(message.ID, message);
    }
  }

  getLocalMessageList(conversationID: string): ChatMessage[] {
    return ChatCore.appStore.messageStore.getMessagesByConversation(conversationID);
  }

  getSparseMessageList(conversationID: string): ChatMessage[] {
    return [...(this.sparseLists.get(conversationID)?.values() ?? [])];
  }

  getContinuousMessagesByConversation(): Map<string, Map<string, ChatMessage>> {
    return ChatCore.appStore.messageStore.getMessages();
  }

  isInMessageList(message: ChatMessage): boolean {
    return this.getList(message.conversationID)?.has(getLocalKey(message)) ?? false;
  }

  getLatestMsgSentByMe(conversationID: string): ChatMessage | undefined {
    return this.latestSentByMe.get(conversationID);
  }

  getLatestMsgSentByPeer(conversationID: string): ChatMessage | undefined {
    return this.latestSentByPeer.get(conversationID);
  }

  addRandomOfSentMessage(random: number): void {
    this.randomsOfSentMessages.add(random);
  }

  removeRandomOfSentMessage(random: number): void {
    this.randomsOfSentMessages.delete(random);
  }

  /** The random numbers of different senders may well be equal, so the sender counts too. */
  isMessageSentByCurrentInstance(message: ChatMessage): boolean {
    return this.randomsOfSentMessages.has(message.random) && message.from === getCurrentUserID();
  }

  updateNickAndAvatarOfSentMessage({
    conversationID,
    latestNick,
    latestAvatar,
    isSentByMe = true,
  }: {
    conversationID: string;
    latestNick: string;
    latestAvatar: string;
    isSentByMe?: boolean;
  }): void {
    const flow = isSentByMe ? "out" : "in";
    for (const message of this.getList(conversationID)?.values() ?? []) {
      if (message.flow !== flow) continue;

      message.nick = latestNick;
      message.avatar = latestAvatar;
    }
  }

  private insert(message: ChatMessage): void {
    const page = { conversationID: message.conversationID ?? "", messageList: [message] };
    this.takeIn(page, (list) => findPlace(list, message));
  }

  private takeIn(
    { messageList, conversationID }: HistoryPage,
    findPlaceOfNew: (list: readonly ChatMessage[]) => number,
  ): ChatMessage[] {
    if (IN_NODE || messageList.length === 0) return [...messageList];

    const added = messageList.filter((message) => !this.isInMessageList(message));
    for (const message of added) this.forgetFailedCopy(message);

    const held = this.getList(conversationID) ?? new Map<string, ChatMessage>();
    const page = messageList.map((message) => held.get(getLocalKey(message)) ?? message);
    const list = [...held.values()];
    const firstHeld = page.find((message) => !added.includes(message));
    const place = firstHeld ? list.indexOf(firstHeld) : findPlaceOfNew(list);
    const ofPage = new Set(page);
    const isOther = (message: ChatMessage) => !ofPage.has(message);
    const messages = [
      ...list.slice(0, place).filter(isOther),
      ...page,
      ...list.slice(place).filter(isOther),
    ];
    // Whoever has read a message has read those before it.
    const lastRead = messages.findLastIndex(({ flow, isRead }) => flow === "in" && isRead);
    for (const message of messages.slice(0, lastRead + 1)) message.setIsRead(true);
    this.replaceList(conversationID, messages);
    return added;
  }

  private getList(conversationID: string | null): Map<string, ChatMessage> | undefined {
    return this.getContinuousMessagesByConversation().get(conversationID ?? "");
  }

  private getOrCreateList(conversationID: string): Map<string, ChatMessage> {
    const lists = this.getContinuousMessagesByConversation();
    let list = lists.get(conversationID);
    if (!list) {
      list = new Map();
      lists.set(conversationID, list);
    }
    return list;
  }

  private replaceList(conversationID: string, messages: readonly ChatMessage[]): void {
    const list = new Map<string, ChatMessage>();
    for (const message of messages) {
      list.set(getLocalKey(message), message);
      this.rememberLatest(conversationID, message);
    }
    this.getContinuousMessagesByConversation().set(conversationID, list);
    this.newest.set(conversationID, messages.at(-1)!);
  }

  /**
   * A message counts as failed when no answer has come. The service may have taken it all the same, or the user
   * sends it again: then it is here with another time.
   */
  private forgetFailedCopy(message: ChatMessage): void {
    if (this.keysOfFailedMessages.size === 0 || message.status === "fail") return;

    const key = this.keysOfFailedMessages.get(message.ID);
    if (key === undefined) return;

    this.getList(message.conversationID)?.delete(key);
    this.keysOfFailedMessages.delete(message.ID);
  }

  private rememberLatest(conversationID: string, message: ChatMessage): void {
    if (message.flow === "out") this.latestSentByMe.set(conversationID, message);
    else if (isC2CConv(conversationID)) this.latestSentByPeer.set(conversationID, message);
  }

  private findSparse(
    conversationID: string,
    isMeant: (message: ChatMessage) => boolean,
  ): ChatMessage | undefined {
    return this.getSparseMessageList(conversationID).find(isMeant);
  }

  private reset(): void {
    this.getContinuousMessagesByConversation().clear();
    this.newest.clear();
    this.sparseLists.clear();
    this.latestSentByMe.clear();
    this.latestSentByPeer.clear();
    this.randomsOfSentMessages.clear();
    this.keysOfFailedMessages.clear();
  }
}

/** The same whoever of the two is the sender: the screens put the record of a call on the side of who began it. */
function getLocalKey({ from, to = "", random, sequence, time }: MessageIdentity): string {
  const people = (from ?? "") < to ? [from, to] : [to, from];
  // Joined, not a template: that would stay a chain of nine texts in memory, four times as large.
  return [...people, random, sequence, time].join("-");
}

/** The index for a message that isn't held. */
function findPlace(list: readonly ChatMessage[], added: ChatMessage): number {
  return list.findLastIndex((message) => !isNewer(message, added)) + 1;
}

/** Others stand behind what is there when they come. */
function hasPlace({ conversationType, status, _order }: ChatMessage): boolean {
  return status === "success" && (conversationType === TYPES.CONV_GROUP || _order > 0);
}

/**
 * In a group the numbers tell the order. One to one they are given before a file is uploaded: there it is the time. A
 * message that is on its way, or has failed, stays behind what was there when it was written.
 */
function isNewer(message: ChatMessage, other: ChatMessage): boolean {
  if (message.status !== "success") return false;

  if (message.conversationType === TYPES.CONV_GROUP) return message.sequence > other.sequence;
  return message.time === other.time ? message._order > other._order : message.time > other.time;
}

function readModifiedFields(modification: MessageModification): Partial<ChatMessage> {
  const { messageVersion, cloudCustomData = "", checkResult = 0 } = modification;
  const fields = {
    isModified: true,
    version: messageVersion,
    cloudCustomData,
    hasRiskContent: checkResult > HIGHEST_HARMLESS_CHECK_RESULT,
  };
  if (!modification.elements) return fields;

  const elements = deepCopyWithMethods(modification.elements);
  const [first] = elements;
  return { ...fields, _elements: elements, type: first?.type ?? "", payload: first?.content ?? {} };
}
