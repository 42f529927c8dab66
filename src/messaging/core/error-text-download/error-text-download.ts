import { ERROR_TEXT_STORAGE_KEY, type StoredErrorTexts } from "../errors/error-text-lookup.ts";
import { getServiceSettings } from "../packets/service-sites.ts";
import type { PluginCore } from "../plugin-services.ts";

const DOWNLOAD_PATH = "/im/download/error-message/v3/0.0.6/kov-error-message.txt";
const EXPIRY_MS = 7 * 24 * 60 * 60 * 1000;

/** Fetches the texts of the error codes once a week. Without them errors carry the texts of their makers. */
export const ErrorMessage = {
  name: "ErrorMessage",

  async install({ helper, store }: PluginCore): Promise<void> {
    try {
      if (!isDownloadDue(store.getStorage(ERROR_TEXT_STORAGE_KEY))) return;

      const file = await helper.httpRequest({
        url: getServiceSettings().downloadAddress + DOWNLOAD_PATH,
      });
      if (typeof file !== "string") throw new Error("The answer is no text");

      store.setStorage(ERROR_TEXT_STORAGE_KEY, {
        errorMessage: parseErrorTexts(file),
        errorMessageSavedTime: Date.now(),
      });
    } catch (error) {
      console.error("The error texts could not be downloaded:", error);
    }
  },
};

/** A host that can store nothing answers an empty record, and then there is no use in a download. */
function isDownloadDue(stored: unknown): boolean {
  if (!stored) return true;
  if (typeof stored !== "string") return false;

  try {
    const { errorMessageSavedTime } = JSON.parse(stored) as StoredErrorTexts;
    return Boolean(errorMessageSavedTime && Date.now() - errorMessageSavedTime >= EXPIRY_MS);
  } catch {
    return true;
  }
}

/** Entries are "code:text", each ended by a semicolon and a line break. */
function parseErrorTexts(file: string): Record<string, string> {
  const entries = file.split(/;\r?\n/).map((entry): [string, string] => {
    const [key, ...textParts] = entry.replaceAll("'", "").split(":");
    return [key.trim(), textParts.join(":").trim()];
  });
  return Object.fromEntries(entries.filter(([key, text]) => text && !key.startsWith("//")));
}
