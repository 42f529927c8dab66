import { delay } from "es-toolkit";

const RETRY_PAUSE_MS = 1_000;
/** What was sent into a tunnel may be answered only minutes after it. */
const LONGEST_ANSWER_MS = 10_000;

let question: Promise<void> | undefined;

/** Ends when the service can be reached. All who wait share the question. */
export function untilLineIsBack(): Promise<void> {
  return (question ??= askForPage());
}

async function askForPage(): Promise<void> {
  while (!(await isServed(location.pathname))) await delay(RETRY_PAUSE_MS);
  question = undefined;
}

export async function isServed(address: string): Promise<boolean> {
  const signal = AbortSignal.timeout(LONGEST_ANSWER_MS);
  try {
    return (await fetch(address, { method: "HEAD", cache: "no-store", signal })).ok;
  } catch {
    return false;
  }
}
