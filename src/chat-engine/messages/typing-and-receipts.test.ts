/*
 * Runs typing notices and read receipts through the real engine and store, with a fake client in
 * place of the messaging service. Messages and receipts enter through fake.emit, and the tests
 * read the outcome from the store or from the calls that the fake has recorded. Engine and store
 * are single instances that outlive a test, so beforeEach gives them a new client and clean data.
 * Timers are faked, so tests move the clock themselves.
 */
import { ERROR_CODE, EVENT, TYPES, type ChatMessage } from "#messaging";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";

import { QEPChatEngine, QEPStore } from "../index.ts";
import { FakeChatClient, sampleConversation, sampleMessage } from "../testing/index.ts";

const engine = QEPChatEngine.getInstance();
const store = QEPStore.getInstance();
const chat = engine.QEPChat;
let fake: FakeChatClient;

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "log").mockReturnValue();
  fake = new FakeChatClient();
  engine.chat = fake.client;
  engine.isInited = true;
  engine.resetStore();
  engine.eventCenter.removeEvents();
  engine.eventCenter.bindIMEvents();
  chat.init();
  store.update("conversation", "conversationList", [sampleConversation()]);
  store.update("conversation", "currentConversationID", "C2Cbob");
});

afterEach(() => vi.useRealTimers());

function notice(typingStatus: number): ChatMessage {
  // The handler knows a notice by its businessID, and a typingStatus of 1 is enough for a
  // beginning; userAction can be left out.
  const data = JSON.stringify({ businessID: "user_typing_status", typingStatus });
  return sampleMessage({ type: TYPES.MSG_CUSTOM, payload: { data } });
}

function receiveSecondsAgo(seconds: number): void {
  // Message times are whole seconds. Rounding down can only make a message older, by less than a
  // second: 31 stays beyond the limit of 30 seconds, and 1 well within it.
  const time = Math.floor(Date.now() / 1000) - seconds;
  fake.emit(EVENT.MESSAGE_RECEIVED, [sampleMessage({ time })]);
}

/** The typing status of each notice that went out, and to whom. */
function sentNotices() {
  return fake.callsOf("sendMessage").map(([message, options]) => {
    const { to, payload } = message as { to: string; payload: { data: string } };
    expect(options).toEqual({ onlineUserOnly: true });
    return [to, (JSON.parse(payload.data) as { typingStatus: number }).typingStatus];
  });
}

describe("typing", () => {
  test("is told to a peer who has written a moment ago, and ends with the chat", () => {
    // At 31 seconds the peer isn't told of the beginning, so nobody is remembered and leaving
    // sends no end either.
    receiveSecondsAgo(31);
    chat.enterTypingState();
    chat.leaveTypingState();
    expect(sentNotices()).toEqual([]);

    receiveSecondsAgo(1);
    chat.enterTypingState();
    // The end goes to the remembered "bob", whichever chat is open by then. The group gets no
    // beginning, as its ID doesn't start with "C2C".
    store.update("conversation", "currentConversationID", "GROUPteam");
    chat.enterTypingState();
    expect(sentNotices()).toEqual([
      ["bob", 1],
      ["bob", 0],
    ]);
  });

  test("of the peer shows for 30 seconds after the last notice, or until it ends", () => {
    const isShown = () => store.getData("chat", "typingStatus");
    // Only the last message of a batch decides: here it is an ordinary one, so the notice before
    // it shows nothing.
    fake.emit(EVENT.MESSAGE_RECEIVED, [notice(1), sampleMessage()]);
    expect(isShown()).toBe(false);

    fake.emit(EVENT.MESSAGE_RECEIVED, [notice(1)]);
    // The second notice, at 20 seconds, starts the time anew. At 49 seconds the status still
    // shows, though more than 30 have passed since the first, and at 50 it ends.
    vi.advanceTimersByTime(20_000);
    fake.emit(EVENT.MESSAGE_RECEIVED, [notice(1)]);
    vi.advanceTimersByTime(29_000);
    expect(isShown()).toBe(true);
    vi.advanceTimersByTime(1_000);
    expect(isShown()).toBe(false);

    fake.emit(EVENT.MESSAGE_RECEIVED, [notice(1)]);
    fake.emit(EVENT.MESSAGE_RECEIVED, [notice(0)]);
    expect(isShown()).toBe(false);
    expect(store.getData("chat", "messageList")).toHaveLength(1);
  });

  test("hides the name of no group", () => {
    const conversationID = "GROUPteam";
    store.update("conversation", "currentConversationID", conversationID);
    fake.emit(EVENT.MESSAGE_RECEIVED, [{ ...notice(1), conversationID }]);
    expect(store.getData("chat", "typingStatus")).toBe(false);
  });

  test("is no longer shown in the next chat", () => {
    const shown = vi.fn();
    fake.emit(EVENT.MESSAGE_RECEIVED, [notice(1)]);
    // Watching gives the present value at once, which is the first call, true; the change of chat
    // brings the second.
    store.watch("chat", { typingStatus: shown });
    store.update("conversation", "currentConversationID", "C2Ceve");
    store.unwatch("chat", { typingStatus: shown });
    expect(shown.mock.calls).toEqual([[true], [false]]);
  });
});

test("received receipts refresh the messages that the client has counted", () => {
  const message = sampleMessage();
  chat.updateMessageList([message], "push");
  const counted = { ...message, readReceiptInfo: { readCount: 2, timestamp: 1 } };
  // The receipt carries just an ID, and the counts come from what the client finds. "?" finds
  // nothing and must not keep the first receipt from being handled.
  fake.answer("findMessage", (id: string) => (id === message.ID ? counted : undefined));
  fake.emit(EVENT.MESSAGE_READ_RECEIPT_RECEIVED, [{ messageID: message.ID }, { messageID: "?" }]);
  expect(store.getMessageModel(message.ID)?.readReceiptInfo.readCount).toBe(2);
});

test("everybody has read a message once the last who hadn't is removed", async () => {
  const place = { conversationID: "GROUPteam", conversationType: TYPES.CONV_GROUP };
  store.update("conversation", "conversationList", [sampleConversation(place)]);
  store.update("conversation", "currentConversationID", place.conversationID);
  const own = { ...place, flow: "out" } as const;
  // One message still has a member who hasn't read it, the other has none. Only the first is asked
  // about again, as the last check shows.
  const [awaited, read] = [1, 0].map((unreadCount) =>
    sampleMessage({ ...own, readReceiptInfo: { timestamp: 0, readCount: 2, unreadCount } }),
  );
  chat.updateMessageList([awaited, read], "push");
  fake.answer("getMessageReadReceiptList", ([message]: ChatMessage[]) => ({
    messageList: [{ ...message, readReceiptInfo: { readCount: 2, unreadCount: 0 } }],
  }));

  const payload = { operationType: TYPES.GRP_TIP_MBR_KICKED_OUT, userIDList: ["eve"] } as never;
  fake.emit(EVENT.MESSAGE_RECEIVED, [
    sampleMessage({ ...place, type: TYPES.MSG_GRP_TIP, payload }),
  ]);
  await vi.waitFor(() =>
    expect(store.getMessageModel(awaited.ID)?.readReceiptInfo.unreadCount).toBe(0),
  );
  expect(fake.callsOf("getMessageReadReceiptList")).toMatchObject([[[{ ID: awaited.ID }]]]);
});

test("a receipt that the line has lost goes out again until it is taken, and a refused one doesn't", async () => {
  chat.updateMessageList([sampleMessage()], "push");
  const messages = store.getData("chat", "messageList");
  fake.fail("sendMessageReadReceipt", { code: ERROR_CODE.NETWORK_ERROR });
  // Not awaited yet: the promise stays open while the receipt is tried again, and the new attempts
  // need the clock to move.
  const sending = chat.sendMessageReadReceipt(messages);
  await vi.advanceTimersByTimeAsync(4_000);
  expect(fake.callsOf("sendMessageReadReceipt")).toHaveLength(3);
  fake.resume("sendMessageReadReceipt");
  await vi.advanceTimersByTimeAsync(4_000);
  await sending;

  fake.fail("sendMessageReadReceipt", { code: 1 });
  await expect(chat.sendMessageReadReceipt(messages)).rejects.toEqual({ code: 1 });
  // Three lost attempts, the one that was taken and the refused one make five, so code 1 brought
  // no further attempt.
  expect(fake.callsOf("sendMessageReadReceipt")).toHaveLength(5);
});

test.each([
  ["unread", { unreadUserIDList: ["bob"], readUserIDList: [] }, ["bob"], []],
  ["read", { unreadUserIDList: [], readUserIDList: ["eve"] }, [], ["eve"]],
  ["no", { unreadUserIDList: [], readUserIDList: [] }, [], []],
])("%s members come with their names", async (_, lists, unread, read) => {
  const page = { cursor: "", isCompleted: true, messageID: "1" };
  fake.answer("getGroupMessageReadMemberList", { ...page, ...lists });
  const getUserProfile = vi.spyOn(engine.QEPUser, "getUserProfile");
  // Hands the request straight to the fake client, so the result doesn't depend on how the user
  // service treats it.
  getUserProfile.mockImplementation((({ userIDList }: { userIDList: string[] }) =>
    fake.client.getUserProfile({ userIDList })) as never);
  chat.updateMessageList([sampleMessage()], "push");
  const [message] = store.getData("chat", "messageList");

  const { data } = await chat.getGroupMessageReadMemberList({ message });
  expect(data).toMatchObject(page);
  expect(data.unreadUserInfoList.map(({ userID }) => userID)).toEqual(unread);
  expect(data.readUserInfoList.map(({ userID }) => userID)).toEqual(read);
});
