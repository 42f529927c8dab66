/*
 * Runs `ErrorMessage.install` with a fake helper and store, then looks at whether a download was
 * made and what was written. The stored value decides about the download, and the answer decides
 * about the write.
 */
import { expect, test, vi } from "vitest";

import type { PluginCore } from "../plugin-services.ts";
import { ErrorMessage } from "./error-text-download.ts";

const DAY_MS = 24 * 60 * 60 * 1000;

async function install(stored: unknown, answer: unknown) {
  const httpRequest = vi.fn(async () => answer);
  const setStorage = vi.fn();
  const store = { getStorage: () => stored, setStorage };
  await ErrorMessage.install({ helper: { httpRequest }, store } as unknown as PluginCore);
  return { httpRequest, setStorage };
}

test("reads the downloaded entries", async () => {
  // Quotes go first, then the first colon ends the key, so the later one stays in "Please log in:
  // first". The commented entry, the empty `3:` and the rest after the last break are dropped.
  const file = "2024:'Please log in: first';\n// 2:old;\n3:;\r\n2025_cn:重复登录;\n";
  const { setStorage } = await install(null, file);
  expect(setStorage).toHaveBeenCalledWith("errorMessage", {
    errorMessage: { "2024": "Please log in: first", "2025_cn": "重复登录" },
    errorMessageSavedTime: expect.any(Number),
  });
});

test.each([
  ["nothing", null, true],
  ["a broken text", "{", true],
  ["a table of six days", saved(6), false],
  ["a table of seven days", saved(7), true],
  ["a table without a time", '{"errorMessage":{}}', false],
  ["no storage at all", {}, false],
])("with %s stored", async (_, stored, isDownloaded) => {
  const { httpRequest } = await install(stored, "1:text");
  expect(httpRequest).toHaveBeenCalledTimes(isDownloaded ? 1 : 0);
});

test("an answer that is no text leaves the stored table alone", async () => {
  // `install` catches its own error and prints it, so the promise still resolves; the spy keeps
  // that line out of the test output.
  vi.spyOn(console, "error").mockReturnValue();
  const { setStorage } = await install(null, { 2024: "text" });
  expect(setStorage).not.toHaveBeenCalled();
});

function saved(days: number): string {
  // `install` reads the clock later than this line does, so seven days reach the limit of `>=`,
  // while six fall a day short.
  return JSON.stringify({ errorMessageSavedTime: Date.now() - days * DAY_MS });
}
