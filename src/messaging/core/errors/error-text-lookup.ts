import { ChatCore } from "../client-hub.ts";
import { isInternational } from "../shared/site.ts";

/** Where the downloaded table of error texts is kept. */
export const ERROR_TEXT_STORAGE_KEY = "errorMessage";

export interface StoredErrorTexts {
  readonly errorMessage?: Readonly<Record<string, string>>;
  readonly errorMessageSavedTime?: number;
}

interface ErrorTextQuery {
  readonly code?: number | string;
  readonly replacement1?: string;
  readonly replacement2?: string;
}

let pageLanguage: string | undefined;

/** The page's language, such as "en" or "zh_tw", holds for all its clients and goes before that of their site. */
export function setErrorLanguage(language: string): void {
  pageLanguage = language;
}

/** The text for an error code in the language of the page, else of the service's site. Empty when there is none. */
export function getErrorMessage({ code, replacement1, replacement2 }: ErrorTextQuery = {}): string {
  const stored = ChatCore.store.getStorage(ERROR_TEXT_STORAGE_KEY);
  if (!code || !stored || typeof stored !== "string") return "";

  try {
    const texts = new Map(
      Object.entries((JSON.parse(stored) as StoredErrorTexts | null)?.errorMessage ?? {}),
    );
    const language = pageLanguage ?? (isInternational() ? "en" : "zh");
    const text =
      texts.get(`${code}_${language}`) ||
      texts.get(`${code}_${language.startsWith("zh") ? "cn" : "en"}`) ||
      texts.get(String(code));
    return fillIn(fillIn(text || "", "$replacement1", replacement1), "$replacement2", replacement2);
  } catch (error) {
    console.warn("Error parsing stored error messages:", error);
    return "";
  }
}

/** The function keeps a "$&" in a user ID what it is. */
function fillIn(text: string, placeholder: string, replacement?: string): string {
  return replacement ? text.replace(placeholder, () => replacement) : text;
}
