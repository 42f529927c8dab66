import { QEPTranslateService } from "#chat-engine";

/** The text of a key ("QEPChat.发送") in the language that the user has chosen. */
export function translate(key: string): string {
  return QEPTranslateService.getInstance().t(key);
}
