/*
 * Runs a chat client against a scripted server and checks which messages its history calls return,
 * which it holds and which it announces, in plain paging and after interruptions. `server` serves
 * the whole file, while beforeEach logs in a new client, empties `heard` and sets messageCount
 * back to 45. The usual history answers work out their pages from messageCount when a request
 * arrives, so a test has messages missed by calling loseConnection, raising messageCount and then
 * calling comeBack. Answers are not registered anew before a test, which is why several tests put
 * answerGroupHistory back after replacing it.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from "vitest";

import { type ChatInstance, type ChatMessage, Conversation, create, EVENT } from "../../index.ts";
import { type ReceivedRequest, ScriptedServer } from "../../testing/index.ts";
import { ChatCore } from "../../core/client-hub.ts";
import { InnerEvent } from "../../core/events/event-names.ts";
import { WorkflowManager } from "../../core/workflows/workflow-manager.ts";

const GROUP_HISTORY = "group_open_http_svc.group_msg_get";
const C2C_HISTORY = "openim.getroammsg";

let server: ScriptedServer;
let client: ChatInstance;
let heard: ChatMessage[];
/** How many messages the group and the chat with bob have at the service, numbered and timed from 1 on. */
let messageCount: number;

beforeAll(async () => {
  server = await ScriptedServer.start();
  server.answer(GROUP_HISTORY, answerGroupHistory);
  server.answer(C2C_HISTORY, ({ body }) => {
    const count = Number(body.MaxCnt);
    // A LastMsgTime of 0 stands for the newest message, hence || rather than ??.
    const time = Number(body.LastMsgTime) || messageCount;
    const isNewer = body.GetDirection === 1;
    // Without a key the page includes the message at that time; with one it starts next to it.
    // After the page 26 to 45, time 26 with its key gives 25, so the next page is 6 to 25.
    const first = body.MsgKey ? time + (isNewer ? 1 : -1) : time;
    const [oldest, newest] = isNewer
      ? [first, Math.min(messageCount, first + count - 1)]
      : [Math.max(1, first - count + 1), first];
    // The far end of a page is where the next one goes on: 26 for the page 26 to 45. With
    // messageCount 0 the range is 1 to 0, which makes the list empty, and Complete is still 1.
    const farthest = isNewer ? newest : oldest;
    return {
      MsgList: numbers(oldest, newest).map(record),
      Complete: farthest === (isNewer ? messageCount : 1) ? 1 : 0,
      MsgKey: `key${farthest}`,
      LastMsgTime: farthest,
    };
  });
});
afterAll(() => server.close());

beforeEach(async () => {
  messageCount = 45;
  heard = [];
  client = create({ SDKAppID: 1600000001, proxyServer: server.address })!;
  client.setLogLevel(4);
  client.use(Conversation);
  client.on(EVENT.MESSAGE_RECEIVED, ({ data }) => heard.push(...data));
  await client.login({ userID: "me", userSig: "signature" });
  await vi.waitFor(() => expect(client.isReady()).toBe(true));
  // Drops the requests made up to here by the login, so that counts such as the three pages below
  // cover what the test itself asked for.
  server.requests.length = 0;
  // Vitest calls a function that beforeEach returns once the test is over, so a client is gone
  // before the next one is created.
  return async () => {
    await client.destroy();
    ChatCore.notificationCenter.rest();
  };
});

/**
 * ReqMsgSeq is part of the page it asks for, and the records go out newest first. With 45 messages
 * and a ReqMsgNumber of 20, a request without ReqMsgSeq gets 45 down to 26 and a NextReqMsgSeq of
 * 25. A ReqMsgSeq beyond messageCount is cut down to it.
 */
function answerGroupHistory({ body }: ReceivedRequest) {
  const newest = Math.min(Number(body.ReqMsgSeq ?? messageCount), messageCount);
  const oldest = Math.max(1, newest - Number(body.ReqMsgNumber) + 1);
  const RspMsgList = numbers(oldest, newest).map(groupRecord).reverse();
  return { RspMsgList, NextReqMsgSeq: oldest - 1, IsFinished: oldest === 1 ? 2 : 1 };
}

/**
 * Both ends are included. A last number below the first gives an empty list, as an empty chat
 * needs.
 */
function numbers(first: number, last: number): number[] {
  return Array.from({ length: Math.max(0, last - first + 1) }, (_, index) => first + index);
}

const numbersOf = (messages: readonly ChatMessage[]) => messages.map(({ sequence }) => sequence);

/**
 * One number serves as sequence, random number and both times. Tests can therefore compare
 * sequences even where the client goes by time, and message 44 gets the ID "13-44-44".
 */
function record(number: number) {
  return {
    From_Account: "bob",
    To_Account: "me",
    From_AccountNick: "Bob",
    From_AccountHeadurl: "",
    TinyId: "13",
    MsgSeq: number,
    MsgRandom: number,
    MsgClientTime: number,
    MsgTimeStamp: number,
    MsgBody: [{ MsgType: "KOVTextElem", MsgContent: { Text: `text ${number}` } }],
  };
}

function groupRecord(number: number) {
  const GroupInfo = { GroupId: "g", GroupType: "Public" };
  return { ...record(number), ToGroupId: "g", ClientSeq: number, GroupInfo };
}

/**
 * Pushes the messages one by one and waits until the last event carries the number just pushed, so
 * the order of arrival is fixed.
 */
async function receive(conversationID: string, ...messageNumbers: number[]): Promise<void> {
  for (const number of messageNumbers) {
    const isGroup = conversationID === "GROUPg";
    server.pushItem(
      isGroup ? { GroupMsgArray: [groupRecord(number)] } : { C2cMsgArray: [record(number)] },
    );
    await vi.waitFor(() => expect(heard.at(-1)?.sequence).toBe(number));
  }
  // Empties the whole list, whatever the conversation, so later checks of `heard` see just what
  // was announced afterwards.
  heard.length = 0;
}

/**
 * Group requests name their starting point by sequence and C2C requests by time; both are the
 * message's number here.
 */
const anchorsOf = (requests: readonly ReceivedRequest[]) =>
  requests.map(({ body }) => body.ReqMsgSeq ?? body.LastMsgTime);

test.each([
  { conversationID: "GROUPg", command: GROUP_HISTORY },
  { conversationID: "C2Cbob", command: C2C_HISTORY },
])("pages of $conversationID follow on one another down to the first message", async (row) => {
  const { conversationID, command } = row;
  // The loop pushes a page after its body has run, so the page that turns isCompleted true is
  // still collected. The first round merely pushes 26 to 45, the second fetches 6 to 25, and the
  // third fetches 1 to 5 and ends the loop. The first page must not be complete yet, or nothing
  // would be collected.
  const readAll = async () => {
    const pages: number[][] = [];
    let page = (await client.getMessageList({ conversationID })).data;
    for (; !page.isCompleted; pages.push(numbersOf(page.messageList))) {
      if (pages.length > 0) {
        const { nextReqMessageID } = page;
        page = (await client.getMessageList({ conversationID, nextReqMessageID })).data;
      }
    }
    return pages;
  };
  const pages = [numbers(26, 45), numbers(6, 25), numbers(1, 5)];
  expect(await readAll()).toEqual(pages);
  expect(server.requestsOf(command)).toHaveLength(3);
  // The second reading finds the same page limits while the count of requests stays at three, so
  // it is answered from the held messages.
  expect(await readAll()).toEqual(pages);
  expect(server.requestsOf(command)).toHaveLength(3);
});

test("a jump to old messages changes nothing about scrolling back", async () => {
  const conversationID = "C2Cbob";
  const first = (await client.getMessageList({ conversationID })).data;
  // The page includes the message at the given time, and the time to go on from, 5, lies just
  // before its oldest message.
  const jump = (await client.getMessageListHopping({ conversationID, time: 10, count: 5 })).data;
  expect(numbersOf(jump.messageList)).toEqual(numbers(6, 10));
  expect(jump).toMatchObject({ isCompleted: false, nextMessageTime: 5 });

  const { nextReqMessageID } = first;
  // Had the jump moved the place where scrolling back goes on, this page would not start at 25,
  // right below the first page.
  const second = (await client.getMessageList({ conversationID, nextReqMessageID })).data;
  expect(numbersOf(second.messageList)).toEqual(numbers(6, 25));
});

test("pages around a message of a group lead to the newest one", async () => {
  const hop = async (sequence: number) => {
    const options = { conversationID: "GROUPg", sequence, direction: 1, count: 50 };
    const { messageList, ...page } = (await client.getMessageListHopping(options)).data;
    return { ...page, numbers: numbersOf(messageList) };
  };
  // Although 50 are asked for, the page ends after 20 messages, and nextMessageSeq names the first
  // one not yet seen.
  expect(await hop(25)).toEqual({
    numbers: numbers(25, 44),
    isCompleted: false,
    nextMessageSeq: 45,
  });
  // Reaching message 45 does not complete the walk; the empty page after it does.
  expect(await hop(45)).toEqual({ numbers: [45], isCompleted: false, nextMessageSeq: 46 });
  expect(await hop(46)).toEqual({ numbers: [], isCompleted: true, nextMessageSeq: "" });
  const wrong = client.getMessageListHopping({ conversationID: "GROUPg", direction: 2 });
  await expect(wrong).rejects.toThrow("direction must be 0 or 1");
});

test("of a group that the user has lost, what is held is the whole chat", async () => {
  await receive("GROUPg", 44, 45);
  // The refusal must not reject the call: the two held messages are returned as a complete chat
  // with nothing to go on to.
  server.answer(GROUP_HISTORY, { ErrorCode: 10007 });
  const { data } = await client.getMessageList({ conversationID: "GROUPg" });
  server.answer(GROUP_HISTORY, answerGroupHistory);
  expect(numbersOf(data.messageList)).toEqual([44, 45]);
  expect(data).toMatchObject({ isCompleted: true, nextReqMessageID: "" });
});

test("a group page can begin at the ID of a message", async () => {
  await receive("GROUPg", 44, 45);
  const options = { conversationID: "GROUPg", nextReqMessageID: "13-44-44" };
  const { messageList } = (await client.getMessageList(options)).data;
  // The request starts at 44 and its 20 messages are 25 to 44. The anchor itself is left out of
  // the page, which leaves 19.
  expect(numbersOf(messageList)).toEqual(numbers(25, 43));
  expect(anchorsOf(server.requestsOf(GROUP_HISTORY))).toEqual([44]);
});

test("a cleared history is asked for anew", async () => {
  await receive("C2Cbob", 45);
  await client.getMessageList({ conversationID: "C2Cbob" });
  await client.clearHistoryMessage("C2Cbob");
  expect(server.requestsOf("recentcontact.clear_msg")[0].body).toMatchObject({
    Type: 1,
    To_Account: "bob",
  });
  const { data } = await client.getConversationList();
  // Clearing empties the preview text but keeps the time of the last message in the conversation.
  expect(data.conversationList[0].lastMessage).toMatchObject({ lastTime: 45, messageForShow: "" });
  await client.getMessageList({ conversationID: "C2Cbob" });
  // Both requests start from the newest message. If the place reached before the clearing were
  // kept, the second would name a later anchor than 0.
  expect(anchorsOf(server.requestsOf(C2C_HISTORY))).toEqual([0, 0]);
  await expect(client.clearHistoryMessage("C2Cnobody")).rejects.toMatchObject({ code: 2500 });
});

test("own messages show whether the peer has read them", async () => {
  server.answer("openim.get_peer_read_time", { ReadTime: [2] });
  // Swapping the two accounts makes the message an outgoing one in the same chat with bob.
  const own = (number: number) => ({ ...record(number), From_Account: "me", To_Account: "bob" });
  for (const number of [1, 2, 3]) server.pushItem({ C2cMsgArray: [own(number)] });
  await vi.waitFor(() => expect(heard).toHaveLength(3));
  const read: number[] = [];
  client.on(EVENT.MESSAGE_READ_BY_PEER, ({ data }) => read.push(...numbersOf(data)));
  // With nothing at the service, the page consists of the three pushed messages alone, without
  // bob's records from 1 to 45. The read time of 2 then covers messages 1 and 2 but not 3.
  messageCount = 0;
  const { messageList } = (await client.getMessageList({ conversationID: "C2Cbob" })).data;
  expect(messageList.map(({ isPeerRead }) => isPeerRead)).toEqual([true, true, false]);
  expect(read).toEqual([1, 2]);
});

test("a chat that is held here opens without an answer from the service", async () => {
  messageCount = 1;
  const conversationID = "C2Cbob";
  const first = await client.getMessageList({ conversationID });
  await receive(conversationID, 2);

  // This promise does not settle, so getMessageList would hang if it waited for the read time.
  // Message 2 can come only from the held ones, as messageCount is still 1.
  server.answer("openim.get_peer_read_time", () => new Promise(() => {}));
  const again = await client.getMessageList({ conversationID });
  server.answer("openim.get_peer_read_time", {});
  expect([first, again].map(({ data }) => numbersOf(data.messageList))).toEqual([[1], [1, 2]]);
});

/** What follows on a lost connection, without the loss and the login. */
async function comeBack(): Promise<void> {
  // Both conversations report messageCount as their newest message, so what was missed reaches
  // from the newest held message up to it.
  const item = { MsgTimeStamp: messageCount, MsgSeq: messageCount };
  server.answer("recentcontact.page_get", {
    CompleteFlag: 1,
    SessionItem: [
      { ...item, Type: 1, To_Account: "bob" },
      { ...item, Type: 2, ToAccount: "g", GroupType: "Public" },
    ],
  });
  // The tests look at the lists right after this, so the promise must not resolve before the
  // missed messages have been handled.
  await WorkflowManager.getInstance().executeWorkflow("sync-server-info-after-re-online", {});
}

/**
 * Just the event is sent. The connection to the scripted server stays, so pushes still reach the
 * client afterwards.
 */
const loseConnection = () =>
  ChatCore.notificationCenter.emitInnerEvent(InnerEvent.SOCKET_DISCONNECTED);
const heardNumbers = (conversationID: string) =>
  numbersOf(heard.filter((message) => message.conversationID === conversationID));
/**
 * Reads the local list directly, because getMessageList could fetch pages and so hide what the
 * recovery has left.
 */
const heldNumbers = (conversationID: string) =>
  numbersOf(ChatCore.message.messageDataHandler.getLocalMessageList(conversationID));

test("what was missed is fetched, told once, and stands in front of what comes meanwhile", async () => {
  await receive("GROUPg", 45);
  await receive("C2Cbob", 45);
  loseConnection();
  messageCount = 70;
  server.pushItem({ C2cMsgArray: [record(70)] });
  await receive("GROUPg", 70);
  // The gap is still open when the connection is lost again.
  loseConnection();
  // The recovery has to start from 45. If the second loss took the newest held message, 70, as its
  // starting point, 46 to 69 would stay missing.
  await comeBack();

  expect(heldNumbers("GROUPg")).toEqual(numbers(45, 70));
  expect(heldNumbers("C2Cbob")).toEqual(numbers(45, 70));
  // Message 70 of the group was announced inside `receive`, which then emptied `heard`; the
  // recovery must not tell it again.
  expect(heardNumbers("GROUPg")).toEqual(numbers(46, 69));
  expect(heardNumbers("C2Cbob")).toEqual(numbers(46, 70));
  // The gap is read upwards from 46 in pages of 20: the first request ends at 65, the second at
  // 70.
  expect(anchorsOf(server.requestsOf(GROUP_HISTORY))).toEqual([65, 70]);
  const { data } = await client.getConversationList();
  expect(data.conversationList.map(({ lastMessage }) => lastMessage.lastSequence)).toEqual([
    70, 70,
  ]);
});

test.each(["GROUPg", "C2Cbob"])("what was missed in the empty chat %s is told, too", async (id) => {
  // The chat is first known as empty and complete, so no held message marks where the later gap
  // begins.
  messageCount = 0;
  await comeBack();
  const { data } = await client.getMessageList({ conversationID: id });
  expect(data).toMatchObject({ messageList: [], isCompleted: true });
  loseConnection();
  messageCount = 3;
  // This one comes before it can be known that others are missing.
  if (id === "GROUPg") server.pushItem({ GroupMsgArray: [groupRecord(3)] });
  else server.pushItem({ C2cMsgArray: [record(3)] });
  await vi.waitFor(() => expect(heldNumbers(id)).toEqual([3]));
  server.answer("openim.getmsg", { SyncFlag: 2, Cookie: "a", MsgList: [1, 2, 3].map(record) });
  await comeBack();
  expect(heldNumbers(id)).toEqual([1, 2, 3]);
  // Message 3 may be told before 1 and 2, so the order is left out of the comparison.
  expect(new Set(heardNumbers(id))).toEqual(new Set([1, 2, 3]));
  server.answer("openim.getmsg", { SyncFlag: 2 });
});

test("whoever hears of missed messages can tell the service at once that they are read", async () => {
  await receive("C2Cbob", 45);
  await client.setMessageRead({ conversationID: "C2Cbob" });
  loseConnection();
  messageCount = 47;
  // The listener answers while the recovery is still announcing messages. The unread count must be
  // settled by then, or it would not end at 0.
  client.on(EVENT.MESSAGE_RECEIVED, () => client.setMessageRead({ conversationID: "C2Cbob" }));
  await comeBack();
  // The first of the two reports belongs to the setMessageRead call before the interruption.
  await server.received("openim.msgreaded", 2);
  expect(client.getTotalUnreadMessageCount()).toBe(0);
});

test("a recovery that a logout interrupts leaves nothing to the next user", async () => {
  await receive("GROUPg", 45);
  loseConnection();
  messageCount = 70;
  server.answer(GROUP_HISTORY, undefined);
  // Not awaited, since the logout has to fall between the history request and the end of the
  // recovery.
  const recovery = comeBack();
  await server.received(GROUP_HISTORY);
  await client.logout();
  await recovery;

  server.answer(GROUP_HISTORY, answerGroupHistory);
  await client.login({ userID: "you", userSig: "signature" });
  await receive("GROUPg", 60);
  loseConnection();
  await comeBack();
  // The new user holds 60, so 61 to 70 are missing. A starting point left over from the first user
  // would bring in messages from 46 on.
  expect(heardNumbers("GROUPg")).toEqual(numbers(61, 70));
});

test("a group that was missed for long begins anew with its newest page", async () => {
  await receive("GROUPg", 45);
  loseConnection();
  messageCount = 345;
  await comeBack();

  // With 300 messages missed, the gap is not filled. Message 45 is dropped as well, so the held
  // list has no hole between it and 326.
  expect(heldNumbers("GROUPg")).toEqual(numbers(326, 345));
  expect(heardNumbers("GROUPg")).toEqual(numbers(326, 345));
  const { data } = await client.getMessageList({ conversationID: "GROUPg" });
  const { nextReqMessageID } = data;
  const older = await client.getMessageList({ conversationID: "GROUPg", nextReqMessageID });
  // A page of 20 that starts at the held message 326 reaches down to 307; without 326 itself, 19
  // remain.
  expect(numbersOf(older.data.messageList)).toEqual(numbers(307, 325));
});

test("who scrolls on from before a long interruption sees old messages, and later no gap", async () => {
  const conversationID = "GROUPg";
  const { nextReqMessageID } = (await client.getMessageList({ conversationID })).data;
  loseConnection();
  messageCount = 345;
  await comeBack();

  const older = (await client.getMessageList({ conversationID, nextReqMessageID })).data;
  expect(numbersOf(older.messageList)).toEqual(numbers(6, 25));
  // A plain sequence is an anchor too. This page reaches message 1, but on the far side of the gap
  // from 46 to 325.
  const rest = await client.getMessageList({ conversationID, nextReqMessageID: "5" });
  expect(rest.data.isCompleted).toBe(true);

  const newest = (await client.getMessageList({ conversationID })).data;
  // Reaching the first message through the old pages must not mark the chat as complete, or 46 to
  // 325 could no longer be scrolled to.
  expect(newest.isCompleted).toBe(false);
  expect(heldNumbers(conversationID)).toEqual(numbers(326, 345));
});

test("a gap that could not be filled is filled after the next interruption", async () => {
  await receive("GROUPg", 45);
  loseConnection();
  messageCount = 50;
  // Returns just the message that the request starts from, so the final 45 and 50 show that the
  // gap up to 50 was asked for.
  const answer = ({ body }: ReceivedRequest) => ({
    RspMsgList: [groupRecord(Number(body.ReqMsgSeq))],
  });
  server.answer(GROUP_HISTORY, { ErrorCode: 10002 });
  await comeBack();
  expect(heldNumbers("GROUPg")).toEqual([45]);

  server.answer(GROUP_HISTORY, answer);
  // No further message has come since the failure, so this works only if the open gap from 45 on
  // was remembered.
  loseConnection();
  await comeBack();
  expect(heldNumbers("GROUPg")).toEqual([45, 50]);
});

test("a gap that could not be filled is filled by itself a little later", async () => {
  await receive("GROUPg", 45);
  loseConnection();
  messageCount = 50;
  server.answer(GROUP_HISTORY, { ErrorCode: 10002 });
  await comeBack();
  await receive("GROUPg", 51);
  // The new message is shown at once although 46 to 50 are still missing in front of it.
  expect(heldNumbers("GROUPg")).toEqual([45, 51]);

  server.answer(GROUP_HISTORY, answerGroupHistory);
  // No second interruption happens here; the client tries again by itself, and the longer limit
  // leaves time for that.
  await vi.waitFor(() => expect(heldNumbers("GROUPg")).toEqual(numbers(45, 51)), 5_000);
  expect(heardNumbers("GROUPg")).toEqual(numbers(46, 50));
});

test("messages that the user may not see hide none of those behind them", async () => {
  await receive("GROUPg", 45);
  loseConnection();
  messageCount = 90;
  // Removes the records up to 85 but keeps the page's other fields. In pages of 20 from 46 on, the
  // first two are empty, and the recovery has to go on past them to reach 86.
  server.answer(GROUP_HISTORY, (request) => {
    const page = answerGroupHistory(request);
    return { ...page, RspMsgList: page.RspMsgList.filter(({ MsgSeq }) => MsgSeq > 85) };
  });
  await comeBack();
  server.answer(GROUP_HISTORY, answerGroupHistory);
  expect(heldNumbers("GROUPg")).toEqual([45, ...numbers(86, 90)]);
});
