/*
 * Runs the search operations through a logged-in test client whose server gives prepared answers.
 * One table covers the parameters that are refused. The other tests look at both ends of a search:
 * the request body that reaches the server, and the result or error that the caller gets back.
 */
import { afterEach, beforeEach, expect, test } from "vitest";

import { TestAccount } from "../testing/test-account.ts";
import { CloudSearch, type ChatInstance } from "../index.ts";

let ann: TestAccount;

beforeEach(async () => {
  ann = await TestAccount.logIn();
  ann.client.use(CloudSearch);
});

afterEach(() => ann.end());

// Each row holds an operation, one bad option and a part of the expected text, as toThrow looks
// for a substring.
test.each<[keyof ChatInstance, object, string]>([
  ["searchCloudMessages", { keywordList: [..."abcdef"] }, "keywordList should be an array and"],
  ["searchCloudMessages", { keywordListMatchType: "none" }, "should be OR or AND"],
  ["searchCloudMessages", { messageTypeList: ["KOVFaceElem"] }, "supported message type"],
  ["searchCloudMessages", { conversationID: "bob" }, "conversationID is invalid"],
  ["searchCloudMessages", { timePeriod: -1 }, "timePeriod should be a number >= 0';"],
  ["searchCloudUsers", { gender: "other" }, "gender is invalid"],
  ["searchCloudGroups", { count: 0 }, "count must be a number between 1 and 100"],
  ["searchCloudGroupMembers", { groupTypeList: ["Live"] }, "supported group type"],
])("%s refuses %j", (operation, options, text) => {
  const search = ann.client[operation] as (options: object) => Promise<unknown>;
  // The refusal must be thrown at the call itself: a rejected promise would not satisfy toThrow.
  expect(() => search(options)).toThrow(text);
});

test("messages are asked for by conversation and time", async () => {
  ann.server.answer("message_search.query", { TotalCount: 0, ConversationMsgs: [] });
  const keywordList = ["hi"];
  // The requests of earlier calls stay in the list, so the last one belongs to this call.
  const ask = async (options: object) => {
    await ann.client.searchCloudMessages({ keywordList, ...options });
    return ann.server.requestsOf("message_search.query").at(-1)!.body;
  };
  // The period reaches back from the position: 100 - 30 gives a StartTime of 70.
  expect(await ask({ conversationID: "C2Cbob", timePosition: 100, timePeriod: 30 })).toEqual({
    Count: 100,
    KeywordList: ["hi"],
    PeerAccount: "bob",
    StartTime: 70,
    EndTime: 100,
  });
  // Here 10 - 30 would fall below zero, and the request carries no StartTime.
  expect(await ask({ conversationID: "GROUPclub", timePosition: 10, timePeriod: 30 })).toEqual({
    Count: 100,
    KeywordList: ["hi"],
    GroupID: "club",
    EndTime: 10,
  });
  // Without a position the period ends now. The five seconds allow for rounding and the time that
  // the test takes.
  const { StartTime } = await ask({ timePeriod: 3600 });
  expect(Math.abs(Number(StartTime) + 3600 - Date.now() / 1000)).toBeLessThan(5);
});

test("people are found without those whom the service doesn't know", async () => {
  const user = (UserID: string) => ({
    UserID,
    ProfileItems: [{ Tag: "Tag_Profile_IM_Nick", StrValue: "Bob" }],
  });
  // Only bob may remain: the first entry has the ID that marks an unknown user, the last has none.
  const Users = [user("@OXR#NOT_FOUND"), user("bob"), user("")];
  ann.server.answer("user_search.query", { TotalCount: 1, Users });
  const { data } = await ann.client.searchCloudUsers({ keywordList: ["b"], miniBirthday: 5 });
  expect(data).toMatchObject({
    searchResultList: [{ userID: "bob", nick: "Bob" }],
    cursor: "",
    totalCount: 1,
  });
  // With only the lower birthday given, the upper bound is the largest unsigned 32-bit number.
  expect(ann.server.requestsOf("user_search.query")[0].body).toMatchObject({
    UserBirthStart: 5,
    UserBirthEnd: 4294967295,
  });
});

test("a search among the members of a community goes to the same service", async () => {
  const member = { GroupID: "@HDX#_club", GroupName: "Club", GroupMemberUserName: "Bob" };
  ann.server.answer("group_member_search.query", {
    TotalCount: 2,
    GroupMembers: ["bob", "cem"].map((GroupMemberUserID) => ({ ...member, GroupMemberUserID })),
  });
  const { data } = await ann.client.searchCloudGroupMembers({ groupIDList: ["@HDX#_club"] });
  // Both rows name the same group, so they come back as one entry with two members. A second entry
  // would fail, because toMatchObject compares the length of arrays.
  expect(data.searchResultList).toMatchObject([
    { groupInfo: { name: "Club" }, memberList: [{ userID: "bob", avatar: "" }, { userID: "cem" }] },
  ]);
});

test("errors that callers know have a name", async () => {
  ann.server.answer("group_search.query", { ErrorCode: 60018, ErrorInfo: "too much" });
  ann.server.answer("message_search.query", { ErrorCode: 60018, ErrorInfo: "too much" });
  await expect(ann.client.searchCloudGroups({})).rejects.toMatchObject({
    code: "SearchOverLimit",
    errorMessage: "too much",
  });
  // The same code 60018 stays a number here, while the group search above turns it into a name.
  await expect(ann.client.searchCloudMessages({})).rejects.toMatchObject({ code: 60018 });
});
