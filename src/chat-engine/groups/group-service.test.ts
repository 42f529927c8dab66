/*
 * Drives the group service through a logged-in engine with a fake client and reads the outcome
 * from the store. Before each test the user is forgotten and a fresh fake offers the groups choir
 * and club, whose members come in two pages. The tests then change the answers, emit tips, or hold
 * an answer back to arrange what happens between a request and its reply. Timers are fake, so
 * lifetimes and pauses cost no real time.
 */
import { EVENT, TYPES, type GroupProfile } from "#messaging";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { QEPChatEngine, QEPGroupService, QEPStore } from "../index.ts";
import { FakeChatClient, sampleConversation, sampleMessage } from "../testing/index.ts";

const engine = QEPChatEngine.getInstance();
const store = QEPStore.getInstance();
const service = QEPGroupService.getInstance();

let fake: FakeChatClient;

beforeEach(async () => {
  vi.useFakeTimers();
  for (const level of ["log", "warn"] as const) vi.spyOn(console, level).mockReturnValue();
  engine.forgetUser();
  fake = new FakeChatClient("alice");
  fake.answer("getGroupList", { groupList: [group("choir"), group("club")] });
  fake.answer("getGroupProfile", ({ groupID }: { groupID: string }) => ({ group: group(groupID) }));
  // Offset 0 gives bob and points to 1; another offset gives carol and 0, which marks the end of
  // the list.
  fake.answer("getGroupMemberList", ({ offset }: { offset: number }) => ({
    memberList: [{ userID: offset ? "carol" : "bob" }],
    offset: offset ? 0 : 1,
  }));
  // The nick tells a member who was asked for by name from one who came with a page.
  fake.answer("getGroupMemberProfile", ({ userIDList }: { userIDList: string[] }) => ({
    memberList: userIDList.map((userID) => ({ userID, nick: `new ${userID}` })),
  }));
  fake.answer("getGroupAttributes", { groupAttributes: { mood: "good" } });
  fake.answer("getGroupCounters", { counters: { likes: 1 } });
  await engine.login({ chat: fake.client, SDKAppID: 1, userID: "alice", userSig: "signature" });
  await vi.waitFor(() => expect(store.getData("group", "groupList")).toHaveLength(2));
});

afterEach(() => {
  vi.useRealTimers();
});

/**
 * A group of this type is neither a live group nor a community, so its offsets count members and
 * move back when somebody leaves.
 */
function group(groupID: string, name = groupID) {
  return { groupID, name, type: "Public" } as GroupProfile;
}

function memberIDs(): string[] {
  return store.getData("group", "currentGroupMemberList").map(({ userID }) => userID);
}

/**
 * takeTip cuts the prefix off the conversation ID to find the group, so the ID must be built in
 * just this way.
 */
function tellTip(groupID: string, operationType: number, ...userIDList: string[]): void {
  const payload = { operationType, userIDList } as never;
  const conversationID = `GROUP${groupID}`;
  fake.emit(EVENT.MESSAGE_RECEIVED, [
    sampleMessage({ type: TYPES.MSG_GRP_TIP, conversationID, payload }),
  ]);
}

test("an open group is shown whole, and again without a question soon after", async () => {
  expect(await service.switchGroup("choir")).toMatchObject({ name: "choir" });
  expect(store.getData("group", "currentGroupAttributes")).toEqual({ mood: "good" });
  expect(store.getData("group", "currentGroupCounters")).toEqual({ likes: 1 });
  expect(memberIDs()).toEqual(["bob"]);
  expect(store.getData("group", "isCompleted")).toBe(false);

  // Without an offset the stored 1 is used, and the 0 in the answer completes the list.
  await service.getGroupMemberList({ groupID: "choir" });
  expect(memberIDs()).toEqual(["bob", "carol"]);
  expect(store.getData("group", "isCompleted")).toBe(true);

  await service.switchGroup("club");
  await service.switchGroup("choir");
  // One request each for choir and club; the return to choir is served from what was remembered.
  expect(fake.callsOf("getGroupProfile")).toHaveLength(2);
  // Only the first page is remembered, so carol has to be loaded again.
  expect(memberIDs()).toEqual(["bob"]);
  // This ends the lifetime of the remembered choir, so its next opening asks the client a third
  // time.
  vi.advanceTimersByTime(5000);
  // A group that is open already is returned as it stands, so choir is closed before it is opened
  // anew.
  await service.switchGroup("");
  expect(store.getData("group", "currentGroup")).toEqual({});
  await service.switchGroup("choir");
  expect(fake.callsOf("getGroupProfile")).toHaveLength(3);

  await service.switchGroup("");
  // No group is open, so eve is listed nowhere, but the tip drops the remembered choir. That
  // explains the fourth request although no time has passed.
  tellTip("choir", TYPES.GRP_TIP_MBR_JOIN, "eve");
  await service.switchGroup("choir");
  expect(fake.callsOf("getGroupProfile")).toHaveLength(4);
});

test("what comes too late for a group changes nothing of the next one", async () => {
  // The request for choir stays unanswered while club is opened and loaded completely.
  const waiting = fake.hold("getGroupMemberList");
  const first = service.switchGroup("choir");
  await vi.waitFor(() => expect(waiting).toHaveLength(1));
  fake.resume("getGroupMemberList");
  fake.answer("getGroupMemberList", { memberList: [{ userID: "dave" }], offset: 0 });
  await service.switchGroup("club");
  // By now choir is no longer current, so bob is not listed and nothing more is asked for choir.
  waiting[0].resolve({ memberList: [{ userID: "bob" }], offset: 0 });
  await first;
  expect(memberIDs()).toEqual(["dave"]);
  expect(store.getData("group", "currentGroup")).toMatchObject({ groupID: "club" });
});

test("members come, change and go with the tips of the open group", async () => {
  await service.switchGroup("choir");
  tellTip("choir", TYPES.GRP_TIP_MBR_JOIN, "eve");
  // club is not the open group, so fay must not turn up among the members.
  tellTip("club", TYPES.GRP_TIP_MBR_JOIN, "fay");
  await vi.waitFor(() => expect(memberIDs()).toEqual(["bob", "eve"]));

  tellTip("choir", TYPES.GRP_TIP_MBR_SET_ADMIN, "bob");
  // Members with news move to the end, which puts bob behind eve.
  await vi.waitFor(() => expect(memberIDs()).toEqual(["eve", "bob"]));
  tellTip("choir", TYPES.GRP_TIP_MBR_KICKED_OUT, "eve");
  // A departure needs no request, so the list is right at once, without waiting.
  expect(memberIDs()).toEqual(["bob"]);

  // With this request failing, gus can be listed only from what his tip tells, here no more than
  // his ID.
  fake.fail("getGroupMemberProfile", { code: 1 });
  tellTip("choir", TYPES.GRP_TIP_MBR_JOIN, "gus");
  await vi.waitFor(() => expect(memberIDs()).toEqual(["bob", "gus"]));
});

test("nobody is left out of the list when others leave between its pages or during one", async () => {
  let members = ["ann", "bob", "cem", "dan", "eve", "fay", "gus", "hal"];
  // Serves two of those who are members at that moment. With eight members, offset 6 is the last
  // page, because 6 + 2 is not below 8, and it answers 0.
  const page = (offset: number) => {
    const memberList = members.slice(offset, offset + 2).map((userID) => ({ userID }));
    return { memberList, offset: offset + 2 < members.length ? offset + 2 : 0 };
  };
  const leave = (userID: string) => {
    // The members shrink before the tip is told, as later pages have to be cut from the shortened
    // list.
    members = members.filter((member) => member !== userID);
    tellTip("choir", TYPES.GRP_TIP_MBR_QUIT, userID);
  };
  const answerPages = () =>
    fake.answer("getGroupMemberList", ({ offset }: { offset: number }) => page(offset));
  answerPages();
  await service.switchGroup("choir");
  // The first page held ann and bob and pointed to 2. Once ann has left, the next page begins at 1
  // and brings cem and dan; from 2 it would have missed cem.
  leave("ann");
  await service.getGroupMemberList({ groupID: "choir" });
  expect(memberIDs()).toEqual(["bob", "cem", "dan"]);

  const waiting = fake.hold("getGroupMemberList");
  const loading = service.getGroupMemberList({ groupID: "choir" });
  // cem leaves while offset 3 is being asked for, so that page now holds fay and gus, and eve has
  // slipped in front of it. One listed member has left, so the next page begins at 3 - 1 = 2 and
  // brings eve.
  leave("cem");
  waiting[0].resolve(page(3));
  await loading;
  fake.resume("getGroupMemberList");
  answerPages();
  while (!store.getData("group", "isCompleted")) {
    await service.getGroupMemberList({ groupID: "choir" });
  }
  // Sorted, because pages that overlap move members to the end of the list.
  expect(memberIDs().toSorted()).toEqual(members);
});

test("each press on 'more' lists somebody new, though the group was opened again and some have just come", async () => {
  const members = ["bob", "carol", "dave", "eve"];
  // One member a page; after the fourth, (3 + 1) % 4 gives 0 and ends the list.
  fake.answer("getGroupMemberList", ({ offset }: { offset: number }) => ({
    memberList: [{ userID: members[offset] }],
    offset: (offset + 1) % members.length,
  }));
  await service.switchGroup("choir");
  tellTip("choir", TYPES.GRP_TIP_MBR_JOIN, "carol");
  await vi.waitFor(() => expect(memberIDs()).toContain("carol"));
  // choir is still open, so this neither reloads the list nor empties it.
  await service.switchGroup("choir");

  // The page at offset 1 holds only carol, who is listed already. The count stays at 2, so the
  // next page is fetched too and brings dave, with eve still to come.
  expect(await service.loadMoreMembers("choir")).toBe(true);
  expect(memberIDs()).toContain("dave");
  expect(await service.loadMoreMembers("choir")).toBe(false);
  expect(memberIDs().toSorted()).toEqual(members);
});

test("all who come at once are known, however many they are", async () => {
  await service.switchGroup("choir");
  const newcomers = Array.from({ length: 120 }, (_, index) => `new-${index}`);
  tellTip("choir", TYPES.GRP_TIP_MBR_JOIN, ...newcomers);

  await vi.waitFor(() => expect(memberIDs()).toEqual(["bob", ...newcomers]));
  const asked = fake.callsOf("getGroupMemberProfile");
  // The 120 IDs go out in portions of at most 50. Their answers are joined in the order of asking,
  // which keeps the newcomers in sequence.
  expect(asked.map(([{ userIDList }]) => userIDList.length)).toEqual([50, 50, 20]);
});

test("members whom the client refuses to ask for again so soon are listed a moment later", async () => {
  // askForMembers tries again after this refusal as long as the group is open; other errors it
  // throws on.
  fake.fail("getGroupMemberList", { code: 2996 });
  const opening = service.switchGroup("choir");
  await vi.waitFor(() => expect(fake.callsOf("getGroupMemberList")).toHaveLength(1));
  fake.answer("getGroupMemberList", { memberList: [{ userID: "bob" }], offset: 0 });
  // The async variant lets pending promises run as well, so the second attempt can start and
  // finish once the pause is over.
  await vi.advanceTimersByTimeAsync(3000);
  await opening;
  expect(memberIDs()).toEqual(["bob"]);
});

test("the old and the new owner of the open group are listed as what they are now", async () => {
  await service.switchGroup("choir");
  const [bob] = store.getData("group", "currentGroupMemberList");
  // The fake gives no roles, and changeOwner finds the old owner by role, so bob is made owner by
  // hand.
  store.update("group", "currentGroupMemberList", [{ ...bob, role: "Owner" }]);

  const payload = {
    operationType: TYPES.GRP_TIP_GRP_PROFILE_UPDATED,
    newGroupProfile: { ownerID: "eve" },
  } as never;
  const tip = sampleMessage({ type: TYPES.MSG_GRP_TIP, conversationID: "GROUPchoir", payload });
  fake.emit(EVENT.MESSAGE_RECEIVED, [tip]);

  // Each record is replaced as a whole, so the role that bob had is gone.
  await vi.waitFor(() =>
    expect(store.getData("group", "currentGroupMemberList")).toEqual([
      { userID: "bob", nick: "new bob" },
      { userID: "eve", nick: "new eve" },
    ]),
  );
});

test("who is let in by another administrator waits no more", async () => {
  const applicationList = [{ groupID: "choir", applicant: "gus" }];
  fake.answer("getGroupApplicationList", { applicationList });
  await service.getGroupApplicationList();
  expect(store.getData("group", "groupApplicationList")).toEqual(applicationList);

  fake.answer("getGroupApplicationList", { applicationList: [] });
  // No other event tells of gus, so the tip alone has to bring the list of applications up to
  // date.
  tellTip("choir", TYPES.GRP_TIP_MBR_JOIN, "gus");
  await vi.waitFor(() => expect(store.getData("group", "groupApplicationList")).toEqual([]));
});

test("news of groups reach the list and the open group", async () => {
  await service.switchGroup("choir");
  fake.emit(EVENT.GROUP_LIST_UPDATED, [group("choir", "Big choir"), group("club")]);
  expect(store.getData("group", "currentGroup")).toMatchObject({ name: "Big choir" });

  fake.emit(EVENT.GROUP_COUNTER_UPDATED, { groupID: "choir", key: "likes", value: 3 });
  // club is not open: its news reach its entry in the list and leave the attributes of the open
  // choir alone.
  fake.emit(EVENT.GROUP_ATTRIBUTES_UPDATED, { groupID: "club", groupAttributes: { mood: "bad" } });
  expect(store.getData("group", "currentGroupCounters")).toEqual({ likes: 3 });
  expect(store.getData("group", "currentGroupAttributes")).toEqual({ mood: "good" });
  expect(store.getData("group", "groupList")).toMatchObject([
    { groupCounters: { likes: 3 } },
    { groupAttributes: { mood: "bad" } },
  ]);

  const notice = sampleMessage({ type: TYPES.MSG_GRP_SYS_NOTICE });
  // Only the notices are kept out of the three messages, and the same notice sent twice is listed
  // twice.
  fake.emit(EVENT.MESSAGE_RECEIVED, [notice, sampleMessage({}), notice]);
  expect(store.getData("group", "groupSystemNoticeList")).toEqual([notice, notice]);
});

test("a group that the user has lost is not opened, and a found one says whether he is in it", async () => {
  const conversation = sampleConversation({ conversationID: "GROUPclub", type: "GROUP" });
  store.update("conversation", "conversationList", [conversation]);
  // An operationType above 0 marks the group as lost, so open returns before it sets the current
  // ID.
  store.getConversationModel("GROUPclub")?.updateOperationType(4);
  await service.switchGroup("club");
  expect(store.getData("group", "currentGroupID")).toBe("");

  fake.answer("searchGroupByID", (groupID: string) => ({ group: group(groupID) }));
  const isJoined = async (groupID: string) =>
    (await service.searchGroupByID(groupID)).data.group.isJoinedGroup;
  // choir is in the group list loaded at the log-in, foreign is not.
  expect([await isJoined("choir"), await isJoined("foreign")]).toEqual([true, false]);
});
