/*
 * Runs the whole client against a scripted server, from login to a takeover by another device. The
 * server starts once for the file, while each test gets a new client that is already logged in.
 * Listeners set up before the login write texts, readiness and kick-outs into the shared `heard`,
 * in the order in which they happen. The tests push items or drop the connection and then wait
 * until `heard` shows the expected list, since news arrives asynchronously.
 */
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";

import { ChatCore } from "./core/client-hub.ts";
import { type ChatInstance, Conversation, create, EVENT, TYPES } from "./index.ts";
import { KickType } from "./protocol/index.ts";
import { ScriptedServer } from "./testing/index.ts";

let server: ScriptedServer;
let client: ChatInstance;
let heard: string[];

beforeAll(async () => {
  server = await ScriptedServer.start();
});
afterAll(() => server.close());

beforeEach(async () => {
  client = create({ SDKAppID: 1600000001, proxyServer: server.address })!;
  client.setLogLevel(4);
  client.use(Conversation);
  heard = [];
  // Registered before the login, because the "ready" that the login brings is awaited below.
  client.on(EVENT.MESSAGE_RECEIVED, ({ data }) =>
    heard.push(...data.map(({ payload }) => (payload as { text: string }).text)),
  );
  client.on(EVENT.SDK_READY, () => heard.push("ready"));
  client.on(EVENT.KICKED_OUT, ({ data }) => heard.push(data.type));
  await client.login({ userID: "ann", userSig: "signature of ann" });
  await vi.waitFor(() => expect(heard).toEqual(["ready"]));
  // Takes away the "ready" of this login, so that tests can compare the whole list from its
  // beginning.
  heard.length = 0;
});
afterEach(async () => {
  await client.destroy();
  ChatCore.notificationCenter.rest();
});

/**
 * All that tells messages apart follows from `index`: 2 gives sequence 2, random 1002 and time
 * 1_700_000_002. Two calls with the same arguments therefore describe the same message, which the
 * test of the lost connection relies on.
 */
function textFrom(userID: string, text: string, index: number) {
  const seconds = 1_700_000_000 + index;
  return {
    From_Account: userID,
    To_Account: "ann",
    TinyId: "144115200000000002",
    MsgSeq: index,
    MsgRandom: 1000 + index,
    MsgClientTime: seconds,
    MsgTimeStamp: seconds,
    MsgBody: [{ MsgType: TYPES.MSG_TEXT, MsgContent: { Text: text } }],
    CloudCustomData: "",
    MsgVersion: 0,
  };
}

test("a received message is in the conversation list when the application hears of it", async () => {
  let lists = 0;
  client.on(EVENT.CONVERSATION_LIST_UPDATED, () => lists++);
  const shown: string[] = [];
  client.on(EVENT.MESSAGE_RECEIVED, async () => {
    // Should this fail, nothing is added to `shown`, and the waiting below fails in turn.
    expect(lists).toBeGreaterThan(0);
    const { data } = await client.getConversationList();
    const [{ conversationID, unreadCount, lastMessage }] = data.conversationList;
    shown.push(`${conversationID} ${unreadCount} ${lastMessage.messageForShow}`);
  });
  server.pushItem({ C2cMsgArray: [textFrom("bob", "Hello", 1)] });
  await vi.waitFor(() => expect(shown).toEqual(["C2Cbob 1 Hello"]));
  server.pushItem({ C2cMsgArray: [textFrom("bob", "Ann?", 2)] });
  // The count goes from 1 to 2 because nothing has marked the first message as read.
  await vi.waitFor(() => expect(shown[1]).toBe("C2Cbob 2 Ann?"));
});

test("after a lost connection the client logs in again and brings what was missed, once", async () => {
  server.pushItem({ C2cMsgArray: [textFrom("bob", "before", 1)] });
  await vi.waitFor(() => expect(heard).toEqual(["before"]));
  // What the client gets when it asks for missed messages. It overlaps on purpose: "before" was
  // already delivered by push and must not be heard again, only "meanwhile" is new.
  server.answer("openim.getmsg", {
    SyncFlag: 2,
    Cookie: "2",
    MsgList: [textFrom("bob", "before", 1), textFrom("bob", "meanwhile", 2)],
  });
  server.dropConnections();
  // Reconnecting takes a while, hence up to ten seconds here and a limit of fifteen for the whole
  // test.
  await vi.waitFor(() => expect(heard).toEqual(["before", "meanwhile"]), 10_000);

  server.pushItem({ C2cMsgArray: [textFrom("bob", "after", 3)] });
  await vi.waitFor(() => expect(heard).toEqual(["before", "meanwhile", "after"]));
}, 15_000);

test("broken news cost nothing but themselves", async () => {
  // From the outside in: text that is no JSON, JSON that is no object, a push without its array,
  // then broken items and broken messages. The good message comes last, even behind an empty one
  // in its own array, so hearing "whole" proves that nothing before it stopped the processing.
  server.pushText("{");
  server.pushText("null");
  server.push("im_open_push.msg_push", {});
  const broken = [null, {}, { C2cMsgArray: [null, { MsgBody: "?" }] }, { GroupTips: [5] }];
  server.push("im_open_push.msg_push", {
    EventArray: [...broken, { C2cMsgArray: [{}, textFrom("bob", "whole", 7)] }],
  });
  await vi.waitFor(() => expect(heard).toEqual(["whole"]));
});

test("another device takes over: the client tells it once and can log in again", async () => {
  const KickoutMsgNotify = {
    KickType: KickType.OTHER_DEVICE_LOG_IN,
    Instid: 1001,
    NewInstInfo: {},
  };
  // The same notice twice, yet `heard` is to hold a single entry.
  for (let time = 0; time < 2; time++) {
    server.push("im_open_status.stat_forceoffline", {
      EventArray: [{ C2cNotifyMsgArray: [{ KickoutMsgNotify }] }],
    });
  }
  await vi.waitFor(() => expect(heard).toEqual([TYPES.KICKED_OUT_MULT_DEVICE]));
  expect(client.isReady()).toBe(false);
  // The same client object is used again, with its listeners still in place: the new "ready"
  // arrives in `heard`.
  await client.login({ userID: "ann", userSig: "signature of ann" });
  await vi.waitFor(() => expect(heard.at(-1)).toBe("ready"));
});
