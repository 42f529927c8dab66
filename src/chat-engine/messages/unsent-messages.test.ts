// @vitest-environment happy-dom
import { EVENT, TYPES, type ChatMessage } from "#messaging";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { QEPChatEngine, QEPConversationService, QEPStore } from "../index.ts";
import { FakeChatClient, sampleConversation } from "../testing/index.ts";

const engine = QEPChatEngine.getInstance();
const store = QEPStore.getInstance();
const chat = engine.QEPChat;
let fake: FakeChatClient;

beforeEach(async () => {
  for (const method of ["log", "warn"] as const) vi.spyOn(console, method).mockReturnValue();
  // Comes before the login, which would otherwise take over messages kept by the test before and
  // send them.
  localStorage.clear();
  await logIn("alice");
});

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  // The stub of localStorage has no clear, so the next beforeEach would fail if it stayed.
  vi.unstubAllGlobals();
});

/** As on a page that has just been loaded. */
async function logIn(userID: string): Promise<void> {
  // The engine forgets the user but localStorage keeps the unsent messages, so a second login of
  // "alice" finds them again. The new fake starts with no recorded calls: later checks see only
  // what went out since this login.
  engine.forgetUser();
  fake = new FakeChatClient(userID);
  fake.answer("getConversationList", {
    conversationList: [sampleConversation()],
    isSyncCompleted: true,
  });
  await engine.login({ chat: fake.client, SDKAppID: 1, userID, userSig: "signature" });
  await vi.waitFor(() => expect(store.getConversationModel("C2Cbob")).toBeDefined());
  await QEPConversationService.getInstance().switchConversation("C2Cbob");
}

function setNetwork(state: "NET_STATE_CONNECTED" | "NET_STATE_DISCONNECTED"): void {
  fake.emit(EVENT.NET_STATE_CHANGE, { state: TYPES[state] });
}

/**
 * Gives a refusal back as a value, so that tests which don't wait for it leave no unhandled
 * rejection.
 */
const write = (text: string) =>
  chat.sendTextMessage({ payload: { text } }).catch((error: unknown) => error);
const shown = () =>
  store.getData("chat", "messageList").map(({ payload, status }) => [payload, status]);
const keptKeys = () => Object.keys(localStorage).filter((key) => key.includes("unsent"));
const isMarked = () => store.getData("conversation", "unsentMessageTimes").has("C2Cbob");

function sentTexts(): unknown[] {
  // A first attempt goes through sendMessage, a later one for a failed message through
  // resendMessage. Both are read from one record of calls, so their order shows.
  const isSending = (name: string) => name === "sendMessage" || name === "resendMessage";
  return fake.calls
    .filter(({ name }) => isSending(name))
    .map(({ args }) => ((args[0] as ChatMessage).payload as { text: string }).text);
}

test("what is written in a long outage is marked, and leaves in its order when the network is back", async () => {
  vi.useFakeTimers();
  setNetwork("NET_STATE_DISCONNECTED");
  void write("one");
  await vi.advanceTimersByTimeAsync(20_000);
  void write("two");
  await vi.advanceTimersByTimeAsync(15_000);
  // At 35 seconds "one" has given up waiting, while "two" has waited for 15 and is still on its
  // way.
  expect([shown(), isMarked()]).toEqual([
    [
      [{ text: "one" }, "fail"],
      [{ text: "two" }, "unSend"],
    ],
    true,
  ]);

  setNetwork("NET_STATE_CONNECTED");
  await vi.advanceTimersByTimeAsync(0);
  // Failed messages are sent again before those that still wait are let go, so "one" keeps its
  // place before "two".
  expect(sentTexts()).toEqual(["one", "two"]);
  expect([shown().map(([, status]) => status), isMarked()]).toEqual([
    ["success", "success"],
    false,
  ]);
});

test.each([
  ["its upload", { code: 0 }],
  ["the request for its address", { errorCode: 2801 }],
])("a file leaves by itself when a lost connection has ended %s", async (_, failure) => {
  // Only sendMessage fails; the second attempt goes through resendMessage and succeeds.
  fake.fail("sendMessage", failure);
  await chat.sendFileMessage({ payload: { file: {} } }).catch(() => {});
  expect([isMarked(), chat.wouldLoseMessages()]).toEqual([true, true]);

  setNetwork("NET_STATE_CONNECTED");
  await vi.waitFor(() => expect(isMarked()).toBe(false));
  expect(fake.callsOf("resendMessage")).toHaveLength(1);
});

test("what was on its way goes out as the same message with all that belongs to it", async () => {
  fake.hold("sendMessage");
  void chat.sendTextAtMessage(
    { payload: { text: "@Bob hi", atUserList: ["bob"] }, cloudCustomData: '{"quote":1}' },
    { offlinePushInfo: { title: "Alice" } },
  );
  const [[first]] = fake.callsOf("sendMessage");
  await logIn("alice");
  const [[again, options]] = fake.callsOf("resendMessage") as unknown as [ChatMessage, object][];
  const { ID, random, clientTime, cloudCustomData } = first;
  expect(again).toMatchObject({ ID, random, clientTime, cloudCustomData });
  // The second login makes the message anew from what was kept, so the mentioned users have to be
  // handed to the new client again.
  expect(fake.callsOf("createTextAtMessage")[0][0].payload.atUserList).toEqual(["bob"]);
  expect(options).toEqual({ offlinePushInfo: { title: "Alice" } });
  await vi.waitFor(() => expect(keptKeys()).toEqual([]));
});

test("what was refused stays, waits for a press, and can be deleted", async () => {
  fake.fail("sendMessage", { code: 20007 });
  await write("hello?");
  await logIn("alice");
  setNetwork("NET_STATE_CONNECTED");
  // Neither the login nor the returning connection sends it, because only messages in the state
  // "waiting" leave by themselves.
  expect([shown(), isMarked(), sentTexts()]).toEqual([[[{ text: "hello?" }, "fail"]], true, []]);

  await store.getData("chat", "messageList")[0].deleteMessage();
  expect([store.getData("chat", "messageList")[0].isDeleted, isMarked()]).toEqual([true, false]);
  expect(fake.callsOf("deleteMessage")).toEqual([]);
  await logIn("alice");
  expect(shown()).toEqual([]);
});

test("whoever logs out leaves nothing behind, even if the answer comes later", async () => {
  const [waiting] = [fake.hold("sendMessage")];
  const sent = write("secret");
  chat.forgetUnsentMessages("alice");
  // The refusal arrives after the forgetting, and handling it must not write the message back into
  // storage.
  waiting[0].reject({ code: 20007 });
  await sent;
  expect(keptKeys()).toEqual([]);
});

// A text is kept in localStorage and outlives the page unless writing there throws. A file isn't
// kept, so it is lost even when there is room.
test.each([
  ["a text", false, false],
  ["a text that finds the storage full", true, true],
  ["a file", false, true],
])("%s would be lost with the page: full %s, lost %s", (what, isFull, isLost) => {
  if (isFull) {
    const setItem = () => {
      throw new DOMException("full", "QuotaExceededError");
    };
    vi.stubGlobal("localStorage", { setItem, removeItem() {} });
  }
  fake.hold("sendMessage");
  if (what === "a file") void chat.sendFileMessage({ payload: { file: {} } });
  else void write("hi");
  // Checked without waiting: a message is noted as unsent before the sending first awaits
  // anything, and the held answer keeps it there.
  expect([chat.isSending(), chat.wouldLoseMessages()]).toEqual([true, isLost]);
});
