import { type AppLanguage, loginText, type LoginText } from "./app-texts.ts";

const languageTags: Readonly<Record<AppLanguage, string>> = {
  zh: "zh-CN",
  en: "en",
  zh_tw: "zh-TW",
};

let current: AppLanguage = "zh";

/** The root screen tells which language the page speaks. */
export function setPageLanguage(language: AppLanguage): void {
  current = language;
  document.documentElement.lang = languageTags[language];
}

/** As services are told it. */
export function getPageLanguageTag(): string {
  return languageTags[current];
}

/** A text that comes from no screen, such as that of a lost network. */
export function pageText(text: LoginText): string {
  return loginText(current, text);
}
