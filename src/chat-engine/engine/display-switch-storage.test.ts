// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";

import { getStorageItem, setStorageItem } from "./display-switch-storage.ts";

// Both cases work on the one storage of the page, so what a case has stored must go before the
// next.
afterEach(() => localStorage.clear());

test.each([[true], [false], [undefined]])("%s reads back as stored", (value) => {
  setStorageItem("displayMessageReadReceipt", value);
  expect(getStorageItem("displayMessageReadReceipt")).toBe(value);
  // JSON has no text for undefined, so the word itself is stored, and reading turns it back into
  // no value.
  expect(localStorage.getItem("chat_engine_displayMessageReadReceipt")).toBe(`${value}`);
});

test("what cannot be read, or stored, is no value", () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  // Written past the module and read with false, so no prefix is added; the lone brace makes
  // JSON.parse throw.
  localStorage.setItem("broken", "{");
  expect(getStorageItem("broken", false)).toBeUndefined();
  expect(warn).toHaveBeenCalledWith("Storage.getStorageItem error:", expect.any(SyntaxError));

  vi.spyOn(navigator, "cookieEnabled", "get").mockReturnValue(false);
  setStorageItem("hidden", true);
  expect(getStorageItem("hidden")).toBeUndefined();
});
