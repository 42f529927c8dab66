import type { Database, Statement } from "../database/database.ts";

/** So many are taken from the database at once; a crash skips the rest of them. */
const BLOCK_SIZE = 100_000;

/** The one count that rises with every message and every change, and the clock that goes with it. */
export class Positions {
  private last: number;
  private lastOfBlock: number;
  private lastTime: number;
  private readonly reserve: Statement<{ value: number }>;

  constructor(database: Database) {
    this.reserve = database.prepare(
      `INSERT INTO counters (name, value) VALUES ('position', ${BLOCK_SIZE})
       ON CONFLICT DO UPDATE SET value = value + ${BLOCK_SIZE} RETURNING value`,
    );
    this.last =
      database
        .prepare<{ value: number }>("SELECT value FROM counters WHERE name = 'position'")
        .get()?.value ?? 0;
    this.lastOfBlock = this.last;
    this.lastTime =
      database
        .prepare<{ time: number }>("SELECT time FROM messages ORDER BY position DESC LIMIT 1")
        .get()?.time ?? 0;
    // The block may have been given back with the change that took it.
    database.onRollback(() => (this.lastOfBlock = this.last));
  }

  /** Call it within a change. */
  next(): number {
    while (this.last >= this.lastOfBlock) this.lastOfBlock = this.reserve.get()!.value;
    return ++this.last;
  }

  /** The newest position given out. */
  newest(): number {
    return this.last;
  }

  /** Seconds of the service's clock, which never runs backwards. */
  now(): number {
    this.lastTime = Math.max(this.lastTime, Math.floor(Date.now() / 1000));
    return this.lastTime;
  }
}
