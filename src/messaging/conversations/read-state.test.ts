/*
 * Runs a logged-in client against a test server to check how read states travel. Reading here must
 * send the right position to the service and lower the counts only as far as the service agrees;
 * reading on another device arrives as a push and lowers them without a request. The last test
 * goes the other way and follows how far the peer has read the user's own messages. Every test
 * logs in anew, so counts and recorded requests never carry over.
 */
import { afterEach, beforeEach, expect, test } from "vitest";

import { ChatCore } from "../core/client-hub.ts";
import { EVENT, TYPES } from "../index.ts";
import { listedGroup, listedPeer, TestAccount } from "../testing/test-account.ts";

const READ_ONE_TO_ONE = "openim.msgreaded";
const READ_GROUP = "group_open_http_svc.msg_read_report";
const READ_ALL = "openim.read_all_unread_msg";
const CLEAR_MENTIONS = "openim.deletemsg";

const IN_CLUB = { ToGroupId: "club", GroupInfo: { GroupId: "club", GroupType: "Public" } };
const IN_TEAM = { ToGroupId: "team", GroupInfo: { GroupId: "team", GroupType: "Public" } };

let ann: TestAccount;

beforeEach(async () => {
  // The counts start at 0 for bob, 4 for the club and 2 for the team; the sums in the tests build
  // on these.
  ann = await TestAccount.logIn([
    listedPeer(),
    listedGroup({ UnreadMsgCount: 4 }),
    listedGroup({ ToAccount: "team", UnreadMsgCount: 2 }),
  ]);
});

afterEach(() => ann.end());

/**
 * Always in the order bob, club, team, which is how the triples below are to be read.
 */
const unreadCounts = () =>
  ["C2Cbob", "GROUPclub", "GROUPteam"].map((id) => ann.conversation(id).unreadCount);

/**
 * Gives undefined when no such request was made.
 */
const lastRequest = (command: string) => ann.server.requestsOf(command).at(-1)?.body;

/**
 * The random number 3 and the client sequence 4 identify the notice itself, while the parameter is
 * the sequence of the group message it points to.
 */
function mention(sequence: number): Promise<void> {
  const GroupAtTips = {
    From_Account: "cem",
    GroupId: "club",
    MsgSeq: sequence,
    GroupAtType: [1],
  };
  return ann.push({ Event: 12, GroupTips: [{ GroupAtTips, MsgRandom: 3, ClientSeq: 4 }] });
}

test("reading a conversation tells the service up to where", async () => {
  await ann.receive({ MsgTimeStamp: 120 });
  await ann.receive({ MsgTimeStamp: 130 });
  await ann.receive({ ...IN_CLUB, MsgSeq: 12 });
  // Two messages from bob make 2, one more in the club makes 4 + 1 = 5, and the team keeps its 2.
  expect(unreadCounts()).toEqual([2, 5, 2]);

  await ann.client.setMessageRead({ conversationID: "C2Cbob" });
  await ann.client.setMessageRead({ conversationID: "GROUPclub" });
  expect(unreadCounts()).toEqual([0, 0, 2]);
  // One report covers both messages, since it names the time of the newest, 130.
  expect(lastRequest(READ_ONE_TO_ONE)).toMatchObject({
    C2CMsgReaded: { C2CMsgReadedItem: [{ To_Account: "bob", LastedMsgTime: 130 }] },
  });
  expect(lastRequest(READ_GROUP)).toEqual({ GroupId: "club", MsgReadedSeq: 12 });
  // Only the team's 2 are left in the total.
  expect(ann.unreadTotals.at(-1)).toBe(2);

  // Bob's conversation has nothing unread any more and the other one doesn't exist, so neither
  // leads to a second report.
  await ann.client.setMessageRead({ conversationID: "C2Cbob" });
  await ann.client.setMessageRead({ conversationID: "C2Cnobody" });
  expect(ann.server.requestsOf(READ_ONE_TO_ONE)).toHaveLength(1);
});

test("what comes in the second of the report, but after it, stays unread", async () => {
  // The service confirms only the first message within second 120.
  const position = { From_Account: "bob", LastReadTime: 120, LastReadOrder: 1 };
  ann.server.answer(READ_ONE_TO_ONE, { UinPairReadArray: [position] });
  // Both messages share the second and differ in their order, so the one with order 2 lies after
  // the confirmed position and stays unread.
  for (const MsgOrder of [1, 2]) await ann.receive({ MsgTimeStamp: 120, MsgOrder });
  await ann.client.setMessageRead({ conversationID: "C2Cbob" });
  expect(unreadCounts()[0]).toBe(1);
});

test("a refused report leaves the conversation unread", async () => {
  ann.server.answer(READ_GROUP, { ErrorCode: 10007, ErrorInfo: "no member" });
  await expect(ann.client.setMessageRead({ conversationID: "GROUPclub" })).rejects.toMatchObject({
    name: "ChatError",
    code: 10007,
    message: expect.stringContaining("setMessageRead failed"),
  });
  // The club keeps its 4, because the count falls only once the service has accepted the report.
  expect(unreadCounts()).toEqual([0, 4, 2]);
});

test("whoever opens a group has seen its mentions", async () => {
  await mention(9);
  await ann.client.setMessageRead({ conversationID: "GROUPclub" });
  // The request that clears the mentions is waited for separately, as the answer to setMessageRead
  // doesn't promise that it has gone out.
  await ann.server.received(CLEAR_MENTIONS);
  // MsgSeq is the notice's own 4, not the 9 of the message that mentions the user.
  expect(lastRequest(CLEAR_MENTIONS)).toEqual({
    DelMsgList: [
      { From_Account: "cem", To_Account: "ann", GroupId: "club", MsgSeq: 4, MsgRandom: 3 },
    ],
  });
  await ann.settle();
  expect(ann.conversation("GROUPclub").groupAtInfoList).toEqual([]);
});

// Each row has the scope, the request expected for it and the counts left. Before the reading they
// are 1, 5 and 2. The club's position 12 comes from the message received in the test; the team
// gets none, so its 9 stems from the login.
test.each([
  [TYPES.READ_ALL_C2C_MSG, { C2CReadAllMsg: 1, GroupReadInfo: [] }, [0, 5, 2]],
  [
    TYPES.READ_ALL_GROUP_MSG,
    {
      C2CReadAllMsg: 0,
      GroupReadInfo: [
        { GroupId: "club", MsgSeq: 12 },
        { GroupId: "team", MsgSeq: 9 },
      ],
    },
    [1, 0, 0],
  ],
])("reading everything of the scope %s leaves the rest unread", async (scope, request, left) => {
  // The server repeats the groups it was sent, each with the code 0, and so accepts them all.
  ann.server.answer(READ_ALL, ({ body }) => ({
    C2CReadAllMsg: body.C2CReadAllMsg,
    GroupReadInfoArray: (body.GroupReadInfo as object[]).map((group) => ({ ...group, RetCode: 0 })),
  }));
  await ann.receive();
  await ann.receive({ ...IN_CLUB, MsgSeq: 12 });
  expect(await ann.client.setAllMessageRead({ scope })).toEqual({ code: 0 });
  expect(lastRequest(READ_ALL)).toEqual(request);
  expect(unreadCounts()).toEqual(left);
});

test("what is read on another device is read here", async () => {
  await ann.receive({ MsgTimeStamp: 120 });
  await ann.receive({ MsgTimeStamp: 130 });
  await ann.receive({ ...IN_CLUB, MsgSeq: 12 });
  await ann.receive({ ...IN_TEAM, MsgSeq: 12 });
  // The mention points to message 12, so reading the club up to 12 has to remove it too.
  await mention(12);
  await ann.push({
    C2cNotifyMsgArray: [
      { ReadC2cMsgNotify: { UinPairReadArray: [{ From_Account: "bob", LastReadTime: 120 }] } },
    ],
  });
  // Bob's message of 120 is read and the one of 130 is not, which leaves 1; the groups have 4 + 1
  // and 2 + 1.
  expect(unreadCounts()).toEqual([1, 5, 3]);

  const GroupReadInfoArray = [{ GroupId: "club", LastReadMsgSeq: 12 }];
  await ann.push({ Event: 5, GroupTips: [{ MsgBody: { GroupReadInfoArray } }] });
  expect(unreadCounts()).toEqual([1, 0, 3]);
  expect(ann.conversation("GROUPclub").groupAtInfoList).toEqual([]);

  // With C2CReadAllMsg at 0 only the listed group is read, and bob's message stays unread.
  await ann.push({
    C2CReadAllMsg: 0,
    GroupReadInfoArray: [{ GroupId: "team", LastReadMsgSeq: 12 }],
  });
  expect(unreadCounts()).toEqual([1, 0, 0]);
  // The reverse case: the flag alone clears the one-to-one conversations, with no group listed.
  await ann.push({ C2CReadAllMsg: 1, GroupReadInfoArray: [] });
  expect(unreadCounts()).toEqual([0, 0, 0]);
});

test("own messages show up to where the other one has read", async () => {
  const readTexts: string[][] = [];
  ann.client.on(EVENT.MESSAGE_READ_BY_PEER, ({ data }) =>
    readTexts.push(data.map(({ payload }) => (payload as { text: string }).text)),
  );
  // The server sets the time of each message, so the read times below can fall exactly on 200 and
  // 210.
  for (const MsgTime of [200, 210]) {
    ann.server.answer("openim.sendmsg", { MsgTime });
    const payload = { text: `at ${MsgTime}` };
    const options = { to: "bob", conversationType: "C2C", payload };
    await ann.client.sendMessage(ann.client.createTextMessage(options));
  }
  const readUpTo = (LastReadTime: number) =>
    ann.push({
      C2cNotifyMsgArray: [
        { C2cReadedReceipt: { To_Account: "bob", UinPairReadArray: [{ LastReadTime }] } },
      ],
    });

  // A message sent in the very second of the read time counts as read; the later one, which is the
  // last message, doesn't yet.
  await readUpTo(200);
  expect(ann.conversation("C2Cbob")).toMatchObject({
    peerReadTime: 200,
    lastMessage: { isPeerRead: false },
  });
  // The same receipt twice: the repeated one still raises the event, but with an empty list, as no
  // message is newly read.
  await readUpTo(210);
  await readUpTo(210);
  expect(ann.conversation("C2Cbob").lastMessage.isPeerRead).toBe(true);
  expect(readTexts).toEqual([["at 200"], ["at 210"], []]);
  // The stored messages must be marked as well, not just the copy shown as the last message.
  const held = ChatCore.message.messageDataHandler.getLocalMessageList("C2Cbob");
  expect(held.every(({ isPeerRead }) => isPeerRead)).toBe(true);
});
