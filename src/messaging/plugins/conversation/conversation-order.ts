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
  /** Those with news since the last sort, numbered as the news came. */
  private readonly moved = new Map<ChatConversation, number>();
  private newsCount = 0;
  /** Others may be out of place as well. */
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
    this.moved.set(conversation, ++this.newsCount);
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
    this.moved.clear();
  }

  private dropDeleted(): void {
    this.list = this.list.filter(
      (conversation) => this.conversations.get(conversation.conversationID) === conversation,
    );
  }

  private sort(): void {
    const [moved] = this.moved.keys();
    if (this.isDisordered || this.moved.size > 1) this.list.sort(this.compareWithNews);
    else if (moved) this.putInPlace(moved);
    this.isSortDue = false;
    this.isDisordered = false;
    this.moved.clear();
  }

  private readonly compareWithNews = (left: ChatConversation, right: ChatConversation): number =>
    compare(left, right) || (this.moved.get(right) ?? 0) - (this.moved.get(left) ?? 0);

  private putInPlace(conversation: ChatConversation): void {
    const index = this.list.indexOf(conversation);
    if (index === -1) return;

    this.list.splice(index, 1);
    this.list.splice(this.countBefore(conversation), 0, conversation);
  }

  /** Counts the conversations that stand before one which is not in the list. */
  private countBefore(conversation: ChatConversation): number {
    let start = 0;
    let end = this.list.length;
    while (start < end) {
      const middle = (start + end) >> 1;
      if (compare(this.list[middle], conversation) < 0) start = middle + 1;
      else end = middle;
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
