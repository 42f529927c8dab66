import { BASE_DOC_URL } from "../settings.ts";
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

/** The message of an internal error, with the address of the page that explains it. */
export function composeErrorMessage({
  key,
  data = {},
  link,
  addDocLink = true,
}: ErrorMessageOptions): string {
  const text = fillErrorText(ErrorMessageDictionary[key], data);
  if (!addDocLink) return text;

  const page = link ? `${link.className}.html#${link.fnName}` : "index.html";
  return `${text} \nRefer to: ${BASE_DOC_URL}/en/${page}\n`;
}
