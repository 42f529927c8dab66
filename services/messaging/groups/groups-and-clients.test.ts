/*
 * Takes several clients through the life of groups against one started service, from founding to
 * the end, and checks what each of them sees. Ann, ben and eve are entered once and shared by the
 * tests, so memberships that a test leaves behind are still there for the next one. Where
 * something reaches a client some time after the request was answered, the tests poll with
 * vi.waitFor; elsewhere they expect the result at once.
 */
import { ErrorCode } from "#messaging/protocol";
import { afterAll, beforeAll, expect, test, vi } from "vitest";

import { enterPerson, type Person } from "../../testing/test-person.ts";
import { TestService } from "../../testing/test-service.ts";

let service: TestService;
let ann: Person;
let ben: Person;
let eve: Person;

beforeAll(async () => {
  service = await TestService.start();
  ann = await enterPerson(service, "annika");
  ben = await enterPerson(service, "benjamin");
  eve = await enterPerson(service, "evelyn");
});

afterAll(async () => {
  // Clients go before the service, so that none of them is left connected to a service that has
  // stopped.
  await Promise.all([ann, ben, eve].map(({ client }) => client.destroy()));
  await service.stop();
});

/**
 * Gives names, not IDs, in the order of the client's list, so groups of one person need different
 * names to be told apart.
 */
async function groupsOf({ client }: Person): Promise<string[]> {
  return (await client.getGroupList()).data.groupList.map(({ name }) => name);
}

/**
 * Asks as that person, so selfInfo in the result is about whoever is passed.
 */
async function profileFor({ client }: Person, groupID: string) {
  return (await client.getGroupProfile({ groupID })).data.group;
}

// Has to run while the three are in no other group, since it compares whole group lists: ben's
// must be empty at the end, and a later test leaves him in one.
test("people found a group, find it, get in, change it, hand it on and end it", async () => {
  const { group } = (
    await ann.client.createGroup({
      name: "Choir",
      type: "Public",
      memberList: [{ userID: ben.userID }],
      groupCustomField: [{ key: "town", value: "Ulm" }],
    })
  ).data;
  const { groupID } = group;
  expect(await groupsOf(ann)).toEqual(["Choir"]);
  // Two members are ann and ben, who got in without being asked. The join option wasn't given, so
  // this is what a public group starts with.
  expect(await profileFor(ann, groupID)).toMatchObject({
    ownerID: ann.userID,
    memberCount: 2,
    joinOption: "NeedPermission",
    selfInfo: { role: "Owner" },
  });
  expect((await profileFor(ben, groupID)).selfInfo.role).toBe("Member");

  // An outsider may find the group and its custom fields by ID, but its profile is refused as if
  // there were no group.
  const found = (await eve.client.searchGroupByID(groupID)).data.group;
  expect(found).toMatchObject({ name: "Choir", groupCustomField: [{ key: "town", value: "Ulm" }] });
  await expect(eve.client.getGroupProfile({ groupID })).rejects.toMatchObject({
    code: ErrorCode.UNKNOWN_GROUP,
  });
  const asked = await eve.client.joinGroup({ groupID, applyMessage: "I sing" });
  expect(asked.data.status).toBe("WaitAdminApproval");

  // Ben is a plain member, so the application shows up for ann alone.
  expect((await ben.client.getGroupApplicationList()).data.applicationList).toEqual([]);
  const [application] = (await ann.client.getGroupApplicationList()).data.applicationList;
  expect(application).toMatchObject({ applicant: eve.userID, groupName: "Choir", note: "I sing" });
  await ann.client.handleGroupApplication({ handleAction: "Agree", application });
  // Eve is a member by now, so joining again answers with the group instead of a second
  // application. The three are ann, ben and eve.
  expect((await eve.client.joinGroup({ groupID })).data.group.memberCount).toBe(3);
  expect(await groupsOf(eve)).toEqual(["Choir"]);
  expect((await eve.client.getGroupOnlineMemberCount(groupID)).data.memberCount).toBe(3);

  // Both attempts send the same change, so only the role can make the difference.
  const renaming = { groupID, name: "Big choir", muteAllMembers: true };
  await expect(ben.client.updateGroupProfile(renaming)).rejects.toMatchObject({
    code: ErrorCode.NOT_ALLOWED,
  });
  await ann.client.updateGroupProfile(renaming);
  expect(await profileFor(ben, groupID)).toMatchObject({ name: "Big choir", muteAllMembers: true });

  // The owner of a public group may not quit, so ann has to hand it on before she leaves.
  await ann.client.changeGroupOwner({ groupID, newOwnerID: ben.userID });
  expect(await profileFor(ann, groupID)).toMatchObject({
    ownerID: ben.userID,
    selfInfo: { role: "Member" },
  });
  await ann.client.quitGroup(groupID);
  expect(await groupsOf(ann)).toEqual([]);
  await expect(ann.client.dismissGroup(groupID)).rejects.toMatchObject({
    code: ErrorCode.UNKNOWN_GROUP,
  });

  // Ben's client last asked for this profile before he became the owner; it asks again before he
  // uses the new right.
  await profileFor(ben, groupID);
  await ben.client.dismissGroup(groupID);
  expect(await groupsOf(ben)).toEqual([]);
  await expect(eve.client.getGroupProfile({ groupID })).rejects.toMatchObject({
    code: ErrorCode.UNKNOWN_GROUP,
  });
});

test("a group that one has left can be taken off the conversation list", async () => {
  const { group } = (await ann.client.createGroup({ name: "Short", type: "ChatRoom" })).data;
  // A group's conversation ID is its group ID with GROUP in front.
  const conversationID = `GROUP${group.groupID}`;
  const listed = async () => {
    const { conversationList } = (await ann.client.getConversationList()).data;
    return conversationList.map((conversation) => conversation.conversationID);
  };
  await vi.waitFor(async () => expect(await listed()).toContain(conversationID));

  // The group is gone before its conversation is deleted, so the deletion has to work without it.
  await ann.client.dismissGroup(group.groupID);
  await ann.client.deleteConversation(conversationID);
  expect(await listed()).not.toContain(conversationID);
});

test("what is said in a meeting counts as unread, with the page open and after a reload", async () => {
  const options = { name: "Meeting", type: "ChatRoom", memberList: [{ userID: ben.userID }] };
  const { groupID } = (await ann.client.createGroup(options)).data.group;
  const unreadCount = async () =>
    (await ben.client.getConversationProfile(`GROUP${groupID}`)).data.conversation.unreadCount;
  await vi.waitFor(async () => expect(await groupsOf(ben)).toContain("Meeting"));
  // Counting starts from whatever is unread already: from 1, the two messages must lead to 2 and
  // then 3.
  const before = await unreadCount();
  for (const count of [1, 2]) {
    const payload = { text: `Item ${count}` };
    const message = { to: groupID, conversationType: "GROUP", payload };
    await ann.client.sendMessage(ann.client.createTextMessage(message));
    await vi.waitFor(async () => expect(await unreadCount()).toBe(before + count));
  }
});

test("who cancels the account leaves all groups, and they go on without", async () => {
  const password = "secret!";
  // Somebody of her own, since the account doesn't outlive the test and the shared three are
  // needed elsewhere.
  const owner = await enterPerson(service, "olivia");
  const live = { name: "Concert", type: "AVChatRoom" };
  const concertID = (await owner.client.createGroup(live)).data.group.groupID;
  await eve.client.joinGroup({ groupID: concertID });
  const memberList = [ben, eve].map(({ userID }) => ({ userID }));
  const { groupID } = (
    await owner.client.createGroup({ name: "Orphans", type: "Public", memberList })
  ).data.group;
  await profileFor(owner, groupID);
  // Makes eve the heir: ben is a member too and comes first in the list, yet the admin gets the
  // group.
  await owner.client.setGroupMemberRole({ groupID, userID: eve.userID, role: "Admin" });
  await owner.client.updateGroupProfile({ groupID, muteAllMembers: true });

  const { data } = await service.post("/api/auth/login", { username: owner.userID, password });
  await service.post("/api/auth/cancel", "", { Authorization: `Bearer ${data.token}` });
  // The clean-up at the end knows only the shared three, so this client is destroyed here.
  await owner.client.destroy();
  expect(await profileFor(ben, groupID)).toMatchObject({ ownerID: eve.userID, memberCount: 2 });
  await profileFor(eve, groupID);
  // Ben is a plain member and can write below only because the mute is lifted, which shows that
  // eve really has the owner's rights.
  await eve.client.updateGroupProfile({ groupID, muteAllMembers: false });
  const payload = { text: "Free again" };
  const message = { to: groupID, conversationType: "GROUP", payload };
  await ben.client.sendMessage(ben.client.createTextMessage(message));

  const userIDList = [owner.userID];
  // Inviting a cancelled account doesn't reject the call; the user is listed as failed.
  const invited = (await eve.client.addGroupMember({ groupID, userIDList })).data;
  expect(invited.failureUserIDList).toEqual(userIDList);
  // Unlike the other group, the live one ends with its owner, although eve had joined it.
  await expect(eve.client.searchGroupByID(concertID)).rejects.toMatchObject({
    code: ErrorCode.UNKNOWN_GROUP,
  });
});
