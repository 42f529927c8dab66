/*
 * Checks the guide from two sides: sample questions must lead to the right topic in the right
 * language, and each button that a topic names must exist among the texts of the app or of the
 * kit.
 */
import { expect, test } from "vitest";

// oxlint-disable-next-line no-restricted-imports -- Here the guide meets the buttons that it names.
import { loadKitTexts } from "#texts";
// oxlint-disable-next-line no-restricted-imports
import { loadAppTable } from "../../../src/app/languages/app-texts.ts";
import { guide } from "./guide.ts";
import { topics } from "./topics.ts";

test.each([
  ["How do I make a group?", "New group chat"],
  ["怎么建群？", "发起群聊"],
  ["怎麼建立群組？", "「發起群聊」"],
  ["Hi, how can I leave a group", "Quit group chat"],
  ["怎样添加好友", "“添加好友/群聊”"],
  ["如何撤回訊息", "「撤回」。傳送"],
  ["can I call Ben?", "Voice call"],
  ["怎么换头像", "编辑资料"],
  ["send a photo", "100 MB"],
  ["hello", "Hello! I answer"],
  ["你好", "您好！我回答关于"],
  ["Will it rain tomorrow?", "Sorry, I don’t know that."],
  ["明天天氣怎麼樣", "這個我不知道"],
  ["?!", "Please ask me in words."],
  ["", "请用文字提问"],
])("%j is answered with %j", (question, words) => {
  expect(guide.answer(question)).toContain(words);
});

test.each([
  ["en", "en", "en"],
  ["simplified", "zh", "zh_cn"],
  ["traditional", "zh_tw", "zh_tw"],
] as const)("the app has every button that is named in %s", async (language, ofApp, ofKit) => {
  const tables = [await loadAppTable(ofApp), await loadKitTexts(ofKit)];
  const texts = new Set<unknown>();
  // Serves only to walk through the nested tables: the function is called for every value at any
  // depth, and the resulting string is dropped.
  JSON.stringify(tables, (_key, value: unknown) => {
    texts.add(value);
    // Buttons begin like a sentence, whatever their text does.
    if (typeof value === "string") texts.add(value.charAt(0).toUpperCase() + value.slice(1));
    // Without this the walk would end at the outermost value.
    return value;
  });
  // Takes what stands between curly quotes or corner brackets, without the marks themselves.
  const named = topics.flatMap((topic) => topic[language].match(/(?<=[“「]).+?(?=[”」])/g) ?? []);
  // An empty list of names would pass the next check, so this makes sure that names were found.
  expect(named.length).toBeGreaterThan(topics.length);
  expect(named.filter((name) => !texts.has(name))).toEqual([]);
});
