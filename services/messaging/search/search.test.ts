/*
 * Checks the searches for messages, people, groups and members by sending commands to a messaging
 * service and comparing the answers. Each test starts with a fresh service that knows anna, ben
 * and carl. The message tests run twice: once on that service, and once on another with its
 * database in a folder and with fake timers. Message searches first commit what was written and
 * move the fake clock on, so the same expectations can hold both ways.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { ElementType, ErrorCode, type SearchMessagesRequest } from "#messaging/protocol";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { openDatabase } from "../../database/open.ts";
import {
  createMessagingOn,
  createTestMessaging,
  textElement,
  textsOf,
  type TestMessaging,
} from "../../testing/test-messaging.ts";
import { Unfinished } from "../commands.ts";

let messaging: TestMessaging;
// Runs before the hooks inside the groups of tests, so the message tests can put another service
// in its place.
beforeEach(() => {
  messaging = createTestMessaging("anna", "ben", "carl");
});

/**
 * Lets the index follow before it asks, so a test may search right after sending. A Count in the
 * request replaces the 100.
 */
function search(userId: string, request: Partial<SearchMessagesRequest>) {
  letIndexFollow();
  return messaging.ask(userId, "message_search.query", { Count: 100, ...request }).answer;
}

/** The texts that somebody finds in the chat with a peer, newest first. */
function find(userId: string, peer: string, ...keywords: string[]): string[] {
  // Naming a peer gives one conversation at most, and none when nothing is found; the result is
  // then an empty list.
  const { ConversationMsgs: found } = search(userId, { PeerAccount: peer, KeywordList: keywords });
  return found.flatMap(({ MsgList }) => textsOf(MsgList));
}

/** Where there is an index. */
function letIndexFollow(): void {
  // Changes are committed before the clock moves, so that timers due within that second find them.
  // With real timers there is nothing to move.
  messaging.database.commitChanges();
  if (vi.isFakeTimers()) vi.advanceTimersByTime(1000);
}

function createGroup(type: "Public" | "Private", name: string, ...members: string[]): string {
  return messaging.ask("anna", "group_open_http_svc.create_group", {
    Type: type,
    Name: name,
    MemberList: members.map((userId) => ({ Member_Account: userId })),
  }).answer.GroupId;
}

/**
 * Counts on through all tests, so that no two group messages share Random and ClientSeq by
 * default, though their client time is the same.
 */
let groupMessageCount = 0;
function sayInGroup(userId: string, groupId: string, text: string, details = {}): void {
  groupMessageCount += 1;
  messaging.ask(userId, "group_open_http_svc.send_group_msg", {
    From_Account: userId,
    GroupId: groupId,
    Random: groupMessageCount,
    ClientSeq: groupMessageCount,
    MsgClientTime: 1_700_000_000,
    MsgBody: [textElement(text)],
    ...details,
  });
}

describe.each(["of which no index knows", "through the index"])("messages %s", (way) => {
  let folder: string;
  // The fake timers come before the service, so that timers it sets while being made are fake ones
  // too. The other way keeps the service from the outer hook.
  beforeEach(async () => {
    if (way !== "through the index") return;

    folder = await mkdtemp(join(tmpdir(), "zorvik-"));
    vi.useFakeTimers({ now: 1_800_000_000_000 });
    messaging = createMessagingOn(openDatabase(folder), "anna", "ben", "carl");
  });
  // The database is closed before its folder is removed. Without an index there is no folder, and
  // the last step is left out.
  afterEach(async () => {
    await messaging.database.close();
    vi.useRealTimers();
    if (folder) await rm(folder, { recursive: true });
  });

  // Keywords may begin inside a word, cross from Latin to Chinese letters, be a single character,
  // or differ from the text in case and width.
  it.each([
    ["明天", "我们明天去北京大学吧"],
    ["京大", "我们明天去北京大学吧"],
    ["吧", "我们明天去北京大学吧"],
    ["北京大学", "我们明天去北京大学吧"],
    ["phone", "我的新iPhone手机很好"],
    ["NE手", "我的新iPhone手机很好"],
    ["ph", "我的新iPhone手机很好"],
    ["I", "我的新iPhone手机很好"],
    ["ｉＰｈｏｎｅ", "我的新iPhone手机很好"],
    ["crème brûlée", "Who wants Crème Brûlée?"],
    ["😀", "so 😀 today"],
    ["2027", "until 2027-01-05"],
  ])("are found by %j", (keyword, text) => {
    messaging.say("ben", "anna", text);
    // Holds many of the same characters in another order, and "hone" without its "p", so a search
    // for loose characters would find this message as well.
    messaging.say("ben", "anna", "北方大京 学北 on the hone");
    expect(find("anna", "ben", keyword)).toEqual([text]);
  });

  // The message has both 京 and 学, but not side by side. It also has a and b, so "a* OR b" would
  // match if it were run as a full-text query instead of being taken as plain text.
  it.each(["大北", "京学", "iphone好", "fone", '"', "a* OR b", "1__KOVTextElem", "!?"])(
    "are not found by %j",
    (keyword) => {
      messaging.say("ben", "anna", "北京大学 iPhone a b");
      expect(find("anna", "ben", keyword)).toEqual([]);
    },
  );

  // "京大北京" contains both 北京 and 京大 yet not 北京大, so matching pairs of characters isn't enough and
  // the whole keyword has to be compared. The runs of one letter ask the same at length: the first
  // 20 characters of the last keyword are in each of them, but the b that follows is not.
  it("are found by whole keywords alone, and at once by a long one of few letters", () => {
    messaging.say("ben", "anna", "京大北京");
    for (let count = 0; count < 10; count++) messaging.say("ben", "anna", "a".repeat(11_900));
    messaging.say("ben", "anna", "北京大学");
    expect(find("anna", "ben", "北京大")).toEqual(["北京大学"]);
    expect(find("anna", "ben", "a".repeat(1024))).toHaveLength(10);
    expect(find("anna", "ben", `${"a".repeat(20)}b`)).toEqual([]);
  });

  it("are found by any or all keywords, by sender, time and kind", () => {
    // Without fake timers this sets only the date, so both ways get the same sending times.
    vi.setSystemTime(1_800_000_000_000);
    messaging.say("ben", "anna", "red apple");
    vi.setSystemTime(1_800_000_100_000);
    messaging.say("anna", "ben", "green apple");
    const file = { MsgType: ElementType.MSG_FILE, MsgContent: { FileName: "apple.pdf" } };
    messaging.say("ben", "anna", "", { MsgBody: [file] });
    const count = (request: Partial<SearchMessagesRequest>) =>
      search("anna", { PeerAccount: "ben", ...request }).TotalCount;

    expect(count({ KeywordList: ["red", "green"] })).toBe(2);
    expect(count({ KeywordList: ["apple", "green"], MatchType: "and" })).toBe(1);
    expect(count({ KeywordList: ["apple"], SendUserIDList: ["anna"] })).toBe(1);
    // The first message is from second 1,800,000,000, the other two from 100 seconds later. A
    // start one second after the first leaves two, and an end one second before the others leaves
    // one.
    expect(count({ KeywordList: ["apple"], StartTime: 1_800_000_001 })).toBe(2);
    expect(count({ KeywordList: ["apple"], EndTime: 1_800_000_099 })).toBe(1);
    expect(count({ KeywordList: ["apple"], MsgTypeList: [file.MsgType] })).toBe(1);
    expect(count({ MsgTypeList: [file.MsgType] })).toBe(1);
    expect(count({})).toBe(3);
  });

  it("come with their number in each conversation, and page by page in one", () => {
    for (let number = 0; number < 5; number++) messaging.say("ben", "anna", `cake ${number}`);
    messaging.say("carl", "anna", "one cake");
    messaging.say("carl", "anna", "more");
    const all = search("anna", { KeywordList: ["cake"] });
    expect(all.ConversationMsgs).toMatchObject([
      { UserID: "carl", Count: 1, MsgList: [{ From_Account: "carl" }] },
      { UserID: "ben", Count: 5, MsgList: [] },
    ]);

    // A page of one ends after carl. His next message arrives between the pages, but the cursor
    // keeps the earlier order, so the second page goes on with ben.
    const first = search("anna", { KeywordList: ["cake"], Count: 1 });
    messaging.say("carl", "anna", "another cake");
    const second = search("anna", { KeywordList: ["cake"], Count: 1, Cursor: first.Cursor });
    expect(second).toMatchObject({ ConversationMsgs: [{ UserID: "ben" }] });

    const texts: string[][] = [];
    // Starts without a cursor and stops at the empty one that marks the last page.
    for (let cursor: string | undefined; cursor !== "";) {
      const request = { PeerAccount: "ben", KeywordList: ["cake"], Count: 2, Cursor: cursor };
      const page = search("anna", request);
      expect(page.TotalCount).toBe(5);
      texts.push(textsOf(page.ConversationMsgs[0].MsgList));
      cursor = page.Cursor ?? "";
    }
    expect(texts).toEqual([["cake 4", "cake 3"], ["cake 2", "cake 1"], ["cake 0"]]);
  });

  it("are found in all conversations though others have their turn after each", () => {
    for (const peer of ["ben", "carl"]) messaging.say(peer, "anna", "cake");
    messaging.say("anna", "anna", "no pie");
    const request = { Count: 100, KeywordList: ["cake"] };
    const atOnce = search("anna", request);
    // Each look at the clock adds 100 ms, more than a turn may last, so a turn ends after one
    // conversation.
    let now = performance.now();
    const clock = vi.spyOn(performance, "now").mockImplementation(() => (now += 100));

    const caller = { userId: "anna", instanceId: 1 };
    let outcome = messaging.commands.begin("message_search.query", request, caller);
    let turns = 1;
    for (; outcome instanceof Unfinished; turns++) outcome = outcome.goOn();
    clock.mockRestore();
    // One turn for each of anna's three conversations, the one with herself included, and a last
    // one that finds none left.
    expect(turns).toBe(4);
    expect(outcome.answer).toEqual(atOnce);
    expect(atOnce.ConversationMsgs).toHaveLength(2);
  });

  it("are found by those alone who may read them", () => {
    messaging.say("anna", "ben", "secret");
    const groupId = createGroup("Private", "Plans", "ben");
    sayInGroup("anna", groupId, "secret plan");
    // Meant for anna alone within the group, so she finds two messages there and ben only one.
    sayInGroup("anna", groupId, "secret present", { To_Account: ["anna"] });
    const numbersFor = (userId: string) =>
      search(userId, { KeywordList: ["secret"] }).ConversationMsgs.map(({ Count }) => Count);
    expect(numbersFor("anna")).toEqual([2, 1]);
    expect(numbersFor("ben")).toEqual([1, 1]);
    expect(numbersFor("carl")).toEqual([]);
    expect(find("carl", "anna", "secret")).toEqual([]);
    expect(search("carl", { GroupID: groupId, KeywordList: ["secret"] }).ErrorCode).toBe(
      ErrorCode.UNKNOWN_GROUP,
    );

    // Leaving the group takes its messages out of ben's search; the conversation with anna
    // remains.
    messaging.ask("ben", "group_open_http_svc.quit_group", { GroupId: groupId });
    expect(numbersFor("ben")).toEqual([1]);
  });

  it("are no longer found when they are recalled, changed, deleted or cleared", () => {
    const { MsgTime } = messaging.say("anna", "ben", "wrong", { MsgSeq: 1, MsgRandom: 1 }).answer;
    messaging.say("anna", "ben", "wrong too", { MsgSeq: 2, MsgRandom: 2 });
    expect(find("ben", "anna", "wrong")).toHaveLength(2);

    const named = { From_Account: "anna", To_Account: "ben", MsgSeq: 1, MsgRandom: 1 };
    messaging.ask("anna", "openim.modify_c2c_msg", {
      ...named,
      MsgVersion: 0,
      MsgTime,
      MsgType: ElementType.MSG_TEXT,
      MsgBody: [textElement("right")],
      CloudCustomData: "",
    });
    expect(find("ben", "anna", "wrong")).toEqual(["wrong too"]);
    expect(find("ben", "anna", "right")).toEqual(["right"]);

    // Ben deletes the message for himself, so anna still finds it.
    messaging.ask("ben", "openim.delete_c2c_msg_ramble", {
      From_Account: "ben",
      To_Account: "anna",
      MsgKeyList: [`2_2_${MsgTime}`],
    });
    expect([find("ben", "anna", "too"), find("anna", "ben", "too")]).toEqual([[], ["wrong too"]]);

    messaging.ask("anna", "openim.msgwithdraw", {
      MsgInfo: { ...named, MsgTimeStamp: MsgTime },
    });
    expect(find("anna", "ben", "right")).toEqual([]);

    // Until this clears her side of the conversation, "wrong too" is still there for anna.
    messaging.ask("anna", "recentcontact.clear_msg", {
      From_Account: "anna",
      Type: 1,
      To_Account: "ben",
    });
    expect(find("anna", "ben", "too")).toEqual([]);
  });

  it("leave out the steps of calls", () => {
    // The keyword stands in both the data and the description, so a total of 0 shows that neither
    // of them is searched.
    const Data = '{"inviteID":"1","actionType":1,"data":"call"}';
    const call = { MsgType: ElementType.MSG_CUSTOM, MsgContent: { Data, Desc: "call" } };
    messaging.say("ben", "anna", "", { MsgBody: [call] });
    expect(search("anna", { KeywordList: ["call"] })).toMatchObject({ TotalCount: 0 });
  });
});

describe("people and groups", () => {
  const findUsers = (keywords: string[], more = {}) =>
    messaging
      .ask("anna", "user_search.query", { Count: 20, Keywords: keywords, ...more })
      .answer.Users.map(({ UserID }) => UserID);

  it("finds people by ID and by their present name", () => {
    expect(findUsers(["nick of"])).toEqual(["anna", "ben", "carl"]);
    expect(findUsers(["be"])).toEqual(["ben"]);
    messaging.ask("ben", "profile.portrait_set", {
      From_Account: "ben",
      ProfileItem: [
        { tag: "Tag_Profile_IM_Nick", value: "王小明" },
        { tag: "Tag_Profile_IM_Gender", value: "Gender_Type_Male" },
        { tag: "Tag_Profile_IM_BirthDay", value: 19900101 },
      ],
    });
    expect([findUsers(["小明"]), findUsers(["nick"])]).toEqual([["ben"], ["anna", "carl"]]);
    // Without the filter "e" would find ben and "a" the other two; gender and birthday leave only
    // ben.
    const filter = { Gender: "Gender_Type_Male", UserBirthStart: 19800101, UserBirthEnd: 2 ** 32 };
    expect(findUsers(["e", "a"], filter)).toEqual(["ben"]);
    const { answer } = messaging.ask("anna", "user_search.query", { Count: 20 });
    expect(answer.ErrorCode).toBe(ErrorCode.SEARCH_BAD_PARAMETERS);
  });

  it("finds groups page by page, and private ones for their members alone", () => {
    createGroup("Public", "羽毛球俱乐部");
    const privateGroup = createGroup("Private", "羽毛球教练", "ben");
    const findGroups = (userId: string, more = {}) =>
      messaging.ask(userId, "group_search.query", { Count: 1, Keywords: ["毛球"], ...more }).answer;
    // The total counts both groups though the page holds one.
    const first = findGroups("ben");
    expect(first).toMatchObject({ TotalCount: 2, Groups: [{ GroupName: "羽毛球俱乐部" }] });
    const second = findGroups("ben", { Cursor: first.Cursor });
    expect(second).toMatchObject({
      Cursor: "",
      Groups: [{ GroupID: privateGroup, GroupMemberNum: 2, GroupOwnerUserID: "anna" }],
    });
    expect(findGroups("carl").TotalCount).toBe(1);
    expect(findGroups("ben", { GroupType: ["Private"] }).TotalCount).toBe(1);

    // Nothing waits between a change and the next search, so a new group has to be found at once
    // and a destroyed one has to be gone.
    const GroupId = createGroup("Public", "毛球");
    expect(findGroups("ben").TotalCount).toBe(3);
    messaging.ask("anna", "group_open_http_svc.destroy_group", { GroupId });
    expect(findGroups("ben").TotalCount).toBe(2);
  });

  it("finds members of one's own groups", () => {
    const groupId = createGroup("Public", "Choir", "ben");
    const findMembers = (userId: string, more = {}) => {
      const request = { Count: 1, Keywords: ["NICK"], ...more };
      return messaging.ask(userId, "group_member_search.query", request).answer;
    };
    const first = findMembers("ben");
    expect(first.GroupMembers).toMatchObject([{ GroupMemberUserID: "anna", GroupName: "Choir" }]);
    const second = findMembers("ben", { Cursor: first.Cursor });
    expect(second).toMatchObject({ Cursor: "", GroupMembers: [{ GroupMemberUserID: "ben" }] });
    // Naming the group doesn't help carl, who isn't a member of it.
    expect(findMembers("carl", { GroupIdList: [groupId] }).GroupMembers).toEqual([]);
  });
});
