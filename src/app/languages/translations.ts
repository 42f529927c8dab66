import { QEPTranslateService, TextLookup } from "#chat-engine";
import { QEPChatKit } from "#QEPKit";
import { loadKitTexts, type LanguageTable } from "#texts";

import { loadAppTable, type AppLanguage } from "./app-texts.ts";
import { zh_cn } from "./zh_cn.ts";

type LanguageTables = Readonly<Record<string, LanguageTable>>;

/** Gives the screens behind the login their first texts. */
export async function startTranslations(language: AppLanguage): Promise<void> {
  const lookup = new TextLookup((chosen) => loadTables(chosen as AppLanguage));
  QEPChatKit.init(await loadTables(language), language, lookup);
}

/** Ends when every text is there. Screens show them once they are drawn anew. */
export function changeLanguage(language: AppLanguage): Promise<void> {
  return QEPTranslateService.getInstance().changeLanguage(language);
}

/** Joins the tables of app and kit language by language. Of two entries with one key the kit's holds. */
export function mergeLanguages(app: LanguageTables, kit: LanguageTables): LanguageTables {
  const languages = Object.keys({ ...app, ...kit });
  return Object.fromEntries(
    languages.map((language) => [language, { ...app[language], ...kit[language] }]),
  );
}

async function loadTables(language: AppLanguage): Promise<LanguageTables> {
  const tableName = language === "zh" ? "zh_cn" : language;
  const [appTable, kitTable] = await Promise.all([loadAppTable(language), loadKitTexts(tableName)]);
  return mergeLanguages({ zh_cn, [tableName]: appTable }, { [tableName]: kitTable });
}
