import type { i18n } from "i18next";

import { EngineServiceBase } from "../engine/engine-reference.ts";
import { ReportedFeature } from "../engine/usage-report.ts";

/** Texts by their simplified-Chinese source text, grouped into namespaces. */
export interface LanguageTable {
  readonly [key: string]: string | LanguageTable;
}

type LanguageTables = Readonly<Record<string, LanguageTable>>;

const FALLBACK_LANGUAGE = "zh";
const LIBRARY_NAMESPACE = "translation";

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

  private library: i18n | undefined;
  private languages: LanguageTables | undefined;
  /** From the keys that callers use to those of a table with identifier keys. */
  private readonly keyMap = new Map<string, string>();

  static getInstance(): QEPTranslateService {
    return (this.instance ??= new QEPTranslateService());
  }

  setI18nInstance(library: i18n): void {
    if (this.library) {
      console.warn("QEPTranslateService.setI18nInstance: an instance is already set, it stays.");
      return;
    }
    this.library = library;
  }

  /** Tables by language code. Later tables replace earlier ones. */
  provideLanguages(languages: LanguageTables): void {
    this.languages = languages;
    const identifierTable = languages["zh-CN"];
    if (identifierTable?.Chat) this.setKeyMap(identifierTable);
    console.log("QEPTranslateService.provideLanguages ok.");
  }

  useI18n(language = FALLBACK_LANGUAGE): void {
    const { library, languages } = this;
    if (!languages || !library) {
      console.warn("QEPTranslateService.useI18n: no language tables were provided.");
      return;
    }
    const resources = Object.fromEntries(
      Object.entries(languages).map(([code, table]) => [
        libraryLanguage(code),
        { [LIBRARY_NAMESPACE]: table },
      ]),
    );
    // The tables are at hand, so the library is ready when this call returns.
    void library.init({
      resources,
      lng: language,
      fallbackLng: FALLBACK_LANGUAGE,
      // Source texts may contain a colon.
      nsSeparator: false,
      // The screens escape what they show.
      interpolation: { escapeValue: false },
    });
    this.reportLanguage(language);
  }

  /** Tables that were provided since `useI18n` come into use as well. */
  async changeLanguage(language: string): Promise<unknown> {
    this.reportLanguage(language);
    if (!this.library) return undefined;

    for (const [code, table] of Object.entries(this.languages ?? {})) {
      this.library.addResourceBundle(libraryLanguage(code), LIBRARY_NAMESPACE, table);
    }
    return this.library.changeLanguage(language);
  }

  /** The text of a key such as "QEPChat.发送". Without tables the source text in the key. */
  t(key: string): string {
    if (!key) return key;
    if (!this.languages || !this.library?.isInitialized) return key.slice(key.lastIndexOf(".") + 1);

    return this.library.t(this.keyMap.get(key) ?? key);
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

  private reportLanguage(language: string): void {
    const name = this.normalizeLanguageKey(language);
    this.getEngine().QEPReport.reportFeature(ReportedFeature.LANGUAGE, name);
  }
}

function libraryLanguage(code: string): string {
  return code === "zh_cn" ? FALLBACK_LANGUAGE : code;
}
