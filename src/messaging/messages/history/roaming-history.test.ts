/*
 * Checks how MessageHistory turns a call for a page into requests and the answers into messages,
 * with no server involved. beforeEach fills the shared ChatCore with a real message factory, real
 * local message lists and a channel that notes each request body in `requests` and replies with
 * `answer`. That variable holds an object, a function of the request where replies must differ, or
 * an Error to be thrown. It is not reset between tests, unlike `requests` and `history`.
 */
import { beforeEach, expect, test } from "vitest";

import { ChatCore } from "../../core/client-hub.ts";
import type { C2cMessageRecord, GroupMessageRecord } from "../../protocol/index.ts";
import { ChatMessage } from "../chat-message.ts";
import { MessageDataHandler } from "../local-message-lists.ts";
import { MessageFactory } from "../message-factory.ts";
import { MessageHistory } from "./roaming-history.ts";

let requests: Record<string, unknown>[];
let answer: object | ((request: Record<string, unknown>) => object) | undefined;
let history: MessageHistory;

beforeEach(() => {
  requests = [];
  const write = () => {};
  ChatCore.ssoLog = { isDebugOn: () => false, debug: write, info: write, warn: write } as never;
  ChatCore.store.set("login", { userId: "me" });
  ChatCore.message = {
    messageFactory: new MessageFactory(),
    messageDataHandler: new MessageDataHandler(),
  } as never;
  ChatCore.channel = {
    sendPacket: async ({ body }: { body: Record<string, unknown> }) => {
      // Noted before the answer is worked out, so a request that fails is listed as well.
      requests.push(body);
      if (answer instanceof Error) throw answer;
      return typeof answer === "function" ? answer(body) : answer;
    },
  } as never;
  history = new MessageHistory();
  // The message store belongs to ChatCore and outlasts `history`, so it is emptied here; otherwise
  // a later test could find messages of an earlier one.
  return () => ChatCore.appStore.messageStore.getMessages().clear();
});

const body = [{ MsgType: "KOVTextElem", MsgContent: { Text: "hi" } }];

function record(number: number): C2cMessageRecord {
  return {
    From_Account: "bob",
    To_Account: "me",
    TinyId: "13",
    MsgBody: body,
    From_AccountNick: "Bob",
    From_AccountHeadurl: "",
    MsgSeq: number,
    MsgRandom: number,
    MsgClientTime: number,
    MsgTimeStamp: number,
  };
}

/**
 * The given fields come last and replace those of the plain record, which is how a test gets a tip
 * or a placeholder.
 */
function groupRecord(number: number, fields: Partial<GroupMessageRecord> = {}) {
  return { ...record(number), ToGroupId: "g", GroupInfo: { GroupId: "g" }, ...fields };
}

const numbersOf = (messages: readonly ChatMessage[] = []) =>
  messages.map(({ sequence }) => sequence);

test("scrolling back goes on where the last page ended, whatever was fetched in between", async () => {
  const page = { conversationID: "C2Cbob", count: 20 };
  answer = { MsgList: [record(5), record(6)], MsgKey: "5_5_5", LastMsgTime: 5, Complete: 0 };
  const first = await history.getC2CRoamingMessagesByAnchor(page);
  expect(first).toMatchObject({ nextReqMessageIDFromServer: "13-5-5", lastMessageTime: 5 });
  expect(numbersOf(first?.messageList)).toEqual([5, 6]);

  // The two pages from a time on bring another key and Complete 1. Neither may replace the kept
  // key "5_5_5" or mark the history as completed.
  answer = { MsgList: [], MsgKey: "1_1_1", LastMsgTime: 1, Complete: 1 };
  await history.getC2CRoamingMessagesByAnchor({ ...page, time: 2 });
  await history.getC2CRoamingMessagesByAnchor({ ...page, time: 5, direction: 1 });
  expect(history.isHistoryMessageFetchCompleted("C2Cbob")).toBe(false);
  const messageID = "13-5-5";
  // This call names the message where the first page ended, so it goes on with that page's key,
  // and shouldMarkCompleted lets its Complete count.
  await history.getC2CRoamingMessagesByAnchor({ ...page, messageID, shouldMarkCompleted: true });
  expect(history.isHistoryMessageFetchCompleted("C2Cbob")).toBe(true);
  expect(requests).toMatchObject([
    { Peer_Account: "bob", MaxCnt: 20, LastMsgTime: 0, MsgKey: "", GetDirection: 0 },
    { LastMsgTime: 2, MsgKey: "" },
    { LastMsgTime: 5, MsgKey: "", GetDirection: 1 },
    { LastMsgTime: 5, MsgKey: "5_5_5", GetDirection: 0 },
  ]);
});

test.each([
  { direction: 0, first: 1, last: 55 },
  { direction: 1, first: 6, last: 65 },
] as const)("a page from a time on gets beyond its second: $direction", async (expected) => {
  const { direction, first, last } = expected;
  // Those from 6 to 55 are of the second 7; the service's keys are their numbers.
  const messages = Array.from({ length: 70 }, (_, index) => ({
    ...record(index + 1),
    MsgTimeStamp: index < 5 ? 6 : index < 55 ? 7 : 8,
  }));
  // The key decides once there is one, and the message it names is left out; the time matters for
  // the first request alone. The far end of the page supplies the next key.
  answer = ({ MsgKey, MaxCnt }) => {
    const rest = messages.filter(({ MsgSeq, MsgTimeStamp: time }) => {
      if (MsgKey !== "") return direction ? MsgSeq > Number(MsgKey) : MsgSeq < Number(MsgKey);
      return direction ? time >= 7 : time <= 7;
    });
    const MsgList = direction ? rest.slice(0, Number(MaxCnt)) : rest.slice(-Number(MaxCnt));
    const farthest = MsgList.at(direction ? -1 : 0)!;
    const { MsgSeq, MsgTimeStamp: LastMsgTime } = farthest;
    return { MsgList, Complete: 0, MsgKey: String(MsgSeq), LastMsgTime };
  };
  const request = { conversationID: "C2Cbob", count: 20, time: 7, direction };
  const page = await history.getC2CRoamingMessagesByAnchor(request);
  // Second 7 holds 50 messages, more than two pages of 20. Going back, the pages are 36 to 55, 16
  // to 35 and 1 to 15, and the last one reaches second 6. Going forward they are 6 to 25, 26 to 45
  // and 46 to 65, ending in second 8. Stopping earlier would leave a caller who goes on by time
  // stuck in second 7.
  const numbers = Array.from({ length: last - first + 1 }, (_, index) => first + index);
  expect(numbersOf(page?.messageList)).toEqual(numbers);
});

test("without a last page it goes on from the message itself", async () => {
  // Client time and time differ on purpose of the check: the request must carry 8, the message's
  // time, and not the 7 in its ID.
  const options = { from: "bob", to: "me", tinyID: "13", clientTime: 7, random: 7, time: 8 };
  // The message has to be held, because its ID alone does not contain the time 8.
  ChatCore.message.messageDataHandler.storeConversationMessage(new ChatMessage(options));
  await history.getC2CRoamingMessagesByAnchor({
    conversationID: "C2Cbob",
    count: 20,
    messageID: "13-7-7",
  });
  expect(requests).toMatchObject([{ LastMsgTime: 8, MsgKey: "" }]);
});

test("group pages hold what can be shown, and tips also as they came", async () => {
  const tip = groupRecord(3, {
    Event: 4,
    From_Account: "@KOV#SYSTEM",
    MsgBody: { OpType: 1 },
  });
  // The answer runs from newest to oldest, with a null and a placeholder in between. Both are
  // dropped and the rest is turned round to 2, 3, 5.
  answer = {
    RspMsgList: [groupRecord(5), null, groupRecord(4, { IsPlaceMsg: 1 }), tip, groupRecord(2)],
    IsFinished: 2,
    NextReqMsgSeq: 1,
  };
  ChatCore.message.messageFactory.registerElementClass(
    "KOVGroupTipElem",
    class {
      static parseServerPushElement() {
        // The tip's nick has to come from this member list, as its record carries the nick "Bob".
        const memberList = [{ userID: "eve", nick: "Newcomer" }];
        return { type: "KOVGroupTipElem", content: { operationType: 1, memberList } };
      }
    } as never,
  );
  const page = await history.getGroupRoamingMessagesByAnchor({
    conversationID: "GROUPg",
    count: 20,
    sequence: 5,
    shouldMarkCompleted: true,
  });
  expect(page).toMatchObject({
    messageList: [{ sequence: 2 }, { type: "KOVGroupTipElem", nick: "Newcomer" }, { sequence: 5 }],
    serverGroupTipList: [tip],
    nextReqMessageIDFromServer: 1,
    hasNoMoreHistoryMessage: true,
  });
  expect(history.isHistoryMessageFetchCompleted("GROUPg")).toBe(true);
  expect(requests).toMatchObject([{ GroupId: "g", ReqMsgSeq: 5, ReqMsgNumber: 20 }]);
});

// Sequences that the service reports as invisible count towards the result too: with 99 as the
// newest record it is false, and with 100 and 101 invisible it is true.
test.each([
  { newest: 120, invisible: [], reached: true },
  { newest: 99, invisible: [], reached: false },
  { newest: 99, invisible: [100, 101], reached: true },
])("towards newer group messages, $newest and $invisible: $reached", async (row) => {
  answer = {
    RspMsgList: [groupRecord(row.newest)],
    IsFinished: 1,
    NextReqMsgSeq: 0,
    InvisibleMsgSeq: row.invisible,
  };
  const page = await history.getGroupRoamingMessagesByAnchor({
    conversationID: "GROUPg",
    count: 20,
    sequence: 100,
    direction: 1,
  });
  expect(page?.hasNoMoreHistoryMessage).toBe(row.reached);
  // The service counts downwards from ReqMsgSeq, so 20 messages from 100 upwards are asked for at
  // 100 + 20 - 1 = 119.
  expect(requests).toMatchObject([{ ReqMsgSeq: 119 }]);
});

test("a page towards newer group messages is whole, however long its messages are", async () => {
  // Two at a time are all that the service puts into an answer.
  answer = ({ ReqMsgSeq, ReqMsgNumber }) => {
    const count = Math.min(Number(ReqMsgNumber), 2);
    const numbers = Array.from({ length: count }, (_, index) => Number(ReqMsgSeq) - index);
    return {
      RspMsgList: numbers.map((number) => groupRecord(number)),
      IsFinished: 1,
      NextReqMsgSeq: Number(ReqMsgSeq) - count,
    };
  };
  const page = await history.getGroupRoamingMessagesByAnchor({
    conversationID: "GROUPg",
    count: 5,
    sequence: 100,
    direction: 1,
  });
  // The request starts at the top, 104, and the answers bring 104 and 103, then 102 and 101, then
  // 100. Ending after the first answer would lose the messages next to the starting point.
  expect(numbersOf(page?.messageList)).toEqual([100, 101, 102, 103, 104]);
});

test("a refused group page is told with the service's code", async () => {
  // As an Error, this is thrown by the channel. Its errorCode and errorInfo must reach the caller
  // as code and errorMessage.
  answer = Object.assign(new Error(), { errorCode: 10007, errorInfo: "no member" });
  const page = history.getGroupRoamingMessagesByAnchor({ conversationID: "GROUPg", count: 20 });
  await expect(page).rejects.toMatchObject({ code: 10007, errorMessage: "no member" });
});
