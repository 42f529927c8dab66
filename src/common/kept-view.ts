import { parseRecord, type JsonRecord } from "./json.ts";

const STORAGE_KEY = "zorvik_view";

const views = new Map<string, () => unknown>();
/** What the page before has left, and nobody has taken yet. */
let keptView: JsonRecord | undefined;

/** What the page gets back when it is loaded again, by its user or for a newer build. Answers how to end that. */
export function keepThroughReloads(name: string, read: () => unknown): () => void {
  keptView ??= takeStoredView();
  views.set(name, read);
  return () => {
    if (views.get(name) === read) views.delete(name);
  };
}

/** What the page before has left. Each entry is handed over once. */
export function takeKept(name: string): unknown {
  keptView ??= takeStoredView();
  const value = keptView[name];
  delete keptView[name];
  return value;
}

function takeStoredView(): JsonRecord {
  // Phones end a page that is out of sight without another word, and load it again when its user is back.
  for (const event of ["visibilitychange", "pagehide"]) {
    globalThis.addEventListener?.(event, storeView);
  }
  try {
    const text = sessionStorage.getItem(STORAGE_KEY);
    sessionStorage.removeItem(STORAGE_KEY);
    return parseRecord(text) ?? {};
  } catch {
    // A browser that keeps nothing has nothing to give back.
    return {};
  }
}

/** The tab keeps it until the next page has read it. */
function storeView(): void {
  const entries = [...views].map(([name, read]) => [name, read()] as const);
  // What nobody has taken yet comes along: the page may be loaded again before its first screen is there.
  const view = { ...Object.fromEntries(entries), ...keptView };
  try {
    sessionStorage.setItem(STORAGE_KEY, JSON.stringify(view));
  } catch (error) {
    console.warn("The next page begins with its first screen.", error);
  }
}
