/*
 * Runs the friend service against a fake messaging client and checks what reaches the store. The
 * engine, the store and the service are shared by all tests, so each test begins by forgetting the
 * user and taking a fresh fake. Answers set before the log-in feed the first load, and events
 * emitted later play the part of news.
 */
import { EVENT, type FriendGroup, type FriendProfile } from "#messaging";
import { beforeEach, expect, test, vi } from "vitest";

import { QEPChatEngine, QEPFriendService, QEPStore } from "../index.ts";
import { FakeChatClient, sampleProfile } from "../testing/index.ts";

const engine = QEPChatEngine.getInstance();
const store = QEPStore.getInstance();
const service = QEPFriendService.getInstance();

let fake: FakeChatClient;

beforeEach(() => {
  for (const level of ["log", "warn"] as const) vi.spyOn(console, level).mockReturnValue();
  engine.forgetUser();
  fake = new FakeChatClient("alice");
});

function logIn() {
  return engine.login({ chat: fake.client, SDKAppID: 1, userID: "alice", userSig: "signature" });
}

function friend(userID: string, remark = ""): FriendProfile {
  const profile = sampleProfile(userID);
  const none = { source: "", wording: "", addTime: 0, groupList: [], friendCustomField: [] };
  return { userID, remark, profile, ...none };
}

const family = { name: "family", count: 2, userIDList: ["bob", "carol"] } as FriendGroup;

test("what the client knows already is there after the log-in; the rest comes with its events", async () => {
  const bob = friend("bob");
  fake.answer("getFriendList", [bob]);
  fake.answer("getFriendGroupList", [family]);
  fake.answer("getFriendApplicationList", { friendApplicationList: [{}], unreadCount: 1 });
  await logIn();
  // The log-in does not wait for the lists. The unread count is stored last, so once it is 1 the
  // friends and groups are there too.
  await vi.waitFor(() => expect(store.getData("friend", "friendApplicationUnreadCount")).toBe(1));
  // carol belongs to the group but is not among the friends, so her place stays undefined.
  expect(store.getData("friend", "friendGroupList")).toEqual([
    { name: "family", count: 2, friendList: [bob, undefined] },
  ]);

  // Unlike an empty answer to the first load, an empty list from an event replaces the stored
  // friends.
  fake.emit(EVENT.FRIEND_LIST_UPDATED, []);
  fake.emit(EVENT.FRIEND_APPLICATION_LIST_UPDATED, { friendApplicationList: [], unreadCount: 0 });
  expect(store.getData("friend", "friendList")).toEqual([]);
  expect(store.getData("friend", "friendApplicationUnreadCount")).toBe(0);
});

test("friend groups wait for the friends, and never for those of the next user", async () => {
  await logIn();
  fake.emit(EVENT.FRIEND_GROUP_LIST_UPDATED, [family]);
  expect(store.getData("friend", "friendGroupList")).toEqual([]);

  const [bob, carol] = [friend("bob"), friend("carol")];
  fake.emit(EVENT.FRIEND_LIST_UPDATED, [carol, bob]);
  // The friends came as carol, bob; the group keeps the order of its own userIDList.
  expect(store.getData("friend", "friendGroupList")[0].friendList).toEqual([bob, carol]);

  fake.emit(EVENT.FRIEND_LIST_UPDATED, []);
  // With no friends stored, this group is held back again. The next log-in drops it, so bob's
  // arrival there fills no group.
  fake.emit(EVENT.FRIEND_GROUP_LIST_UPDATED, [family]);
  engine.forgetUser();
  await logIn();
  fake.emit(EVENT.FRIEND_LIST_UPDATED, [bob]);
  expect(store.getData("friend", "friendGroupList")).toEqual([]);
});

test("remarks are there for friends alone, whatever the others are called", async () => {
  await logIn();
  fake.emit(EVENT.FRIEND_LIST_UPDATED, [friend("bob", "Bobby"), friend("carol")]);
  const remarks = service.getFriendRemark(["bob", "carol", "dave", "constructor"]);
  expect({ ...remarks }).toEqual({ bob: "Bobby", carol: "" });
  expect(remarks.constructor).toBeUndefined();
});

test("operations go to the client, and a call that it refuses rejects", async () => {
  await logIn();
  await service.refuseFriendApplication("bob");
  await service.deleteFriendGroup("family");
  expect(fake.callsOf("refuseFriendApplication")).toEqual([[{ userID: "bob" }]]);
  expect(fake.callsOf("deleteFriendGroup")).toEqual([[{ name: "family" }]]);

  const refusal = new Error("not logged in");
  // This client throws at once instead of returning a rejected promise; the async wrapper must
  // still turn that into a rejection.
  engine.chat = {
    addFriend() {
      throw refusal;
    },
  } as never;
  await expect(service.addFriend({ to: "bob", source: "search" })).rejects.toBe(refusal);
});
