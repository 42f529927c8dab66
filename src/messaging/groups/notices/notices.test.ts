/*
 * Runs a real client against a scripted server, pushes tips and notices to it, and checks the
 * messages, the group list and the conversations that result. Before each test Ann logs in with
 * one group, "choir", whose object is held on to, so that later checks see changes made to it in
 * place. Messages and list events are collected from then on. A test may replace the server's
 * answers at any time, and what it pushes takes rising numbers from one counter that is shared by
 * all tests.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { ChatCore } from "../../core/client-hub.ts";
import {
  type ChatInstance,
  type ChatMessage,
  Conversation,
  create,
  EVENT,
  Group,
  type GroupProfile,
} from "../../index.ts";
import { ConvModifyPushType } from "../../protocol/index.ts";
import { ScriptedServer } from "../../testing/index.ts";
import { listedGroup } from "../../testing/test-account.ts";

const PROFILE = "group_open_http_svc.get_group_self_member_info";
const LIST = "group_open_http_svc.get_joined_group_list";

let server: ScriptedServer;
let client: ChatInstance;
let choir: GroupProfile;
let received: ChatMessage[];
let lists: string[][];
/**
 * Not set back between tests, so two entries have the same number only where a test sets it
 * itself.
 */
let sequence = 100;

beforeEach(async () => {
  server = await ScriptedServer.start();
  server.answer(LIST, {
    TotalCount: 1,
    GroupIdList: [joined("choir")],
  });
  // Communities are listed by a command of their own, which needs an answer too before the list is
  // complete.
  server.answer("million_group_open_http_svc.get_joined_group_list", {
    TotalCount: 0,
    GroupIdList: [],
  });
  server.answer(PROFILE, ({ body }) => {
    const [GroupId] = body.GroupIdList as string[];
    // What is expected of this one must come from tips alone.
    return { GroupInfo: [GroupId === "choir" ? { GroupId, MemberList: [] } : joined(GroupId)] };
  });
  client = create({ SDKAppID: 1600000001, proxyServer: server.address })!;
  client.setLogLevel(4);
  client.use([Conversation, Group]);
  await client.login({ userID: "ann", userSig: "signature" });
  [choir] = (await client.getGroupList()).data.groupList;

  // Collected only after the first list is there, so that the events of logging in don't count in
  // the tests.
  received = [];
  lists = [];
  client.on(EVENT.MESSAGE_RECEIVED, ({ data }) => received.push(...data));
  // Keeps the IDs at the time of the event. The groups themselves change in place and would show
  // only their latest state.
  client.on(EVENT.GROUP_LIST_UPDATED, ({ data }) => lists.push(data.map(({ groupID }) => groupID)));
});

afterEach(async () => {
  await client.destroy();
  // The notification centre hangs on `ChatCore`, not on the client, so it has a step of its own
  // here besides destroying the client.
  ChatCore.notificationCenter.rest();
  await server.close();
});

function joined(GroupId: string) {
  return {
    GroupId,
    Type: "Public",
    Name: `The ${GroupId}`,
    MemberNum: 2,
    Owner_Account: "ann",
    SelfInfo: { Role: "Owner" },
    MemberList: [{ Member_Account: "ann", Role: "Member", MsgFlag: "AcceptAndNotify" }],
  };
}

/**
 * Number and random value are equal, as the counter is raised before both are read: 101 and 101,
 * then 102 and 102. The last argument is spread at the end and can replace any field, the group's
 * details included.
 */
function entry(MsgBody: object, groupID = "choir", fields: object = {}) {
  return {
    ToGroupId: groupID,
    From_Account: "@KOV#SYSTEM",
    MsgSeq: ++sequence,
    MsgRandom: sequence,
    MsgClientTime: 1_700_000_000,
    MsgTimeStamp: 1_700_000_000,
    GroupInfo: { GroupId: groupID, GroupType: "Public", GroupName: "Choir" },
    MsgBody,
    ...fields,
  };
}

/**
 * The tests push tips with event 4, notices to the user with 5, and tips of passing interest with
 * 6. All entries of one call arrive as a single batch.
 */
function tell(event: number, ...tips: object[]): void {
  server.pushItem({ Event: event, GroupTips: tips });
}

const ben = { UserId: "ben", NickName: "Ben", ImageUrl: "b.png", Role: 200 };
const ann = { UserId: "ann", NickName: "Ann", ImageUrl: "a.png", Role: 400 };

test("a tip stands among the group's messages and changes the group", async () => {
  // Held in a variable because it is pushed twice. A second call of `entry` would raise the number
  // and make another tip of it.
  const tip = entry({
    OpType: 1,
    Operator_Account: "ben",
    MsgMemberExtraInfo: [ben],
    MemberNum: 3,
  });
  tell(4, tip);
  // Once more, as after a connection that broke before it was confirmed.
  tell(4, tip);
  // The user is not in this group and the list is complete, so the tip must leave no message.
  tell(4, entry({ OpType: 1, MemberNum: 9 }, "strangers"));
  tell(4, entry({ OpType: 2, Operator_Account: "ben", MemberNum: 2 }));
  // Four pushes make two messages: the repeated tip and the one of the strangers fall away.
  await vi.waitFor(() => expect(received).toHaveLength(2));
  expect(received[0]).toMatchObject({
    conversationID: "GROUPchoir",
    flow: "in",
    nick: "Ben",
    type: "KOVGroupTipElem",
    payload: {
      operationType: 1,
      userIDList: ["ben"],
      memberList: [{ userID: "ben", nick: "Ben", avatar: "b.png", role: 200 }],
      memberCount: 3,
      groupProfile: { groupID: "choir", groupName: "Choir" },
    },
  });
  // The count went to 3 with the first tip and to 2 with the second, with a list event for each. A
  // third event would mean that a dropped tip had changed something.
  expect(choir.memberCount).toBe(2);
  expect(lists).toEqual([["choir"], ["choir"]]);
  const { data } = await client.getConversationProfile("GROUPchoir");
  expect(data.conversation).toMatchObject({ unreadCount: 2, lastMessage: { payload: {} } });
});

// Each row holds a title, what the tip changes, who changed it, and what the group must look like
// afterwards. In the last two rows Ann loses the ownership, first by her own act, where the tip
// carries her new role, then by that of a third person, where it does not.
test.each([
  ["a new name", { GroupName: "Quire" }, ann, { name: "Quire", ownerID: "ann" }],
  ["silence", { ShutupAll: 1 }, ann, { muteAllMembers: true }],
  ["an option by its number", { InviteOption: 1 }, ann, { inviteOption: "NeedPermission" }],
  [
    "another owner",
    { Owner_Account: "ben" },
    { ...ann, Role: 200 },
    { ownerID: "ben", selfInfo: { role: "Member" } },
  ],
  [
    "another owner, whom a third one has named",
    { Owner_Account: "ben" },
    { ...ben, UserId: "eve" },
    { ownerID: "ben", selfInfo: { role: "Member" } },
  ],
])("the group takes %s", async (_name, MsgGroupNewInfo, operator, expected) => {
  tell(4, entry({ OpType: 6, MsgOperatorMemberExtraInfo: operator, MsgGroupNewInfo }));
  await vi.waitFor(() => expect(received).toHaveLength(1));
  expect(choir).toMatchObject(expected);
});

test("the user learns of being an admin, and of being none", async () => {
  // Ann owns the group at first. She has to give it up before she can be an admin or a plain
  // member of it.
  tell(4, entry({ OpType: 6, MsgGroupNewInfo: { Owner_Account: "ben" } }));
  tell(4, entry({ OpType: 4, List_Account: ["ann"] }));
  // Waited for before the next tip is sent, or the role could pass from one state to the next
  // without being seen.
  await vi.waitFor(() => expect(choir.selfInfo.role).toBe("Admin"));
  tell(4, entry({ OpType: 5, List_Account: ["ann", "eve"] }));
  await vi.waitFor(() => expect(choir.selfInfo.role).toBe("Member"));
});

test("when a profile can't be had, the list is fetched anew, and takes away what is gone", async () => {
  const town = "@HDX#_town";
  const GroupInfo = { GroupId: town, GroupType: "Community" };
  // Two notices in one batch. The group's details are replaced for the second, so that its type is
  // that of a community.
  tell(5, entry({ ReportType: 7 }, "band"), entry({ ReportType: 7 }, town, { GroupInfo }));
  await vi.waitFor(() => expect(lists.at(-1)).toEqual(["choir", "band", town]));

  // Of communities the service says nothing.
  server.answer("million_group_open_http_svc.get_joined_group_list", { ErrorCode: 11000 });
  // "choir" is gone from this list and "duo" is new in it. The failing profile request for "duo"
  // is what makes the client fetch the list at all.
  server.answer(LIST, { TotalCount: 2, GroupIdList: [joined("band"), joined("duo")] });
  server.answer(PROFILE, { ErrorCode: 10002 });
  tell(5, entry({ ReportType: 7 }, "duo"));
  // "choir" disappears, while the community stays, because its own list could not be had. The
  // refresh doesn't come at once, hence more time than the usual second.
  await vi.waitFor(() => expect(lists.at(-1)).toEqual(["band", town, "duo"]), 3000);
  const { groupList } = (await client.getGroupList()).data;
  // The notice called the group "Choir", so this name can only have come from the list.
  expect(groupList.at(-1)?.name).toBe("The duo");
});

test("what is told while the list is still on its way is newer than the pages that are there", async () => {
  // These pages give Ben as the owner and still contain "band". Both are out of date by what is
  // pushed below.
  server.answer(LIST, {
    TotalCount: 2,
    GroupIdList: ["choir", "band"].map((groupID) => ({
      ...joined(groupID),
      Owner_Account: "ben",
      SelfInfo: { Role: "Member" },
    })),
  });
  // The news are pushed from within the answer to the second list command, which puts them before
  // the end of the sync. The tip renames "choir" and makes Ann its owner, and the notice removes
  // her from "band".
  const changeMeanwhile = (GroupName: string) =>
    server.answer("million_group_open_http_svc.get_joined_group_list", () => {
      const MsgGroupNewInfo = { GroupName, Owner_Account: "ann" };
      tell(4, entry({ OpType: 6, MsgGroupNewInfo }));
      tell(5, entry({ ReportType: 4 }, "band"));
      return { TotalCount: 0, GroupIdList: [] };
    });

  changeMeanwhile("Quire");
  await client.logout();
  await client.login({ userID: "ann", userSig: "signature" });
  const { groupList } = (await client.getGroupList()).data;
  const own = { groupID: "choir", ownerID: "ann", selfInfo: { role: "Owner" } };
  // "band" must not come back from the page, and name and owner must be those of the tip, not "The
  // choir" and "ben".
  expect(groupList).toMatchObject([{ ...own, name: "Quire" }]);
  expect(received.map(({ type }) => type)).toEqual(["KOVGroupTipElem", "KOVGroupSystemNoticeElem"]);

  changeMeanwhile("Chorus");
  server.answer(PROFILE, { ErrorCode: 10002 });
  // The invitation lists "band" again, its profile fails, and the refresh that follows calls the
  // scripted answer a second time. So the same must hold for a refresh as for a login.
  tell(5, entry({ ReportType: 7 }, "band"));
  await vi.waitFor(() => expect(groupList).toMatchObject([{ ...own, name: "Chorus" }]), 3000);
});

test("what became of a group whose chat was cleared on another device is learned", async () => {
  // No tip tells of this name. Only fetching the list again can bring it.
  server.answer(LIST, { TotalCount: 1, GroupIdList: [{ ...joined("choir"), Name: "Band" }] });
  const RecentContactDeleteItem = { RecentContactList: [{ Type: 2, GroupId: "choir" }] };
  server.pushItem({
    RecentContactMod: [{ PushType: ConvModifyPushType.CONV_DELETED, RecentContactDeleteItem }],
  });
  await vi.waitFor(() => expect(choir.name).toBe("Band"), 3000);
});

test("what is of interest only now is told once and not counted", async () => {
  const mute = { OpType: 7, MsgMemberInfo: [{ User_Account: "ben", ShutupTime: 60 }] };
  // The first entry has details of Ben and Ann, though only Ben is muted; the second has none at
  // all.
  tell(6, entry({ ...mute, MsgMemberExtraInfo: [ben, ann] }), entry(mute));
  await vi.waitFor(() => expect(received).toHaveLength(2));
  // The array has to match in length too, so Ann must not appear, although her details came along.
  // Ben's entry is put together from both lists.
  expect(received[0].payload).toMatchObject({
    memberList: [{ userID: "ben", nick: "Ben", muteTime: 60 }],
  });
  const { data } = await client.getConversationProfile("GROUPchoir");
  // Two messages were received, yet neither is unread, as they came with event 6.
  expect(data.conversation.unreadCount).toBe(0);
});

test("notices add groups and take them away", async () => {
  tell(5, entry({ ReportType: 7 }, "band"));
  await vi.waitFor(() => expect(lists.at(-1)).toEqual(["choir", "band"]));

  tell(5, entry({ ReportType: 2 }, "club"));
  // The notices name every group "Choir", so these names show that the profiles have arrived.
  await vi.waitFor(async () => {
    const { groupList } = (await client.getGroupList()).data;
    expect(groupList.map(({ name }) => name)).toEqual(["The choir", "The band", "The club"]);
  });

  // Gives "choir" something unread, so that the 0 at the end proves that the removal has cleared
  // it.
  tell(4, entry({ OpType: 1, MemberNum: 3 }));
  const removal = entry({ ReportType: 4, Operator_Account: "ben", RemarkInfo: "Bye" });
  // The same entry twice stands for a repeated push and must count once.
  tell(5, removal);
  tell(5, removal);
  tell(5, entry({ ReportType: 15 }));
  // With 1 for both values the two notices below look like one message. Both arrive only because
  // each is given random numbers instead.
  const unnumbered = { MsgSeq: 1, MsgRandom: 1 };
  tell(
    5,
    entry({ ReportType: 9 }, "band", unnumbered),
    entry({ ReportType: 10 }, "band", unnumbered),
  );
  // An invitation, an admission, a tip, one removal and the two unnumbered notices make six. The
  // repeated removal and the notice of type 15 are not among them.
  await vi.waitFor(() => expect(received).toHaveLength(6));
  expect(lists.at(-1)).toEqual(["band", "club"]);
  expect(received[3]).toMatchObject({
    conversationID: "@KOV#SYSTEM",
    conversationSubType: "Public",
    isSystemMessage: true,
    payload: { operationType: 4, operatorID: "ben", handleMessage: "Bye" },
  });
  const { data } = await client.getConversationProfile("GROUPchoir");
  expect(data.conversation.unreadCount).toBe(0);
});

test.each([
  ["was let into", 2],
  ["has founded on another device", 6],
  ["was invited to", 7],
])("what happens right away in a group that the user %s counts", async (_case, ReportType) => {
  // The notice carries the group's type, so the group is listed without waiting for its profile.
  // Otherwise the tip right behind it would be dropped as foreign.
  tell(5, entry({ ReportType }, "band"));
  tell(4, entry({ OpType: 1, MemberNum: 3 }, "band"));
  await vi.waitFor(() => expect(received).toHaveLength(2));
  const { data } = await client.getConversationProfile("GROUPband");
  // One and not two, because the notice belongs to the system's conversation and only the tip to
  // that of the group.
  expect(data.conversation.unreadCount).toBe(1);
  // What is asked for late would come to the next test.
  await vi.waitFor(() => expect(data.conversation.groupProfile?.name).toBe("The band"));
});

test("what is said in a new group counts, though an earlier one of the same ID had more messages", async () => {
  server.answer("recentcontact.page_get", {
    CompleteFlag: 1,
    SessionItem: [listedGroup({ ToAccount: "choir", GroupNextMsgSeq: sequence + 10 })],
  });
  await client.logout();
  await client.login({ userID: "ann", userSig: "signature" });
  await client.getGroupList();
  // The first group ends, then the user is invited to another one with the same ID.
  tell(5, entry({ ReportType: 5 }));
  tell(5, entry({ ReportType: 7 }));
  tell(4, entry({ OpType: 1, MemberNum: 3 }));
  await vi.waitFor(() => expect(received).toHaveLength(3));
  const { data } = await client.getConversationProfile("GROUPchoir");
  // The tip counts although its number is below those of the earlier group.
  expect(data.conversation.unreadCount).toBe(1);
});

test("nothing stays of a group that ended before it was listed when another one takes its ID", async () => {
  const cleared: string[] = [];
  client.on(EVENT.HISTORY_CLEARED, ({ data }) => cleared.push(...data));
  // "band" was never listed, so this removal causes no list event, but what is kept under its ID
  // must be cleared all the same.
  tell(5, entry({ ReportType: 5 }, "band"));
  tell(5, entry({ ReportType: 7 }, "band"));
  await vi.waitFor(async () => {
    const { groupList } = (await client.getGroupList()).data;
    expect(groupList.map(({ name }) => name)).toEqual(["The choir", "The band"]);
  });
  // Cleared once, by the removal. The invitation that follows must not clear anything.
  expect(cleared).toEqual(["GROUPband"]);
});

test("whoever comes into many groups at once asks for all of them together", async () => {
  const clubs = Array.from({ length: 40 }, (_, index) => `club ${index}`);
  const community = "@HDX#_town";
  // Answers for all IDs of a request, unlike the answer set before each test, which looks at the
  // first one alone.
  server.answer(PROFILE, ({ body }) => ({ GroupInfo: (body.GroupIdList as string[]).map(joined) }));
  server.answer(`million_${PROFILE}`, { GroupInfo: [joined(community)] });
  for (const groupID of [...clubs, community]) {
    tell(5, entry({ ReportType: 7 }, groupID));
    // Its conversation begins with this, and wants to know the group too.
    tell(4, entry({ OpType: 1, MemberNum: 2 }, groupID));
  }

  await vi.waitFor(async () => {
    const { groupList } = (await client.getGroupList()).data;
    const names = ["choir", ...clubs, community].map((groupID) => `The ${groupID}`);
    // The groups stand in the order in which the notices came, whatever the order of the profiles.
    expect(groupList.map(({ name }) => name)).toEqual(names);
  });
  // Forty groups, each wanted by both its notice and its conversation, must fit into at most four
  // requests.
  expect(server.requestsOf(PROFILE).length).toBeLessThan(5);
});

test("what became of a group without a conversation while the line was broken is learned", async () => {
  server.answer("recentcontact.page_get", {
    CompleteFlag: 1,
    SessionItem: [listedGroup({ ToAccount: "choir" })],
  });
  server.answer(LIST, { TotalCount: 1, GroupIdList: [{ ...joined("choir"), Name: "Band" }] });
  server.dropConnections();
  // The client first has to connect again and then fetch the list, so this gets five seconds.
  await vi.waitFor(() => expect(choir.name).toBe("Band"), 5000);
});

test("news of a group stay when older ones are fetched behind them", async () => {
  const rename = (GroupName: string) => entry({ OpType: 6, MsgGroupNewInfo: { GroupName } });
  tell(4, rename("First"));
  await vi.waitFor(() => expect(choir.name).toBe("First"));
  // With "First" at 101, "Second" takes 102 and "Third" 103, which makes 104 the next number of
  // the group.
  server.answer("recentcontact.page_get", {
    CompleteFlag: 1,
    SessionItem: [listedGroup({ ToAccount: "choir", GroupNextMsgSeq: sequence + 3 })],
  });
  server.answer("group_open_http_svc.group_msg_get", () => {
    // Made before the push below, so it has the lower number, but it reaches the client only with
    // the answer, after "Third" was sent.
    const missed = { ...rename("Second"), Event: 4 };
    tell(4, rename("Third"));
    return { RspMsgList: [missed], IsFinished: 1 };
  });
  // The list agrees with the newest tip, so fetching it for the outdated "Second" doesn't change
  // the name again.
  server.answer(LIST, { TotalCount: 1, GroupIdList: [{ ...joined("choir"), Name: "Third" }] });
  server.dropConnections();
  await vi.waitFor(() => expect(received).toHaveLength(3), 5000);
  // What is fetched comes to the groups last.
  await vi.waitFor(() => expect(server.requestsOf(LIST)).toHaveLength(2), 3000);
  // "Second" was received as a message like the others, but it must not have renamed the group for
  // good.
  expect(choir.name).toBe("Third");
});
