import { zh_cn } from "./zh_cn.ts";

export type AppTable = typeof zh_cn;
export type LoginText = keyof AppTable["Login"];

/** A new language begins here. The names are those of the translation service. */
const tableLoaders = {
  zh: async () => zh_cn,
  en: async () => (await import("./en.ts")).en,
  zh_tw: async () => (await import("./zh_tw.ts")).zh_tw,
} satisfies Record<string, () => Promise<AppTable>>;

export type AppLanguage = keyof typeof tableLoaders;

/** As their speakers write them, whatever language is in use. */
export const languageNames: Readonly<Record<AppLanguage, string>> = {
  zh: "简体中文",
  en: "English",
  zh_tw: "繁體中文",
};

const tables = new Map<AppLanguage, AppTable>([["zh", zh_cn]]);

export function isAppLanguage(value: unknown): value is AppLanguage {
  return typeof value === "string" && Object.hasOwn(tableLoaders, value);
}

export async function loadAppTable(language: AppLanguage): Promise<AppTable> {
  const table = await tableLoaders[language]();
  tables.set(language, table);
  return table;
}

/** A text of the login screens, which do not wait for the translation service. A language's table comes before its choice. */
export function loginText(language: AppLanguage, text: LoginText): string {
  return (tables.get(language) ?? zh_cn).Login[text];
}
