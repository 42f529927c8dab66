/*
 * Checks the way from a browser's language to a table, from a key to its text, and from
 * placeholders to names. The real language tables are used, so rewording a text quoted here breaks
 * a test.
 */
import { expect, test } from "vitest";

import { CallKitErrorCode, type CallKitLanguage, errorTexts } from "../constants.ts";
import { en } from "./en.ts";
import { jaJP } from "./ja-jp.ts";
import { createTranslate, fillPlaceholders, preferredLanguage } from "./text-lookup.ts";
import { zhCN } from "./zh-cn.ts";

// Only the first two letters count, and their case matters: "zh-TW" is cut to "zh", but "ZH-CN" to
// "ZH", which falls through to English.
test.each([
  ["zh-TW", "zh-cn"],
  ["ja-JP", "ja_JP"],
  ["en-US", "en"],
  ["fr", "en"],
  ["ZH-CN", "en"],
  ["", "en"],
])("a browser in %j begins in %s", (browserLanguage, language) => {
  expect(preferredLanguage(browserLanguage)).toBe(language);
});

test("texts follow the language, and a text that a language lacks is empty", () => {
  let language: CallKitLanguage = "en";
  const translate = createTranslate(() => language);
  expect(translate("answered")).toBe("Connected");
  // Keys differ by case: "answered" and "Answered" are two entries.
  expect(translate("Answered")).toBe("Answered");
  expect(translate("no response from the other side")).not.toBe("");

  language = "zh-cn";
  expect(translate("answered")).toBe("已接通");
  expect(translate("no response from the other side")).toBe("");
  expect(translate({ key: "timeout", options: { userList: "Ben,Carl" } })).toBe("Ben,Carl 超时");
});

// Only a table's own keys count, so names that every object inherits, such as toString, find
// nothing.
test.each([5, null, undefined, ["hangup"], { key: "constructor" }, "toString"])(
  "%j is no key and has no text",
  (text) => {
    expect(createTranslate(() => "en")(text as never)).toBe("");
  },
);

// Replacing is a single pass, so a filled-in "{{ count }}" isn't filled again.
test.each([
  ["{{ userList }} end call", { userList: "u1" }, "u1 end call"],
  [
    "{{userList}} and {{ count, number }}",
    { userList: "{{ count }}", count: 2 },
    "{{ count }} and 2",
  ],
  ["{{ userList }} end call", { other: "u1" }, "{{ userList }} end call"],
  ["{{ toString }}", undefined, "{{ toString }}"],
])("%j is filled from %j", (text, options, filled) => {
  expect(fillPlaceholders(text, options)).toBe(filled);
});

test("every error has a text in each language", () => {
  for (const code of Object.values(CallKitErrorCode)) {
    const key = errorTexts.get(code)!;
    expect([en[key], zhCN[key], jaJP[key]].every(Boolean)).toBe(true);
  }
});
