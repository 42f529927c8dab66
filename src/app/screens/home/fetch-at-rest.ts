import { untilLineIsBack } from "#common";
import { delay } from "es-toolkit";

import { ignoreLostPart } from "../../lost-line/forgotten-parts.ts";

/** By then the open chat and all that belongs to it are there. */
const QUIET_TIME_MS = 5_000;
/** After a press, Chrome calls no page idle before something moves in it. */
const LONGEST_BUSY_MS = 500;
/** A line that is just back may go again. */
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
    if (await tryToFetch(part)) continue;

    await delay(RETRY_PAUSE_MS);
    await untilLineIsBack();
    // What fails again may be gone, or never asked for again by this browser. The others must not wait for it.
    await tryToFetch(part);
  }
}

async function tryToFetch(part: Part): Promise<boolean> {
  try {
    await part();
    return true;
  } catch (error) {
    ignoreLostPart(error);
    return false;
  }
}

function savesData(): boolean {
  // Not every browser tells it.
  const { connection } = navigator as { readonly connection?: { readonly saveData?: boolean } };
  return connection?.saveData === true;
}

async function untilIdle(): Promise<void> {
  await new Promise<unknown>((resolve) => {
    // Not every browser says when it is idle.
    if (!("requestIdleCallback" in globalThis)) setTimeout(resolve);
    else requestIdleCallback(resolve, { timeout: LONGEST_BUSY_MS });
  });
}
