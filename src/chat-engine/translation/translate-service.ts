import { setErrorLanguage } from "#messaging";
import type { LanguageTable } from "#texts";

import { EngineServiceBase } from "../engine/engine-reference.ts";
import { ReportedFeature } from "../engine/usage-report.ts";
import { TextLookup, type I18nInstance, type LanguageTables } from "./text-lookup.ts";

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

/** Answers texts in the language in use. */
export class QEPTranslateService extends EngineServiceBase {
  private static instance: QEPTranslateService | undefined;

  private languages: LanguageTables | undefined;
  private i18n: I18nInstance | undefined;
  private isLanguageChosen = false;
  /** From the keys that callers use to those of a table with identifier keys. */
  private readonly keyMap = new Map<string, string>();

  static getInstance(): QEPTranslateService {
    return (this.instance ??= new QEPTranslateService());
  }

  /** What finds the texts. The first that is handed over stays. */
  setI18nInstance(i18n: I18nInstance): void {
    if (this.i18n)
      console.warn("QEPTranslateService.setI18nInstance: there is an instance already.");
    this.i18n ??= i18n;
  }

  /** They come into use with the next choice of a language. */
  provideLanguages(languages: LanguageTables): void {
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
    this.i18n ??= new TextLookup();
    this.i18n.init(languages, language);
    this.isLanguageChosen = true;
    this.tellOthers(language);
  }

  async changeLanguage(language: string): Promise<void> {
    this.tellOthers(language);
    await this.i18n?.changeLanguage(language);
  }

  /** The text of a key such as "QEPChat.发送". Without tables the source text in the key. */
  t(key: string): string {
    if (!key) return key;
    if (!this.i18n || !this.isLanguageChosen) return key.slice(key.lastIndexOf(".") + 1);

    return this.i18n.t(this.keyMap.get(key) ?? key);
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

  private tellOthers(language: string): void {
    setErrorLanguage(language);
    const name = this.normalizeLanguageKey(language);
    this.getEngine().QEPReport.reportFeature(ReportedFeature.LANGUAGE, name);
  }
}
