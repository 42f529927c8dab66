/*
 * Checks which changes replace the last message that a conversation shows, and whether listeners
 * hear of it. Each row of the table applies one change to a fresh store that holds a one-to-one
 * conversation and a group, both showing the same message. The row then names a text that must be
 * on show and how many updates must have been announced.
 */
import { expect, test } from "vitest";

import { InnerEvent } from "../core/events/event-names.ts";
import { NotificationCenter } from "../core/events/notification-center.ts";
import { ConversationStore } from "../core/stores/conversation-store.ts";
import { CoreStore } from "../core/stores/record-store.ts";
import type { ChatMessage } from "../messages/chat-message.ts";
import { ChatConversation } from "./chat-conversation.ts";

/**
 * Both conversations start from this message, so time 20 and sequence 2 are what the rows count as
 * older or newer.
 */
const SHOWN = {
  from: "bob",
  time: 20,
  sequence: 2,
  type: "KOVTextElem",
  payload: { text: "second" },
};

/**
 * The sequence follows from the time, 30 giving 3, so both agree on the order unless a row
 * overrides one of them, as "joined" does with sequence 1 at time 20.
 */
const message = (time: number, text: string, fields: Partial<ChatMessage> = {}) =>
  ({ ...SHOWN, time, sequence: time / 10, payload: { text }, ...fields }) as ChatMessage;

/**
 * Conversation, time and sequence match the message on show, so the sender alone decides whether
 * the recall is meant for it.
 */
const revoked = (from: string) => ({ conversationID: "C2Cbob", time: 20, sequence: 2, from });

/**
 * Version 1 counts as an edit; version 0 brings nothing new, and the old text stays without an
 * update.
 */
const edited = (time: number, version: number) =>
  message(time, "changed", { version, cloudCustomData: "" });

type Change = (store: ConversationStore) => unknown;

test.each<[string, Change, string, number]>([
  [
    "late, but newer",
    (store) => store.showMissedMessages("C2Cbob", [message(30, "third")]),
    "third",
    1,
  ],
  ["new", (store) => store.showNewMessage("C2Cbob", message(20, "third")), "third", 1],
  ["sent again and old", (store) => store.showNewMessage("C2Cbob", message(10, "0")), "second", 0],
  [
    "before another one in its group",
    (store) => store.showNewMessage("GROUPteam", message(20, "joined", { sequence: 1 })),
    "second",
    0,
  ],
  ["older", (store) => store.showMissedMessages("C2Cbob", [message(10, "first")]), "second", 0],
  [
    "newer, but not to be shown",
    (store) =>
      store.showMissedMessages("C2Cbob", [
        message(30, "a call", { _isExcludedFromLastMessage: true }),
      ]),
    "second",
    0,
  ],
  [
    "deleted",
    (store) =>
      store.showRemainingMessages("C2Cbob", [
        message(10, "first"),
        message(20, "second", { isDeleted: true }),
      ]),
    "first",
    1,
  ],
  ["the only one and deleted", (store) => store.showRemainingMessages("C2Cbob", []), "", 1],
  ["edited", (store) => store.showEditedMessage("C2Cbob", edited(20, 1)), "changed", 1],
  ["edited as is known", (store) => store.showEditedMessage("C2Cbob", edited(20, 0)), "second", 0],
  ["an edited older one", (store) => store.showEditedMessage("C2Cbob", edited(10, 1)), "second", 0],
  ["recalled", (store) => store.showRevokedMessage(revoked("bob")), "second", 1],
  [
    "the other's with the same number and recalled",
    (store) => store.showRevokedMessage(revoked("ann")),
    "second",
    0,
  ],
  ["of nobody", (store) => store.showLastMessage("C2Ceve", message(30, "third")), "second", 0],
])("a message that is %s", (_, change, shownText, newsCount) => {
  const notificationCenter = new NotificationCenter();
  const store = new ConversationStore(notificationCenter, new CoreStore());
  const conversation = new ChatConversation({ type: "C2C", lastMessage: SHOWN });
  const group = new ChatConversation({ type: "GROUP", lastMessage: SHOWN });
  store.getConversationMap().set("C2Cbob", conversation).set("GROUPteam", group);
  let count = 0;
  // Subscribed after the conversations are in the map, so only what the change itself announces is
  // counted. Nothing is awaited before the count is checked, so the event has to come
  // synchronously.
  notificationCenter.subscribeInnerEvent(InnerEvent.CONVERSATION_UPDATED, () => (count += 1));

  change(store);
  // The texts of both conversations are collected because some rows change the group and others
  // the one-to-one conversation.
  const texts = [conversation, group].map(({ lastMessage }) => lastMessage.messageForShow);
  expect(texts).toContain(shownText);
  expect(count).toBe(newsCount);
});
