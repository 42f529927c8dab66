/*
 * Runs `useMessageReaders` against a fake client that answers by filter: 0 asks for those who have
 * read the message, 1 for those who haven't. The first test follows one message through paging, a
 * failed page and a changed receipt. The second checks that the count comes from the receipt when
 * the list is incomplete.
 */
import { beforeEach, expect, test, vi } from "vitest";

import { QEPChatEngine, QEPStore } from "#chat-engine";
import { FakeChatClient, sampleMessage } from "#chat-engine/testing";

import { useMessageReaders } from "./use-message-readers.ts";

type Query = { readonly filter: 0 | 1; readonly cursor: string };

let client: FakeChatClient;

beforeEach(async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  client = new FakeChatClient();
  const chat = client.client;
  await QEPChatEngine.getInstance().login({ chat, SDKAppID: 1, userID: "alice", userSig: "s" });
});

function answerPages(): void {
  // The readers are complete after one page. The others take two: the empty cursor brings "first"
  // and leaves the list open, the cursor "next" brings "next" and completes it.
  client.answer("getGroupMessageReadMemberList", ({ filter, cursor }: Query) => ({
    cursor: "next",
    isCompleted: filter === 0 || cursor === "next",
    unreadUserIDList: filter === 1 ? [cursor || "first"] : [],
    readUserIDList: filter === 0 ? ["reader"] : [],
  }));
}

test("members come page by page, begin anew when somebody reads, and can be asked for again after a failure", async () => {
  const message = sampleMessage({ readReceiptInfo: { readCount: 1, unreadCount: 2 } } as never);
  QEPStore.getInstance().update("chat", "messageList", [message]);
  answerPages();
  const { lists, countOf, isFetching, loadMore } = useMessageReaders(message.ID);
  const namesOf = (kind: "read" | "unread") => lists[kind]?.members.map(({ userID }) => userID);
  // The first page of both lists is fetched without a call to `loadMore`.
  await vi.waitFor(() => expect(isFetching.value).toBe(false));
  expect([namesOf("unread"), namesOf("read")]).toEqual([["first"], ["reader"]]);

  client.fail("getGroupMessageReadMemberList", new Error("no network"));
  // The failure doesn't reject. It keeps the members already there and ends the fetching, so
  // another try is possible.
  await loadMore("unread");
  expect([namesOf("unread"), isFetching.value]).toEqual([["first"], false]);

  answerPages();
  await loadMore("unread");
  // The retry goes on from the cursor kept before the failure; starting over would have brought
  // "first" a second time.
  expect(namesOf("unread")).toEqual(["first", "next"]);
  expect(lists.unread?.isCompleted).toBe(true);

  // One person has moved from unread to read, so the pages fetched so far are out of date and the
  // list falls back to its first page.
  Object.assign(message, { readReceiptInfo: { readCount: 2, unreadCount: 1 } });
  QEPStore.getInstance().refreshMessages([message]);
  await vi.waitFor(() => expect(namesOf("unread")).toEqual(["first"]));
  // The readers are expected to be 1, the length of their complete list, although the receipt says
  // 2.
  expect([countOf("unread"), countOf("read")]).toEqual([1, 1]);
});

test("of a message that nobody has read yet, all are counted who don't fit on the first page", async () => {
  const conversationID = "GROUPchoir";
  const message = sampleMessage({ conversationID, conversationType: "GROUP" } as never);
  const store = QEPStore.getInstance();
  store.update("conversation", "currentConversationID", conversationID);
  store.update("chat", "messageList", [message]);
  // The unread list stays incomplete with one member, so its length can't serve as the count.
  client.answer("getGroupMessageReadMemberList", ({ filter }: Query) => ({
    cursor: "next",
    isCompleted: filter === 0,
    unreadUserIDList: filter === 1 ? ["first"] : [],
    readUserIDList: [],
  }));
  // The receipt is written onto the message that was asked about, so the 299 is known only after
  // this query.
  client.answer("getMessageReadReceiptList", ([asked]: (typeof message)[]) => ({
    messageList: [Object.assign(asked, { readReceiptInfo: { readCount: 0, unreadCount: 299 } })],
  }));

  const { countOf } = useMessageReaders(message.ID);
  await vi.waitFor(() => expect(countOf("unread")).toBe(299));
});
