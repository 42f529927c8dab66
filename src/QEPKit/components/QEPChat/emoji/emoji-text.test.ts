/*
 * Checks the way of emoji between keys, names and pictures, and the groups of the picker, against
 * the real table and the kit's own texts. The translation service is shared by all tests and set
 * to Chinese once, so a test that changes the language has to change it back.
 */
import { beforeAll, expect, test } from "vitest";

import { QEPTranslateService } from "#chat-engine";

import { kitLanguages } from "#texts/testing";
import { emojiGroupList } from "./emoji-table.ts";
import { emojiKeysToNames, emojiNamesToKeys, emojiPicture, splitEmojiText } from "./emoji-text.ts";

const translations = QEPTranslateService.getInstance();
const SMILE = "[QEPEmoji_Smile]";
const LIKE = "[QEPEmoji_Like]";

beforeAll(() => {
  translations.provideLanguages(kitLanguages);
  translations.useI18n("zh");
});

// Only known keys change. In the third case the pattern takes "[[QEPEmoji_Smile]" as one run,
// because just a closing bracket ends it, and that run is no key. "[constructor]" guards against a
// lookup that finds inherited properties.
test.each([
  [`早${SMILE}安`, "早[微笑]安"],
  ["[yz00] [constructor] []", "[yz00] [constructor] []"],
  [`[${SMILE}`, `[${SMILE}`],
  ["", ""],
  [undefined, ""],
])("the keys in %j read as names", (text, names) => {
  expect(emojiKeysToNames(text)).toBe(names);
});

test("names follow the language in use", async () => {
  await translations.changeLanguage("en");
  expect(emojiKeysToNames(`a${SMILE}b`)).toBe("a[Smile]b");
  await translations.changeLanguage("zh");
});

// Names of several languages are understood while Chinese is in use, but case counts: "[smile]"
// stays as typed.
test.each([
  ["[OK][赞]", `[QEPEmoji_Ok]${LIKE}`],
  ["[Smile] [微笑] [讚] [smile] [toString]", `${SMILE} ${SMILE} ${LIKE} [smile] [toString]`],
  [undefined, ""],
])("the typed names in %j become emoji", (text, keys) => {
  expect(emojiNamesToKeys(text)).toBe(keys);
});

test("a text is cut into words and pictures", () => {
  expect(splitEmojiText(`a${LIKE}b[c]`)).toEqual([
    { type: "text", content: "a" },
    { type: "image", content: emojiPicture(LIKE), emojiKey: LIKE },
    { type: "text", content: "b" },
    { type: "text", content: "[c]" },
  ]);
  expect(splitEmojiText("[]")).toEqual([{ type: "text", content: "[]" }]);
  expect(splitEmojiText("")).toEqual([]);
});

// Sticker numbers start at 00, so a group of 18 ends with "yz17".
test("the picker has the emoji and three groups of stickers", () => {
  expect(emojiGroupList.map(({ list }) => [list.length, list[0], list.at(-1)])).toEqual([
    [62, SMILE, LIKE],
    [18, "yz00", "yz17"],
    [16, "ys00", "ys15"],
    [17, "gcs00", "gcs16"],
  ]);
});
