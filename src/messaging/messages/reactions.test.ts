/*
 * Tests reactions through a logged-in client, ann, and a test server whose answers and pushes are
 * set here. Before each test, ann receives a message from bob, and the reaction events she hears
 * are gathered in a shared list. The tests follow the mark for her own reaction through requests,
 * pushes and refusals, then check the order of events, the paging and the limit on users.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { TestAccount } from "../testing/test-account.ts";
import { type ChatMessage, EVENT, type EventContents, MessageEnhancer } from "../index.ts";

const ADD = "openim_msg_ext_http_svc.reaction_add";
const REMOVE = "openim_msg_ext_http_svc.reaction_del";
const SUMMARIES = "openim_msg_ext_http_svc.reaction_multi_stat";
const USERS = "openim_msg_ext_http_svc.reaction_iterate";

type ReactionNews = EventContents[typeof EVENT.MESSAGE_REACTIONS_UPDATED]["data"];

let ann: TestAccount;
let message: ChatMessage;
const told: ReactionNews[] = [];

beforeEach(async () => {
  ann = await TestAccount.logIn();
  ann.client.use(MessageEnhancer);
  for (const command of [ADD, REMOVE]) ann.server.answer(command, {});
  // The list outlives a single test, so events of the previous one must go.
  told.length = 0;
  ann.client.on(EVENT.MESSAGE_REACTIONS_UPDATED, ({ data }) => told.push(data));
  await ann.receive();
  message = ann.client.findMessage("1442-1001-1")!;
});

afterEach(() => ann.end());

/**
 * Points pushes at the message found above: these three values make up its ID, 1442-1001-1.
 */
const C2CMsgInfo = { TinyId: "1442", MsgClientTime: 1001, MsgRandom: 1 };

/** Others have reacted with a heart, and the service names these. */
async function hear(...userIDs: string[]) {
  // Taken before the push, so that the wait ends with the event of this push and not with an
  // earlier one.
  const count = told.length;
  const MsgReactionSummary = [{ Reaction: "heart", Count: 9, Reaction_Account: userIDs }];
  await ann.push({ MsgReactionNotifyList: [{ C2CMsgInfo, MsgReactionSummary }] });
  await vi.waitFor(() => expect(told.length).toBe(count + 1));
  return told.at(-1)!.reactionList[0];
}

test("the user's own reaction is known by what the client did, and by what the service says", async () => {
  expect(await hear("bob")).toEqual({
    reactionID: "heart",
    totalUserCount: 9,
    partialUserList: [{ userID: "bob", nick: "bob's name", avatar: "" }],
    reactedByMyself: false,
  });
  // Being named counts for this summary alone and sets no lasting mark.
  expect(await hear("bob", "ann")).toMatchObject({ reactedByMyself: true });

  await ann.client.addMessageReaction(message, "heart");
  expect(ann.server.requestsOf(ADD)[0].body).toEqual({
    From_Account: "bob",
    To_Account: "ann",
    MsgKey: "1_1_1001",
    Reaction: "heart",
    Add_Account: ["ann"],
  });
  // The service names only bob, so the answer rests on the mark that the addition has left.
  expect(await hear("bob")).toMatchObject({ reactedByMyself: true });

  // Only type 1 counts as a reaction given, so 2 clears the mark. The event repeats the last
  // summary, hence the total is still 9.
  await ann.push({ MsgReactionNotify: { C2CMsgInfo, Reaction: "heart", OperateType: 2 } });
  expect(told.at(-1)!.reactionList).toMatchObject([{ totalUserCount: 9, reactedByMyself: false }]);
  expect(await hear("bob")).toMatchObject({ reactedByMyself: false });
});

test("what the service refuses leaves the user's reaction as it was", async () => {
  const refused = { ErrorCode: 23005, ErrorInfo: "too many" };
  ann.server.answer(ADD, refused);
  await expect(ann.client.addMessageReaction(message, "heart")).rejects.toMatchObject({
    code: 23005,
  });
  // The mark was set before the request and must be gone after the refusal.
  expect(await hear("bob")).toMatchObject({ reactedByMyself: false });

  // No user is named, so ReactedByMe alone says that the reaction is ann's.
  const ReactionList = [{ Reaction: "heart", Count: 2, Reaction_Account: [], ReactedByMe: 1 }];
  ann.server.answer(SUMMARIES, { Results: [{ MsgKey: "1_1_1001", ReactionList }] });
  // The same message 101 times is one more than a request takes. Repeats are not merged, so the
  // split into 100 and 1 shows.
  const messageList = [message, ...Array.from({ length: 100 }, () => message)];
  const { data } = await ann.client.getMessageReactions({ messageList });
  const asked = ann.server.requestsOf(SUMMARIES).map(({ body }) => body);
  expect(asked).toMatchObject([{ MsgKeyList: { length: 100 } }, { MsgKeyList: { length: 1 } }]);
  expect(data.resultList[0]).toMatchObject({
    messageID: message.ID,
    reactionList: [{ totalUserCount: 2, reactedByMyself: true }],
  });
  // The lookup has left its mark, since this summary names only bob.
  expect(await hear("bob")).toMatchObject({ reactedByMyself: true });

  ann.server.answer(REMOVE, refused);
  // The removal clears the mark first, so the check below shows that true was put back.
  await expect(ann.client.removeMessageReaction(message, "heart")).rejects.toThrow("heart");
  expect(await hear("bob")).toMatchObject({ reactedByMyself: true });
});

test("summaries are told in the order in which they came", async () => {
  // Profiles that must be fetched take 50 ms, which gives the second summary a chance to overtake
  // the first.
  ann.server.answer("profile.portrait_get_all", async () => {
    await new Promise((resolve) => setTimeout(resolve, 50));
    return { UserProfileItem: [] };
  });
  const push = (Count: number, userID: string) => {
    const MsgReactionSummary = [{ Reaction: "heart", Count, Reaction_Account: [userID] }];
    ann.server.pushItem({ MsgReactionNotifyList: [{ C2CMsgInfo, MsgReactionSummary }] });
  };
  push(1, "stranger");
  push(2, "ann");
  await vi.waitFor(() => expect(told).toHaveLength(2));
  expect(told.map(({ reactionList }) => reactionList[0].totalUserCount)).toEqual([1, 2]);
});

test("all who gave a reaction are listed page by page", async () => {
  ann.server.answer(USERS, { Reaction_Account: ["bob"], NextSeq: 37 });
  const options = { message, reactionID: "heart", count: 150 };
  expect(await ann.client.getAllUserListOfMessageReaction(options)).toMatchObject({
    data: { userList: [{ userID: "bob" }], nextSeq: 37, isCompleted: false },
  });
  // The count of 150 is cut to 100, and a first page starts from 0.
  expect(ann.server.requestsOf(USERS)[0].body).toMatchObject({ NextSeq: 0, Count: 100 });

  const ask = (maxUserCountPerReaction: number) =>
    ann.client.getMessageReactions({ messageList: [message], maxUserCountPerReaction });
  // The check throws at once instead of rejecting a promise, hence the function. 11 is the first
  // whole number above the limit.
  expect(() => ask(11)).toThrow("maxUserCountPerReaction should between [0, 10].");
});
