import { Worker } from "node:worker_threads";

const MOVE_INTERVAL_MS = 200;

/** Plain code, since a thread starts without the build that made the rest. */
const PROGRAM = `
  const { createRequire } = require("node:module");
  const { workerData } = require("node:worker_threads");
  const { DatabaseSync } = createRequire(workerData.program)("@photostructure/sqlite");

  const connection = new DatabaseSync(workerData.path);
  const move = connection.prepare("PRAGMA wal_checkpoint(PASSIVE)");
  setInterval(() => move.get(), workerData.interval);
`;

/**
 * Moves changes from the log into the main file in a thread of its own. The connection that writes would do it by
 * itself, but stands still for tens of milliseconds meanwhile.
 */
export function startLogThread(path: string): Worker {
  const workerData = { path, program: import.meta.url, interval: MOVE_INTERVAL_MS };
  const thread = new Worker(PROGRAM, { eval: true, workerData });
  thread.on("error", (error) => console.error("The log of the database grows:", error));
  thread.unref();
  return thread;
}
