/*
 * Runs a whole client against a scripted server and checks what its user sees of friends, groups,
 * requests and the blacklist. Before each test ann logs in with the friends bob and eve, the group
 * Choir, the blocked user max and an open request from zoe; then the records of events and
 * requests are emptied. A test scripts answers with server.answer, sends changes with push, and
 * reads the outcome through the client's public methods. The answers have to be scripted before
 * the call or push that leads to the request.
 */
import { afterEach, beforeEach, expect, test } from "vitest";

import { ChatCore } from "../core/client-hub.ts";
import { create, EVENT, Friend, TYPES, type ChatInstance } from "../index.ts";
import { ScriptedServer } from "../testing/index.ts";
import { ChatConversation } from "../conversations/chat-conversation.ts";

const FRIEND_EVENTS = [
  EVENT.FRIEND_LIST_UPDATED,
  EVENT.FRIEND_APPLICATION_LIST_UPDATED,
  EVENT.FRIEND_GROUP_LIST_UPDATED,
  EVENT.BLACKLIST_UPDATED,
];
const GROUP_NOT_THERE = 2711;

let server: ScriptedServer;
let client: ChatInstance;
/**
 * Names of the friend events since the last reset, in the order they came.
 */
let heard: string[];

beforeEach(async () => {
  server = await ScriptedServer.start();
  client = create({ SDKAppID: 1600000001, proxyServer: server.address })!;
  client.setLogLevel(4);
  client.use(Friend);
  heard = [];
  for (const name of FRIEND_EVENTS) client.on(name, () => heard.push(name));

  // Two pages, to test the loop in syncFriendListFromServer. Index 0 brings bob and a placeholder
  // with CompleteFlag 0 and next index 1; index 1 brings eve and ends it. The placeholder must not
  // turn up as a friend.
  server.answer("sns.friend_get", ({ body }) =>
    body.StartIndex === 0 ? friendPage(["bob", "@OXR#NOT_FOUND"], 0, 1) : friendPage(["eve"], 1, 0),
  );
  server.answer("sns.group_get", {
    ResultItem: [{ GroupName: "Choir", To_Account: ["bob", "eve"] }],
  });
  server.answer("sns.black_list_get", { BlackListItem: [{ To_Account: "max" }], StartIndex: 0 });
  server.answer("sns.pendency_get", {
    PendencyItem: [application("zoe", TYPES.SNS_APPLICATION_SENT_TO_ME)],
    UnreadPendencyCount: 1,
  });
  await client.login({ userID: "ann", userSig: "signature" });
  // The login's own traffic has to be over before the two records are emptied, or it would be
  // counted as the test's.
  await settle();
  heard.length = 0;
  server.requests.length = 0;
});

afterEach(async () => {
  await client.destroy();
  ChatCore.notificationCenter.rest();
  await server.close();
});

/**
 * All friends on a page get the same three tags: a remark, a group and a custom field.
 */
function friendPage(userIDs: string[], CompleteFlag: number, NextStartIndex: number) {
  const ValueItem = [
    { Tag: "Tag_SNS_IM_Remark", Value: "an old friend" },
    { Tag: "Tag_SNS_IM_Group", Value: ["Choir"] },
    { Tag: "Tag_SNS_Custom_Since", Value: 1999 },
  ];
  const UserDataItem = userIDs.map((To_Account) => ({ To_Account, ValueItem }));
  return { UserDataItem, CompleteFlag, NextStartIndex };
}

function application(To_Account: string, PendencyType: string) {
  return { To_Account, PendencyType, Nick: `${To_Account}'s name`, AddTime: 5 };
}

/** Everything that the service sent before has been handled after this. */
async function settle(): Promise<void> {
  // A push can lead to several requests in turn, such as getFriendProfile and then fetchProfiles,
  // so one round could end too early.
  for (let round = 0; round < 3; round++) await client.unsubscribeUserStatus();
}

async function push(change: object): Promise<void> {
  // The second element would remove bob and eve. That eve is still there in the tests below shows
  // that the client takes in the first element alone.
  server.pushItem({ FriendListMod: [change, { FriendDel_Account: ["bob", "eve"] }] });
  await settle();
}

async function friendIDs(): Promise<string[]> {
  return (await client.getFriendList()).data.map(({ userID }) => userID);
}

test("everything about friends is there after the login and gone after the logout", async () => {
  const { data: friends } = await client.getFriendList();
  expect(friends).toMatchObject([
    {
      userID: "bob",
      remark: "an old friend",
      groupList: ["Choir"],
      friendCustomField: [{ key: "Tag_SNS_Custom_Since", value: 1999 }],
      profile: { nick: "bob's name" },
    },
    { userID: "eve" },
  ]);
  expect((await client.getBlacklist()).data).toEqual(["max"]);
  expect((await client.getFriendGroupList()).data).toMatchObject([{ name: "Choir", count: 2 }]);
  expect((await client.getFriendApplicationList()).data).toMatchObject({
    friendApplicationList: [{ userID: "zoe", nick: "zoe's name", avatar: "", time: 5 }],
    unreadCount: 1,
  });

  await client.logout();
  // Wrapped in a function because after the logout the call throws at once instead of returning a
  // rejected promise.
  expect(() => client.getFriendList()).toThrow(expect.objectContaining({ code: 2024 }));
  // Looks into the store itself, since the client no longer answers.
  expect(ChatCore.appStore.userStore.getFriendMap().size).toBe(0);
});

test("pushes bring friends and take them away, even when their profiles cannot be fetched", async () => {
  // An error code makes getFriendProfile fail, which updateFriendList only logs. zoe must be
  // listed all the same.
  server.answer("sns.friend_get_specified", { ErrorCode: 5 });
  await push({ FriendAdd_Account: ["zoe"], FriendDel_Account: ["bob"] });
  // bob is deleted from the map and zoe is added at its end, hence this order.
  expect(await friendIDs()).toEqual(["eve", "zoe"]);
  expect(heard).toContain(EVENT.FRIEND_LIST_UPDATED);
  // The requests were emptied after the login, so this one comes from the push.
  expect(server.requestsOf("sns.pendency_get")).toHaveLength(1);

  const InfoItem = [{ To_Account: "kim", ResultCode: 0, SnsProfileItem: [] }];
  server.answer("sns.friend_get_specified", { InfoItem });
  await push({ FriendAdd_Account: ["kim"] });
  const { data } = await client.getFriendList();
  // The friend's answer carries no tags, so the nick can only have come with the profile that is
  // fetched afterwards.
  expect(data.at(-1)).toMatchObject({ userID: "kim", profile: { nick: "kim's name" } });
  const ProfileList = [{ Tag: "Tag_Profile_IM_Nick", ValueBytes: "Kimmy" }];
  server.pushItem({ ProfileDataMod: [{ Profile_Account: "kim", PushType: 1, ProfileList }] });
  await settle();
  // data is not read again. The new nick shows up because the list holds the stored records and
  // they share the profile object with the user store.
  expect(data.at(-1)).toMatchObject({ profile: { nick: "Kimmy" } });

  const SNS = [{ BytesTag: "Tag_SNS_IM_Remark", BytesValue: "my Kim" }];
  await push({ FriendUpInfo: [{ Friend_Account: "kim", SNS }] });
  // Again without a new read: updateFriendProfile writes into the existing record.
  expect(data.at(-1)).toMatchObject({ remark: "my Kim" });
});

test("friend groups follow the friendships, and somebody who comes back has the name of today", async () => {
  const groups = async () =>
    (await client.getFriendGroupList()).data.map(({ name, userIDList }) => [name, ...userIDList]);
  // The service sends no group change here; the client has to take bob out of Choir by itself.
  await push({ FriendDel_Account: ["bob"] });
  expect(await groups()).toEqual([["Choir", "eve"]]);
  expect(heard).toContain(EVENT.FRIEND_GROUP_LIST_UPDATED);

  // Choir is known and gains a member, while Work exists nowhere yet and has to be created from
  // bob's record.
  const tags = [{ Tag: "Tag_SNS_IM_Group", Value: ["Choir", "Work"] }];
  const InfoItem = [{ To_Account: "bob", ResultCode: 0, SnsProfileItem: tags }];
  server.answer("sns.friend_get_specified", { InfoItem });
  // Differs from the nick bob had at login, so a profile kept from the first friendship would be
  // noticed.
  const ProfileItem = [{ Tag: "Tag_Profile_IM_Nick", Value: "Robert" }];
  server.answer("profile.portrait_get_all", {
    UserProfileItem: [{ To_Account: "bob", ProfileItem }],
  });
  await push({ FriendAdd_Account: ["bob"] });
  expect(await groups()).toEqual([
    ["Choir", "eve", "bob"],
    ["Work", "bob"],
  ]);
  const { data: friends } = await client.getFriendList();
  expect(friends.at(-1)).toMatchObject({ userID: "bob", profile: { nick: "Robert" } });
});

test("seen friend requests are marked as read by the service's clock, not by the device's", async () => {
  const hour = 3600;
  // The service's clock is set an hour behind the device's, in seconds.
  const TimeStamp = Math.floor(Date.now() / 1000) - hour;
  server.answer("im_open_status.wslogin", { TinyId: "1441", A2Key: "key", InstId: 7, TimeStamp });
  // A new login is needed for the client to receive the TimeStamp scripted above.
  await client.logout();
  await client.login({ userID: "ann", userSig: "signature" });
  await settle();
  await client.setFriendApplicationRead();
  const [{ body }] = server.requestsOf("sns.pendency_report");
  // With the device's clock the difference would be about 3600, so 60 seconds leave room for a
  // slow run and still tell the two apart.
  expect(Math.abs(Number(body.LatestPendencyTimeStamp) - TimeStamp)).toBeLessThan(60);
});

test("a conversation goes by the remark of a friend, for as long as they are one", async () => {
  const conversation = new ChatConversation({ conversationID: "C2Ckim", type: TYPES.CONV_C2C });
  // Put straight into the store, so no message is needed to start the conversation. The key must
  // be the one that renameConversation builds: the C2C prefix and the user's ID.
  ChatCore.appStore.conversationStore.getConversationMap().set("C2Ckim", conversation);
  const SnsProfileItem = [{ Tag: "Tag_SNS_IM_Remark", Value: "my Kim" }];
  const InfoItem = [{ To_Account: "kim", ResultCode: 0, SnsProfileItem }];
  server.answer("sns.friend_get_specified", { InfoItem });

  await push({ FriendAdd_Account: ["kim"] });
  // The remark comes with the answer to getFriendProfile, not with the push, which names just the
  // ID.
  expect(conversation.remark).toBe("my Kim");
  await push({ FriendDel_Account: ["kim"] });
  // Empty and not undefined, because updateFriendList writes "" when a friendship ends.
  expect(conversation.remark).toBe("");
});

test("friends are changed through the service, and strangers only reported", async () => {
  const stranger = {
    userID: "zoe",
    code: 2700,
    message: "The specified userID is not my friend",
  };
  const nobody = { data: { friendList: [], failureUserIDList: [stranger] } };
  expect(await client.getFriendProfile({ userIDList: ["zoe"] })).toMatchObject(nobody);
  await expect(client.updateFriend({ userID: "zoe" })).rejects.toMatchObject({ code: 2700 });
  // Both calls were settled from the local friend list, without asking the service.
  expect(server.requests).toHaveLength(0);

  const InfoOfBob = [{ To_Account: "bob", ResultCode: 0, SnsProfileItem: [] }];
  server.answer("sns.friend_get_specified", { InfoItem: InfoOfBob });
  // The capitals are wrong on purpose: findUserIDs has to turn them into the stored "bob" before
  // the request, which the next check reads from the packet.
  const { data: found } = await client.getFriendProfile({ userIDList: ["BOB"] });
  expect(found).toMatchObject({ friendList: [{ userID: "bob" }], failureUserIDList: [] });
  expect(server.requestsOf("sns.friend_get_specified")[0].body.To_Account).toEqual(["bob"]);

  const refused = { ResultCode: 9, ResultInfo: "no" };
  // bob's item has no ResultCode and counts as a success here, unlike in the changes of group
  // members.
  server.answer("sns.friend_delete", {
    ResultItem: [{ To_Account: "bob" }, { To_Account: "eve", ...refused }],
  });
  // zoe is asked for in the middle but reported last, since strangers are added behind the
  // failures from the service.
  expect((await client.deleteFriend({ userIDList: ["bob", "zoe", "eve"] })).data).toEqual({
    successUserIDList: [{ userID: "bob" }],
    failureUserIDList: [{ userID: "eve", code: 9, message: "no" }, stranger],
  });

  server.answer("sns.friend_update", { ResultItem: [{ To_Account: "bob", ResultCode: 0 }] });
  // An empty remark has to reach the service as a value. Code that took it for a missing one would
  // send no tag, and the check of UpdateItem would fail.
  const { data } = await client.updateFriend({ userID: "bob", remark: "" });
  expect(data).toMatchObject({ userID: "bob", remark: "" });
  expect(server.requestsOf("sns.friend_update")[0].body.UpdateItem).toEqual([
    { To_Account: "bob", SnsItem: [{ Tag: "Tag_SNS_IM_Remark", Value: "" }] },
  ]);

  const InfoItem = [{ To_Account: "zoe", Relation: TYPES.SNS_TYPE_B_WITH_A, ResultCode: 0 }];
  server.answer("sns.friend_check", { InfoItem });
  // zoe is no friend and is still asked about, because a check makes sense for strangers too. The
  // unknown type falls back to checking both sides, as the packet shows below.
  expect((await client.checkFriend({ userIDList: ["zoe"], type: "?" })).data).toEqual({
    successUserIDList: [{ userID: "zoe", code: 0, relation: TYPES.SNS_TYPE_B_WITH_A }],
    failureUserIDList: [],
  });
  expect(server.requestsOf("sns.friend_check")[0].body.CheckType).toBe(TYPES.SNS_CHECK_TYPE_BOTH);
});

test("a friend request is sent, waits or is refused", async () => {
  const request = { to: "zoe", source: "AddSource_Type_Web" };
  // Each call replaces the scripted answer, so the same request can meet four outcomes in turn.
  const answerWith = (...ResultItem: object[]) => server.answer("sns.friend_add", { ResultItem });
  answerWith({ To_Account: "zoe", ResultCode: 0 });
  expect((await client.addFriend(request)).data).toEqual({ userID: "zoe" });
  answerWith({ To_Account: "zoe", ResultCode: 30539 });
  // This code still resolves and is handed on beside the userID, while 30525 rejects.
  expect((await client.addFriend(request)).data).toMatchObject({ userID: "zoe", code: 30539 });
  answerWith({ To_Account: "zoe", ResultCode: 30525, ResultInfo: "blocked" });
  await expect(client.addFriend(request)).rejects.toMatchObject({ code: 30525 });
  // An answer without any item must not pass for a success; it rejects without a code.
  answerWith();
  await expect(client.addFriend(request)).rejects.toMatchObject({ code: undefined });
  // A wrong type is thrown at once and not as a rejection, hence the function. The cast gets the
  // value past the type check.
  expect(() => client.addFriend({ ...request, type: "Both" as never })).toThrow(
    "type should be SNS_ADD_TYPE_SINGLE or SNS_ADD_TYPE_BOTH",
  );
});

test("friend requests are counted, answered and deleted", async () => {
  const unread = async () => (await client.getFriendApplicationList()).data.unreadCount;
  // zoe's request is known since the login, so the two names raise the count from 1 to 2, not to
  // 3.
  const PendencyAdd = [{ PendencyAdd_Account: "kim" }, { PendencyAdd_Account: "zoe" }];
  await push({ From_Account: "kim", PendencyAdd });
  expect(await unread()).toBe(2);
  // Sent by ann herself, so there is nothing for her to read and the count stays.
  await push({ From_Account: "ann", PendencyAdd: [{ PendencyAdd_Account: "lea" }] });
  expect(await unread()).toBe(2);
  // Any ReportTime other than zero marks everything as read.
  await push({ ReportTime: 5 });
  expect(await unread()).toBe(0);

  // There is a request from zoe, but it was sent to ann. With the other type it isn't found, and
  // the call rejects.
  const type = TYPES.SNS_APPLICATION_SENT_BY_ME;
  const notThere = client.deleteFriendApplication({ userID: "zoe", type });
  await expect(notThere).rejects.toMatchObject({ code: 2716 });
  server.answer("sns.friend_response", { ResultItem: [{ To_Account: "kim", ResultCode: 0 }] });
  await client.acceptFriendApplication({ userID: "kim" });
  await client.refuseFriendApplication({ userID: "zoe" });
  // Accepting without a type means agreeing and adding in return.
  expect(
    server
      .requestsOf("sns.friend_response")
      .map(({ body }) => (body.ResponseFriendItem as [{ ResponseAction: string }])[0]),
  ).toEqual([
    { To_Account: "kim", ResponseAction: TYPES.SNS_APPLICATION_AGREE_AND_ADD },
    { To_Account: "zoe", ResponseAction: "Response_Action_Reject" },
  ]);

  await push({ FrienPencydDel_Account: ["kim"] });
  const { data } = await client.getFriendApplicationList();
  // Refusing zoe did not take her out of the list, whereas kim is gone after the push.
  expect(data.friendApplicationList.map(({ userID }) => userID)).toEqual(["zoe"]);
});

test("friend groups and the friends' own records stay in step", async () => {
  // Reads the friends' side of the membership, one string each for bob and eve.
  const groupsOf = async () =>
    (await client.getFriendList()).data.map(({ groupList }) => groupList.join());
  await expect(
    client.createFriendGroup({ name: "Choir", userIDList: ["bob"] }),
  ).rejects.toMatchObject({ code: 2710 });
  await expect(client.deleteFriendGroup({ name: "Work" })).rejects.toMatchObject({
    code: GROUP_NOT_THERE,
  });
  // Both errors come from the local checks, before a packet is sent.
  expect(server.requests).toHaveLength(0);

  server.answer("sns.group_add", {
    ResultItem: [{ To_Account: "eve" }, { To_Account: "zoe", ResultCode: 7, ResultInfo: "no" }],
  });
  const created = await client.createFriendGroup({ name: "Work", userIDList: ["eve", "zoe"] });
  expect(created.data).toMatchObject({
    friendGroup: { name: "Work", userIDList: ["eve"], count: 1 },
    failureUserIDList: [{ userID: "zoe", code: 7, message: "no" }],
  });
  // eve was accepted, so her record gains the name; bob's stays as it was.
  expect(await groupsOf()).toEqual(["Choir", "Choir,Work"]);

  // Sends each item back with a ResultCode of 0. changeMembers needs both the explicit code and
  // the UpdateType to apply the change.
  server.answer("sns.group_update", ({ body }) => ({
    ResultItem: (body.UpdateGroupItem as object[]).map((item) => ({ ...item, ResultCode: 0 })),
  }));
  // zoe is no friend, so the request names bob alone.
  await client.addToFriendGroup({ name: "Work", userIDList: ["bob", "zoe"] });
  await client.removeFromFriendGroup({ name: "Work", userIDList: ["eve"] });
  // The group from the first answer shows both later changes, since it is the very object that the
  // handler keeps.
  expect(created.data.friendGroup).toMatchObject({ userIDList: ["bob"], count: 1 });
  expect(await groupsOf()).toEqual(["Choir,Work", "Choir"]);

  // A rename reads no results, so an empty answer is enough.
  server.answer("sns.group_update", {});
  await client.renameFriendGroup({ oldName: "Choir", newName: "Songs" });
  const { data } = await client.getFriendGroupList();
  // Choir came first before. The rename takes it out of the map and puts it back at the end.
  expect(data.map(({ name }) => name)).toEqual(["Work", "Songs"]);
  await client.deleteFriendGroup({ name: "Work" });
  // bob went from "Choir,Work" to "Songs,Work" and then to "Songs", while eve had only the rename.
  expect(await groupsOf()).toEqual(["Songs", "Songs"]);
});

test("the blacklist changes by hand and by push", async () => {
  // One's own ID alone leaves nobody to block and rejects. Together with kim, below, it is merely
  // left out.
  await expect(client.addToBlacklist({ userIDList: ["ann"] })).rejects.toMatchObject({
    code: 2742,
  });
  server.answer("sns.black_list_add", ({ body }) => ({
    ResultItem: (body.To_Account as string[]).map((To_Account) => ({ To_Account })),
  }));
  const { data } = await client.addToBlacklist({ userIDList: ["ann", "kim"] });
  // The answer is the whole blacklist, including max from the login.
  expect(data).toEqual(["max", "kim"]);
  heard.length = 0;
  // kim is on the list already and zoe never was, so nothing changes and no event may be sent.
  await push({ BlackListAdd_Account: ["kim"], BlackListDel_Account: ["zoe"] });
  expect(heard).toEqual([]);
  await push({ BlackListDel_Account: ["max"] });
  expect(heard).toEqual([EVENT.BLACKLIST_UPDATED]);
  expect((await client.getBlacklist()).data).toEqual(["kim"]);
});

test("who was blocked no more while the line was away leaves the blacklist", async () => {
  // Now without max, who has to disappear once the list is read again after the reconnection.
  server.answer("sns.black_list_get", { BlackListItem: [{ To_Account: "kim" }], StartIndex: 0 });
  server.dropConnections();
  // Waits until the client is back and asks; settling earlier could end before the new list is
  // read.
  await server.received("sns.black_list_get");
  await settle();
  expect((await client.getBlacklist()).data).toEqual(["kim"]);
});

test("a blacklist that never ends is read in parts", async () => {
  // Each answer points to a further index, so the service never says that the list is complete.
  server.answer("sns.black_list_get", ({ body }) => ({
    BlackListItem: [{ To_Account: `user${Number(body.StartIndex)}` }],
    StartIndex: Number(body.StartIndex) + 1,
  }));
  server.dropConnections();
  await server.received("sns.black_list_get", 11);
  await settle();
  // The client gives up by itself after eleven requests.
  expect(server.requestsOf("sns.black_list_get")).toHaveLength(11);
  // Eleven answers with one new name each, and max from the login. A list that was not read to its
  // end removes nobody.
  expect((await client.getBlacklist()).data).toHaveLength(12);
});
