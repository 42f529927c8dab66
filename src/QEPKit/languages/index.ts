import { merge } from "es-toolkit";

import type { LanguageTable } from "./language-table.ts";
import { missingTexts } from "./missing-texts.ts";

export type { LanguageTable };

export type KitLanguage = "en" | "zh_cn" | "zh_tw";

const tableLoaders: Record<KitLanguage, () => Promise<LanguageTable>> = {
  en: async () => (await import("./en.ts")).en,
  zh_cn: async () => (await import("./zh_cn.ts")).zh_cn,
  zh_tw: async () => (await import("./zh_tw.ts")).zh_tw,
};

/**
 * The kit's tables for one language, by language code, as the translation service takes them. Only that
 * language is fetched. The service looks into the simplified-Chinese entry for what it does not find there:
 * it holds the few texts that the table lacks, in the same language.
 */
export async function loadKitLanguages(
  language: KitLanguage,
): Promise<Record<string, LanguageTable>> {
  const table = await tableLoaders[language]();
  if (language === "zh_cn") return { zh_cn: merge(structuredClone(missingTexts.zh_cn), table) };
  return { zh_cn: missingTexts[language], [language]: table };
}
