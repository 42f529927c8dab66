import { Worker } from "node:worker_threads";

const MOVE_INTERVAL_MS = 200;

/**
 * Plain code, since a thread starts without the build that made the rest. A full disk may have room again later, so it
 * goes on after an error, and tells only the first in a row.
 */
const PROGRAM = `
  const { createRequire } = require("node:module");
  const { parentPort, workerData } = require("node:worker_threads");
  const { DatabaseSync } = createRequire(workerData.program)("@photostructure/sqlite");

  let connection;
  let hasFailed = false;
  const timer = setInterval(() => {
    try {
      connection ??= new DatabaseSync(workerData.path);
      connection.prepare("PRAGMA wal_checkpoint(PASSIVE)").get();
      hasFailed = false;
    } catch (error) {
      if (!hasFailed) parentPort.postMessage(error.message);
      hasFailed = true;
    }
  }, workerData.interval);
  parentPort.once("message", () => {
    clearInterval(timer);
    connection?.close();
  });
`;

/**
 * Moves changes from the log into the main file in a thread of its own. The connection that writes would do it by
 * itself, but stands still for tens of milliseconds meanwhile.
 */
export class LogThread {
  private readonly thread: Worker;
  private readonly ended: Promise<unknown>;

  constructor(path: string) {
    const workerData = { path, program: import.meta.url, interval: MOVE_INTERVAL_MS };
    this.thread = new Worker(PROGRAM, { eval: true, workerData });
    for (const event of ["message", "error"]) {
      this.thread.on(event, (reason) => console.error("The log of the database grows:", reason));
    }
    this.ended = new Promise((resolve) => this.thread.once("exit", resolve));
    this.thread.unref();
  }

  /** Lets it finish: a thread that is ended in the middle of its work takes the whole process with it. */
  async stop(): Promise<void> {
    this.thread.ref();
    this.thread.postMessage("stop");
    await this.ended;
  }
}
