import type { i18n } from "i18next";

import { EngineServiceBase } from "../engine/engine-reference.ts";
import { notBuiltYet } from "../engine/not-built-yet.ts";

/** Texts by their simplified-Chinese source text, grouped into namespaces. */
export interface LanguageTable {
  readonly [key: string]: string | LanguageTable;
}

/** Answers texts in the language in use. */
export class QEPTranslateService extends EngineServiceBase {
  private static instance: QEPTranslateService | undefined;

  static getInstance(): QEPTranslateService {
    return (this.instance ??= new QEPTranslateService());
  }

  setI18nInstance(_library: i18n): void {
    throw notBuiltYet("QEPTranslateService.setI18nInstance");
  }

  /** Tables by language code. Later tables replace earlier ones. */
  provideLanguages(_languages: Readonly<Record<string, LanguageTable>>): void {
    throw notBuiltYet("QEPTranslateService.provideLanguages");
  }

  useI18n(_language = "zh"): void {
    throw notBuiltYet("QEPTranslateService.useI18n");
  }

  changeLanguage(_language: string): Promise<unknown> {
    throw notBuiltYet("QEPTranslateService.changeLanguage");
  }

  /** The text of a key such as "QEPChat.发送"; without tables the source text in the key. */
  t(key: string): string {
    return key.slice(key.lastIndexOf(".") + 1);
  }
}
