import type { Database, Statement } from "../database/database.ts";

const POSITIONS_PER_SECOND = 2 ** 20;

/** Written down ahead of their use, so that this takes one small change a second and not one for each position. */
const RESERVED_AT_ONCE = POSITIONS_PER_SECOND;

/**
 * The one count that rises with every message and every change, and the clock that goes with it: a position is a time
 * in very small steps, so that "since then" is one comparison for messages and times alike. After a restart it goes on
 * behind every position that clients know, whether what got it was stored or not, and whatever the machine's clock says.
 */
export class Positions {
  private last: number;
  /** Nothing above this may be given out before the database knows of it. */
  private reservedUpTo: number;
  private readonly readReserved: Statement<{ upTo: number }>;
  private readonly reserve: Statement;

  constructor(database: Database) {
    this.readReserved = database.prepare(
      "SELECT up_to AS upTo FROM reserved_positions WHERE id = 1",
    );
    this.reserve = database.prepare("UPDATE reserved_positions SET up_to = ? WHERE id = 1");
    this.reservedUpTo = this.readReserved.get()!.upTo;
    this.last = this.reservedUpTo;
    database.onRollback(() => this.handleRollback());
  }

  /** Call it within a change. */
  next(): number {
    this.last = Math.max(this.last + 1, Math.floor((Date.now() / 1000) * POSITIONS_PER_SECOND));
    if (this.last > this.reservedUpTo) {
      this.reservedUpTo = this.last + RESERVED_AT_ONCE;
      this.reserve.run(this.reservedUpTo);
    }
    return this.last;
  }

  /** The newest position given out. */
  newest(): number {
    return this.last;
  }

  /**
   * Seconds of the service's clock, which never runs behind a position: for what has an order. The machine's clock may
   * have been wrong for a while and right again, so whatever ends at a time goes by `Date.now()`.
   */
  now(): number {
    return Math.max(timeOf(this.last), Math.floor(Date.now() / 1000));
  }

  /** A reservation that was undone takes with it all that was given out since. */
  private handleRollback(): void {
    this.reservedUpTo = this.readReserved.get()!.upTo;
    this.last = Math.min(this.last, this.reservedUpTo);
  }
}

export function timeOf(position: number): number {
  return Math.floor(position / POSITIONS_PER_SECOND);
}

/** Tells the positions of one second apart. */
export function orderOf(position: number): number {
  return position % POSITIONS_PER_SECOND;
}

export function firstPositionAt(seconds: number): number {
  return seconds * POSITIONS_PER_SECOND;
}
