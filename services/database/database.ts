import { DatabaseSync } from "@photostructure/sqlite";

export type SqlValue = string | number | null | Uint8Array;

/** A prepared statement; values are always bound, never part of the text. */
export interface Statement<Row = unknown> {
  run(...values: SqlValue[]): { changes: number; lastInsertRowid: number | bigint };
  get(...values: SqlValue[]): Row | undefined;
  all(...values: SqlValue[]): Row[];
}

/** Called when everything before it is on disk, or with the error that kept it from getting there. */
type CommitListener = (failure?: Error) => void;

/**
 * The one connection to the database file. Changes that arrive together share one transaction and so one write to disk,
 * which `whenSaved` tells of: nothing may leave the service before that.
 */
export class Database {
  private readonly connection: InstanceType<typeof DatabaseSync>;
  private readonly begin: Statement;
  private readonly commit: Statement;
  private readonly startChange: Statement;
  private readonly endChange: Statement;
  private readonly undoChange: Statement;

  private waiting: CommitListener[] = [];
  private readonly rollbackListeners: (() => void)[] = [];
  private isCommitPlanned = false;

  constructor(path: string) {
    this.connection = new DatabaseSync(path);
    // "full" makes each commit wait until the log is on disk, so that a power failure loses nothing either.
    this.connection.exec(`
      PRAGMA journal_mode = WAL;
      PRAGMA synchronous = FULL;
      PRAGMA temp_store = MEMORY;
      PRAGMA cache_size = -65536;
      PRAGMA foreign_keys = ON;
    `);
    this.begin = this.prepare("BEGIN IMMEDIATE");
    this.commit = this.prepare("COMMIT");
    this.startChange = this.prepare("SAVEPOINT change");
    this.endChange = this.prepare("RELEASE change");
    this.undoChange = this.prepare("ROLLBACK TO change");
  }

  prepare<Row = unknown>(sql: string): Statement<Row> {
    return this.connection.prepare(sql) as Statement<Row>;
  }

  /** Runs statements without values, such as a migration. */
  execute(sql: string): void {
    this.connection.exec(sql);
  }

  /**
   * Does all of a change or, when it throws, nothing of it. Others see it at once, the disk has it at `whenSaved`.
   * A change within a change belongs to the outer one.
   */
  change<Result>(work: () => Result): Result {
    this.joinTransaction();
    this.startChange.run();
    try {
      const result = work();
      this.endChange.run();
      return result;
    } catch (error) {
      this.undo(error);
      throw error;
    }
  }

  /** Calls back at once when nothing waits to be written, else after the shared write to disk, in the order of the calls. */
  whenSaved(listener: CommitListener): void {
    if (this.isCommitPlanned) this.waiting.push(listener);
    else listener();
  }

  /** The same as a promise. */
  saved(): Promise<void> {
    return new Promise((resolve, reject) => {
      this.whenSaved((failure) => (failure ? reject(failure) : resolve()));
    });
  }

  /** Tells whoever keeps copies of stored values in memory that they may be wrong now. */
  onRollback(listener: () => void): void {
    this.rollbackListeners.push(listener);
  }

  close(): void {
    this.save();
    // Leaves one complete file behind, also while prepared statements still hold on to the connection.
    this.connection.exec("PRAGMA wal_checkpoint(TRUNCATE)");
    this.connection.close();
  }

  private joinTransaction(): void {
    if (!this.connection.isTransaction) this.begin.run();
    if (this.isCommitPlanned) return;

    // Everything that arrived with the same turn of the event loop gets in before this runs.
    this.isCommitPlanned = true;
    setImmediate(() => this.save());
  }

  private save(): void {
    if (!this.isCommitPlanned) return;
    this.isCommitPlanned = false;

    try {
      if (this.connection.isTransaction) this.commit.run();
    } catch (error) {
      if (this.connection.isTransaction) this.connection.exec("ROLLBACK");
      this.handleLostTransaction(error);
      return;
    }
    this.tellWaiting();
  }

  private undo(reason: unknown): void {
    if (this.connection.isTransaction) {
      this.undoChange.run();
      this.endChange.run();
      for (const listener of this.rollbackListeners) listener();
    } else {
      // A full disk and the like make the database give up the whole transaction, earlier changes included.
      this.handleLostTransaction(reason);
    }
  }

  private handleLostTransaction(reason: unknown): void {
    for (const listener of this.rollbackListeners) listener();
    this.tellWaiting(new Error("The database could not write to disk", { cause: reason }));
  }

  private tellWaiting(failure?: Error): void {
    const listeners = this.waiting;
    this.waiting = [];
    for (const listener of listeners) listener(failure);
  }
}
