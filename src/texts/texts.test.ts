/*
 * Guards the closed text tables of the three languages in two ways: by the number of texts in each
 * namespace, and by comparing their keys with those of the Chinese table. Both tests walk the
 * nested tables recursively, one to count and one to list full keys.
 */
import { expect, test } from "vitest";

import type { LanguageTable } from "./language-table.ts";
import { kitLanguages } from "./testing/index.ts";

/** The number of texts in each namespace; texts without a namespace count as "root". */
function countTexts(
  table: LanguageTable,
  namespace = "root",
  counts = new Map<string, number>(),
): Map<string, number> {
  for (const [key, value] of Object.entries(table)) {
    // A text under message and then tip counts for "message.tip". "root" is never put in front,
    // and all levels write to the same map.
    if (typeof value === "string") counts.set(namespace, (counts.get(namespace) ?? 0) + 1);
    else countTexts(value, namespace === "root" ? key : `${namespace}.${key}`, counts);
  }
  return counts;
}

/** The numbers never change: whoever adds a text there has missed own-texts.ts. */
test.each([
  ["root", 10, 10, 10],
  ["QEPChat", 152, 152, 152],
  ["QEPConversation", 20, 20, 20],
  ["QEPGroup", 82, 83, 83],
  ["QEPContact", 62, 66, 62],
  ["message.tip", 34, 34, 34],
  ["message.custom", 20, 20, 20],
  ["component", 17, 17, 17],
  ["time", 33, 33, 33],
  ["Evaluate", 7, 7, 7],
  ["Words", 15, 10, 10],
  ["QEPSearch", 37, 37, 37],
  ["Emoji", 62, 62, 62],
])("the closed tables have as many texts in %s as ever", (namespace, en, zhCn, zhTw) => {
  const counts = [kitLanguages.en, kitLanguages.zh_cn, kitLanguages.zh_tw].map((table) =>
    countTexts(table).get(namespace),
  );
  expect(counts).toEqual([en, zhCn, zhTw]);
});

test("translations answer the source texts that the Chinese table has", () => {
  // Words is compared the other way round: English has more entries there, 15 to 10, and must
  // contain all the Chinese ones.
  const { Words: englishPhrases, ...english } = kitLanguages.en;
  const chineseKeys = textKeysOf(kitLanguages.zh_cn);
  expect(textKeysOf(english).filter((key) => !chineseKeys.includes(key))).toEqual([]);
  expect(textKeysOf(kitLanguages.zh_tw).filter((key) => !chineseKeys.includes(key))).toEqual([]);
  expect(Object.keys(englishPhrases)).toEqual(
    expect.arrayContaining(Object.keys(kitLanguages.zh_cn.Words)),
  );
});

/**
 * { time: { a: "x" } } gives ["time.a"].
 */
function textKeysOf(table: LanguageTable, prefix = ""): string[] {
  return Object.entries(table).flatMap(([key, value]) =>
    typeof value === "string" ? prefix + key : textKeysOf(value, `${prefix}${key}.`),
  );
}
