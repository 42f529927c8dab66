import { takeKept } from "../updates/kept-view.ts";
import type { AppLanguage } from "./app-texts.ts";

const languages: readonly unknown[] = ["zh", "en", "zh_tw"] satisfies AppLanguage[];

/** Every page begins in Chinese, unless it takes the place of an older build. */
export const startLanguage = readStartLanguage();

function readStartLanguage(): AppLanguage {
  const language = takeKept("language");
  return languages.includes(language) ? (language as AppLanguage) : "zh";
}
