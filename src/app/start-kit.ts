import { kitComponents, QEPChatKit } from "#QEPKit";

import { app } from "./app.ts";
import { startLanguage } from "./languages/start-language.ts";
import { startTranslations } from "./languages/translations.ts";

/** Ends when the chat's screens can be drawn. */
export async function startKit(): Promise<void> {
  QEPChatKit.components(kitComponents, app);
  await startTranslations(startLanguage);
}
