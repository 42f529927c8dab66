import { isLangChinese } from "../platform/system.ts";
import { BASE_DOC_URL } from "../settings.ts";
import { loadErrorAssistance } from "./error-assistance.ts";
import {
  ErrorMessageDictionary,
  fillErrorText,
  type ErrorMessageKey,
  type ErrorTextData,
} from "./error-texts.ts";

interface ErrorMessageOptions {
  key: ErrorMessageKey;
  data?: ErrorTextData;
  /** The public method whose page explains the failure. */
  link?: { className: string; fnName: string };
  addDocLink?: boolean;
}

/**
 * The message of an internal error, with the address of the page that explains it. Who reads Chinese
 * gets the help of the host page first, where it has some.
 */
export function composeErrorMessage({
  key,
  data = {},
  link,
  addDocLink = true,
}: ErrorMessageOptions): string {
  const assistance = loadErrorAssistance();
  const page = link ? `${link.className}.html#${link.fnName}` : (assistance?.getPage(key) ?? "");
  const text = fillErrorText(ErrorMessageDictionary[key], data);
  const reference = addDocLink ? ` \nRefer to: ${docLink("en", page)}\n` : "";

  const help = isLangChinese() ? assistance?.getInfo(key) : "";
  if (!help) return text + reference;
  const helpReference = addDocLink ? `\n请查看文档: ${docLink("zh-cn", page)}` : "";
  return `${help}${helpReference}\n\n${text}${reference}`;
}

function docLink(language: "en" | "zh-cn", page: string): string {
  return `${BASE_DOC_URL}/${language}/${page || "index.html"}`;
}
