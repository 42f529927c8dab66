import { afterEach, beforeEach, expect, test } from "vitest";

import { ChatCore } from "../core/client-hub.ts";
import { type ChatInstance, create, EVENT, type GroupProfile, Group, TYPES } from "../index.ts";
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
  client.on(EVENT.GROUP_LIST_UPDATED, ({ data }) => lists.push(data.map(({ groupID }) => groupID)));
});

afterEach(async () => {
  await client.destroy();
  ChatCore.notificationCenter.rest();
  await server.close();
});

function joined(GroupId: string, fields: object = {}) {
  const SelfInfo = { Role: "Member", JoinTime: 7, MsgFlag: "ReceiveAndNotify", MsgSeq: 3 };
  const MuteAllMember = "Off";
  return { GroupId, Type: "Public", Name: `The ${GroupId}`, MuteAllMember, SelfInfo, ...fields };
}

function answerProfile(fields: object): void {
  server.answer(PROFILE, ({ body }) => ({
    GroupInfo: [{ ...joined((body.GroupIdList as string[])[0]), ErrorCode: 0, ...fields }],
  }));
}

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
  expect(server.requestsOf(LIST).map(({ body }) => [body.Offset, body.Limit])).toEqual([
    [0, 200],
    [200, 200],
    ...[200, 250, 300, 350, 400].map((offset) => [offset, 50]),
  ]);
  expect(lists).toHaveLength(1);
});

const joinedOnly = (groupID: string) => joined(groupID);

test("a list that could not be fetched is fetched again when somebody asks", async () => {
  server.answer(LIST, { ErrorCode: 10002, ErrorInfo: "busy" });
  await client.login({ userID: "ann", userSig: "signature" });
  await expect(client.getGroupList()).rejects.toMatchObject({ errorCode: 10002 });

  server.answer(LIST, {
    TotalCount: 2,
    GroupIdList: [joined("choir"), joined("r", { Type: "Room" })],
  });
  server.answer(COMMUNITY_LIST, { ErrorCode: 11000, ErrorInfo: "no communities" });
  expect((await client.getGroupList()).data.groupList.map(({ groupID }) => groupID)).toEqual([
    "choir",
  ]);
  server.requests.length = 0;
  await client.getGroupList();
  expect(server.requests).toEqual([]);

  await client.logout();
  server.answer(LIST, { TotalCount: 0, GroupIdList: [] });
  await client.login({ userID: "eve", userSig: "signature" });
  expect((await client.getGroupList()).data.groupList).toEqual([]);
});

test("a group's profile changes the record that everybody holds", async () => {
  const field = (Key: string, Value: string) => ({ Key, Value });
  const AppDefinedData = [field("a", "1"), field("b", "1")];
  const [group] = await logIn(joined("choir", { AppDefinedData, NextMsgSeq: 9 }));
  expect(group).toMatchObject({ name: "The choir", muteAllMembers: false, nextMessageSeq: 9 });
  expect(group.selfInfo).toMatchObject({ userID: "ann", role: "Member", readedSequence: 3 });

  const membership = { Member_Account: "ann", Role: "Owner", NameCard: "Annie" };
  answerProfile({
    Name: "Choir",
    MuteAllMember: "On",
    AppDefinedData: [field("a", "2")],
    MemberList: [membership],
  });
  const { data } = await client.getGroupProfile({ groupID: "choir" });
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

  answerProfile({ Owner_Account: "bob", MemberList: [] });
  await client.getGroupProfile({ groupID: "choir" });
  expect(group).toMatchObject({ ownerID: "bob", selfInfo: { role: "Member" } });
});

test("looking at a live group makes nobody a member, and a foreign group says why not", async () => {
  await logIn();
  answerProfile({ Type: TYPES.GRP_AVCHATROOM });
  const { data } = await client.getGroupProfile({ groupID: "show" });
  expect(data.group).toMatchObject({ groupID: "show", type: "AVChatRoom" });
  expect((await client.getGroupList()).data.groupList).toEqual([]);

  answerProfile({ ErrorCode: 10010, ErrorInfo: "no such group" });
  await expect(client.getGroupProfile({ groupID: "x" })).rejects.toMatchObject({ code: 10010 });
});
