import type { Database } from "../database/database.ts";

const POSITIONS_PER_SECOND = 2 ** 20;

/**
 * The one count that rises with every message and every change, and the clock that goes with it: a position is a time
 * in very small steps, so that "since then" is one comparison for messages and times alike. After a restart it goes on
 * behind every position that clients know, whether it was stored or not.
 */
export class Positions {
  private last: number;

  constructor(database: Database) {
    // The clock may have been set back while the service was away.
    this.last = database
      .prepare<{ position: number }>(
        `SELECT max(coalesce((SELECT max(position) FROM messages), 0),
           coalesce((SELECT max(position) FROM kept_pushes), 0)) AS position`,
      )
      .get()!.position;
  }

  next(): number {
    this.last = Math.max(this.last + 1, Math.floor((Date.now() / 1000) * POSITIONS_PER_SECOND));
    return this.last;
  }

  /** The newest position given out. */
  newest(): number {
    return this.last;
  }

  /** Seconds of the service's clock, which never runs behind a position. */
  now(): number {
    return Math.max(timeOf(this.last), Math.floor(Date.now() / 1000));
  }
}

export function timeOf(position: number): number {
  return Math.floor(position / POSITIONS_PER_SECOND);
}

export function firstPositionAt(seconds: number): number {
  return seconds * POSITIONS_PER_SECOND;
}
