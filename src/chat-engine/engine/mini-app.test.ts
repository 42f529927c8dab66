/*
 * Runs the engine's storage and platform code against a stubbed mini-app host, whose map stands in
 * for the browser's storage.
 */
import { runInMiniApp } from "#messaging";
import { expect, test, vi } from "vitest";

import { QEPCore } from "../core-kit/core.ts";
import { getStorageItem, removeStorageItem, setStorageItem } from "./display-switch-storage.ts";
import { PlatformInfo } from "./platform-info.ts";

test("in a mini-app the engine lives on what its host gives", () => {
  const storage = new Map<unknown, unknown>();
  const host = {
    getSystemInfoSync: () => ({ platform: "Android" }),
    // A missing key gives an empty text, which getStorageItem turns into undefined; a stored false
    // passes through the ?? untouched.
    getStorageSync: (key: unknown) => storage.get(key) ?? "",
    setStorageSync: (key: unknown, value: unknown) => void storage.set(key, value),
  };
  vi.stubGlobal("pimlo", host);
  vi.spyOn(console, "log").mockReturnValue();
  runInMiniApp();

  expect(PlatformInfo.getInstance().getPlatform()).toBe("pimlo");
  expect(PlatformInfo.getInstance().global).toBe(host);
  expect(host).toHaveProperty("__$RTC_QEPCore__", QEPCore.getInstance());

  setStorageItem("isShown", false);
  // The host gets the value itself, not JSON text as localStorage does.
  expect([...storage]).toEqual([["chat_engine_isShown", false]]);
  expect(getStorageItem("isShown")).toBe(false);
  // Removal adds no prefix, so the full key is given. It writes an empty text, which then reads as
  // no value.
  removeStorageItem("chat_engine_isShown");
  expect(getStorageItem("isShown")).toBeUndefined();
});
