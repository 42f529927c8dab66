import { parseRecord, type JsonRecord } from "#common";

const STORAGE_KEY = "zorvik_view";

const views = new Map<string, () => unknown>();
const keptView = takeStoredView();

/** What the page gets back when a newer build takes its place. Answers how to end that. */
export function keepThroughUpdates(name: string, read: () => unknown): () => void {
  views.set(name, read);
  return () => {
    if (views.get(name) === read) views.delete(name);
  };
}

/** What the build before has left. Each entry is handed over once. */
export function takeKept(name: string): unknown {
  const value = keptView[name];
  delete keptView[name];
  return value;
}

/** The tab keeps it until the next page has read it. */
export function storeView(): void {
  const entries = [...views].map(([name, read]) => [name, read()] as const);
  try {
    sessionStorage.setItem(STORAGE_KEY, JSON.stringify(Object.fromEntries(entries)));
  } catch (error) {
    console.warn("[app-update] the new version begins with its first screen.", error);
  }
}

function takeStoredView(): JsonRecord {
  try {
    const text = sessionStorage.getItem(STORAGE_KEY);
    sessionStorage.removeItem(STORAGE_KEY);
    return parseRecord(text) ?? {};
  } catch {
    // A browser that keeps nothing has nothing to give back.
    return {};
  }
}
