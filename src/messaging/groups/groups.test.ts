/*
 * Runs a real client against a scripted server through the life of a group: listing, profile,
 * creating, joining, leaving, changing and applications. Most tests begin with `logIn`, which sets
 * the joined groups and then forgets the requests made so far, so that later checks see only what
 * the test itself causes. Answers have to be scripted before the call that needs them. `lists`
 * collects the group IDs of each list event.
 */
import { setTimeout } from "node:timers/promises";
import { afterEach, beforeEach, expect, test } from "vitest";

import { ChatCore } from "../core/client-hub.ts";
import {
  type ChatInstance,
  create,
  EVENT,
  type GroupProfile,
  Group,
  isLostLogin,
  TYPES,
} from "../index.ts";
import { ScriptedServer } from "../testing/index.ts";

const LIST = "group_open_http_svc.get_joined_group_list";
const COMMUNITY_LIST = "million_group_open_http_svc.get_joined_group_list";
const PROFILE = "group_open_http_svc.get_group_self_member_info";

let server: ScriptedServer;
let client: ChatInstance;
let lists: string[][];

beforeEach(async () => {
  server = await ScriptedServer.start();
  server.answer(COMMUNITY_LIST, { TotalCount: 0, GroupIdList: [] });
  client = create({ SDKAppID: 1600000001, proxyServer: server.address })!;
  client.setLogLevel(4);
  client.use(Group);
  lists = [];
  // Keeps the IDs and not the records, which the client goes on changing in place: each entry
  // stays what the list was at that moment.
  client.on(EVENT.GROUP_LIST_UPDATED, ({ data }) => lists.push(data.map(({ groupID }) => groupID)));
});

afterEach(async () => {
  // The client goes before the server, so that it doesn't see its connection break while it is
  // still running.
  await client.destroy();
  ChatCore.notificationCenter.rest();
  await server.close();
});

/**
 * `fields` comes last and wins over the defaults. A `SelfInfo` given there replaces the whole
 * default one.
 */
function joined(GroupId: string, fields: object = {}) {
  const SelfInfo = { Role: "Member", JoinTime: 7, MsgFlag: "ReceiveAndNotify", MsgSeq: 3 };
  const MuteAllMember = "Off";
  return { GroupId, Type: "Public", Name: `The ${GroupId}`, MuteAllMember, SelfInfo, ...fields };
}

/**
 * Answers with one record, for the first group of the request, so it suits tests that ask for one
 * group at a time. `ErrorCode: 0` counts as success; a test that passes another code in `fields`
 * turns the record into a refusal.
 */
function answerProfile(fields: object): void {
  server.answer(PROFILE, ({ body }) => ({
    GroupInfo: [{ ...joined((body.GroupIdList as string[])[0]), ErrorCode: 0, ...fields }],
  }));
}

/**
 * Returns the very records that the client holds, so a test can watch them change. The requests
 * are cleared only after the list has arrived, or those of the login would be counted with the
 * test's own.
 */
async function logIn(...groups: object[]): Promise<GroupProfile[]> {
  server.answer(LIST, { TotalCount: groups.length, GroupIdList: groups });
  await client.login({ userID: "ann", userSig: "signature" });
  const { groupList } = (await client.getGroupList()).data;
  server.requests.length = 0;
  return groupList;
}

test("all joined groups are there after the login, page by page", async () => {
  const ids = Array.from({ length: 450 }, (_, index) => `g${index}`);
  server.answer(LIST, ({ body }) => {
    const [start, limit] = [body.Offset as number, body.Limit as number];
    // The second page is too long for the service.
    if (start > 0 && limit > 50) return { ErrorCode: 10018, ErrorInfo: "too long" };
    return { TotalCount: ids.length, GroupIdList: ids.slice(start, start + limit).map(joinedOnly) };
  });
  const mentions = [{ AtFlagList: [1], AtMsgSeq: 5, From_Account: "bob" }];
  const community = joined("@HDX#_town", { Type: "Community", AtInfoList: mentions });
  server.answer(COMMUNITY_LIST, { TotalCount: 1, GroupIdList: [community] });

  await client.login({ userID: "ann", userSig: "signature" });
  const { data } = await client.getGroupList();
  expect(data.isSyncCompleted).toBe(true);
  expect(data.groupList.map(({ groupID }) => groupID)).toEqual([...ids, "@HDX#_town"]);
  expect(data.groupList.at(-1)?._groupAtInfoList).toEqual([
    { groupID: "@HDX#_town", groupAtType: [1], sequence: 5, from: "bob" },
  ]);
  // The first 200 arrive at once. The next 200 are refused, and the client goes on from the same
  // offset in steps of 50: 200 + 5 × 50 = 450. No group is skipped or asked for twice after the
  // refusal.
  expect(server.requestsOf(LIST).map(({ body }) => [body.Offset, body.Limit])).toEqual([
    [0, 200],
    [200, 200],
    ...[200, 250, 300, 350, 400].map((offset) => [offset, 50]),
  ]);
  // However many pages it took, the list is told once, when it is whole.
  expect(lists).toHaveLength(1);
});

/**
 * `map` also passes the index, which would land in `fields`. Standing below its first use is no
 * trouble, since the tests run after the module has been evaluated.
 */
const joinedOnly = (groupID: string) => joined(groupID);

test("a list that could not be fetched is fetched again when somebody asks", async () => {
  // The login succeeds all the same; the error reaches whoever asks for the list.
  server.answer(LIST, { ErrorCode: 10002, ErrorInfo: "busy" });
  await client.login({ userID: "ann", userSig: "signature" });
  await expect(client.getGroupList()).rejects.toMatchObject({ errorCode: 10002 });

  server.answer(LIST, {
    TotalCount: 2,
    GroupIdList: [joined("choir"), joined("r", { Type: "Room" })],
  });
  // Neither the refusal for communities nor the room spoils the list: the refusal is passed over,
  // and the room is left out.
  server.answer(COMMUNITY_LIST, { ErrorCode: 11000, ErrorInfo: "no communities" });
  expect((await client.getGroupList()).data.groupList.map(({ groupID }) => groupID)).toEqual([
    "choir",
  ]);
  // Once the list has been fetched, asking again is answered from memory.
  server.requests.length = 0;
  await client.getGroupList();
  expect(server.requests).toEqual([]);

  await client.logout();
  server.answer(LIST, { TotalCount: 0, GroupIdList: [] });
  await client.login({ userID: "eve", userSig: "signature" });
  expect((await client.getGroupList()).data.groupList).toEqual([]);
});

test("a profile that one user waits for isn't asked for as the next one", async () => {
  await logIn();
  answerProfile({});
  // This request leaves at once and sets the earliest start of the next one 300 ms later. That is
  // what keeps the request for `band` waiting when the log-out comes.
  await client.getGroupProfile({ groupID: "choir" });
  const later = client.getGroupProfile({ groupID: "band" });
  // The expectation is attached before the log-out, so that the rejection finds a handler as soon
  // as it happens.
  const lost = expect(later).rejects.toSatisfy(isLostLogin);
  await Promise.all([lost, client.logout()]);
  expect(await logIn()).toEqual([]);
  // Longer than the 300 ms between two requests: a request that had survived the log-out would
  // have been sent by now. The one for `choir` isn't counted, as `logIn` has cleared it.
  await setTimeout(400);
  expect((await client.getGroupList()).data.groupList).toEqual([]);
  expect(server.requestsOf(PROFILE)).toEqual([]);
});

test("a group's profile changes the record that everybody holds", async () => {
  const field = (Key: string, Value: string) => ({ Key, Value });
  const AppDefinedData = [field("a", "1"), field("b", "1")];
  const [group] = await logIn(joined("choir", { AppDefinedData, NextMsgSeq: 9 }));
  expect(group).toMatchObject({ name: "The choir", muteAllMembers: false, nextMessageSeq: 9 });
  expect(group.selfInfo).toMatchObject({ userID: "ann", role: "Member", readedSequence: 3 });

  const membership = { Member_Account: "ann", Role: "Owner", NameCard: "Annie" };
  // No owner is named, but the user's own role is `Owner`, so `ownerID` becomes `ann`. The
  // membership has no `JoinTime`, so 7 stays, and of the custom fields only `a` changes while `b`
  // is kept.
  answerProfile({
    Name: "Choir",
    MuteAllMember: "On",
    AppDefinedData: [field("a", "2")],
    MemberList: [membership],
  });
  const { data } = await client.getGroupProfile({ groupID: "choir" });
  // `toBe` asks for the same object, not an equal one: a replaced record would leave its other
  // holders with old values.
  expect(data.group).toBe(group);
  expect(group).toMatchObject({
    name: "Choir",
    ownerID: "ann",
    muteAllMembers: true,
    selfInfo: { role: "Owner", nameCard: "Annie", joinTime: 7 },
    groupCustomField: [
      { key: "a", value: "2" },
      { key: "b", value: "1" },
    ],
  });

  // The answer says nothing of the user's membership. The role falls back to `Member` because
  // somebody else is the owner now.
  answerProfile({ Owner_Account: "bob", MemberList: [] });
  await client.getGroupProfile({ groupID: "choir" });
  expect(group).toMatchObject({ ownerID: "bob", selfInfo: { role: "Member" } });
});

test("looking at a live group makes nobody a member, and a foreign group says why not", async () => {
  await logIn();
  // For a live group that isn't on the list, the client builds a loose record from the answer and
  // doesn't store it, so the list stays empty.
  answerProfile({ Type: TYPES.GRP_AVCHATROOM });
  const { data } = await client.getGroupProfile({ groupID: "show" });
  expect(data.group).toMatchObject({ groupID: "show", type: "AVChatRoom" });
  expect((await client.getGroupList()).data.groupList).toEqual([]);

  // The request as a whole succeeds and only the record in it is refused. The code of that record
  // must become the code of the error.
  answerProfile({ ErrorCode: 10010, ErrorInfo: "no such group" });
  await expect(client.getGroupProfile({ groupID: "x" })).rejects.toMatchObject({ code: 10010 });
});

test("creates groups as their type allows", async () => {
  await logIn();
  server.answer("group_open_http_svc.create_group", { GroupId: "new", MemberNum: 2 });
  // Hides the imported `create` within this test. Clearing the requests first makes index 0 the
  // request of this very call.
  const create = async (options: Parameters<ChatInstance["createGroup"]>[0]) => {
    server.requests.length = 0;
    const { group } = (await client.createGroup(options)).data;
    const { body } = server.requestsOf("group_open_http_svc.create_group")[0];
    return { group, body };
  };

  const memberList = [{ userID: "bob", memberCustomField: [{ key: "k", value: "v" }] }];
  const options = { name: "N", memberList, joinOption: TYPES.JOIN_OPTIONS_FREE_ACCESS };
  // The options name a way to join, but a group of this type has none, so the field is taken out
  // of the request instead of being refused.
  const work = await create({ ...options, type: TYPES.GRP_WORK });
  expect(work.group).toMatchObject({ name: "N", type: "Private", memberCount: 2 });
  expect(work.body).not.toHaveProperty("ApplyJoinOption");
  expect(work.body.MemberList).toEqual([
    { Member_Account: "bob", AppMemberDefinedData: [{ Key: "k", Value: "v" }] },
  ]);
  expect(lists.at(-1)).toEqual(["new"]);
  // The opening message isn't part of what `createGroup` waits for, so the test has to wait for it
  // to arrive.
  const { body: opening } = await server.received("group_open_http_svc.send_group_msg");
  expect(JSON.stringify(opening)).toContain("group_create");

  // A live group is created without members, and creating it doesn't put it on the list of joined
  // groups.
  const live = await create({ ...options, type: TYPES.GRP_AVCHATROOM, groupID: "show" });
  expect(live.body).not.toHaveProperty("MemberList");
  expect(lists.at(-1)).toEqual(["new"]);

  server.requests.length = 0;
  // All three fail before anything is sent: a type that isn't known, an ordinary group with the ID
  // of a community, and a community with an ordinary ID.
  for (const [type, groupID, code] of [
    ["Work", undefined, 2600],
    [TYPES.GRP_PUBLIC, "@HDX#_town", 2602],
    [TYPES.GRP_COMMUNITY, "town", 2602],
  ] as const) {
    await expect(client.createGroup({ name: "N", type, groupID })).rejects.toMatchObject({ code });
  }
  expect(server.requests).toEqual([]);
  // A missing name throws at the call itself instead of rejecting a promise, hence the function
  // around it and no `await`.
  expect(() => client.createGroup({ type: "Public" } as never)).toThrow('"name"');
});

test("joins, and knows the groups that it is in already", async () => {
  await logIn(joined("choir"));
  const JOIN = "group_open_http_svc.apply_join_group";
  answerProfile({});
  const join = async (groupID: string) => (await client.joinGroup({ groupID })).data;
  // The client looks at the profile first. As that is granted for a group on the list, no request
  // to join is needed.
  expect((await join("choir")).status).toBe(TYPES.JOIN_STATUS_ALREADY_IN_GROUP);
  expect(server.requestsOf(JOIN)).toEqual([]);

  // While the approval is pending, the group is not put on the list, and the answer knows little
  // more than its type.
  server.answer(JOIN, { Type: "Public", JoinedStatus: TYPES.JOIN_STATUS_WAIT_APPROVAL });
  expect(await join("club")).toMatchObject({
    status: "WaitAdminApproval",
    group: { type: "Public" },
  });
  expect(lists.at(-1)).toEqual(["choir"]);

  // Only a real join makes the client fetch the profile, which is where the name comes from, and
  // list the group.
  server.answer(JOIN, { Type: "Public", JoinedStatus: TYPES.JOIN_STATUS_SUCCESS });
  expect(await join("club")).toMatchObject({
    status: "JoinedSuccess",
    group: { name: "The club" },
  });
  expect(lists.at(-1)).toEqual(["choir", "club"]);

  // Removed while away: the profile is refused, and the user asks to be let in again.
  answerProfile({ ErrorCode: 10007, ErrorInfo: "no member" });
  server.answer(JOIN, { Type: "Public", JoinedStatus: "Refused" });
  await expect(join("club")).rejects.toMatchObject({ code: 2660 });
  // The refused profile has shown that the membership is gone, so the group was dropped and there
  // is nothing left to quit.
  await expect(client.quitGroup("club")).rejects.toMatchObject({ code: 2623 });
});

test("a group that ends while somebody joins it is on no list", async () => {
  await logIn();
  server.answer("group_open_http_svc.apply_join_group", {
    Type: "Public",
    JoinedStatus: "JoinedSuccess",
  });
  // The join is granted, but the profile that is fetched after it is refused. The join must then
  // fail as a whole and leave no half-known group on the list.
  answerProfile({ ErrorCode: 70116, ErrorInfo: "no such group" });
  await expect(client.joinGroup({ groupID: "club" })).rejects.toMatchObject({ code: 70116 });
  expect((await client.getGroupList()).data.groupList).toEqual([]);
});

test("a live group is joined with the key of what is set in it", async () => {
  await logIn();
  const answer = { Type: "AVChatRoom", JoinedStatus: "JoinedSuccess", HugeGroupFlag: 1 };
  const keys = { LongPollingKey: "poll", StartSeq: 8, AVChatRoomKey: "key" };
  server.answer("group_open_http_svc.apply_join_group", { ...answer, ...keys });
  answerProfile({ Type: "AVChatRoom" });
  expect((await client.joinGroup({ groupID: "show" })).data).toMatchObject({
    group: { name: "The show" },
    longPollingKey: "poll",
    startSequence: 8,
    historyMessageList: [],
  });
  // `AVChatRoomKey` from the join isn't handed to the caller to pass on: the client keeps it and
  // sends it as `BytesKey` when the counters are read.
  await client.getGroupCounters({ groupID: "show" });
  const [{ body }] = server.requestsOf("group_open_http_svc.get_group_counter");
  expect(body.BytesKey).toBe("key");
});

test("a group that is left or dismissed is off the list", async () => {
  await logIn(joined("choir"), joined("club"));
  const notice = { ToGroupId: "choir", GroupInfo: { GroupId: "choir", GroupType: "Public" } };
  // The notice is pushed before the request is answered, so the group may be off the list by the
  // time `quitGroup` goes on. Its result has to name the type even then.
  server.answer("group_open_http_svc.quit_group", () => {
    server.pushItem({ Event: 5, GroupTips: [{ ...notice, MsgBody: { ReportType: 8 } }] });
    return {};
  });
  expect((await client.quitGroup("choir")).data).toEqual({ groupID: "choir", type: "Public" });
  expect(lists.at(-1)).toEqual(["club"]);
  expect((await client.dismissGroup("club")).data).toEqual({ groupID: "club", type: "Public" });
  expect(lists.at(-1)).toEqual([]);
});

test("whoever comes back into a group gets its messages anew", async () => {
  await logIn(joined("choir"));
  const held = () => ChatCore.message.messageDataHandler.getLocalMessageList("GROUPchoir").length;
  const options = { to: "choir", conversationType: "GROUP", payload: { text: "Hello" } };
  await client.sendMessage(client.createTextMessage(options));
  await client.quitGroup("choir");
  // Leaving a group keeps its messages at hand; they are dropped only when the user joins again.
  // What was said in between is missing, so the old ones can't simply be continued.
  expect(held()).toBe(1);

  const answer = { Type: "Public", JoinedStatus: TYPES.JOIN_STATUS_SUCCESS };
  server.answer("group_open_http_svc.apply_join_group", answer);
  answerProfile({});
  await client.joinGroup({ groupID: "choir" });
  expect(held()).toBe(0);
});

test("changes what a group is and whose", async () => {
  const [group] = await logIn(joined("choir", { Type: "Private" }));
  await client.updateGroupProfile({
    groupID: "choir",
    notification: "Sunday",
    muteAllMembers: true,
    joinOption: "FreeAccess",
  });
  const [{ body }] = server.requestsOf("group_open_http_svc.modify_group_base_info");
  // `toEqual` allows no further field: `joinOption` is left out, as a private group has none, and
  // `muteAllMembers` travels as `On`.
  expect(body).toEqual({ GroupId: "choir", Notification: "Sunday", ShutUpAllMember: "On" });
  expect(group).toMatchObject({ notification: "Sunday", muteAllMembers: true, name: "The choir" });

  // The record is the client's own, so this makes the user the owner as far as the client knows.
  group.selfInfo.role = "Owner";
  await expect(
    client.changeGroupOwner({ groupID: "choir", newOwnerID: "ann" }),
  ).rejects.toMatchObject({ code: 2621 });
  // The service's answer needn't say what becomes of the user: handing the group to `bob` also
  // turns the user's own role from `Owner` to `Member`.
  await client.changeGroupOwner({ groupID: "choir", newOwnerID: "bob" });
  expect(group).toMatchObject({ ownerID: "bob", selfInfo: { role: "Member" } });
});

test("of two names the later one stays, however late the first is answered", async () => {
  const [group] = await logIn(joined("choir"));
  const MODIFY = "group_open_http_svc.modify_group_base_info";
  let answerFirst = () => {};
  // The answer to `Band` is held back until the test releases it. `answerFirst` gets its real
  // function only when that request arrives, which is why the test waits for it below.
  server.answer(MODIFY, ({ body }) =>
    body.Name === "Band" ? new Promise((resolve) => (answerFirst = () => resolve({}))) : {},
  );
  const renamings = ["Band", "Choir"].map((name) =>
    client.updateGroupProfile({ groupID: "choir", name }),
  );
  await server.received(MODIFY);
  // A full round trip gives the second renaming time to go out. Still only one has arrived, so it
  // waits for the first; otherwise the late answer to `Band` could overwrite `Choir`.
  await client.getGroupOnlineMemberCount("choir");
  expect(server.requestsOf(MODIFY)).toHaveLength(1);
  answerFirst();
  await Promise.all(renamings);
  expect(group.name).toBe("Choir");
});

test("asks a minute long no second time who is online", async () => {
  await logIn(joined("choir"));
  const COUNT = "group_open_http_svc.get_online_member_num";
  server.answer(COUNT, { OnlineMemberNum: 4 });
  const counts = [];
  // Asked one after the other, so that the second call finds the count of the first. For a group
  // that isn't on the list the client says 0 without a request, which leaves one request for three
  // calls.
  for (const groupID of ["choir", "choir", "foreign"]) {
    counts.push((await client.getGroupOnlineMemberCount(groupID)).data.memberCount);
  }
  expect(counts).toEqual([4, 4, 0]);
  expect(server.requestsOf(COUNT)).toHaveLength(1);
});

test("lists open applications of all pages and decides about them", async () => {
  await logIn();
  const application = { From_Account: "bob", GroupId: "choir", Authentication: "token" };
  const pages = [
    { NextStartTime: 9, PendencyList: [{ ...application, AddTime: 1, Handled: 0 }] },
    {
      NextStartTime: 0,
      PendencyList: [
        { ...application, AddTime: 2, Handled: 1 },
        { ...application, AddTime: 3, Handled: 0, PendencyType: 2, To_Account: "eve" },
      ],
    },
  ];
  // The first request has no start time yet and gets page 0. It is sent on to 9, which gets page
  // 1, and the 0 there ends the paging. The application with `Handled: 1` is left out, so the keys
  // 1 and 3 remain.
  server.answer("group_open_http_svc.get_pendency", ({ body }) => pages[body.StartTime ? 1 : 0]);
  server.answer("million_group_open_http_svc.get_pendency", { ErrorCode: 11000, ErrorInfo: "-" });
  const { applicationList } = (await client.getGroupApplicationList()).data;
  expect(applicationList.map(({ messageKey }) => messageKey)).toEqual([1, 3]);

  const [asked, invited] = applicationList;
  await client.handleGroupApplication({ handleAction: "Agree", application: asked });
  // An application of `PendencyType` 2 concerns someone who was invited. It goes to a command of
  // its own, which names the invited user and takes no `MsgKey`.
  await client.handleGroupApplication({ handleAction: "Reject", application: invited });
  const answer = { GroupId: "choir", Applicant_Account: "bob", Authentication: "token" };
  const bodyOf = (command: string) => server.requestsOf(`group_open_http_svc.${command}`)[0].body;
  expect(bodyOf("handle_apply_join_group")).toEqual({ ...answer, HandleMsg: "Agree", MsgKey: 1 });
  expect(bodyOf("handle_invite_join_permission_group")).toEqual({
    ...answer,
    HandleMsg: "Reject",
    Invited_Account: "eve",
  });
});

test("lists all applications, though the client lets only so many pages pass in a second", async () => {
  await logIn();
  const LAST_PAGE = 30;
  server.answer("group_open_http_svc.get_pendency", ({ body }) => {
    const page = Number(body.StartTime);
    return {
      NextStartTime: page < LAST_PAGE ? page + 1 : 0,
      PendencyList: [{ From_Account: `user-${page}`, GroupId: "choir", AddTime: page, Handled: 0 }],
    };
  });
  server.answer("million_group_open_http_svc.get_pendency", { ErrorCode: 11000, ErrorInfo: "-" });
  const { applicationList } = (await client.getGroupApplicationList()).data;
  // Pages count from 0, so 30 as the last one makes 31 applications. A page that the client's own
  // limit held back must be waited for, not lost.
  expect(applicationList).toHaveLength(LAST_PAGE + 1);
});
