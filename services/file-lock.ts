import { DatabaseSync } from "@photostructure/sqlite";

/**
 * Keeps every other program that locks the same file out until the answered function is called. Throws when another one
 * has it already.
 */
export function lockFile(path: string): () => void {
  // An empty database, for the lock alone: the system lifts it with the end of the process, however that comes.
  const lock = new DatabaseSync(path);
  try {
    lock.exec("PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE");
  } catch (error) {
    lock.close();
    throw error;
  }
  return () => lock.close();
}
