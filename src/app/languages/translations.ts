import { KitConstants, QEPCore, QEPTranslateService, TextLookup } from "#chat-engine";
import { QEPChatKit } from "#QEPKit";
import { loadKitTexts, type LanguageTable } from "#texts";

import { loadAppTable, type AppLanguage } from "./app-texts.ts";
import { pageLanguage, provideScreenTexts } from "./page-language.ts";
import { zh_cn } from "./zh_cn.ts";

type LanguageTables = Readonly<Record<string, LanguageTable>>;

const { EVENT, EVENT_SUB_KEY } = KitConstants.QEPTranslate;

/** Gives the screens behind the login their texts, which then follow the page's language. */
export async function startTranslations(): Promise<void> {
  const language = pageLanguage.value;
  const lookup = new TextLookup((chosen) => loadTables(chosen as AppLanguage));
  QEPChatKit.init(await loadTables(language), language, lookup);
  provideScreenTexts(changeLanguage);
  // Somebody may have chosen another one at the log-in meanwhile.
  if (pageLanguage.value !== language) await changeLanguage(pageLanguage.value);
}

/** Ends when every text is there. Screens show them once they are drawn anew. */
async function changeLanguage(language: AppLanguage): Promise<void> {
  await QEPTranslateService.getInstance().changeLanguage(language);
  QEPCore.getInstance().notifyEvent(EVENT.LANGUAGE_CHANGED, EVENT_SUB_KEY.CHANGE_SUCCESS, {
    language,
  });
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
