import { LatestCall } from "#common";
import { delay } from "es-toolkit";
import { computed, shallowRef } from "vue";

import {
  type AppLanguage,
  isAppLanguage,
  loadAppTable,
  loginText,
  type LoginText,
} from "./app-texts.ts";

const RETRY_PAUSE_MS = 2_000;
const STORAGE_KEY = "zorvik_language";

const languageTags: Readonly<Record<AppLanguage, string>> = {
  zh: "zh-CN",
  en: "en",
  zh_tw: "zh-TW",
};

/** What the user has chosen in this browser; nothing until then. */
const chosenLanguage = shallowRef(readChoice());
export const pageLanguage = computed<AppLanguage>(() => chosenLanguage.value ?? "zh");

const choices = new LatestCall();
let changeScreenTexts: ((language: AppLanguage) => Promise<void>) | undefined;

/** The screens behind the log-in have texts of their own, which must be there before the language changes. */
export function provideScreenTexts(change: (language: AppLanguage) => Promise<void>): void {
  changeScreenTexts = change;
}

/** The page speaks the language as soon as its texts are there, and so does a new one that comes before them. */
export async function chooseLanguage(language: AppLanguage): Promise<void> {
  const isLatest = choices.begin();
  keepChoice(language);
  try {
    await loadAppTable(language);
    if (changeScreenTexts) await changeScreenTexts(language);
  } catch (error) {
    console.warn(`The texts for "${language}" could not be loaded yet.`, error);
    await delay(RETRY_PAUSE_MS);
    if (isLatest()) await chooseLanguage(language);
    return;
  }
  if (isLatest()) chosenLanguage.value = language;
}

function keepChoice(language: AppLanguage): void {
  try {
    localStorage.setItem(STORAGE_KEY, language);
  } catch (error) {
    console.warn("The language holds until the page is loaded anew.", error);
  }
}

/** As services are told it. */
export function getPageLanguageTag(): string {
  return languageTags[pageLanguage.value];
}

/** A text that comes from no screen, such as that of a lost network. */
export function pageText(text: LoginText): string {
  return loginText(pageLanguage.value, text);
}

function readChoice(): AppLanguage | undefined {
  try {
    const language = localStorage.getItem(STORAGE_KEY);
    return isAppLanguage(language) ? language : undefined;
  } catch {
    // A browser that keeps nothing knows of no choice.
    return undefined;
  }
}
