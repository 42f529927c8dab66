import { QEPTranslateService } from "#chat-engine";
import type { TextKey } from "#texts";

/** The text of a key in the language that the user has chosen. */
export function translate(key: TextKey): string {
  return QEPTranslateService.getInstance().t(key);
}
