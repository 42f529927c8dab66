// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from "vitest";

import { CHAT_STORAGE_KEY, ChatStorage } from "./chat-storage.ts";

beforeEach(() => localStorage.clear());

test.each(["{damaged", "null", '"text"', ""])(
  "a stored %j reads as empty and is replaced by the next value",
  (stored) => {
    localStorage.setItem(CHAT_STORAGE_KEY, stored);
    const storage = new ChatStorage();
    expect(storage.getChatStorage("audioPlayedMapping")).toBeUndefined();

    storage.setChatStorage("audioPlayedMapping", { a: true });

    expect(new ChatStorage().getChatStorage("audioPlayedMapping")).toEqual({ a: true });
  },
);

test("full storage is told, and the value holds for the rest of the visit", () => {
  const setItem = () => {
    throw new DOMException("full", "QuotaExceededError");
  };
  vi.stubGlobal("localStorage", { getItem: () => null, setItem });
  const storage = new ChatStorage();

  expect(() => storage.setChatStorage("key", 1)).toThrow("Fail to set chat storage");
  expect(storage.getChatStorage("key")).toBe(1);
});
