/** What the chat screens say, in each language. */
import { mapValues } from "es-toolkit";

import type { LanguageTable } from "./language-table.ts";
import { ownTexts } from "./own-texts.ts";

export type { LanguageTable };
export type { KeyOf, TextIn, TextKey } from "./text-keys.ts";

const tableLoaders = {
  en: async () => (await import("./en.ts")).en,
  zh_cn: async () => (await import("./zh_cn.ts")).zh_cn,
  zh_tw: async () => (await import("./zh_tw.ts")).zh_tw,
};

export type KitLanguage = keyof typeof tableLoaders;

/** Every text of the kit in one language. Only that language's closed table is fetched. */
export async function loadKitTexts(language: KitLanguage): Promise<LanguageTable> {
  const table = await tableLoaders[language]();
  return { ...table, ...mapValues(ownTexts, (text) => text[language]) };
}
