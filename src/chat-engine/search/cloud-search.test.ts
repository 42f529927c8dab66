import { TYPES, type ChatInstance, type FriendProfile } from "#messaging";
import { beforeEach, expect, test, vi } from "vitest";

import { QEPChatEngine, QEPSearch, QEPStore } from "../index.ts";
import {
  FakeChatClient,
  sampleConversation,
  sampleMessage,
  sampleProfile,
} from "../testing/index.ts";

const engine = QEPChatEngine.getInstance();
const store = QEPStore.getInstance();
const search = QEPSearch.getInstance();

let fake: FakeChatClient;

beforeEach(() => {
  for (const level of ["log", "warn"] as const) vi.spyOn(console, level).mockReturnValue();
  engine.forgetUser();
  fake = new FakeChatClient("alice");
  engine.chat = fake.client;
  engine.isInited = true;
});

function page(searchResultList: readonly object[], cursor = "") {
  return { searchResultList, cursor, totalCount: 9 };
}

function found(conversationID: string, ...times: number[]) {
  const messageList = times.map((time) => sampleMessage({ conversationID, time }));
  return { conversationID, messageCount: times.length, messageList };
}

test("messages come newest first with their conversation, listed or not", async () => {
  store.update("conversation", "conversationList", [sampleConversation()]);
  const carol = sampleConversation({ conversationID: "C2Ccarol" });
  fake.answer("getConversationProfile", { conversation: carol });
  fake.answer("searchCloudMessages", page([found("C2Cbob", 1, 3), found("C2Ccarol", 2)], "next"));

  await search.searchCloudMessages({ keyword: "tea" });
  const request = { keywordList: ["tea"], keywordListMatchType: "or" };
  expect(fake.callsOf("searchCloudMessages")).toEqual([[request]]);
  expect(store.getData("search", "searchMessagesResult")).toMatchObject({
    resultList: [
      {
        conversation: { conversationID: "C2Cbob" },
        messageCount: 2,
        messageList: [{ time: 3 }, { time: 1 }],
      },
      { conversation: { conversationID: "C2Ccarol" }, messageList: [{ time: 2 }] },
    ],
    hasMore: true,
    cursor: "next",
  });
});

test("the pages of one conversation make one entry; a repeated or empty one changes nothing", async () => {
  const params = { keyword: "tea", conversationID: "C2Cbob" };
  const times = () =>
    store
      .getData("search", "searchChatMessagesResult")
      .resultList.map(({ messageList }) => messageList.map(({ time }) => time));

  fake.answer("searchCloudMessages", page([found("C2Cbob", 9, 8)], "second"));
  await search.searchCloudMessages(params);
  fake.answer("searchCloudMessages", page([found("C2Cbob", 7)], "third"));
  const answers = await Promise.all([
    search.searchCloudMessages({ ...params, cursor: "second" }),
    search.searchCloudMessages({ ...params, cursor: "second" }),
  ]);
  expect(answers[1]).toBeUndefined();
  expect(times()).toEqual([[9, 8, 7]]);

  fake.answer("searchCloudMessages", page([]));
  await search.searchCloudMessages({ ...params, cursor: "third" });
  expect(times()).toEqual([[9, 8, 7]]);
  expect(store.getData("search", "searchChatMessagesResult").hasMore).toBe(false);
});

test("a slow answer does not land in the results of the next search", async () => {
  const answers = fake.hold("searchCloudUsers");
  const searches = ["bo", "bob"].map((keyword) => search.searchCloudUsers({ keyword }));
  answers[1].resolve(page([sampleProfile("bob")]));
  answers[0].resolve(page([sampleProfile("bo"), sampleProfile("bob")]));
  await Promise.all(searches);

  const { resultList } = store.getData("search", "searchUserResult");
  expect(resultList.map(({ profile }) => profile.userID)).toEqual(["bob"]);
});

test("found users are told apart into friends and others", async () => {
  store.update("friend", "friendList", [{ userID: "bob" } as FriendProfile]);
  fake.answer("searchCloudUsers", page([sampleProfile("bob"), sampleProfile("carol")]));
  await search.searchCloudUsers({ keyword: "o" });
  expect(store.getData("search", "searchUserResult").resultList).toMatchObject([
    { profile: { userID: "bob" }, relation: TYPES.SNS_TYPE_BOTH_WAY },
    { profile: { userID: "carol" }, relation: TYPES.SNS_TYPE_NO_RELATION },
  ]);
});

test("a failure is kept for the screens, and the same page can be asked for again", async () => {
  const params = { keyword: "team", cursor: "second" };
  fake.answer("searchCloudGroups", page([{ groupID: "team" }], "second"));
  await search.searchCloudGroups({ keyword: "team" });

  const error = { code: "SearchOverLimit" };
  fake.fail("searchCloudGroups", error);
  await expect(search.searchCloudGroups(params)).rejects.toBe(error);
  expect(store.getData("search", "error")).toBe(error);

  fake.answer("searchCloudGroups", page([{ groupID: "tea" }]));
  await search.searchCloudGroups(params);
  const { resultList } = store.getData("search", "searchGroupResult");
  expect(resultList).toMatchObject([
    { groupInfo: { groupID: "team" } },
    { groupInfo: { groupID: "tea" } },
  ]);
});

test("a client that cannot search says so with its own code", async () => {
  engine.chat = { isReady: () => true } as ChatInstance;
  await expect(search.searchCloudUsers({ keyword: "bob" })).rejects.toMatchObject({ code: 2905 });
});
