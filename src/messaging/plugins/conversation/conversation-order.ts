import type { ChatConversation } from "./chat-conversation.ts";

/**
 * The order in which the list shows the conversations: pinned ones first, then the latest message on top.
 * A message only notes what has to move. The moving waits until somebody looks at the list, and a single
 * conversation is put in its place without sorting the others.
 */
export class ConversationOrder {
  private list: ChatConversation[] = [];
  private isSortDue = false;
  /** The only one out of place, unless `isDisordered` says that there may be more. */
  private moved?: ChatConversation;
  private isDisordered = false;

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
    if (this.isDisordered) this.list.sort(compare);
    else if (this.moved) this.putInPlace(this.moved);
    this.isSortDue = false;
    this.isDisordered = false;
    this.moved = undefined;
  }

  /** Among conversations of the same time it keeps its side, as in a stable sort. */
  private putInPlace(conversation: ChatConversation): void {
    const index = this.list.indexOf(conversation);
    if (index === -1) return;

    this.list.splice(index, 1);
    const first = this.countUntil((other) => compare(other, conversation) >= 0);
    const end = this.countUntil((other) => compare(other, conversation) > 0);
    this.list.splice(Math.min(Math.max(index, first), end), 0, conversation);
  }

  /** Counts the conversations in front of those that have reached a point of the sorted list. */
  private countUntil(hasReached: (conversation: ChatConversation) => boolean): number {
    let start = 0;
    let end = this.list.length;
    while (start < end) {
      const middle = (start + end) >> 1;
      if (hasReached(this.list[middle])) end = middle;
      else start = middle + 1;
    }
    return start;
  }
}

function compare(left: ChatConversation, right: ChatConversation): number {
  return (
    Number(right.isPinned === true) - Number(left.isPinned === true) ||
    right.lastMessage.lastTime - left.lastMessage.lastTime
  );
}
