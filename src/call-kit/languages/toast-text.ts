import { CallKitLanguage } from "../constants.ts";
import { fillPlaceholders, type TextKey, type TextRequest, type Translate } from "./text-lookup.ts";

/** As people say it. The language table has these in the words that hosts know, such as "Ann end call". */
const ENGLISH: ReadonlyMap<TextKey, string> = new Map<TextKey, string>([
  ["reject call", "{{ userList }} declined the call"],
  ["in busy", "{{ userList }} is busy"],
  ["end call", "{{ userList }} left the call"],
  ["timeout", "No answer from {{ userList }}"],
]);

export function toastText(
  content: TextKey | TextRequest,
  language: CallKitLanguage,
  translate: Translate,
): string {
  const { key, options }: TextRequest = typeof content === "string" ? { key: content } : content;
  const text = language === CallKitLanguage.EN ? ENGLISH.get(key) : undefined;
  return text ? fillPlaceholders(text, options) : translate(content);
}
