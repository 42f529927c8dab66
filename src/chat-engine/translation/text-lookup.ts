import { LatestCall } from "#common";
import type { LanguageTable } from "#texts";

/** By language code. */
export type LanguageTables = Readonly<Record<string, LanguageTable | undefined>>;

/** What the translation service needs of a library that finds its texts. */
export interface I18nInstance {
  init(languages: LanguageTables, language: string): void;
  changeLanguage(language: string): Promise<unknown>;
  /** Answers the key itself when it has no text for it. */
  t(key: string): string;
}

/** Finds texts in tables. */
export class TextLookup implements I18nInstance {
  private languages: LanguageTables = {};
  /** Those of the chosen language, then the Chinese ones, which are complete. */
  private tablesInUse: readonly (LanguageTable | undefined)[] = [];
  private readonly choices = new LatestCall();

  /** Tables can come when their language is chosen. */
  constructor(private readonly loadTables?: (language: string) => Promise<LanguageTables>) {}

  init(languages: LanguageTables, language: string): void {
    this.languages = languages;
    this.tablesInUse = [languages[language], languages.zh_cn ?? languages.zh];
  }

  async changeLanguage(language: string): Promise<void> {
    const isLatest = this.choices.begin();
    const isKnown = this.languages[language] !== undefined;
    const loaded = isKnown ? undefined : await this.loadTables?.(language);
    if (isLatest()) this.init({ ...this.languages, ...loaded }, language);
  }

  t(key: string): string {
    for (const table of this.tablesInUse) {
      const text = table && findText(table, key);
      if (text !== undefined) return text;
    }
    return key;
  }
}

/** Source texts have dots of their own, so that any dot may end a namespace or not. */
function findText(table: LanguageTable, path: string): string | undefined {
  const entry = table[path];
  if (typeof entry === "string") return entry;

  for (let dot = path.indexOf("."); dot >= 0; dot = path.indexOf(".", dot + 1)) {
    const namespace = table[path.slice(0, dot)];
    const text =
      typeof namespace === "object" ? findText(namespace, path.slice(dot + 1)) : undefined;
    if (text !== undefined) return text;
  }
  return undefined;
}
