import type { ChatMessage } from "#messaging";
import { partition } from "es-toolkit";

import { ClientAccess } from "../engine/client-access.ts";
import { MessageModel } from "../models/message-model.ts";
import type { ChatState, SenderInfo } from "../store/chat-store.ts";
import { placeCallRecord } from "./call-record-side.ts";
import type { MessageListChange } from "./message-options.ts";
import { findIndexOfAnswered, placeOf, sortEnd, sortMessageList } from "./message-order.ts";
import type { TypingHandler } from "./typing-handler.ts";

type ListEntry = ChatMessage | MessageModel;

/** Around the target of a jump the newest messages are missing, so none can be put behind them. */
const CHANGES_AT_THE_END: readonly MessageListChange[] = ["send", "resend", "push", "received"];
const SENDER_FIELDS = ["nick", "nameCard", "avatar"] as const;

/**
 * The messages of the open conversation, as the store shows them. A new or changed message costs the same
 * however long the list is.
 */
export class MessageList extends ClientAccess {
  /** That many messages at the beginning of the list are in order. */
  private sortedCount = 0;

  constructor(private readonly typingHandler: TypingHandler) {
    super();
  }

  /** Messages of other conversations are left out. Watchers are told each time. */
  update(messages: readonly ListEntry[], change: MessageListChange): void {
    const isAtTheEnd = CHANGES_AT_THE_END.includes(change);
    if (isAtTheEnd && this.store.getData("chat", "hasNewer")) return;

    const shown = messages.filter((message) => this.isShown(message));
    if (shown.length === 0 || change === "edit") this.refresh(shown);
    else if (change === "unshift") this.addPage(shown);
    else if (change === "resend") this.moveToEnd(shown);
    else if (change === "answered") this.moveToPlace(shown);
    else this.addToEnd(shown, change);
  }

  /** Tells the watchers of the list as it is. */
  announce(): void {
    this.store.refreshMessages([]);
  }

  /** Puts names and pictures, by user ID, over those that messages bring. */
  updateMessageInfo(infoByUserID: Readonly<Record<string, SenderInfo | undefined>>): void {
    const changes = withoutPrototype(infoByUserID);
    const known = this.store.getData("chat", "userInfo");
    this.store.update("chat", "userInfo", withoutPrototype(known, changes));

    const list = this.store.getData("chat", "messageList");
    const changed = list.filter((model) => updateSender(model, changes));
    if (changed.length > 0) this.store.refreshMessages(changed);
  }

  private isShown(message: ListEntry): boolean {
    const conversationID = this.store.getData("conversation", "currentConversationID");
    if (message.conversationID !== conversationID) return false;

    return (
      message instanceof MessageModel ||
      placeCallRecord(message, () => ({
        ownUserID: this.getEngine().getMyUserID(),
        ownAvatar: this.store.getData("user", "userProfile").avatar ?? "",
        peerAvatar:
          this.store.getData("conversation", "currentConversation")?.userProfile?.avatar ?? "",
      }))
    );
  }

  private refresh(messages: readonly ListEntry[]): void {
    for (const message of messages) this.noteNewPlace(message);
    this.store.refreshMessages(messages);
  }

  /** Sent messages get their time and number with the service's answer. */
  private noteNewPlace(message: ListEntry): void {
    const model = this.store.getMessageModel(message.ID);
    if (!model || placeOf(model) === placeOf(message)) return;

    const index = this.store.getData("chat", "messageList").lastIndexOf(model);
    this.sortedCount = Math.min(this.sortedCount, index);
  }

  private addToEnd(messages: readonly ListEntry[], change: MessageListChange): void {
    const [added, listed] = partition(
      this.typingHandler.filterTypingMessage(messages),
      (message) => !this.isListed(message),
    );
    if (added.length === 0 || listed.length > 0) this.refresh(listed);
    if (added.length === 0) return;

    this.updateSenders(added);
    if (change === "received") this.renameListed(added);
    const { length } = this.store.getData("chat", "messageList");
    if (length === 0) this.sortedCount = 0;
    if (change === "received") {
      const { sortedCount } = this;
      this.sortedCount = length + added.length;
      this.store.appendMessages(added, (list) => sortEnd(list, sortedCount));
    } else {
      this.store.appendMessages(added);
    }

    const { QEPConversation } = this.getEngine();
    if (change === "push") QEPConversation.reportCurrentRead();
    if (change === "received") QEPConversation.markCurrentRead();
  }

  private moveToEnd(messages: readonly ListEntry[]): void {
    const list = this.store.getData("chat", "messageList");
    const others = list.filter(({ ID }) => ID !== messages[0].ID);
    this.sortedCount = Math.max(this.sortedCount - 1, 0);
    this.store.update("chat", "messageList", [...others, ...messages]);
  }

  private moveToPlace(messages: readonly ListEntry[]): void {
    this.refresh(messages);
    for (const { ID } of messages) {
      const list = this.store.getData("chat", "messageList");
      const index = list.findLastIndex((model) => model.ID === ID);
      const target = index === -1 ? index : findIndexOfAnswered(list, index);
      if (target === index) continue;

      const others = list.toSpliced(index, 1);
      this.store.update("chat", "messageList", others.toSpliced(target, 0, list[index]));
    }
  }

  private addPage(messages: readonly ListEntry[]): void {
    const added = messages.filter((message) => !this.isListed(message));
    this.updateSenders(added);
    const list = sortMessageList([...added, ...this.store.getData("chat", "messageList")]);
    this.sortedCount = list.length;
    this.store.update("chat", "messageList", list);
  }

  private updateSenders(messages: readonly ListEntry[]): void {
    const infoByUserID = this.store.getData("chat", "userInfo");
    for (const message of messages) updateSender(message, infoByUserID);
  }

  /** Whoever has changed their name has the new one beside all that they have written. */
  private renameListed(received: readonly ListEntry[]): void {
    const newest = Object.fromEntries(received.map((message) => [message.from, message]));
    const infoByUserID = withoutPrototype(newest);
    const list = this.store.getData("chat", "messageList");
    const changed = list.filter((model) => updateSender(model, infoByUserID));
    if (changed.length > 0) this.store.refreshMessages(changed);
  }

  private isListed({ ID }: ListEntry): boolean {
    return this.store.getMessageModel(ID) !== undefined;
  }
}

/** Answers whether the message has changed. */
function updateSender(entry: ListEntry, infoByUserID: ChatState["userInfo"]): boolean {
  const info = infoByUserID[entry.from ?? ""];
  let hasChanged = false;
  for (const field of SENDER_FIELDS) {
    const value = info?.[field];
    if (!value || entry[field] === value) continue;

    entry[field] = value;
    if (entry instanceof MessageModel) entry.getMessage()[field] = value;
    hasChanged = true;
  }
  return hasChanged;
}

/** "constructor" is a possible user ID, for which a plain record has a value of its own. */
function withoutPrototype(...records: ChatState["userInfo"][]): ChatState["userInfo"] {
  return Object.assign(Object.create(null) as ChatState["userInfo"], ...records);
}
