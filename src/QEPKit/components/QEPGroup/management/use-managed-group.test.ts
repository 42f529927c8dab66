// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";
import { effectScope } from "vue";

import { QEPGroupService, QEPStore, type GroupMemberProfile } from "#chat-engine";

import { useManagedGroup } from "./use-managed-group.ts";

/**
 * The composable gets the same instance, so spies set on this object catch its requests.
 */
const groups = QEPGroupService.getInstance();
const refusal = { code: 10007, errorMessage: "Not allowed here" };
let managed: ReturnType<typeof useManagedGroup>;

// Store and document outlive a test. Each one therefore starts with one group, one plain member
// and an empty body, so that a message from an earlier test can't satisfy an expectation.
beforeEach(() => {
  const store = QEPStore.getInstance();
  store.update("group", "currentGroup", { groupID: "club", name: "Club" } as never);
  const member = { userID: "ben", role: "Member" } as GroupMemberProfile;
  store.update("group", "currentGroupMemberList", [member]);
  document.body.replaceChildren();

  // The scope owns the watcher and computed values that a component would own otherwise. Vitest
  // runs the returned function after each test, which stops them.
  const scope = effectScope();
  managed = scope.run(() => useManagedGroup(() => "club"))!;
  return () => scope.stop();
});

test("a change is seen at once, and taken back with a word when the service refuses it", async () => {
  vi.spyOn(groups, "setGroupMemberRole").mockRejectedValue(refusal);
  vi.spyOn(groups, "updateGroupProfile").mockRejectedValue(refusal);

  // Neither call is awaited yet. Both run synchronously up to their request, so the next two
  // expectations see the changes before a refusal can arrive.
  const makingAdmin = managed.runAction("addAdmin", [{ userID: "ben" }]);
  const renaming = managed.updateProfile({ name: "Crew" });
  expect(managed.members.value[0].role).toBe("Admin");
  expect(managed.group.value.name).toBe("Crew");

  // A refusal comes back as false, not as a rejection.
  expect(await Promise.all([makingAdmin, renaming])).toEqual([false, false]);
  // The mocks never touch the store, so the old role and the old name can be read from there
  // again.
  expect(managed.members.value[0].role).toBe("Member");
  expect(managed.group.value.name).toBe("Club");
  expect(document.body.textContent).toContain("Not allowed here");
});

test("many members are removed in the portions that the service takes", async () => {
  const remove = vi.spyOn(groups, "deleteGroupMember").mockResolvedValue({} as never);
  // With portions of 20, 45 people need three requests: 20, 20 and 5.
  const userIDs = Array.from({ length: 45 }, (_, index) => `member${index}`);

  await managed.runAction(
    "remove",
    userIDs.map((userID) => ({ userID })),
  );

  const portions = remove.mock.calls.map(([{ userIDList }]) => userIDList);
  expect(portions.map(({ length }) => length)).toEqual([20, 20, 5]);
  // Joined again, the portions show that no ID was lost, doubled or moved.
  expect(portions.flat()).toEqual(userIDs);
});

test("who can't be added is named", async () => {
  // The two people come from different lists of the answer. Cem is named by his nick, dan by his
  // ID for want of one.
  const answer = { failureUserIDList: ["cem"], overLimitUserIDList: ["dan"] };
  vi.spyOn(groups, "addGroupMember").mockResolvedValue({ data: answer } as never);
  const people = [{ userID: "ann" }, { userID: "cem", nick: "Cem" }, { userID: "dan" }];

  await managed.runAction("add", people);
  expect(document.body.textContent).toContain("无法加入群聊：Cem, dan");
});

test("members are loaded for as long as somebody looks at them, the administrators first", async () => {
  const store = QEPStore.getInstance();
  const loadAdmins = vi.spyOn(groups, "getGroupMemberList").mockResolvedValue({} as never);
  // Each page puts 100 more members into the store. Numbering them from the current length keeps
  // their IDs distinct.
  const load = vi.spyOn(groups, "loadMoreMembers").mockImplementation(async () => {
    const known = store.getData("group", "currentGroupMemberList");
    const page = Array.from({ length: 100 }, (_, index) => ({ userID: `${known.length + index}` }));
    store.update("group", "currentGroupMemberList", [...known, ...page] as GroupMemberProfile[]);
    return true;
  });

  // The condition turns false after the third page, although the mock still reports success.
  await managed.loadAllMembers(() => load.mock.calls.length < 3);
  expect(loadAdmins).toHaveBeenCalledBefore(load);
  expect(loadAdmins).toHaveBeenCalledExactlyOnceWith({ groupID: "club", role: "Admin" });

  // Here the caller never loses interest and the mock always answers true, so it is the limit on
  // loaded members that ends the loop.
  await managed.loadAllMembers(() => true);
  expect(managed.members.value.length).toBeGreaterThan(3000);
});

test("friends who are in the group already aren't offered, though its members aren't loaded", async () => {
  // Only ben is in the loaded list; the other two are known to the service alone. Of 81 friends,
  // 81 - 3 = 78 remain.
  const insiders = ["ben", "friend-7", "friend-70"];
  vi.spyOn(groups, "getGroupMemberProfile").mockImplementation((async ({
    userIDList,
  }: {
    userIDList: string[];
  }) => ({
    data: {
      memberList: userIDList.flatMap((userID) => (insiders.includes(userID) ? { userID } : [])),
    },
  })) as never);
  const friends = ["ben", ...Array.from({ length: 80 }, (_, index) => `friend-${index}`)];

  const strangers = await managed.findStrangers(friends.map((userID) => ({ userID })));
  expect(strangers).toHaveLength(78);
  expect(strangers.filter(({ userID }) => insiders.includes(userID))).toEqual([]);
});
