/*
 * Runs a real client against a scripted server to check the values kept with a group: attributes,
 * the status of a room, and counters. Each test sets the server's answers, lets the client read or
 * write, or pushes a change, and then compares the collected events and the requests that went
 * out. The number of read requests shows whether a value came from memory or was fetched.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { ChatCore } from "../core/client-hub.ts";
import { type ChatInstance, create, EVENT, Group } from "../index.ts";
import { ScriptedServer } from "../testing/index.ts";

const READ = "group_open_attr_http_svc.get_group_attr";
const SET = "group_open_http_svc.modify_group_attr";
const READ_COUNTERS = "group_open_http_svc.get_group_counter";
const COUNT = "group_open_http_svc.update_group_counter";

const groupID = "choir";
/**
 * An empty `keyList` stands for all keys, in reading as well as in deleting.
 */
const all = { groupID, keyList: [] };

let server: ScriptedServer;
let client: ChatInstance;
let news: unknown[];

beforeEach(async () => {
  server = await ScriptedServer.start();
  server.answer("group_open_http_svc.get_joined_group_list", {
    TotalCount: 2,
    GroupIdList: [
      { GroupId: groupID, Type: "Public", SelfInfo: {} },
      { GroupId: "room", Type: "Room", SelfInfo: {} },
    ],
  });
  server.answer("million_group_open_http_svc.get_joined_group_list", { GroupIdList: [] });
  client = create({ SDKAppID: 1600000001, proxyServer: server.address })!;
  client.setLogLevel(4);
  client.use(Group);
  news = [];
  // The three kinds of events share one array, so a test also notices an event of the wrong kind
  // or one too many.
  client.on(EVENT.GROUP_ATTRIBUTES_UPDATED, ({ data }) => news.push(data));
  client.on(EVENT.RICH_STATUS_CHANGED, ({ data }) => news.push(data));
  client.on(EVENT.GROUP_COUNTER_UPDATED, ({ data }) => news.push(data));
  await client.login({ userID: "ann", userSig: "signature" });
  // Waits until both groups are known, as the tests push changes for them and write to them.
  await client.getGroupList();
});

afterEach(async () => {
  // The counter test replaces `Date`. The real one has to be back before the next test logs in.
  vi.useRealTimers();
  await client.destroy();
  ChatCore.notificationCenter.rest();
  await server.close();
});

function answerAttributes(AttrMainSeq: number, values: Record<string, string>): void {
  const GroupAttrAry = Object.entries(values).map(([key, value]) => ({ key, value, seq: 1 }));
  server.answer(READ, { AttrMainSeq, GroupAttrAry });
}

function tell(MsgBody: object, GroupId = groupID): void {
  const GroupTips = [{ ToGroupId: GroupId, GroupInfo: { GroupId }, MsgBody }];
  server.pushItem({ Event: 6, GroupTips });
}

function tellAttributes(GroupAttrSeq: number, OpType: number, values: Record<string, string>) {
  const GroupAttrInfo = Object.entries(values).map(([Key, Val]) => ({
    Key,
    Val,
    SubKeySeq: GroupAttrSeq,
  }));
  const GroupAttrOption = { GroupAttrSeq, OpType, PushChangedAttrValFlag: 1, GroupAttrInfo };
  tell({ OpType: 6, MsgGroupNewInfo: { GroupAttrOption } });
}

const read = async () => (await client.getGroupAttributes(all)).data.groupAttributes;

test("attributes follow what others change, and are fetched anew behind a gap", async () => {
  answerAttributes(4, { a: "1", constructor: "2" });
  expect(await read()).toEqual({ a: "1", constructor: "2" });
  // Both `constructor` and `toString` are names that plain objects inherit. The stored one must be
  // found, and the one that isn't stored must not turn up as an inherited function.
  const one = { groupID, keyList: ["a", "toString"] };
  expect((await client.getGroupAttributes(one)).data.groupAttributes).toEqual({ a: "1" });

  // The read left the sequence at 4, so 5 is the next and is applied. The second 5 is a repeat and
  // raises no event, and 6 follows on: three pushes, two events.
  tellAttributes(5, 2, { b: "3" });
  tellAttributes(5, 2, { b: "3" });
  tellAttributes(6, 4, { a: "" });
  await vi.waitFor(() => expect(news).toHaveLength(2));
  expect(news).toEqual([
    {
      groupID,
      groupAttributes: { a: "1", constructor: "2", b: "3" },
      updatedKeyList: ["b"],
      deletedKeyList: [],
    },
    {
      groupID,
      groupAttributes: { constructor: "2", b: "3" },
      updatedKeyList: [],
      deletedKeyList: ["a"],
    },
  ]);
  expect(server.requestsOf(READ)).toHaveLength(1);

  // After 6 comes 9, so 7 and 8 were missed and everything is read again. The push names only `b`,
  // but the fresh answer lacks `constructor`, which therefore counts as deleted. The answer must
  // be in place before the push that triggers the read.
  answerAttributes(9, { b: "4" });
  tellAttributes(9, 2, { b: "4" });
  await vi.waitFor(() => expect(news).toHaveLength(3));
  expect(news[2]).toMatchObject({ updatedKeyList: ["b"], deletedKeyList: ["constructor"] });
  expect(await read()).toEqual({ b: "4" });
  expect(server.requestsOf(READ)).toHaveLength(2);
});

test("own attributes are known at once, and say what they replace", async () => {
  answerAttributes(1, { a: "1" });
  await read();
  server.answer(SET, { AttrMainSeq: 2, GroupAttr: [{ Key: "a", seq: 2 }] });
  await client.setGroupAttributes({ groupID, groupAttributes: { a: "2" } });
  expect(await read()).toEqual({ a: "2" });
  // Both sequences come from the earlier read: 1 for the whole and 1 for the key `a`. They tell
  // the service which state this change is based on.
  expect(server.requestsOf(SET)[0].body).toEqual({
    GroupId: groupID,
    AttrMainSeq: 1,
    AttrControl: ["RaceConflict"],
    GroupAttr: [{ key: "a", value: "2", seq: 1 }],
  });

  server.answer("group_open_http_svc.clear_group_attr", { AttrMainSeq: 3 });
  expect((await client.deleteGroupAttributes(all)).data.keyList).toEqual(["a"]);
  expect(await read()).toEqual({});
  expect(news).toMatchObject([{ updatedKeyList: ["a"] }, { deletedKeyList: ["a"] }]);

  // The client holds no attributes by now, while the service has `a` at sequence 9. The refusal
  // makes the client give up what it holds, so the read below goes to the server.
  server.answer(SET, { ErrorCode: 70130, ErrorInfo: "changed" });
  answerAttributes(9, { a: "3" });
  const refused = client.setGroupAttributes({ groupID, groupAttributes: { a: "3" } });
  await expect(refused).rejects.toMatchObject({ code: 70130 });
  // The next try knows the change that this one has missed.
  expect(await read()).toEqual({ a: "3" });
});

test("attributes of a room are told as its status", async () => {
  server.answer(SET, { AttrMainSeq: 1, GroupAttr: [{ Key: "seat", seq: 1 }] });
  const status = { groupID: "room", richStatus: { seat: "7" } };
  await client.callExperimentalAPI("setRichStatus", status);
  // `toMatchObject` compares the length of arrays too, so no attribute event may come along with
  // the status.
  expect(news).toMatchObject([{ groupID: "room", richStatus: { seat: "7" } }]);
  expect(server.requestsOf(SET)[0].body).toMatchObject({ AllowRoomEngineOpt: true });
});

test("counters are told as they change, and fetched when they are old", async () => {
  // `views` comes without a value and is read as 0.
  const GroupCounter = [{ Key: "likes", Value: 5 }, { Key: "views" }];
  server.answer(READ_COUNTERS, { GroupCounterSeq: 7, GroupCounter });
  const counters = async () => (await client.getGroupCounters({ groupID })).data.counters;
  expect(await counters()).toEqual({ likes: 5, views: 0 });

  const change = (Type: number, GroupCounterSeq: number, Value: number) =>
    tell({
      GroupCounterInfo: [{ Type, GroupCounterSeq, GroupCounter: [{ Key: "likes", Value }] }],
    });
  // The read stands at 7. Sequence 8 is newer, so 6 is told and kept. Sequence 6 is older: its
  // value 4 is still told, but the counter stays at 6.
  change(0, 8, 6);
  change(0, 6, 4);
  await vi.waitFor(() => expect(news).toHaveLength(2));
  expect(news).toEqual([
    { groupID, key: "likes", value: 6 },
    { groupID, key: "likes", value: 4 },
  ]);
  expect(await counters()).toEqual({ likes: 6, views: 0 });

  // The client takes over the total from the answer, 6 + 2 = 8, and leaves `views` as it was. No
  // new read is needed.
  server.answer(COUNT, { GroupCounter: [{ Key: "likes", Value: 8 }] });
  const step = { groupID, key: "likes", value: 2 };
  expect((await client.increaseGroupCounter(step)).data.counters).toEqual({ likes: 8 });
  expect(await counters()).toEqual({ likes: 8, views: 0 });
  expect(server.requestsOf(COUNT)[0].body).toMatchObject({
    Mode: "Increase",
    GroupCounter: [{ Key: "likes", Value: 2 }],
  });

  expect(server.requestsOf(READ_COUNTERS)).toHaveLength(1);
  // Only `Date` is faked, so that timers and the connection keep running. After 31 seconds the
  // held counters are too old. The scripted read still says 5, so the fall from 8 to 5 proves that
  // they were fetched.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 31_000 });
  expect(await counters()).toEqual({ likes: 5, views: 0 });
});
