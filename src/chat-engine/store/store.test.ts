/*
 * Runs QEPStore through its public methods and checks what watchers hear, what a reset restores
 * and which objects stay the same across updates. Each test starts with a store of its own, writes
 * raw records or changes with `update`, `appendMessages` or `refreshMessages`, and reads back with
 * `getData` or a watcher. Checks with `toBe` matter as much as those with `toEqual`: they pin down
 * that models and maps keep their identity.
 */
import type { ChatMessage, GroupProfile } from "#messaging";
import { beforeEach, describe, expect, test, vi } from "vitest";

import "../index.ts";
import { sampleConversation, sampleMessage } from "../testing/index.ts";
import { QEPStore } from "./store.ts";

let store: QEPStore;

beforeEach(() => {
  // Made with `new`, not `getInstance`, so that no values or watchers pass from one test to the
  // next.
  store = new QEPStore();
});

describe("watchers", () => {
  test("are called at once with the current value, except with an empty list of messages or conversations", () => {
    const calls: unknown[] = [];
    const note = (value: unknown) => calls.push(value);

    // The empty `messageList` stays silent here, so two calls come from three watchers: the
    // default `false` and a key that has no value yet.
    store.watch("chat", { typingStatus: note, messageList: note, messageSource: note });
    expect(calls).toEqual([false, undefined]);

    const message = sampleMessage();
    store.update("chat", "messageList", [message]);
    expect(calls).toHaveLength(3);
    expect(calls[2]).toMatchObject([{ ID: message.ID }]);
  });

  test("hear every update, changed or not, in the order of their registration and once each", () => {
    const calls: string[] = [];
    const first = () => calls.push("first");
    const second = () => calls.push("second");
    store.watch("user", { kickedOut: first });
    store.watch("user", { kickedOut: second });
    store.watch("user", { kickedOut: first });
    // Registering calls a watcher at once, even one that is already known, so three calls have
    // piled up by now.
    calls.length = 0;

    // The value equals the default, yet both are told. `first` keeps its original place, since
    // watchers are kept in a set.
    store.update("user", "kickedOut", "");
    expect(calls).toEqual(["first", "second"]);

    // One removal is enough for a watcher that was registered twice.
    store.unwatch("user", { kickedOut: first });
    store.update("user", "kickedOut", "multipleAccount");
    expect(calls).toEqual(["first", "second", "second"]);
  });

  test("hear of an update although one before them fails", () => {
    const log = vi.spyOn(console, "error").mockReturnValue();
    const seen: string[] = [];
    const fail = (state: string) => {
      // The first call, with "", must pass: `watch` does not catch what a watcher throws, only the
      // notice after an update does.
      if (state) throw new Error("fault");
    };
    store.watch("user", { netStateChange: fail });
    store.watch("user", { netStateChange: (state) => seen.push(state) });
    store.update("user", "netStateChange", "connected");
    expect(seen).toEqual(["", "connected"]);
    expect(log).toHaveBeenCalledOnce();
  });

  test("all get the value of their notice, also when one of them updates the key again", () => {
    const seen: string[] = [];
    store.watch("user", {
      netStateChange: (state) => {
        // The nested update runs to its end before the outer notice reaches the second watcher.
        // That one therefore hears "connecting" first and "disconnected" after it, although the
        // store already holds "connecting".
        if (state === "disconnected") store.update("user", "netStateChange", "connecting");
      },
    });
    store.watch("user", { netStateChange: (state) => seen.push(state) });

    store.update("user", "netStateChange", "disconnected");
    expect(seen).toEqual(["", "connecting", "disconnected"]);
  });
});

describe("reset", () => {
  test("gives fresh defaults, tells nobody unless asked, and takes a screen's own keys back", () => {
    const follow = vi.fn();
    // Spread into a new record, because `getData` hands out the kept one and a change to it would
    // bypass `update`.
    store.update("application", "tasks", { ...store.getData("application", "tasks"), call: true });
    store.update("group", "isShowCreateComponent", true);
    store.update("conversation", "operationTypeMap", {
      conversationID: "GROUPa",
      operationType: 5,
    });
    store.watch("group", { currentGroupID: follow });
    store.update("group", "currentGroupID", "a");

    for (const subStore of ["application", "group", "conversation"] as const) store.reset(subStore);
    expect(store.getData("application", "tasks").call).toBe(false);
    expect(store.getData("group", "isShowCreateComponent")).toBeUndefined();
    expect(store.getData("group", "currentGroup")).toEqual({});
    expect(store.getData("conversation", "operationTypeMap").size).toBe(0);
    // One call came from registering and one from the update; the three resets added none.
    expect(follow).toHaveBeenCalledTimes(2);

    store.reset("group", ["currentGroupID"], true);
    expect(follow).toHaveBeenLastCalledWith("");
  });

  test("never reaches a value that was filled in place before", () => {
    // The push goes straight into the kept list. Only defaults made anew at each reset can give an
    // empty list afterwards.
    store.getData("user", "userBlacklist").push({ userID: "bob", nick: "", avatar: "" });
    store.reset("user");
    expect(store.getData("user", "userBlacklist")).toEqual([]);
  });

  test("leaves open translations open", () => {
    const shown = { conversationID: "C2Cbob", messageID: "1", visible: true };
    store.update("chat", "translateTextInfo", shown);
    // Replaces the entry of message 1 in its place, while the next update adds a second entry to
    // the same conversation.
    store.update("chat", "translateTextInfo", { ...shown, visible: false });
    store.update("chat", "translateTextInfo", { ...shown, messageID: "2" });

    // Both ways of resetting are tried, by name and as a whole, and neither may drop the
    // translations.
    store.reset("chat", ["translateTextInfo", "isCompleted"]);
    store.reset("chat");
    expect(store.getData("chat", "translateTextInfo")?.get("C2Cbob")).toEqual([
      { messageID: "1", visible: false },
      { messageID: "2", visible: true },
    ]);
  });
});

test("an online status is kept by user until it is no longer followed", () => {
  const statuses = store.getData("user", "userStatusList");
  store.update("user", "userStatusList", [
    { userID: "bob", statusType: 1, customStatus: "busy" },
    { userID: "constructor" },
  ]);
  // A type of -1 removes bob's entry and leaves the other user alone.
  store.update("user", "userStatusList", [{ userID: "bob", statusType: -1 }]);
  expect([...statuses]).toEqual([["constructor", { statusType: 0, customStatus: "" }]]);

  store.update("user", "userStatusList", []);
  // The map is emptied in place, so whoever holds it sees the change too.
  expect(store.getData("user", "userStatusList")).toBe(statuses);
  expect(statuses.size).toBe(0);
});

describe("the conversation list", () => {
  test("marks lost groups and keeps models", () => {
    const group = sampleConversation({ conversationID: "GROUPa", type: "GROUP" });
    // The operation type arrives before the conversation is listed and must still reach its model.
    store.update("conversation", "operationTypeMap", {
      conversationID: "GROUPa",
      operationType: 5,
    });
    store.update("conversation", "conversationList", [group, sampleConversation()]);

    const models = store.getData("conversation", "conversationList");
    expect(models.map((model) => model.operationType)).toEqual([5, 0]);
    expect(store.getConversationModel("GROUPa")).toBe(models[0]);

    // The copy matters: reversing `models` itself would make `models[0]` below another
    // conversation. Handing models back in must not wrap them again.
    store.update("conversation", "conversationList", [...models].reverse());
    expect(store.getData("conversation", "conversationList")[1]).toBe(models[0]);
  });
});

test("a changed conversation gets a new model, also when the client has changed it in place", () => {
  const [quiet, busy] = [sampleConversation(), sampleConversation({ conversationID: "C2Ceve" })];
  const models = () => {
    store.update("conversation", "conversationList", [quiet, busy]);
    return store.getData("conversation", "conversationList");
  };
  const before = models();
  // The change lies one level down in the same object, so comparing records by identity, or just
  // their top-level values, would miss it.
  busy.lastMessage.isRevoked = true;

  const after = models();
  expect(after[0]).toBe(before[0]);
  expect(after[1]).not.toBe(before[1]);
});

describe("the message list", () => {
  test("keeps one model for each message and refreshes it", () => {
    const message = sampleMessage();
    store.update("chat", "messageList", [message, sampleMessage()]);
    const model = store.getMessageModel(message.ID);

    // A new object with the same ID: the model must be found by ID and take over the new state.
    const revoked = { ...message, isRevoked: true } as ChatMessage;
    store.update("chat", "messageList", [revoked]);
    expect(store.getData("chat", "messageList")).toEqual([model]);
    expect(store.getData("chat", "messageList")[0]).toBe(model);
    expect(model).toMatchObject({ isRevoked: true });
  });

  test("takes new and changed messages without a walk through the list", () => {
    const notices = vi.fn();
    const [first, second] = [sampleMessage(), sampleMessage()];
    store.watch("chat", { messageList: notices });

    store.appendMessages([first]);
    store.appendMessages([second]);
    // The second message was never listed and must not be added.
    store.refreshMessages([{ ...first, isRevoked: true } as ChatMessage, sampleMessage()]);

    const list = store.getData("chat", "messageList");
    expect(list.map((model) => [model.ID, model.isRevoked])).toEqual([
      [first.ID, true],
      [second.ID, false],
    ]);
    // Two appends and one refresh make three notices; registering gave none, as the list was still
    // empty.
    expect(notices).toHaveBeenCalledTimes(3);

    store.reset("chat", ["messageList"]);
    // Emptying the list must also forget the models that are looked up by ID.
    expect(store.getMessageModel(first.ID)).toBeUndefined();
  });
});

test("group notices are handed out once", () => {
  const notices = [{ type: 1 }];
  const [first, second] = [vi.fn(), vi.fn()];
  // Nobody watches yet, so the notices must stay in the store until the first watcher comes;
  // reading them for nobody would lose them.
  store.update("group", "groupSystemNoticeList", notices);

  store.watch("group", { groupSystemNoticeList: first });
  store.watch("group", { groupSystemNoticeList: second });
  expect(first).toHaveBeenCalledWith([{ type: 1 }]);
  expect(second).toHaveBeenCalledWith([]);
});

test("groups are wrapped once", () => {
  // `_own` stands for a field that must not reach the model, and the attributes and counters are
  // left out to see them filled with empty records.
  const profile = { groupID: "a", type: "Public", selfInfo: {}, lastMessage: {}, _own: 1 };
  store.update("group", "groupList", [profile as object as GroupProfile]);
  const [model] = store.getData("group", "groupList");
  expect(model).toMatchObject({ groupID: "a", groupAttributes: {}, groupCounters: {} });
  expect(model).not.toHaveProperty("_own");

  // The update gets a model this time, not a profile, and must keep that very object.
  store.update("group", "currentGroup", model);
  expect(store.getData("group", "currentGroup")).toBe(model);
});

test("names that no sub-store bears hold nothing", () => {
  // The cast gets a wrong name past the compiler. Neither the update nor the reset may throw.
  const unknown = "nowhere" as "custom";
  store.update(unknown, "memberList", 1);
  store.reset(unknown);
  expect(store.getData(unknown, "memberList")).toBeUndefined();
});
