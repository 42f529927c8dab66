/*
 * Checks read receipts from both sides: what a reader sends out, and what a sender learns by push
 * or by asking. Each test starts with a new login as `ann`, with `MessageEnhancer` in use and a
 * listener that gathers the receipts it hears in `told`. The tests compare the recorded requests,
 * the message objects and `told`, because a push has to change the message and reach the listener
 * alike.
 */
import { afterEach, beforeEach, expect, test } from "vitest";

import { TestAccount } from "../testing/test-account.ts";
import { EVENT, MessageEnhancer, TYPES } from "../index.ts";

const TO_PEER = "openim.c2c_msg_read_receipt";
const NUMBERS = "group_open_http_svc.get_group_msg_receipt";
const MEMBERS = "group_open_http_svc.get_group_msg_receipt_detail";

let ann: TestAccount;
/**
 * The listener pushes into this one array, so it is emptied before each test and not replaced.
 */
const told: unknown[] = [];

beforeEach(async () => {
  ann = await TestAccount.logIn();
  ann.client.use(MessageEnhancer);
  ann.server.answer(TO_PEER, {});
  told.length = 0;
  // One event can carry several receipts, which are spread so that `told` is a flat list.
  ann.client.on(EVENT.MESSAGE_READ_RECEIPT_RECEIVED, ({ data }) => told.push(...data));
});

afterEach(() => ann.end());

/** A message of ann's own that wants receipts. */
async function send(conversationType: "C2C" | "GROUP") {
  // Sequence 8 is what the group message gets, and the answer with the numbers further down finds
  // the message by it.
  ann.server.answer("group_open_http_svc.send_group_msg", { MsgTime: 5, MsgSeq: 8 });
  const message = ann.client.createTextMessage({
    to: conversationType === TYPES.CONV_C2C ? "bob" : "club",
    conversationType,
    payload: { text: "hi" },
    needReadReceipt: true,
  });
  ann.server.answer("group_open_http_svc.get_group_self_member_info", {
    GroupInfo: [{ GroupId: "club", Type: "Public", ErrorCode: 0 }],
  });
  await ann.client.sendMessage(message);
  // A pushed receipt names its message by these fields, from which `messageIDOf` makes the ID to
  // look up.
  const identity = {
    TinyId: message.senderTinyID,
    MsgClientTime: message.clientTime,
    MsgRandom: message.random,
  };
  return { message, identity };
}

test("a reader confirms the messages whose senders wait for it", async () => {
  // Two messages arrive but just the first wants a receipt, so the request lists that one alone.
  await ann.receive({ IsNeedReadReceipt: 1 });
  await ann.receive();
  const { data } = await ann.client.getMessageList({ conversationID: "C2Cbob" });
  await ann.client.sendMessageReadReceipt(data.messageList);
  expect(ann.server.requestsOf(TO_PEER)[0].body).toMatchObject({
    Peer_Account: "bob",
    C2CMsgInfo: [{ From_Account: "bob", To_Account: "ann", MsgSeq: 1, MsgTime: 1001 }],
  });

  // An own message is filtered out although it wants receipts. The call fails with 2114, and the
  // number of requests stays at 1.
  const { message } = await send(TYPES.CONV_C2C);
  await expect(ann.client.sendMessageReadReceipt([message])).rejects.toMatchObject({ code: 2114 });
  expect(ann.server.requestsOf(TO_PEER)).toHaveLength(1);
});

test("a sender hears once that the peer has read", async () => {
  const { message, identity } = await send(TYPES.CONV_C2C);
  const read = (PeerReadTime: number) =>
    ann.push({ C2cMsgInfo: [identity], PeerReadTime, Peer_Account: "bob" });
  // The first push sets `isPeerRead` with time 70. The second finds it set and is passed over, so
  // 80 appears neither in the message nor in `told`.
  await read(70);
  await read(80);
  const news = { isPeerRead: true, timestamp: 70 };
  expect(message.readReceiptInfo).toMatchObject(news);
  expect(told).toEqual([{ userID: "bob", messageID: message.ID, ...news }]);
});

test("a sender hears how many of a group have read, and can ask for numbers and names", async () => {
  const { message, identity } = await send(TYPES.CONV_GROUP);
  const tip = (receipt: object) => ({
    GroupInfo: { GroupId: "club" },
    MsgBody: { GroupMsgReceiptList: [receipt] },
  });
  // No message has the random number -1, so this receipt is skipped and `told` gets one entry from
  // the two tips.
  const unknown = { ...identity, MsgRandom: -1, ReadNum: 1, UnreadNum: 1 };
  const GroupTips = [tip({ ...identity, ReadNum: 1, UnreadNum: 4 }), tip(unknown)];
  await ann.push({ Event: 5, GroupTips });
  const numbers = { readCount: 1, unreadCount: 4 };
  expect(told).toEqual([{ groupID: "club", messageID: message.ID, ...numbers }]);
  expect(message.readReceiptInfo).toMatchObject(numbers);

  // Both entries are for sequence 8. The one with code 10 must be passed over, or its zeros would
  // replace 2 and 3.
  const GroupMsgReceiptList = [
    { Code: 0, MsgSeq: 8, ReadNum: 2, UnreadNum: 3 },
    { Code: 10, MsgSeq: 8, ReadNum: 0, UnreadNum: 0 },
  ];
  ann.server.answer(NUMBERS, { GroupMsgReceiptList });
  await ann.client.getMessageReadReceiptList([message]);
  expect(message.readReceiptInfo).toMatchObject({ readCount: 2, unreadCount: 3 });

  ann.server.answer(MEMBERS, { Cursor: "", IsFinish: 1, UnreadList: [{ Unread_Account: "cem" }] });
  const { data } = await ann.client.getGroupMessageReadMemberList({
    message,
    filter: 1,
    count: 150,
  });
  expect(data).toMatchObject({ isCompleted: true, readUserIDList: [], unreadUserIDList: ["cem"] });
  expect(ann.server.requestsOf(MEMBERS)[0].body).toMatchObject({ GroupId: "club", Num: 100 });
});
