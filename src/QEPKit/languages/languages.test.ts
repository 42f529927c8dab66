/*
 * Checks the kit's language tables against each other and through the translation service. The
 * first tests walk the nested tables with two recursive helpers, one counting texts by namespace
 * and one listing their dotted keys, and compare the emoji names with the engine's table. The last
 * two load one language as a page does and ask a translator for texts from the table and from the
 * additions for missing ones.
 */
import { emojiTable, QEPTranslateService } from "#chat-engine";
import { expect, test } from "vitest";
import { loadKitLanguages } from "./index.ts";
import { kitLanguages } from "./kit-languages.ts";
import type { LanguageTable } from "./language-table.ts";

/** The number of texts in each namespace; texts without a namespace count as "root". */
function countTexts(
  table: LanguageTable,
  namespace = "root",
  counts = new Map<string, number>(),
): Map<string, number> {
  // The one map goes down through the recursion. A table { message: { tip: { a: "x" } } } gives
  // "message.tip" the count 1, and "message" gets no entry because no text lies directly in it.
  for (const [key, value] of Object.entries(table)) {
    if (typeof value === "string") counts.set(namespace, (counts.get(namespace) ?? 0) + 1);
    else countTexts(value, namespace === "root" ? key : `${namespace}.${key}`, counts);
  }
  return counts;
}

// The numbers stand for English, simplified and traditional Chinese, in this order. Whoever adds
// or removes a text in one of these namespaces has to change its number here.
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
])("%s holds every text in each language", (namespace, en, zhCn, zhTw) => {
  const counts = [kitLanguages.en, kitLanguages.zh_cn, kitLanguages.zh_tw].map((table) =>
    countTexts(table).get(namespace),
  );
  expect(counts).toEqual([en, zhCn, zhTw]);
});

test("translations answer the source texts that the Chinese table has", () => {
  // Words is taken out because it is checked the other way round below: English may have phrases
  // of its own there, 15 against 10, but must have each Chinese one.
  const { Words: englishPhrases, ...english } = kitLanguages.en;
  const chineseKeys = textKeysOf(kitLanguages.zh_cn);
  expect(textKeysOf(english).filter((key) => !chineseKeys.includes(key))).toEqual([]);
  expect(textKeysOf(kitLanguages.zh_tw).filter((key) => !chineseKeys.includes(key))).toEqual([]);
  expect(Object.keys(englishPhrases)).toEqual(
    expect.arrayContaining(Object.keys(kitLanguages.zh_cn.Words)),
  );
});

test("emoji are named as in the table that texts are converted with", () => {
  const namesIn = (field: "chineseName" | "traditionalName" | "englishName") =>
    Object.fromEntries(emojiTable.map((emoji) => [emoji.key, emoji[field]]));
  // An emoji that is missing on either side fails as well as a different name; the order of the
  // keys doesn't matter.
  expect(kitLanguages.zh_cn.Emoji).toEqual(namesIn("chineseName"));
  expect(kitLanguages.zh_tw.Emoji).toEqual(namesIn("traditionalName"));
  expect(kitLanguages.en.Emoji).toEqual(namesIn("englishName"));
});

test("a Chinese page finds the texts that only the screens have", async () => {
  const translator = new QEPTranslateService();
  translator.provideLanguages(await loadKitLanguages("zh_cn"));
  translator.useI18n("zh");

  // This text is among the additions in missingTexts, the next one isn't and has to come from the
  // table itself, so both halves of the merge are covered.
  expect(translator.t("component.保存图片")).toBe("保存图片");
  expect(translator.t("component.全选")).toBe("全选");
});

test("a page finds every text in its own language, also those that the table lacks", async () => {
  const translator = new QEPTranslateService();
  translator.provideLanguages(await loadKitLanguages("en"));
  translator.useI18n("en");

  expect(translator.t("message.tip.被禁言")).toBe(" was muted");
  expect(translator.t("QEPGroup.人")).toBe("");
  // For English the additions lie under zh_cn, yet hold English words, so even a text found
  // through that entry shows in the page's language.
  expect(translator.t("QEPContact.好友资料")).toBe("Friend profile");
  expect(translator.t("QEPContact.修改备注失败: 备注长度不得超过 96 字节")).toContain(
    "cannot exceed 96 bytes",
  );
  expect(translator.t("QEPChat.请使用2.10.1或以上版本的即时通信客户端查看此消息")).toContain(
    "2.10.1",
  );
});

/**
 * Gives each text its full path, so a text 人 inside QEPGroup becomes "QEPGroup.人", the form in
 * which the translator is asked.
 */
function textKeysOf(table: LanguageTable, prefix = ""): string[] {
  return Object.entries(table).flatMap(([key, value]) =>
    typeof value === "string" ? prefix + key : textKeysOf(value, `${prefix}${key}.`),
  );
}
