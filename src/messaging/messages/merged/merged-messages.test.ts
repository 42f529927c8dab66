/*
 * Follows merged messages through a logged-in test account whose server gives prepared answers and
 * records the requests. The tests cover the two ways a bundle can travel, whole inside the message
 * or kept by the service under a key, and what happens when either request fails. Sent bodies are
 * often fed back as received ones, so that writing and reading are checked against each other.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { TestAccount } from "../../testing/test-account.ts";
import { type ChatMessage, MessageEnhancer, payloadOf, TYPES } from "../../index.ts";

const SAVE = "im_long_msg.save_relay_json_msg";
const FETCH = "im_long_msg.get_relay_json_msg";
const SEND = "openim.sendmsg";
const KEYS = { JsonMsgKey: "json key", PbMsgKey: "pb key" };

let ann: TestAccount;

beforeEach(async () => {
  ann = await TestAccount.logIn();
  ann.client.use(MessageEnhancer);
  ann.server.answer(SAVE, KEYS);
});

afterEach(() => ann.end());

const toBob = { to: "bob", conversationType: TYPES.CONV_C2C };

function text(content: string): ChatMessage {
  return ann.client.createTextMessage({ ...toBob, payload: { text: content } });
}

function merge(...messageList: ChatMessage[]): ChatMessage {
  const payload = { messageList, title: "Our chat", abstractList: ["ann: hi"] };
  return ann.client.createMergerMessage({ ...toBob, payload });
}

/**
 * Works on sent and received bundles alike; the assertions marked with `!` make a message of
 * another type fail the test here.
 */
function listOf(message: ChatMessage) {
  return payloadOf(message, TYPES.MSG_MERGER)!.messageList!;
}

test("messages travel as one, also within another such message", async () => {
  await ann.client.sendMessage(merge(text("outside"), merge(text("inside"))));
  const { MsgBody } = ann.server.requestsOf(SEND)[0].body as { MsgBody: object[] };
  // The expected inner list for the second entry. It shows that a bundle inside a bundle is
  // written out in full, not as a key or a reference.
  const inside = [{ From_Account: "ann", MsgBody: [{ MsgContent: { Text: "inside" } }] }];
  expect(MsgBody).toMatchObject([
    {
      MsgType: "KOVRelayElem",
      MsgContent: {
        Title: "Our chat",
        JsonMsgKey: "",
        MsgList: [
          { MsgBody: [{ MsgContent: { Text: "outside" } }] },
          { MsgBody: [{ MsgType: "KOVRelayElem", MsgContent: { MsgList: inside } }] },
        ],
      },
    },
  ]);
  // A short bundle travels whole, so there is no request to keep it.
  expect(ann.server.requestsOf(SAVE)).toHaveLength(0);

  // The body that was sent now arrives as a message from the peer. Both belong to the same
  // conversation, so the last entry is the received one.
  await ann.receive({ MsgBody });
  const { data } = await ann.client.getMessageList({ conversationID: "C2Cbob" });
  const [outside, bundle] = listOf(data.messageList.at(-1)!);
  expect(outside.messageBody).toMatchObject([
    { type: "KOVTextElem", payload: { text: "outside" } },
  ]);
  expect(bundle.messageBody).toMatchObject([
    { payload: { messageList: [{ messageBody: [{ payload: { text: "inside" } }] }] } },
  ]);
});

test("what is long is kept by the service, and fetched by its key", async () => {
  // The text alone takes 12,000 bytes, which lifts the message over the limit and sends it by way
  // of the service.
  const message = merge(text("x".repeat(12_000)));
  const { data } = await ann.client.sendMessage(message);
  expect(ann.server.requestsOf(SEND)[0].body).toMatchObject({
    MsgBody: [{ MsgContent: { ...KEYS, MsgList: [], Title: "Our chat" } }],
  });
  // Only a copy without the list was sent, yet the answer has all of it, because `sendMessage`
  // puts the elements back into the copy afterwards.
  expect(listOf(data.message)).toHaveLength(1);

  // The service answers with exactly what the client gave it to keep, so the items have to survive
  // the way through `toWire` and `fromWire`.
  const { MsgList } = ann.server.requestsOf(SAVE)[0].body;
  ann.server.answer(FETCH, { MsgList });
  await ann.receive({ MsgBody: ann.server.requestsOf(SEND)[0].body.MsgBody });
  const { data: page } = await ann.client.getMessageList({ conversationID: "C2Cbob" });
  const received = page.messageList.at(-1)!;
  // A plain object takes the other branch of the download, which fills the payload in place. The
  // payload is copied so that emptying the key here leaves `received` with its own key for the
  // second download.
  const shown = { type: received.type, payload: { ...received.payload } };
  expect(await ann.client.downloadMergerMessage(shown)).toBe(shown);
  expect(shown.payload).toMatchObject({ downloadKey: "", messageList: [{ from: "ann" }] });
  expect(await ann.client.downloadMergerMessage(received)).toBe(received);
  // The wire record has `Id` and no `TinyId`, so the ID is taken over and not built anew.
  expect(listOf(received)[0].ID).toBe(listOf(message)[0].ID);
  expect(ann.server.requestsOf(FETCH)[0].body).toEqual({ JsonMsgKey: "json key" });
});

test("the caller's message is the one that failed, and can be sent again", async () => {
  ann.server.answer(SEND, { ErrorCode: 20006, ErrorInfo: "no" });
  // The first length is sent as it is, the second through a shortened copy, and both have to fail
  // in the same way.
  for (const length of [10, 12_000]) {
    const message = merge(text("x".repeat(length)));
    const failure = await ann.client.sendMessage(message).catch((error: unknown) => error);
    expect(failure).toMatchObject({ code: 20006 });
    // For the long text the sender had only the copy. Identity matters here: an application that
    // keeps the message it made has to find that same object in the error.
    expect((failure as { data: { message: ChatMessage } }).data.message).toBe(message);
    expect(message.status).toBe("fail");
  }
});

test("a service that keeps nothing gets the whole message", async () => {
  // The failed attempt to keep the messages is logged, and the mock holds that expected line back
  // from the test output.
  vi.spyOn(console, "error").mockReturnValue();
  ann.server.answer(SAVE, { ErrorCode: 70115, ErrorInfo: "no" });
  const message = merge(text("x".repeat(12_000)));
  // A refusal to keep the messages does not stop the sending. No copy is made then, so the answer
  // holds the very message that was passed in.
  expect((await ann.client.sendMessage(message)).data.message).toBe(message);
  expect(ann.server.requestsOf(SEND)[0].body).toMatchObject({
    MsgBody: [{ MsgContent: { JsonMsgKey: "", MsgList: [{ From_Account: "ann" }] } }],
  });
});

test("what somebody else's client has made up is read as far as possible", async () => {
  // Three entries give two items: null is dropped, while eve's entry stays but loses both the
  // element of unknown type and the 7. In the last entry `MsgBody` is no list and is read as an
  // empty one.
  const MsgList = [null, { From_Account: "eve", MsgBody: [{ MsgType: "New" }, 7] }, { MsgBody: 1 }];
  await ann.receive({ MsgBody: [{ MsgType: "KOVRelayElem", MsgContent: { MsgList } }] });
  // Without `MsgContent` the element is read from an empty record, which gives a bundle with no
  // messages.
  await ann.receive({ MsgBody: [{ MsgType: "KOVRelayElem" }] });
  const { data } = await ann.client.getMessageList({ conversationID: "C2Cbob" });
  const [madeUp, empty] = data.messageList.map(listOf);
  expect(madeUp).toMatchObject([{ from: "eve", messageBody: [] }, { messageBody: [] }]);
  expect(empty).toEqual([]);
});
