/*
 * Checks that app and kit texts end up in one lookup, that the kit wins a clash, and that English
 * holds no leftover Chinese. Order matters in the first test: startTranslations registers the
 * callback through which chooseLanguage then switches the translation service as well.
 */
import { QEPTranslateService } from "#chat-engine";
import { expect, test } from "vitest";

import { loadAppTable, loginText } from "./app-texts.ts";
import * as textKeys from "./text-keys.ts";
import { chooseLanguage } from "./page-language.ts";
import { mergeLanguages, startTranslations } from "./translations.ts";

test("one table holds the texts of app and kit in the chosen language", async () => {
  const translations = QEPTranslateService.getInstance();
  await startTranslations();
  expect(translations.t("Home.随时随地")).toBe("随时随地，即“登”即“测”，快试试吧！");

  await chooseLanguage("en");
  expect(translations.t("Profile.退出登录")).toBe("Logout");
  expect(translations.t("QEPChat.撤回")).toBe("Recall");
  for (const key of Object.values(textKeys)) {
    expect(translations.t(`Home.${key}`)).not.toMatch(/\p{Script=Han}/u);
  }

  await chooseLanguage("zh_tw");
  expect(translations.t("Profile.昵称")).toBe("暱稱");
});

test("the kit's entry replaces one of the app under the same key", () => {
  // The merge is shallow: the kit's A replaces the app's whole, so "a" is gone instead of standing
  // beside "b".
  expect(
    mergeLanguages({ en: { A: { a: "app" }, B: "app" } }, { en: { A: { b: "kit" } }, zh_tw: {} }),
  ).toEqual({ en: { A: { b: "kit" }, B: "app" }, zh_tw: {} });
});

test("every text of the app is there in English", async () => {
  // Language names stand in their own script, so 中文 and 日本語 would fail the Han check below.
  const { zh, en, kr, jp, ...profile } = (await loadAppTable("en")).Profile;
  expect([zh, en, kr, jp]).toEqual(["中文", "English", "한국인", "日本語"]);
  const texts = Object.values({ ...(await loadAppTable("en")), Profile: profile });
  expect(JSON.stringify(texts.flatMap((text) => Object.values(text)))).not.toMatch(
    /\p{Script=Han}/u,
  );
  expect(loginText("en", "请输入昵称")).toBe("Please enter your name");
});
