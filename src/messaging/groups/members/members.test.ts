/*
 * Runs the public client against a scripted server and checks both what callers get and what is
 * sent. Before each test, ann logs in and loads three groups: she owns choir, is an admin of club
 * and an ordinary member of live. The tests rely on these roles, since the client refuses some
 * calls by its local groups alone. The recorded requests are emptied after this setup, so that
 * each test sees only its own.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { ChatCore } from "../../core/client-hub.ts";
import { type ChatInstance, create, EVENT, Group } from "../../index.ts";
import { ScriptedServer } from "../../testing/index.ts";

const LIST = "group_open_http_svc.get_group_member_info";
const MODIFY = "group_open_http_svc.modify_group_member_info";

let server: ScriptedServer;
let client: ChatInstance;

beforeEach(async () => {
  server = await ScriptedServer.start();
  server.answer("group_open_http_svc.get_joined_group_list", {
    TotalCount: 3,
    GroupIdList: [
      { GroupId: "choir", Type: "Public", SelfInfo: { Role: "Owner" } },
      { GroupId: "club", Type: "Public", SelfInfo: { Role: "Admin" } },
      { GroupId: "live", Type: "AVChatRoom", SelfInfo: { Role: "Member" } },
    ],
  });
  // Communities are asked for with a command of their own, and ann is in none.
  server.answer("million_group_open_http_svc.get_joined_group_list", { GroupIdList: [] });
  client = create({ SDKAppID: 1600000001, proxyServer: server.address })!;
  client.setLogLevel(4);
  client.use(Group);
  await client.login({ userID: "ann", userSig: "signature" });
  // Fills the local groups, without which the checks on role and type would find nothing.
  await client.getGroupList();
  // Without this, the requests of the login and the group list would spoil the check that refused
  // calls send nothing.
  server.requests.length = 0;
});

afterEach(async () => {
  // The client goes first, while the server that it talks to is still there.
  await client.destroy();
  ChatCore.notificationCenter.rest();
  await server.close();
});

test("members come page by page, with the names that they have given themselves", async () => {
  // 137 members make one full page of 100 and a rest of 37. The key "__proto__" has to come
  // through like any other, as plain text in a list entry.
  const members = Array.from({ length: 137 }, (_, index) => ({
    Member_Account: `user${index}`,
    Role: "Member",
    ShutUpUntil: 0,
    OnlineStatus: "Online",
    AppMemberDefinedData: [{ Key: "__proto__", Value: "x" }],
  }));
  server.answer(LIST, ({ body }) => {
    const start = Number(body.Offset);
    return { MemberNum: 137, MemberList: members.slice(start, start + Number(body.Limit)) };
  });

  // Two values are corrected on the way: the count of 500 becomes 100, and the unknown role "Boss"
  // isn't sent at all. The nick expected below is in none of the member records above, so it shows
  // that the profiles were joined in.
  const first = await client.getGroupMemberList({ groupID: "choir", count: 500, role: "Boss" });
  expect(first.data.offset).toBe(100);
  expect(first.data.memberList[0]).toEqual({
    userID: "user0",
    nick: "user0's name",
    avatar: "",
    role: "Member",
    joinTime: "",
    nameCard: "",
    muteUntil: 0,
    memberCustomField: [{ key: "__proto__", value: "x" }],
    isOnline: true,
  });
  // No count is given, so the limit is 100. The 37 members that are left are fewer than that,
  // which makes the offset 0.
  const second = await client.getGroupMemberList({ groupID: "choir", offset: 100, role: "Admin" });
  expect(second.data).toMatchObject({ offset: 0, memberList: { length: 37 } });
  expect(server.requestsOf(LIST).map(({ body }) => body.MemberRoleFilter)).toEqual([
    undefined,
    ["Admin"],
  ]);

  // The list code names the plain command for every group, yet for a community the request arrives
  // under this one.
  const COMMUNITY_LIST = "million_group_open_http_svc.get_group_member_info";
  server.answer(COMMUNITY_LIST, { MemberNum: 9, MemberList: members.slice(0, 2), Next: "77" });
  const page = { groupID: "@HDX#_town", offset: 5, count: 2 };
  // Two records fill the limit of 2, so the page isn't taken for the last one, and the cursor "77"
  // is answered as a number. The given offset of 5 goes out as the text "5".
  expect((await client.getGroupMemberList(page)).data.offset).toBe(77);
  expect(server.requestsOf(COMMUNITY_LIST)[0].body).toMatchObject({ Next: "5" });
});

test("what the service would refuse is not sent", async () => {
  const ben = { groupID: "choir", userID: "ben" };
  const users = { userIDList: ["ben"] };
  const field = [{ key: "a", value: "b" }];
  // The calls are wrapped in functions, so that each starts only when the loop reaches it and its
  // rejection is awaited at once. Expected codes stand first.
  const refused: [number, () => Promise<unknown>][] = [
    [2603, () => client.deleteGroupMember({ groupID: "strangers", ...users })],
    [2661, () => client.addGroupMember({ groupID: "live", ...users })],
    [2681, () => client.setGroupMemberRole({ ...ben, groupID: "club", role: "Admin" })],
    [2683, () => client.setGroupMemberRole({ ...ben, role: "Custom" })],
    [2684, () => client.setGroupMemberRole({ ...ben, userID: "ann", role: "Admin" })],
    [2685, () => client.setGroupMemberMuteTime({ ...ben, userID: "ann", muteTime: 5 })],
    [2687, () => client.getGroupMemberProfile({ groupID: "live", ...users })],
    [2687, () => client.setGroupMemberNameCard({ groupID: "live", nameCard: "A" })],
    [2687, () => client.setGroupMemberCustomField({ groupID: "live", memberCustomField: field })],
  ];
  for (const [code, call] of refused) await expect(call()).rejects.toMatchObject({ code });
  // The rejections alone could also come from the server. The empty list proves that the client
  // refused by itself.
  expect(server.requests).toEqual([]);
});

test("members are added, removed and changed", async () => {
  // One person for each result code. Code 3 belongs to none of the four lists, so user3 turns up
  // nowhere. The names differ from the one asked for, which shows that the lists are built from
  // the answer.
  const results = [1, 0, 2, 4, 3].map((Result) => ({ Member_Account: `user${Result}`, Result }));
  server.answer("group_open_http_svc.add_group_member", { MemberList: results });
  const added = await client.addGroupMember({ groupID: "choir", userIDList: ["anybody"] });
  expect(added.data).toMatchObject({
    successUserIDList: ["user1"],
    failureUserIDList: ["user0"],
    existedUserIDList: ["user2"],
    overLimitUserIDList: ["user4"],
    group: { groupID: "choir" },
  });

  const userIDList = Array.from({ length: 25 }, (_, index) => `user${index}`);
  await client.deleteGroupMember({ groupID: "choir", userIDList });
  // The caller's own array has been shortened from 25 to 20.
  expect(userIDList).toHaveLength(20);

  const lists = vi.fn();
  // Attached only now, so that the count covers the name card and not the calls before it.
  client.on(EVENT.GROUP_LIST_UPDATED, lists);
  // Without a userID the change is for ann herself, which is the case that also updates the local
  // group and tells the application.
  const { data } = await client.setGroupMemberNameCard({ groupID: "choir", nameCard: "Annie" });
  expect(data).toMatchObject({
    group: { selfInfo: { nameCard: "Annie" } },
    member: { userID: "ann", nameCard: "Annie" },
  });
  expect(lists).toHaveBeenCalledOnce();

  const mute = { groupID: "choir", userID: "ben", muteTime: 60 };
  const { member } = (await client.setGroupMemberMuteTime(mute)).data;
  // A precision of -1 allows a difference of less than 5 seconds, enough for the time that the
  // call takes and for rounding to whole seconds.
  expect(member.muteUntil - Date.now() / 1000).toBeCloseTo(60, -1);
  // Only the field that changes is sent along with the two IDs. The mute goes out as a duration,
  // while the end time is reckoned by the client for its answer.
  expect(server.requestsOf(MODIFY).map(({ body }) => body)).toEqual([
    { GroupId: "choir", Member_Account: "ann", NameCard: "Annie" },
    { GroupId: "choir", Member_Account: "ben", ShutUpTime: 60 },
  ]);
});
