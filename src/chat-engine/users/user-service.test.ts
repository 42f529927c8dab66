// @vitest-environment happy-dom
import { EVENT, type UserProfile } from "#messaging";
import { beforeEach, describe, expect, test, vi } from "vitest";

import { QEPChatEngine, QEPStore, QEPUserService } from "../index.ts";
import { FakeChatClient, sampleConversation, sampleProfile } from "../testing/index.ts";

/**
 * These single instances are shared by all tests below, so beforeEach has to forget the user and
 * start with a new client.
 */
const engine = QEPChatEngine.getInstance();
const store = QEPStore.getInstance();
const service = QEPUserService.getInstance();

let fake: FakeChatClient;

beforeEach(() => {
  for (const level of ["log", "warn"] as const) vi.spyOn(console, level).mockReturnValue();
  // Switches chosen in one test would otherwise be read at the next log-in and change the defaults
  // that another test expects.
  localStorage.clear();
  engine.forgetUser();
  fake = new FakeChatClient("alice");
});

/**
 * Answers for the fake client must be set before this, since logging in already asks for the
 * blacklist. That loading is not awaited by the service, hence the extra wait.
 */
async function logIn(): Promise<void> {
  await engine.login({ chat: fake.client, SDKAppID: 1, userID: "alice", userSig: "signature" });
  await letAnswersCome();
}

/**
 * A timer runs after the promise callbacks that are already queued, so chains of immediate answers
 * have settled by then.
 */
function letAnswersCome(): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve));
}

function blockedUserIDs(): string[] {
  return store.getData("user", "userBlacklist").map(({ userID }) => userID);
}

test("the own profile follows its changes, and nobody else's", async () => {
  await logIn();
  expect(store.getData("user", "userProfile").userID).toBe("alice");

  // The handler looks for the stored userID among the changed profiles; "bob" is not it, so this
  // event leaves the store alone.
  fake.emit(EVENT.PROFILE_UPDATED, [sampleProfile("bob")]);
  fake.emit(EVENT.PROFILE_UPDATED, [sampleProfile("alice", { nick: "Ali" })]);
  expect(store.getData("user", "userProfile")).toMatchObject({ userID: "alice", nick: "Ali" });
});

test("a kick-out and the state of the network are there for the app", async () => {
  await logIn();
  fake.emit(EVENT.KICKED_OUT, { type: "multipleAccount" });
  fake.emit(EVENT.NET_STATE_CHANGE, { state: "disconnected" });
  expect(store.getData("user", "kickedOut")).toBe("multipleAccount");
  expect(store.getData("user", "netStateChange")).toBe("disconnected");
});

describe("the blacklist", () => {
  test("shows all names in their order, asked for in parts", async () => {
    const userIDs = Array.from({ length: 250 }, (_, index) => `user${index}`);
    fake.answer("getBlacklist", userIDs);
    await logIn();
    expect(blockedUserIDs()).toEqual(userIDs);
    const requests = fake.callsOf("getUserProfile") as [{ userIDList: string[] }][];
    // The 250 users are asked for in parts of at most 100. The parts' answers are joined in the
    // order of the requests, which keeps the names in the blacklist's order.
    expect(requests.map(([{ userIDList }]) => userIDList.length)).toEqual([100, 100, 50]);
  });

  test("forgets somebody whose profile comes after the end of the block", async () => {
    await logIn();
    // Keeps the request for bob's profile open, so that the second event can overtake it.
    const answers = fake.hold("getUserProfile");
    fake.emit(EVENT.BLACKLIST_UPDATED, ["bob"]);
    // An empty list needs no request, but it still counts as the latest update. The answer for
    // "bob" then belongs to an outdated one and is dropped.
    fake.emit(EVENT.BLACKLIST_UPDATED, []);
    answers[0].resolve([sampleProfile("bob")] satisfies UserProfile[]);
    await letAnswersCome();
    expect(blockedUserIDs()).toEqual([]);
  });
});

describe("the online status", () => {
  // Answers for exactly the users in the request, as if each lookup succeeded.
  const statusOf = ({ userIDList }: { userIDList: string[] }) => ({
    successUserList: userIDList.map((userID) => ({ userID, statusType: 1, customStatus: "" })),
    failureUserList: [],
  });
  // Writes the list straight into the store, which sets off the status handler's watcher as a real
  // change would.
  const list = (...conversationIDs: string[]) =>
    store.update(
      "conversation",
      "conversationList",
      conversationIDs.map((conversationID) => sampleConversation({ conversationID })),
    );
  const subscriptions = () => fake.callsOf("subscribeUserStatus").map(([options]) => options);

  test("of each peer is followed once, however often the list changes", async () => {
    fake.answer("getUserStatus", statusOf);
    await logIn();
    list("C2Cbob");
    // The switch is off after log-in, so a change of the list leads to no subscription.
    expect(subscriptions()).toEqual([]);

    // Turning the switch on follows the peers already in the list, here "bob", without waiting for
    // the list to change.
    service.switchUserStatus({ displayOnlineStatus: true });
    list("C2Cbob");
    // Only "carol" is new. "bob" counts as followed from the moment he was asked for, even though
    // no answer has been awaited yet.
    list("C2Ccarol", "C2Cbob");
    await letAnswersCome();
    list("C2Cbob", "C2Ccarol");
    expect(subscriptions()).toEqual([{ userIDList: ["bob"] }, { userIDList: ["carol"] }]);
    expect([...store.getData("user", "userStatusList").keys()]).toEqual(["bob", "carol"]);

    // Ending all subscriptions writes an empty status list, which makes the store forget every
    // status.
    service.switchUserStatus({ displayOnlineStatus: false });
    await letAnswersCome();
    expect(store.getData("user", "userStatusList").size).toBe(0);
  });

  test("is shown as chosen after the next log-in too, and so are read receipts", async () => {
    const switches = () => [
      store.getData("user", "displayOnlineStatus"),
      store.getData("user", "displayMessageReadReceipt"),
    ];
    await logIn();
    // With nothing stored, the online status is hidden and read receipts are shown: the first
    // needs a stored true, the second only a stored false to change.
    expect(switches()).toEqual([false, true]);

    service.switchUserStatus({ displayOnlineStatus: true });
    service.switchMessageReadStatus(false);
    // Logging in again runs the service's init, which has to bring both choices back from storage.
    engine.forgetUser();
    await logIn();
    expect(switches()).toEqual([true, false]);
  });
});
