import type { LanguageTable } from "./language-table.ts";
import { untranslated } from "./untranslated.ts";

export type { LanguageTable };

export type KitLanguage = "en" | "zh_cn" | "zh_tw";

const tableLoaders: Record<KitLanguage, () => Promise<LanguageTable>> = {
  en: async () => (await import("./en.ts")).en,
  zh_cn: async () => (await import("./zh_cn.ts")).zh_cn,
  zh_tw: async () => (await import("./zh_tw.ts")).zh_tw,
};

/**
 * The kit's tables for one language, by language code, as the translation service takes them. Only that
 * language is fetched; the simplified-Chinese entry always exists, since the service falls back to it.
 */
export async function loadKitLanguages(
  language: KitLanguage,
): Promise<Record<string, LanguageTable>> {
  return { zh_cn: untranslated, [language]: await tableLoaders[language]() };
}
