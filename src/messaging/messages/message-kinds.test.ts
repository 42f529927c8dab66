/*
 * Exercises message kinds beyond plain text, such as stickers, places, mentions, forwards and
 * quotes, through a client that uses the `MessageEnhancer` plug-in. Each test gets a newly
 * logged-in account in `ann`, which is ended after the test. Most tests create a message, send it
 * and compare the body that reached the account's test server with what the application passed in.
 * Others give the server a different answer first, or check that bad input is refused at the call
 * that creates the message.
 */
import { afterEach, beforeEach, expect, test } from "vitest";

import { TestAccount } from "../testing/test-account.ts";
import { MessageEnhancer, TYPES } from "../index.ts";
import type { ChatMessage } from "./chat-message.ts";

let ann: TestAccount;

beforeEach(async () => {
  ann = await TestAccount.logIn();
  ann.client.use(MessageEnhancer);
});

afterEach(() => ann.end());

const toBob = { to: "bob", conversationType: TYPES.CONV_C2C };

/**
 * Looks only at `openim.sendmsg`, the command for one-to-one messages, so a message for a group
 * would not be found here. `at(-1)` takes the newest request, as a test may send several.
 */
async function sentBody(message: ChatMessage) {
  await ann.client.sendMessage(message);
  return ann.server.requestsOf("openim.sendmsg").at(-1)!.body;
}

test("stickers and places travel as such", async () => {
  const sticker = ann.client.createFaceMessage({ ...toBob, payload: { index: 1, data: "x" } });
  expect(sticker).toMatchObject({ type: "KOVFaceElem", payload: { index: 1, data: "x" } });
  expect(await sentBody(sticker)).toMatchObject({
    MsgBody: [{ MsgType: "KOVFaceElem", MsgContent: { Index: 1, Data: "x" } }],
  });
  // The missing `data` does not stop the creation. It shows only when the message is sent, as a
  // rejected promise and not as a throw.
  const broken = ann.client.createFaceMessage({ ...toBob, payload: { index: 1 } as never });
  await expect(ann.client.sendMessage(broken)).rejects.toMatchObject({
    errorMessage: "content is invalid",
  });

  const payload = { description: "d", longitude: 1.5, latitude: 2.5 };
  const place = ann.client.createLocationMessage({ ...toBob, payload });
  const MsgBody = [
    { MsgType: "KOVLocationElem", MsgContent: { Desc: "d", Longitude: 1.5, Latitude: 2.5 } },
  ];
  expect(await sentBody(place)).toMatchObject({ MsgBody });
  // The body that was just sent comes back as a received message, which checks the field names in
  // both directions: `description` leaves as `Desc` and must arrive as `description` again.
  await ann.receive({ MsgBody });
  const { data } = await ann.client.getMessageList({ conversationID: "C2Cbob" });
  expect(data.messageList.at(-1)).toMatchObject({ type: "KOVLocationElem", payload });
});

test("a text names those whom it mentions", () => {
  // A user's entry has flag 0 and the account, while the one for everybody has flag 1 and no
  // account.
  const payload = { text: "hi", atUserList: ["u1", TYPES.MSG_AT_ALL] };
  const options = { to: "club", conversationType: TYPES.CONV_GROUP, payload };
  expect(ann.client.createTextAtMessage(options)).toMatchObject({
    payload: { text: "hi" },
    atUserList: payload.atUserList,
    _groupAtInfoList: [{ GroupAtAllFlag: 0, GroupAt_Account: "u1" }, { GroupAtAllFlag: 1 }],
  });
});

test("a forwarded message is a copy of the first element, sent as a forward", async () => {
  const original = ann.client.createTextMessage({ ...toBob, payload: { text: "hi" } });
  const forward = ann.client.createForwardMessage({ ...toBob, payload: original });
  // If both messages shared one payload object, this change would also alter the original.
  (forward.payload as { text: string }).text = "changed";
  expect(original.payload).toEqual({ text: "hi" });
  expect(await sentBody(forward)).toMatchObject({
    IsRelayMsg: 1,
    MsgBody: [{ MsgContent: { Text: "changed" } }],
  });

  // The first payload has a type but no `getElements`; the second has an element, but its type
  // can't be forwarded.
  const refusals: [object, number][] = [
    [{ type: "KOVTextElem" }, 2454],
    [{ type: "KOVGroupTipElem", getElements: () => [{}] }, 2453],
  ];
  for (const [payload, code] of refusals) {
    const options = { ...toBob, payload: payload as ChatMessage };
    expect(() => ann.client.createForwardMessage(options)).toThrow(
      expect.objectContaining({ code }),
    );
  }
});

test("what is missing or of the wrong kind is refused at the call", () => {
  const { client } = ann;
  // Here `longitude` is a string and `description` is missing. The call that adds a description
  // gets as far as the longitude, while the one without it is refused for the description, which
  // is therefore checked first.
  const place = { longitude: "1", latitude: 2 } as never;
  const calls: [() => unknown, string][] = [
    [
      () =>
        client.createForwardMessage({ ...toBob, conversationType: "TOPIC", payload: {} as never }),
      "conversationType is invalid.",
    ],
    [
      () =>
        client.createLocationMessage({
          ...toBob,
          payload: { ...(place as object), description: "x" } as never,
        }),
      "payload.longitude must be a number.",
    ],
    [
      () => client.createLocationMessage({ ...toBob, payload: place }),
      "payload.description must be a string.",
    ],
    [
      () =>
        client.createTextAtMessage({ ...toBob, payload: { text: "", atUserList: "u1" as never } }),
      "payload.text is invalid.",
    ],
  ];
  for (const [call, text] of calls) expect(call).toThrow(text);
});

test("a message that failed is sent again", async () => {
  // The same message meets two answers: the refusal makes the first try fail, then the new answer
  // lets `resendMessage` succeed and gives the message its time, 5.
  ann.server.answer("openim.sendmsg", { ErrorCode: 20006, ErrorInfo: "no" });
  const message = ann.client.createTextMessage({ ...toBob, payload: { text: "hi" } });
  await expect(ann.client.sendMessage(message)).rejects.toMatchObject({ code: 20006 });
  ann.server.answer("openim.sendmsg", { MsgTime: 5, MsgSeq: 1 });
  await ann.client.resendMessage(message);
  expect(message).toMatchObject({ status: "success", isResend: true, time: 5 });
});

test("a message at hand is found by its ID and can be quoted", async () => {
  await ann.receive();
  const quoted = ann.client.findMessage("1442-1001-1")!;
  const message = ann.client.createTextMessage({ ...toBob, payload: { text: "hi" } });
  // `toBe` matters: the quote is put on the message that was passed in, and no copy is made.
  expect(ann.client.createQuoteMessage(message, quoted)).toBe(message);
  expect(message.quoteInfo).toEqual({
    msgID: "1442-1001-1",
    messageTime: 1001,
    messageSequence: 1,
  });
  expect(ann.client.findMessage("1442-1001-2")).toBeNull();
});
