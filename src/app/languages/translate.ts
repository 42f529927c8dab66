import { QEPTranslateService } from "#chat-engine";
import type { KeyOf, TextKey } from "#texts";

import type { AppTable } from "./app-texts.ts";

/** Names a text of the app itself or of the chat screens. */
export type AppTextKey = KeyOf<AppTable> | TextKey;

/** The text of a key in the language that the user has chosen. */
export function translate(key: AppTextKey): string {
  return QEPTranslateService.getInstance().t(key);
}
