import { delay } from "es-toolkit";

const RETRY_PAUSE_MS = 1_000;

const questions = new Map<string, Promise<void>>();

/** Ends when the line is there, and with it the file. Whoever waits for the same one shares the question. */
export function untilServed(address: string): Promise<void> {
  const question = questions.get(address) ?? askUntilServed(address);
  questions.set(address, question);
  return question;
}

async function askUntilServed(address: string): Promise<void> {
  while (!(await isServed(address))) await delay(RETRY_PAUSE_MS);
  questions.delete(address);
}

export async function isServed(address: string): Promise<boolean> {
  try {
    return (await fetch(address, { method: "HEAD", cache: "no-store" })).ok;
  } catch {
    return false;
  }
}
