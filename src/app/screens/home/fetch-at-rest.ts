import { delay } from "es-toolkit";

/** By then the open chat and all that belongs to it are there. */
const QUIET_TIME_MS = 5_000;
/** Without a network, or when the part has gone with an older build. */
const RETRY_PAUSE_MS = 10_000;

type Part = () => Promise<unknown>;

/**
 * Fetches what loads late before somebody asks for it, so that the first press doesn't wait for a slow line, and works
 * without any. Whoever saves data gets nothing ahead.
 */
export async function fetchAtRest(parts: readonly Part[]): Promise<void> {
  if (savesData()) return;

  await delay(QUIET_TIME_MS);
  // One at a time: what the user asks for meanwhile must not wait.
  for (const part of parts) {
    await untilIdle();
    await fetchUntilThere(part);
  }
}

async function fetchUntilThere(part: Part): Promise<void> {
  try {
    await part();
  } catch (error) {
    console.debug("A part of the page is fetched later.", error);
    await delay(RETRY_PAUSE_MS);
    await fetchUntilThere(part);
  }
}

function savesData(): boolean {
  // Not every browser tells it.
  const { connection } = navigator as { readonly connection?: { readonly saveData?: boolean } };
  return connection?.saveData === true;
}

async function untilIdle(): Promise<void> {
  // Not every browser says when it is idle.
  const whenIdle = globalThis.requestIdleCallback ?? setTimeout;
  await new Promise<unknown>((resolve) => whenIdle(resolve));
}
