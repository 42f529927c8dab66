import type { ChatConversation } from "./chat-conversation.ts";

/**
 * The order in which the list shows the conversations: pinned ones first, then the latest message on top.
 * Times are whole seconds: of messages with the same one, what has come later stands higher. A message only
 * notes what has to move. The moving waits until somebody looks at the list, and a single conversation is put
 * in its place without sorting the others.
 */
export class ConversationOrder {
  private list: ChatConversation[] = [];
  private isSortDue = false;
  /** The only one out of place, unless `isDisordered` says that there may be more. */
  private moved?: ChatConversation;
  private isDisordered = false;
  /** The number of each conversation's latest news. */
  private readonly newsNumbers = new WeakMap<ChatConversation, number>();
  private newsCount = 0;

  constructor(private readonly conversations: ReadonlyMap<string, ChatConversation>) {}

  /** Belongs to this object and changes with the next message: copy it to keep it. */
  getList(): readonly ChatConversation[] {
    if (this.list.length !== this.conversations.size) this.dropDeleted();
    if (this.isSortDue) this.sort();
    return this.list;
  }

  append(conversation: ChatConversation): void {
    this.list.push(conversation);
    this.noteMoved(conversation);
  }

  /** There it stays until the next sort, which goes by its last message. */
  insertAfterPinned(conversation: ChatConversation): void {
    const firstUnpinned = this.getList().findIndex(({ isPinned }) => !isPinned);
    this.list.splice(firstUnpinned === -1 ? this.list.length : firstUnpinned, 0, conversation);
    this.noteMoved(conversation);
  }

  noteMoved(conversation: ChatConversation): void {
    if (this.moved && this.moved !== conversation) this.isDisordered = true;
    this.moved = conversation;
    this.newsNumbers.set(conversation, ++this.newsCount);
  }

  /** For changes of which nobody knows what they have moved. */
  noteDisorder(): void {
    this.isDisordered = true;
  }

  requestSort(): void {
    this.isSortDue = true;
  }

  clear(): void {
    this.list = [];
    this.moved = undefined;
  }

  private dropDeleted(): void {
    this.list = this.list.filter(
      (conversation) => this.conversations.get(conversation.conversationID) === conversation,
    );
  }

  private sort(): void {
    if (this.isDisordered) this.list.sort(this.compare);
    else if (this.moved) this.putInPlace(this.moved);
    this.isSortDue = false;
    this.isDisordered = false;
    this.moved = undefined;
  }

  private putInPlace(conversation: ChatConversation): void {
    const index = this.list.indexOf(conversation);
    const next = this.list[1];
    const staysOnTop = index === 0 && (!next || this.compare(conversation, next) < 0);
    if (index === -1 || staysOnTop) return;

    this.list.splice(index, 1);
    this.list.splice(this.countBefore(conversation), 0, conversation);
  }

  /** Counts the conversations that stand before one which is not in the list. */
  private countBefore(conversation: ChatConversation): number {
    let start = 0;
    let end = this.list.length;
    while (start < end) {
      const middle = (start + end) >> 1;
      if (this.compare(this.list[middle], conversation) < 0) start = middle + 1;
      else end = middle;
    }
    return start;
  }

  private readonly compare = (left: ChatConversation, right: ChatConversation): number =>
    Number(right.isPinned === true) - Number(left.isPinned === true) ||
    right.lastMessage.lastTime - left.lastMessage.lastTime ||
    this.newsNumbers.get(right)! - this.newsNumbers.get(left)!;
}
