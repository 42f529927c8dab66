import { EngineServiceBase } from "../engine/engine-reference.ts";
import { ReportedFeature } from "../engine/usage-report.ts";

/** Texts by their simplified-Chinese source text, grouped into namespaces. */
export interface LanguageTable {
  readonly [key: string]: string | LanguageTable;
}

/** The first entry that a language code contains names the language in reports. */
const reportedLanguages = [
  { parts: ["en"], name: "en-us" },
  { parts: ["tw"], name: "zh-tw" },
  { parts: ["zh", "cn"], name: "zh-cn" },
  { parts: ["ko", "kr"], name: "ko-kr" },
  { parts: ["ja", "jp"], name: "ja-jp" },
];

/** Namespaces of tables with identifier keys, and what callers call them. */
const renamedNamespaces = [
  { inTable: "Chat", forCallers: "QEPChat" },
  { inTable: "Conversation", forCallers: "QEPConversation" },
  { inTable: "Message", forCallers: "message.tip" },
  { inTable: "Call", forCallers: "message.custom" },
];

/** Answers texts in the language in use. Tables can be provided language by language, as they are needed. */
export class QEPTranslateService extends EngineServiceBase {
  private static instance: QEPTranslateService | undefined;

  private languages: Readonly<Record<string, LanguageTable | undefined>> | undefined;
  /** Those of the chosen language, then the Chinese ones, which are complete. None before a language is chosen. */
  private tablesInUse: readonly (LanguageTable | undefined)[] | undefined;
  /** From the keys that callers use to those of a table with identifier keys. */
  private readonly keyMap = new Map<string, string>();

  static getInstance(): QEPTranslateService {
    return (this.instance ??= new QEPTranslateService());
  }

  /** Tables by language code. They come into use with the next choice of a language. */
  provideLanguages(languages: Readonly<Record<string, LanguageTable>>): void {
    this.languages = languages;
    const identifierTable = languages["zh-CN"];
    if (identifierTable?.Chat) this.setKeyMap(identifierTable);
    console.log("QEPTranslateService.provideLanguages ok.");
  }

  useI18n(language = "zh"): void {
    const { languages } = this;
    if (!languages) {
      console.warn("QEPTranslateService.useI18n: no language tables were provided.");
      return;
    }
    this.tablesInUse = [languages[language], languages.zh_cn ?? languages.zh];
    const name = this.normalizeLanguageKey(language);
    this.getEngine().QEPReport.reportFeature(ReportedFeature.LANGUAGE, name);
  }

  async changeLanguage(language: string): Promise<void> {
    this.useI18n(language);
  }

  /** The text of a key such as "QEPChat.发送". Without tables the source text in the key. */
  t(key: string): string {
    if (!key) return key;
    if (!this.tablesInUse) return key.slice(key.lastIndexOf(".") + 1);

    const path = this.keyMap.get(key) ?? key;
    for (const table of this.tablesInUse) {
      const text = table && findText(table, path);
      if (text !== undefined) return text;
    }
    return path;
  }

  normalizeLanguageKey(language: string): string {
    const known = reportedLanguages.find(({ parts }) =>
      parts.some((part) => language.includes(part)),
    );
    return known?.name ?? `other-${language}`;
  }

  /** Lets callers name a text by its Chinese form where the table names it by an identifier. */
  setKeyMap(table: LanguageTable, prefix = ""): void {
    for (const [name, value] of Object.entries(table)) {
      const path = prefix ? `${prefix}.${name}` : name;
      if (typeof value === "string") {
        this.keyMap.set(this.replaceKey(prefix ? `${prefix}.${value}` : value), path);
      } else if (typeof value === "object" && value !== null && !Array.isArray(value)) {
        this.setKeyMap(value, path);
      }
    }
  }

  replaceKey(key: string): string {
    const namespace = renamedNamespaces.find(({ inTable }) => key.startsWith(inTable));
    return namespace ? namespace.forCallers + key.slice(namespace.inTable.length) : key;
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
