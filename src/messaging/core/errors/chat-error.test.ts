/*
 * Checks how an error gets its texts: `ChatError` asks the table of stored texts first and falls
 * back on what the caller gave, and `toChatError` wraps a failure in a second error. The table is
 * a fake in storage, and the site is chosen through the `instance` entry of the shared store. The
 * page's language is module state that outlasts a test, so the tests that depend on the site come
 * before the one that sets it.
 */
import { beforeEach, expect, test, vi } from "vitest";

import { ChatCore } from "../client-hub.ts";
import { ChatError, type ChatErrorOptions } from "./chat-error.ts";
import { setErrorLanguage } from "./error-text-lookup.ts";
import { toChatError } from "./operation-failure.ts";

const texts = {
  "2025": "Already logging in",
  "2025_en": "$replacement1 is already logging in",
  "10007_cn": "不允许",
  "10007_en": "Not allowed",
  "10007_zh_tw": "不允許",
  "10008_cn": "已退出",
};

beforeEach(() => {
  ChatCore.store.clear();
  vi.spyOn(ChatCore.store, "getStorage").mockReturnValue(JSON.stringify({ errorMessage: texts }));
});

test("the message names the operation and the code", () => {
  // Code 5 has no stored text, so the message part stays empty, and the blank at the end stands
  // before an empty `moreMessage`.
  expect(new ChatError({ functionName: "login", code: 5 }).message).toBe(
    'login failed. error: {"message": , "code": 5} ',
  );
  expect(new ChatError({ message: "wrong", moreMessage: "convID:C2Cann" }).message).toBe(
    'Unknown failed. error: {"message": wrong} convID:C2Cann',
  );
});

test("a refusal by the client itself says what is wrong, and nothing of its inside", () => {
  const refuse = (options: ChatErrorOptions) => toChatError("login", new ChatError(options));
  // No entry `2025_zh` or `2025_cn` exists, so the lookup ends at the plain `2025`.
  expect(refuse({ code: 2025 })).toMatchObject({ errorMessage: "Already logging in", code: 2025 });
  // The inner error's `message` would be "Unknown failed. error: …"; `toChatError` leaves it out
  // for a `ChatError`, and an empty text remains.
  expect(refuse({ code: 5 })).toMatchObject({ errorMessage: "", code: 5 });
  expect(refuse({ message: "wrong" }).errorMessage).toBe("wrong");
  expect(toChatError("login", new TypeError("no function")).errorMessage).toBe("no function");
});

test("a stored text in the site's language wins over that of the answer", () => {
  expect(new ChatError({ errorCode: 2025, message: "from the service" })).toMatchObject({
    code: 2025,
    errorMessage: "Already logging in",
  });
  ChatCore.store.set("instance", { oversea: true });
  // As a plain replacement string, `$&` would put the matched `$replacement1` back into the text.
  expect(new ChatError({ code: 2025, replacement1: "$&" }).errorMessage).toBe(
    "$& is already logging in",
  );
  expect(new ChatError({ code: 1, errorMessage: "given" }).errorMessage).toBe("given");
});

test.each([
  ["en", 10007, "Not allowed"],
  ["zh_tw", 10007, "不允許"],
  ["zh_tw", 10008, "已退出"],
])("a page in %s reads its own language, wherever the service is", (language, code, text) => {
  // Nothing takes the language back, so from here on `oversea` no longer matters. For `zh_tw` and
  // 10008 there is no `10008_zh_tw`, and the prefix `zh` leads to `10008_cn`.
  setErrorLanguage(language);
  for (const oversea of [true, false]) {
    ChatCore.store.set("instance", { oversea });
    expect(new ChatError({ code, message: "the answer's" }).errorMessage).toBe(text);
  }
});
