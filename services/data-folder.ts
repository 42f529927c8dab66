import { mkdirSync } from "node:fs";
import { rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { lockFile } from "./file-lock.ts";

const LOCK_FILE = "in-use.lock";

/** Of files that are still being written. */
export const UNFINISHED_ENDING = ".new";

/** Makes the folder if need be, and keeps every other service out until the answered function is called. */
export function occupyDataFolder(dataFolder: string): () => void {
  mkdirSync(dataFolder, { recursive: true, mode: 0o700 });
  return lockFile(join(dataFolder, LOCK_FILE));
}

/** Writes all of a file or, on a full disk and the like, nothing of it. Only this user can read it. */
export async function writeWholeFile(path: string, content: Uint8Array): Promise<void> {
  const unfinished = path + UNFINISHED_ENDING;
  try {
    await writeFile(unfinished, content, { mode: 0o600, flush: true });
    await rename(unfinished, path);
  } catch (error) {
    await rm(unfinished, { force: true });
    throw error;
  }
}
