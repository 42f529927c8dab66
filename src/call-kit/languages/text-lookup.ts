import { CallKitLanguage } from "../constants.ts";
import { en } from "./en.ts";
import { jaJP } from "./ja-jp.ts";
import { zhCN } from "./zh-cn.ts";

export type TextKey = keyof typeof en;
/** English has all texts. What another language lacks is named at its table, so that nothing else is forgotten. */
export type LanguageTable<Missing extends TextKey = TextKey> = {
  readonly [Key in Exclude<TextKey, Missing>]: string;
} & { readonly [Key in Missing]?: string };

/** A text with places for names and numbers, such as "{{ userList }}". */
export interface TextRequest {
  readonly key: TextKey;
  readonly options?: Readonly<Record<string, string | number>>;
}

/** Answers the empty text for a key that the language lacks. */
export type Translate = (text: TextKey | TextRequest) => string;

const tables: ReadonlyMap<CallKitLanguage, LanguageTable> = new Map([
  [CallKitLanguage.EN, en],
  [CallKitLanguage["ZH-CN"], zhCN],
  [CallKitLanguage.JA_JP, jaJP],
]);

/** A format may follow the name after a comma. It is ignored. */
const PLACEHOLDER = /\{\{\s*(\w+)(?:,[^}]+)?\s*\}\}/g;

/** The lookup asks for the language each time, so it follows a change. */
export function createTranslate(readLanguage: () => CallKitLanguage): Translate {
  return (text) => {
    const table = tables.get(readLanguage()) ?? {};
    if (typeof text === "string") return textOf(table, text);
    return fillPlaceholders(textOf(table, text?.key), text?.options);
  };
}

/** A place without an option of its name stays as it is. */
export function fillPlaceholders(text: string, options: TextRequest["options"] = {}): string {
  return text.replace(PLACEHOLDER, (placeholder, name: string) =>
    Object.hasOwn(options, name) ? String(options[name]) : placeholder,
  );
}

export function preferredLanguage(browserLanguage = readBrowserLanguage()): CallKitLanguage {
  switch (browserLanguage.slice(0, 2)) {
    case "zh":
      return CallKitLanguage["ZH-CN"];
    case "ja":
      return CallKitLanguage.JA_JP;
    default:
      return CallKitLanguage.EN;
  }
}

function textOf(table: LanguageTable, key: string): string {
  return Object.hasOwn(table, key) ? (table[key as TextKey] ?? "") : "";
}

function readBrowserLanguage(): string {
  return typeof navigator === "undefined" ? "" : (navigator.language ?? "");
}
