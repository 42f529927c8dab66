import { takeKept } from "../updates/kept-view.ts";
import { isAppLanguage, type AppLanguage } from "./app-texts.ts";

/** Every page begins in Chinese, unless it takes the place of an older build. */
export const startLanguage = readStartLanguage();

function readStartLanguage(): AppLanguage {
  const language = takeKept("language");
  return isAppLanguage(language) ? language : "zh";
}
