/*
 * Tests the fetching of unread one-to-one messages with a client that talks to a scripted server,
 * whose answers each test sets before it logs in. What the login's sync hands to the steps after
 * it is gathered in results, and what the application is told in heard, while the requests made
 * are read back from the server. The server is shared by all tests, but the client and both lists
 * are made anew, so two tests put the answer for the conversation list back at their end.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";

import { type ChatInstance, Conversation, create, EVENT } from "../../index.ts";
import { type ReceivedRequest, ScriptedServer } from "../../testing/index.ts";
import { ChatCore } from "../../core/client-hub.ts";
import { InnerEvent } from "../../core/events/event-names.ts";
import { WorkflowManager } from "../../core/workflows/workflow-manager.ts";
import type { UnreadSyncResult } from "./unread-sync.ts";

let server: ScriptedServer;
let client: ChatInstance;
/**
 * Sender and sequence of what the application was told, in the order of telling: message 5 of bob
 * is kept as "bob5".
 */
let heard: string[];
/** What the steps behind the sync were given. */
let results: UnreadSyncResult[];

beforeAll(async () => {
  server = await ScriptedServer.start();
});
afterAll(() => server.close());

beforeEach(() => {
  // The tests compare the whole list of requests, so those of the test before must be gone.
  server.requests.length = 0;
  heard = [];
  results = [];
  client = create({ SDKAppID: 1600000001, proxyServer: server.address })!;
  client.setLogLevel(4);
  client.use(Conversation);
  client.on(EVENT.MESSAGE_RECEIVED, ({ data }) =>
    heard.push(...data.map(({ from, sequence }) => `${from}${sequence}`)),
  );
  // Has to be registered before the login, which starts this workflow. Syncs after a reconnection
  // belong to another workflow and add nothing to results.
  WorkflowManager.getInstance().registerWorkflowStep(
    "sync-server-info-after-login",
    "signaling-message-recover",
    ({ result }) => results.push(result!),
  );
  // Vitest runs the function returned here after each test.
  return async () => {
    await client.destroy();
    ChatCore.notificationCenter.rest();
  };
});

/**
 * Returns when the sync of the login has handed on its result, so a test can then count requests
 * or set the answer for the next sync.
 */
async function logIn(): Promise<void> {
  await client.login({ userID: "me", userSig: "signature" });
  await vi.waitFor(() => expect(results).toHaveLength(1));
}

/**
 * The one number serves as sequence, random and both times, so it also decides the message ID:
 * number 3 becomes "13-3-3". Further fields override the defaults, such as the receiver.
 */
function record(from: string, number: number, fields: object = {}) {
  return {
    From_Account: from,
    To_Account: "me",
    TinyId: "13",
    MsgSeq: number,
    MsgRandom: number,
    MsgClientTime: number,
    MsgTimeStamp: number,
    MsgBody: [{ MsgType: "KOVTextElem", MsgContent: { Text: "hi" } }],
    ...fields,
  };
}

/**
 * The second value is 0 on the first request of a sync and 1 on the following ones; the third is 1
 * when a push caused the sync, and 0 after a login or reconnection.
 */
const readRequest = ({ body }: ReceivedRequest) => [body.Cookie, body.SyncFlag, body.IsOnlineSync];

test("a login fetches all pages, and one broken entry costs only itself", async () => {
  const revoked = { From_Account: "bob", MsgSeq: 2 };
  const WithdrawC2cMsgNotify = { C2cWithdrawInfoArray: [revoked] };
  const notice = { EventArray: [{ C2cNotifyMsgArray: [{ WithdrawC2cMsgNotify }] }] };
  // Pages are keyed by the cookie that asks for them. Bob's count of 1 is replaced by the 5 of the
  // second page, and his entry among the remaining ones is ignored because a count is known. Eve
  // has no count, so just her time is kept. The system account is left out.
  const pages = new Map<unknown, object>([
    [
      "",
      {
        SyncFlag: 1,
        Cookie: "a",
        MsgList: [record("bob", 1), null, { EventArray: [null] }, notice],
        C2CPairUnreadCount: [
          { From_Account: "bob", UnreadCount: 1 },
          { From_Account: "@KOV#SYSTEM", UnreadCount: 4 },
        ],
      },
    ],
    [
      "a",
      {
        SyncFlag: 2,
        Cookie: "b",
        MsgList: [record("eve", 3)],
        C2CPairUnreadCount: [{ From_Account: "bob", UnreadCount: 5 }],
        C2CRemainingUnreadCount: [
          { From_Account: "bob", LastMsgTime: 9 },
          { From_Account: "eve", LastMsgTime: 9 },
        ],
        EventArray: [{ Event: 12, GroupTips: [] }],
      },
    ],
  ]);
  server.answer("openim.getmsg", ({ body }) => pages.get(body.Cookie) as never);
  await logIn();

  // Cookie "b" is never sent, because the second page came with SyncFlag 2.
  expect(server.requestsOf("openim.getmsg").map(readRequest)).toEqual([
    ["", 0, 0],
    ["a", 1, 0],
  ]);
  const [{ unreadMessageMap, ...result }] = results;
  expect([...unreadMessageMap.keys()]).toEqual(["13-1-1", "13-3-3"]);
  expect(result).toMatchObject({
    conversationUpdateFieldList: [
      { conversationID: "C2Cbob", unreadCount: 5 },
      { conversationID: "C2Ceve", lastMsgTime: 9 },
    ],
    revokedMessageList: [revoked],
    groupTipList: [{ Event: 12 }],
  });
});

test("the list hears once of everything that is unread", async () => {
  const peers = ["bob", "eve", "max"];
  const SessionItem = peers.map((To_Account) => ({ Type: 1, To_Account, MsgTimeStamp: 1 }));
  server.answer("recentcontact.page_get", { SessionItem, CompleteFlag: 1, TimeStamp: 1 });
  // Three conversations with 2 unread messages each make the total of 6 expected below.
  const C2CPairUnreadCount = peers.map((From_Account) => ({ From_Account, UnreadCount: 2 }));
  const totals: number[] = [];
  const lists = vi.fn();
  client.on(EVENT.TOTAL_UNREAD_MESSAGE_COUNT_UPDATED, ({ data }) => totals.push(data));
  server.answer("openim.getmsg", async () => {
    // The conversations must be on the list before the counts arrive; otherwise the counts would
    // go into the result instead of the store. Clearing the mock leaves just the calls that the
    // counts cause.
    await vi.waitFor(() => expect(lists).toHaveBeenCalled());
    lists.mockClear();
    return { SyncFlag: 2, Cookie: "a", C2CPairUnreadCount };
  });
  client.on(EVENT.CONVERSATION_LIST_UPDATED, lists);
  await logIn();
  expect(totals).toEqual([6]);
  expect(lists).toHaveBeenCalledTimes(1);
  server.answer("recentcontact.page_get", { CompleteFlag: 1 });
});

// The repeated cookie takes two requests: the first answer changes "" to "a", and the second
// brings "a" again, which ends the loop. In all four cases the login still gets its result, an
// error included.
test.each([
  { name: "that says to begin again", answer: { SyncFlag: 0, Cookie: "a" }, requests: 1 },
  { name: "without a cookie", answer: { SyncFlag: 1 }, requests: 1 },
  { name: "with the same cookie again", answer: { SyncFlag: 1, Cookie: "a" }, requests: 2 },
  { name: "with an error", answer: { ErrorCode: 5 }, requests: 1 },
])("an answer $name ends the sync", async ({ answer, requests }) => {
  server.answer("openim.getmsg", answer);
  await logIn();
  expect(server.requestsOf("openim.getmsg")).toHaveLength(requests);
});

// Bob's message 4 comes before the count, so the service's 3 replaces what was counted here, and
// message 5 makes it 4. Eve is not on the list when she is counted, yet her 3 and her message 5
// must also add up to 4. Zoe has a count but neither a message nor a place on the list, so she
// does not appear.
test("what comes while further pages are fetched is added to the service's numbers", async () => {
  const unreadCounts = async () => {
    const { conversationList } = (await client.getConversationList()).data;
    return Object.fromEntries(
      conversationList.map(({ conversationID, unreadCount }) => [conversationID, unreadCount]),
    );
  };
  const listed = { Type: 1, To_Account: "eve", MsgTimeStamp: 3, MsgSeq: 3 };
  let sendList = () => {};
  // The executor runs at once, so sendList is the real resolver before any request can come. It
  // holds the list back until the second page is being fetched.
  const isListWanted = new Promise<void>((resolve) => (sendList = resolve));
  server.answer("recentcontact.page_get", async () => {
    await isListWanted;
    return { CompleteFlag: 1, SessionItem: [listed] };
  });
  server.answer("openim.getmsg", async ({ body }) => {
    if (body.Cookie === "a") {
      for (const from of ["bob", "eve"]) server.pushItem({ C2cMsgArray: [record(from, 5)] });
      await vi.waitFor(() => expect(heard).toEqual(["bob5", "eve5"]));
      sendList();
      return { SyncFlag: 2, Cookie: "b" };
    }
    server.pushItem({ C2cMsgArray: [record("bob", 4)] });
    await vi.waitFor(() => expect(heard).toEqual(["bob4"]));
    // Emptied so that the wait during the second page can compare with its own two messages.
    heard.length = 0;
    const C2CPairUnreadCount = ["bob", "eve", "zoe"].map((From_Account) => ({
      From_Account,
      UnreadCount: 3,
    }));
    return { SyncFlag: 1, Cookie: "a", C2CPairUnreadCount };
  });
  await logIn();
  await vi.waitFor(async () => expect(await unreadCounts()).toEqual({ C2Cbob: 4, C2Ceve: 4 }));
  server.answer("recentcontact.page_get", { CompleteFlag: 1 });
});

test("a push asks for what is waiting only when it says so", async () => {
  server.answer("openim.getmsg", { SyncFlag: 2, Cookie: "a" });
  await logIn();
  // The push with Flag 0 goes first; had it caused a sync, there would be a third request in the
  // list below.
  for (const Flag of [0, 1]) {
    const EventArray = [{ C2cMsgArray: [record("bob", Flag)] }];
    server.push("im_open_push.msg_push", { Flag, EventArray });
  }
  await server.received("openim.getmsg", 2);
  expect(server.requestsOf("openim.getmsg").map(readRequest)).toEqual([
    ["", 0, 0],
    ["a", 0, 1],
  ]);
});

// Each sync takes three requests, as every third answer carries SyncFlag 2. The second sync
// therefore starts with cookie "3", where the first one ended, and with a SyncFlag of 0 again.
test("a sync waits for the end of the one before", async () => {
  let isFetching = false;
  let number = 0;
  server.answer("openim.getmsg", async () => {
    expect(isFetching).toBe(false);
    isFetching = true;
    await new Promise(setImmediate);
    isFetching = false;
    return { SyncFlag: ++number % 3 === 0 ? 2 : 1, Cookie: String(number) };
  });
  const login = logIn();
  // The second sync must be asked for while the first is still under way, which is why the login
  // is not awaited until later.
  await server.received("openim.getmsg");
  await WorkflowManager.getInstance().executeWorkflow("sync-server-info-after-re-online", {});
  await login;
  expect(server.requestsOf("openim.getmsg").map(readRequest)).toEqual([
    ["", 0, 0],
    ["1", 1, 0],
    ["2", 1, 0],
    ["3", 0, 0],
    ["4", 1, 0],
    ["5", 1, 0],
  ]);
});

test("after an interruption the missed messages are told in their order, also those of somebody new", async () => {
  server.answer("openim.getmsg", { SyncFlag: 2, Cookie: "a" });
  await logIn();
  server.pushItem({ C2cMsgArray: [record("bob", 1)] });
  await vi.waitFor(() => expect(heard).toEqual(["bob1"]));
  // The event is raised by hand, so the two pushes that follow still arrive, as they would before
  // the missed messages are fetched.
  ChatCore.notificationCenter.emitInnerEvent(InnerEvent.SOCKET_DISCONNECTED);
  server.pushItem({ C2cMsgArray: [record("bob", 5)] });
  server.pushItem({ C2cMsgArray: [record("eve", 6)] });
  // Bob 1, bob 5 and eve 6 are counted at once, although the application has heard of the first
  // alone.
  await vi.waitFor(() => expect(client.getTotalUnreadMessageCount()).toBe(3));
  expect(heard).toEqual(["bob1"]);

  // Bob 1 is held already and must not be told twice. Number 4 was sent by the user from
  // elsewhere, so it is told too. Number 7 has no lifetime: it is told but not kept.
  const missed = [
    record("bob", 1),
    record("bob", 2),
    record("eve", 3),
    record("me", 4, { To_Account: "bob", TinyId: "12" }),
    record("bob", 7, { MsgLifeTime: 0 }),
  ];
  server.answer("openim.getmsg", { SyncFlag: 2, Cookie: "b", MsgList: missed });
  await WorkflowManager.getInstance().executeWorkflow("sync-server-info-after-re-online", {});
  // The missed messages come in the order of the page, then those that waited, so bob 7 stands
  // before bob 5.
  expect(heard.slice(1)).toEqual(["bob2", "eve3", "me4", "bob7", "bob5", "eve6"]);
  const held = ChatCore.message.messageDataHandler.getLocalMessageList("C2Cbob");
  // Numbers 2 and 4 have been put in between 1 and 5, which were there before them.
  expect(held.map(({ sequence }) => sequence)).toEqual([1, 2, 4, 5]);
});
