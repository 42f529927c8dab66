/*
 * Checks how extensions are set, read and deleted, from the public operations down to the requests
 * that the test server receives. Before each test a new account logs in, installs the plug-in and
 * receives one message that supports extensions. Pushes play the part of other people, and the
 * data of both extension events is gathered in one list, so their order counts too.
 */
import { afterEach, beforeEach, expect, test } from "vitest";

import { TestAccount } from "../testing/test-account.ts";
import { type ChatMessage, EVENT, MessageEnhancer } from "../index.ts";

const CHANGE = "openim_msg_ext_http_svc.set_key_values";
const READ = "openim_msg_ext_http_svc.get_key_values";

let ann: TestAccount;
let message: ChatMessage;
const told: object[] = [];

beforeEach(async () => {
  ann = await TestAccount.logIn();
  ann.client.use(MessageEnhancer);
  // The list is shared by the tests, so what an earlier one heard has to go.
  told.length = 0;
  ann.client.on(EVENT.MESSAGE_EXTENSIONS_UPDATED, ({ data }) => told.push(data));
  ann.client.on(EVENT.MESSAGE_EXTENSIONS_DELETED, ({ data }) => told.push(data));
  await ann.receive({ SupportMessageExtension: 1 });
  message = ann.client.findMessage("1442-1001-1")!;
});

afterEach(() => ann.end());

function hear(change: object): Promise<void> {
  // Together with the TinyId these numbers give "1442-1001-1", the ID of the message found above.
  // With other numbers the push would be kept for another message.
  const ExtensionC2cMsgInfo = { MsgClientTime: 1001, MsgRandom: 1 };
  return ann.push({ MsgExtensionNotify: { TinyId: "1442", ExtensionC2cMsgInfo, ...change } });
}

function answerPage(CompleteFlag: 0 | 1, ...list: [string, string, number][]) {
  const ExtensionList = list.map(([Key, Value, Seq]) => ({ Key, Value, Seq }));
  return { LatestSeq: 9, ClearSeq: 0, CompleteFlag, ExtensionList };
}

async function read() {
  return (await ann.client.getMessageExtensions(message)).data.extensions;
}

test("a change names the version that it replaces, and reports on each key", async () => {
  await hear({
    MsgOptType: 1,
    MsgLastSeq: 4,
    SetKVInfo: [{ MsgKeyValue: [{ Key: "a", Value: "1", Seq: 4 }] }],
  });
  expect(told).toEqual([{ messageID: message.ID, extensions: [{ key: "a", value: "1" }] }]);

  ann.server.answer(CHANGE, {
    Seq: 6,
    ExtensionList: [
      { ErrorCode: 0, Extension: { Key: "a", Value: "2", Seq: 5 } },
      { ErrorCode: 70123, Extension: { Key: "__proto__", Value: "theirs", Seq: 6 } },
    ],
  });
  // The second key would reach the prototype if it were set on a plain object; here it has to
  // behave like any other.
  const wanted = ["a", "__proto__"].map((key) => ({ key, value: "2" }));
  const { data } = await ann.client.setMessageExtensions(message, wanted);
  expect(data.extensions).toEqual([
    { code: 0, key: "a", value: "2" },
    { code: 70123, key: "__proto__", value: "theirs" },
  ]);
  // A function, because each call has to look up the latest request anew.
  const sent = () => ann.server.requestsOf(CHANGE).at(-1)!.body;
  // 4 is what the push said of "a"; 0 stands for the key that was not known yet.
  expect(sent()).toMatchObject({ OperateType: 1, ExtensionList: [{ Seq: 4 }, { Seq: 0 }] });

  await ann.client.deleteMessageExtensions(message, ["a"]);
  // 5 comes from the answer to the change, which shows that answers are remembered as well as
  // pushes.
  expect(sent()).toMatchObject({ OperateType: 2, ExtensionList: [{ Key: "a", Seq: 5 }] });
  await ann.client.deleteMessageExtensions(message);
  expect(sent()).toMatchObject({ OperateType: 3, ExtensionList: [] });

  // Of 25 extensions only 20 are expected in the request.
  const many = Array.from({ length: 25 }, (_, index) => ({ key: `${index}`, value: "x" }));
  await ann.client.setMessageExtensions(message, many);
  expect(sent().ExtensionList).toHaveLength(20);
});

test("everything is fetched once, and then only what is newer", async () => {
  // The first page is incomplete and ends with 2, so the second is asked for from 3.
  const pages = [answerPage(0, ["a", "1", 1], ["b", "2", 2]), answerPage(1, ["c", "3", 3])];
  ann.server.answer(READ, ({ body }) => pages[body.StartSeq === 3 ? 1 : 0]);
  expect(await read()).toHaveLength(3);
  // An empty value takes "a" off the list, while "b" and "c" are still known from the first read.
  ann.server.answer(READ, answerPage(1, ["a", "", 9]));
  expect(await read()).toEqual([
    { key: "b", value: "2" },
    { key: "c", value: "3" },
  ]);
  // The first read needs two requests, without a start and from 3. The second read needs one, from
  // the 9 that the pages gave as LatestSeq.
  expect(ann.server.requestsOf(READ).map(({ body }) => body.StartSeq)).toEqual([undefined, 3, 9]);

  await hear({
    MsgOptType: 2,
    MsgLastSeq: 10,
    DeleteKVInfo: [{ MsgKeyValue: [{ Key: "b", Seq: 10 }] }],
  });
  // Clearing up to 11 covers all three keys, but "a" and "b" had lost their values before, so only
  // "c" is reported.
  await hear({ MsgOptType: 3, MsgLastSeq: 11, ClearKVInfo: [{ ClearMsgSeq: 11 }] });
  expect(told).toEqual([
    { messageID: message.ID, keyList: ["b"] },
    { messageID: message.ID, keyList: ["c"] },
  ]);
});

test("only messages that were sent for it can have something attached", () => {
  const refusals: [object, string][] = [
    [{ status: "fail" }, "message is not success"],
    [{ status: "success" }, "message is not support extension"],
  ];
  for (const [other, text] of refusals) {
    // The refusal is thrown at once and not through a rejected promise, so the call is wrapped in
    // a function.
    expect(() => ann.client.getMessageExtensions(other as ChatMessage)).toThrow(text);
  }
});
