/*
 * Checks that the emoji table is complete and free of duplicates, that its pictures exist on disk,
 * and that its names agree with the language tables.
 */
import { existsSync } from "node:fs";

import { kitLanguages } from "#texts/testing";
import { expect, test } from "vitest";

import { emojiByKey, emojiTable } from "./emoji-table.ts";

test("each emoji has its own key, names and picture", () => {
  expect(emojiTable).toHaveLength(62);
  // Keys and Chinese names share one set, so 124 different strings also rule out a key that equals
  // some name.
  expect(new Set(emojiTable.flatMap(({ key, chineseName }) => [key, chineseName])).size).toBe(
    2 * 62,
  );
  expect(emojiByKey.get("[QEPEmoji_Ok]")).toEqual({
    key: "[QEPEmoji_Ok]",
    chineseName: "[OK]",
    traditionalName: "[OK]",
    englishName: "[OK]",
    pictureFile: "emoji_49@2x.png",
  });

  // The slash at the end matters: without it, file names would resolve beside the emoji folder
  // instead of inside it.
  const pictures = new URL("../../app/public/emoji/", import.meta.url);
  expect(new Set(emojiTable.map(({ pictureFile }) => pictureFile)).size).toBe(62);
  expect(
    emojiTable.filter(({ pictureFile }) => !existsSync(new URL(pictureFile, pictures))),
  ).toEqual([]);
});

test("emoji are named as in the table that texts are converted with", () => {
  const namesIn = (field: "chineseName" | "traditionalName" | "englishName") =>
    Object.fromEntries(emojiTable.map((emoji) => [emoji.key, emoji[field]]));
  // The order of entries does not count here, but a key missing on either side fails the test.
  expect(kitLanguages.zh_cn.Emoji).toEqual(namesIn("chineseName"));
  expect(kitLanguages.zh_tw.Emoji).toEqual(namesIn("traditionalName"));
  expect(kitLanguages.en.Emoji).toEqual(namesIn("englishName"));
});
