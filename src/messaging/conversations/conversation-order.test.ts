/*
 * Checks ConversationOrder against a plain model. After each round of random moves, the expected
 * list comes from a full stable sort of an array kept with the latest news first.
 */
import { expect, test } from "vitest";

import { ChatConversation } from "./chat-conversation.ts";
import { ConversationOrder } from "./conversation-order.ts";

test("pinned ones and later messages stand first; of the same second, what has come last", () => {
  const conversations = new Map<string, ChatConversation>();
  const order = new ConversationOrder(conversations);
  for (let index = 0; index < 40; index++) {
    const conversation = new ChatConversation({ conversationID: `C2C${index}`, type: "C2C" });
    conversations.set(conversation.conversationID, conversation);
    order.append(conversation);
  }
  /** The one with the latest news first. */
  let byNews = order.getList().toReversed();

  let seed = 1;
  // The seed is fixed, so every run draws the same moves. Products stay below 2^53 and are
  // therefore exact.
  const draw = (count: number) => (seed = (seed * 48_271) % 2_147_483_647) % count;
  for (let round = 0; round < 2000; round++) {
    // Gives one to three moves: a single one takes the path that places one conversation,
    // different ones in the same round force the full sort.
    for (let changes = 1 + draw(3) * draw(2); changes > 0; changes--) {
      const conversation = byNews[draw(byNews.length)];
      conversation.lastMessage.lastTime = draw(8);
      conversation.isPinned = draw(5) === 0;
      order.noteMoved(conversation);
      byNews = [conversation, ...byNews.filter((other) => other !== conversation)];
    }
    order.requestSort();
    const expected = byNews.toSorted(
      (left, right) =>
        Number(right.isPinned) - Number(left.isPinned) ||
        right.lastMessage.lastTime - left.lastMessage.lastTime,
    );
    expect(order.getList()).toEqual(expected);
  }
});
