/*
 * Exercises the local message lists through the message store that ChatCore shares, so what one
 * test stores has to be cleared before the next. Small helpers build messages from a single number
 * and feed them in as live messages, as older pages or as missed ones. The tests then mostly
 * compare the sequences that are held, in their order, since that order and the absence of
 * duplicates are what the lists promise.
 */
import { beforeEach, expect, test, vi } from "vitest";

import { ChatCore } from "../core/client-hub.ts";
import { InnerEvent } from "../core/events/event-names.ts";
import { ChatMessage, type MessageOptions } from "./chat-message.ts";
import { TextElement } from "./elements/text-element.ts";
import { MessageDataHandler } from "./local-message-lists.ts";

const { notificationCenter } = ChatCore;
let lists: MessageDataHandler;

beforeEach(() => {
  ChatCore.store.set("login", { userId: "me" });
  ChatCore.ssoLog = { isDebugOn: () => false } as never;
  lists = new MessageDataHandler();
  // This subscribes the lists to the logout and destroy events. The function returned below runs
  // after each test and emits the latter, which empties the shared store.
  lists.init();
  return () => notificationCenter.emitInnerEvent(InnerEvent.DESTROY);
});

/** A message from bob, told apart by its number. */
function message(number: number, options: MessageOptions = {}): ChatMessage {
  // One number fills the times, the sequence and the random number, so message(1) has the ID
  // 13-1-1 and is held under the key bob-me-1-1-1. An option that changes any one of time,
  // sequence or random makes another key.
  return new ChatMessage({
    conversationType: "C2C",
    from: "bob",
    to: "me",
    tinyID: "13",
    flow: "in",
    nick: "Bob",
    currentUser: "me",
    clientTime: number,
    time: number,
    sequence: number,
    random: number,
    ...options,
  });
}

const own = (number: number, options?: MessageOptions) =>
  message(number, { from: "me", to: "bob", flow: "out", nick: "Me", ...options });
/**
 * The conversation is taken from the first message, so a page can't be empty here.
 */
const prepend = (...messageList: ChatMessage[]) =>
  lists.prependLocalMessageList({
    conversationID: messageList[0].conversationID ?? "",
    messageList,
  });
const insert = (...messageList: ChatMessage[]) =>
  lists.insertMissedMessages({
    conversationID: messageList[0].conversationID ?? "",
    messageList,
  });
const inGroup = (number: number, options?: MessageOptions) =>
  message(number, { conversationType: "GROUP", to: "g", ...options });
const numbersOf = (conversationID: string) =>
  lists.getLocalMessageList(conversationID).map(({ sequence }) => sequence);

test("holds each message once, and a modified one against all copies", () => {
  expect(lists.storeConversationMessage(message(1))).toBe(true);
  expect(lists.storeConversationMessage(message(1))).toBe(false);

  const copy = message(1);
  expect(lists.storeConversationMessage(copy, true)).toBe(true);
  expect(lists.getLocalMessageList("C2Cbob")).toEqual([copy]);

  copy.isModified = true;
  expect(lists.storeConversationMessage(message(1), true)).toBe(false);
  // Without a sender the message has no conversation to be held in, and that is refused too.
  expect(lists.storeConversationMessage(message(2, { from: "" }))).toBe(false);
});

test("knows a call's record again that the screens have put on the other side", () => {
  const record = own(3);
  lists.storeConversationMessage(record);
  // The stored object itself is turned round. Its key puts the two names in a fixed order, so it
  // stays bob-me-3-3-3 and the fresh copies below still match.
  Object.assign(record, { from: "bob", to: "me", flow: "in" });
  prepend(message(2), own(3));
  prepend(message(1), message(2), own(3));
  expect(numbersOf("C2Cbob")).toEqual([1, 2, 3]);
});

test("puts older history in front and finds the latest of both sides again", () => {
  lists.storeConversationMessage(message(4));
  const added = prepend(own(2), message(3), message(4));
  expect(added.map(({ sequence }) => sequence)).toEqual([2, 3]);
  expect(numbersOf("C2Cbob")).toEqual([2, 3, 4]);
  // The list is rebuilt oldest first and each message overwrites the latest of its side, so 2 is
  // left for me, and for bob 4 replaces 3.
  expect(lists.getLatestMsgSentByMe("C2Cbob")?.sequence).toBe(2);
  expect(lists.getLatestMsgSentByPeer("C2Cbob")?.sequence).toBe(4);
});

test("puts a page of which nothing is held in front of everything, whatever its numbers say", () => {
  const text = message(9, { time: 3 });
  const file = message(8, { time: 3 });
  lists.storeConversationMessage(file);
  // Nothing of this page is held, so it goes in at index 0. Sorting by sequence within the shared
  // second would put 8 before 9 instead.
  prepend(message(1), text);
  expect(numbersOf("C2Cbob")).toEqual([1, 9, 8]);
});

test("puts what was missed between the messages before and after the interruption", () => {
  [1, 2, 7].forEach((number) => lists.storeConversationMessage(message(number)));
  // The held 2 anchors the page: 1 stays before it, 4 and 5 follow it, and 7 comes after.
  const missed = insert(...[2, 4, 5].map((number) => message(number)));
  expect(missed.map(({ sequence }) => sequence)).toEqual([4, 5]);
  expect(numbersOf("C2Cbob")).toEqual([1, 2, 4, 5, 7]);
  // Nothing here is held, so the first message's time finds the place. Only 7 is later than 5, so
  // the page goes in behind the message 5, which has the same time.
  insert(message(3, { time: 5 }), message(6));
  expect(numbersOf("C2Cbob")).toEqual([1, 2, 4, 5, 3, 6, 7]);

  lists.storeConversationMessage(inGroup(8, { time: 50 }));
  // All times are equal, so only the sequences can put these before 8.
  insert(...[6, 7].map((number) => inGroup(number, { time: 50 })));
  expect(numbersOf("GROUPg")).toEqual([6, 7, 8]);

  // Within one second only the page tells the order.
  const mine = own(3, { time: 60 });
  lists.storeConversationMessage(mine);
  insert(message(10, { time: 60 }), mine, message(11, { time: 60 }));
  expect(numbersOf("C2Cbob").slice(-3)).toEqual([10, 3, 11]);
  // Both are held already, yet the page's order wins: 10 is taken out of its old place before 3
  // and follows 11.
  insert(message(11, { time: 60 }), message(10, { time: 60 }));
  expect(numbersOf("C2Cbob").slice(-3)).toEqual([3, 11, 10]);
});

test("keeps the service's order within one second, however messages come", () => {
  const at = (order: number) => ({ time: 5, order });
  lists.storeConversationMessage(message(1, at(1)));
  // The order 5 leaves room for what the service took in earlier. The later arrivals with orders 2
  // to 4 must all end up before this one.
  lists.storeSentMessage(own(9, at(5)));
  insert(message(2, at(2)), message(3, at(3)));
  lists.storeConversationMessage(message(4, at(4)));
  expect(numbersOf("C2Cbob")).toEqual([1, 2, 3, 4, 9]);
});

test("takes missed messages for read when the user has read a later one", () => {
  lists.storeConversationMessage(message(7, { isRead: true }));
  lists.storeConversationMessage(message(8));
  // The list becomes 5, 6, 7, 8. The last one read is 7, so 5 and 6 are marked as read with it,
  // and 8 stays unread.
  insert(message(5), message(6));
  const unread = lists.getLocalMessageList("C2Cbob").filter(({ isRead }) => !isRead);
  expect(unread.map(({ sequence }) => sequence)).toEqual([8]);
});

test("keeps one copy of a message that seemed to have failed and has arrived all the same", () => {
  lists.storeConversationMessage(own(3, { status: "fail" }));
  lists.storeConversationMessage(message(4));
  // The new time changes the key from bob-me-3-3-3 to bob-me-3-3-5, so the key can't reveal the
  // failed copy. The ID is the same, and by it the old entry is found and removed.
  const arrived = own(3, { time: 5 });
  expect(prepend(arrived)).toEqual([arrived]);
  expect(lists.getLocalMessageList("C2Cbob").map(({ status }) => status)).toEqual([
    "success",
    "success",
  ]);
});

test("takes a newer version of a message, wherever the message is held", () => {
  const held = message(1);
  const sparse = message(2);
  lists.storeConversationMessage(held);
  lists.storeSparseMessageList([sparse, message(2)]);
  const heard = vi.fn();
  notificationCenter.subscribeInnerEvent(InnerEvent.MESSAGE_MODIFIED, heard);

  const elements = [new TextElement({ text: "new" })];
  // The key is built from sender, receiver, random number, sequence and time. The clientTime isn't
  // part of it, so 0 does no harm.
  const modify = ({ from, to, random, sequence, time }: ChatMessage, messageVersion: number) =>
    lists.modifyConversationMessage("C2Cbob", {
      from: from ?? "",
      to,
      random,
      sequence,
      time,
      clientTime: 0,
      elements,
      messageVersion,
      checkResult: 2,
    });
  for (const [index, target] of [held, sparse].entries()) {
    expect(modify(target, 3)).toEqual({ isUpdated: true, message: target });
    expect(target).toMatchObject({
      type: "KOVTextElem",
      payload: { text: "new" },
      version: 3,
      isModified: true,
      hasRiskContent: true,
    });
    // The elements are copied for each message; with a shared payload, a change to one message
    // would show in the other.
    expect(target.payload).not.toBe(elements[0].content);
    expect(modify(target, 3), `message ${index}`).toEqual({ isUpdated: false, message: target });
  }
  expect(modify(message(5), 1)).toEqual({ isUpdated: false, message: null });
  // Only the change in the continuous list goes through the store and is announced. The sparse
  // message is altered in place, without an event.
  expect(heard).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ messageList: [held] }));
});

test("revokes by number, and by random number when there is one", () => {
  // Both have sequence 1, and only the random number, 1 or 9, keeps them apart.
  const [first, second] = [message(1), message(1, { random: 9 })];
  lists.storeConversationMessage(first);
  lists.storeConversationMessage(second);
  lists.storeSparseMessageList([message(3)]);
  const revoke = (sequence: number, random?: number) =>
    lists.revokeMessage({ conversationID: "C2Cbob", sequence, random, revoker: "bob" });

  expect(revoke(1, 9)).toBe(second);
  expect(first.isRevoked).toBe(false);
  expect(revoke(1)).toBe(first);
  expect(revoke(3)).toMatchObject({ isRevoked: true, revoker: "bob" });
  expect(revoke(4)).toBeUndefined();
});

test("finds messages by their ID", () => {
  const [held, sparse] = [message(1), message(2)];
  lists.storeConversationMessage(held);
  lists.storeSparseMessageList([sparse]);
  expect(lists.findMessage("13-1-1")).toBe(held);
  expect(lists.findMessage("13-2-2")).toBe(sparse);
  // The random number 1 fits a held message, but the whole ID has to match.
  expect(lists.findMessage("14-1-1")).toBeNull();
});

test("knows its own sends by sender and random number, until the logout", () => {
  lists.addRandomOfSentMessage(5);
  expect(lists.isMessageSentByCurrentInstance(own(5))).toBe(true);
  expect(lists.isMessageSentByCurrentInstance(message(5))).toBe(false);

  lists.storeConversationMessage(message(1));
  lists.storeSparseMessageList([message(2)]);
  notificationCenter.emitInnerEvent(InnerEvent.LOGOUT);
  expect(lists.isMessageSentByCurrentInstance(own(5))).toBe(false);
  expect(lists.findMessage("13-1-1") ?? lists.findMessage("13-2-2")).toBeNull();
  expect(lists.getLatestMsgSentByPeer("C2Cbob")).toBeUndefined();
});
