/*
 * Checks which writes to a `CallStore` reach its watchers, in what order, and what resetting and
 * unwatching leave behind. Each test builds its own store with `new` and not through
 * `getInstance`, so no state passes between them. Watchers run before `update` returns, so the
 * mock calls can be compared straight after a write.
 */
import { expect, test, vi } from "vitest";

import { createUserInfo } from "./call-user-info.ts";
import { CallStore } from "./call-store.ts";

test("plain values are told when they change, lists and records each time", () => {
  const store = new CallStore();
  const heard = vi.fn();
  const people = [createUserInfo("ben")];
  store.watch("call", { callStatus: heard, remoteUserInfoList: heard, roomID: heard });

  store.update("call", "callStatus", "calling");
  store.update("call", "callStatus", "calling");
  store.update("call", "remoteUserInfoList", people);
  store.update("call", "remoteUserInfoList", people);
  // `NaN` never equals itself, so the check for an unchanged plain value lets both writes through
  // and the watcher hears it twice.
  store.update("call", "roomID", Number.NaN);
  store.update("call", "roomID", Number.NaN);

  expect(heard.mock.calls.flat()).toEqual(["calling", people, people, Number.NaN, Number.NaN]);
});

test("keys are written in order, and each watcher runs before the next key is stored", () => {
  const store = new CallStore();
  const seen: unknown[] = [];
  store.watch("call", { callStatus: () => seen.push(store.getData("call", "callMediaType")) });

  // The watcher of `callStatus` runs after the second key, when `callMediaType` still holds its
  // default 0 and not yet 2.
  store.updateStore({ callRole: "callee", callStatus: "calling", callMediaType: 2 });

  expect(seen).toEqual([0]);
  expect(store.getData("call")).toMatchObject({ callRole: "callee", callMediaType: 2 });
});

test("a watcher can ask to be called at once, and hears nothing once it is taken off", () => {
  const store = new CallStore();
  const first = vi.fn();
  const second = vi.fn();
  store.watch("call", { callDuration: first }, { notifyRangeWhenWatch: "myself" });
  store.watch("call", { callDuration: second });
  expect([first.mock.calls, second.mock.calls]).toEqual([[["00:00:00"]], []]);

  // `second` is registered already and the set keeps it once, so it is called once here, while
  // `first` goes from 1 call to 2.
  store.watch("call", { callDuration: second }, { notifyRangeWhenWatch: "all" });
  expect([first.mock.calls.length, second.mock.calls.length]).toEqual([2, 1]);

  // The `groupID` function was never watched; taking it off has no effect.
  store.unwatch("call", { callDuration: first, groupID: vi.fn() });
  store.update("call", "callDuration", "00:00:01");
  expect([first.mock.calls.length, second.mock.calls.length]).toEqual([2, 2]);
});

test("a reset brings back the named keys, or all, and is told only on request", () => {
  const store = new CallStore();
  const heard = vi.fn();
  store.updateStore({ isMinimized: true, groupID: "family", language: "ja_JP" });
  store.watch("call", { isMinimized: heard, groupID: heard });

  store.reset("call", ["groupID"]);
  expect(heard).not.toHaveBeenCalled();
  expect(store.getData("call")).toMatchObject({ groupID: "", isMinimized: true });

  store.reset("call", ["isMinimized"], true);
  expect(heard.mock.calls).toEqual([[false]]);

  store.reset("call");
  expect(store.getData("call", "language")).toBe("en");
});

test("the tip before the present one is kept", () => {
  const store = new CallStore();
  store.update("call", "callTips", "caller calling message");
  // The first write kept the empty default as the previous tip; this one replaces it.
  store.update("call", "callTips", "kick out");
  expect(store.getPrevData("call", "callTips")).toBe("caller calling message");
});
