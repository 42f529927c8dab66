/*
 * Hands the deployment's map and video cover settings to the chat engine, registers the kit's
 * components on the app, starts calls, and ends once the translations have started.
 */
import { mapService, videoCovers } from "#chat-engine";
import { kitComponents, QEPChatKit } from "#QEPKit";

import { app } from "./app.ts";
import { startCalls } from "./calls/start-calls.ts";
import { startTranslations } from "./languages/translations.ts";
import { settings } from "./settings.ts";

/** Ends when the chat's screens can be drawn. */
export async function startKit(): Promise<void> {
  Object.assign(mapService, settings.mapService);
  videoCovers.placeholderAddress = settings.placeholderCoverAddress;
  QEPChatKit.components(kitComponents, app);
  startCalls();
  await startTranslations();
}
