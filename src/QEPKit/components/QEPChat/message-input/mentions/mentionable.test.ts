// @vitest-environment happy-dom
import { QEPTranslateService } from "#chat-engine";
import { loadKitTexts } from "#texts";
import { expect, test } from "vitest";

import { atAllEntry, findMentionable, nameOf, shownNameOf } from "./mentionable.ts";

test("an English reader finds everybody as All, and the message names them as all devices know them", async () => {
  const translations = QEPTranslateService.getInstance();
  translations.provideLanguages({ en: await loadKitTexts("en") });
  translations.useI18n("en");

  expect(shownNameOf(atAllEntry)).toBe("All");
  // "al" begins the translated name, which is searched beside the nick that the message carries.
  expect(findMentionable([atAllEntry], "al")).toEqual([atAllEntry]);
  expect(nameOf(atAllEntry)).toBe("所有人");
});

// "ann " holds the whole name Ann and a blank, so the mention counts as finished and even Ann Lee
// is not found. No member is called just Anna, so "anna " is still the beginning of Anna May.
test.each([
  ["ann", ["Ann", "Ann Lee", "Anna May"]],
  ["ann ", []],
  ["ann l", []],
  ["anna ", ["Anna May"]],
  ["anna m", ["Anna May"]],
])("where one name begins another's, '%s' finds %j", (typed, found) => {
  const members = ["Ann", "Ann Lee", "Anna May"].map((nick, index) => ({
    userID: `user${index}`,
    nick,
    avatar: "",
  }));
  expect(findMentionable(members, typed).map(nameOf)).toEqual(found);
});
