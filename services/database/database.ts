import { DatabaseSync } from "@photostructure/sqlite";
import { LogFile, tell, type SaveListener } from "./log-file.ts";
import { LogThread } from "./log-thread.ts";
import { setImmediate, setTimeout } from "../unattended.ts";

export const IN_MEMORY = ":memory:";

/** A thread of its own empties the log. When it can't keep up, the log is emptied at this many pages in any case. */
const MAX_LOG_PAGES = 16_000;

/** How long a change may wait that nobody waits for. */
const LATER_DELAY_MS = 1000;

export type SqlValue = string | number | null | Uint8Array;

/** A prepared statement; values are always bound, never part of the text. */
export interface Statement<Row = unknown> {
  run(...values: SqlValue[]): { changes: number; lastInsertRowid: number | bigint };
  get(...values: SqlValue[]): Row | undefined;
  all(...values: SqlValue[]): Row[];
  /** Reads row by row, for whoever stops before the end. */
  iterate(...values: SqlValue[]): Iterable<Row>;
}

/** A full disk and the like have undone all that had joined the transaction, whoever it came from. */
export class LostTransaction extends Error {}

/**
 * The one connection to the database file. Changes that arrive together share one transaction, and transactions share
 * one wait for the disk, during which the next ones go on. `whenSaved` tells when all is safe: nothing may leave the
 * service before that.
 */
export class Database {
  private readonly connection: InstanceType<typeof DatabaseSync>;
  private readonly begin: Statement;
  private readonly commit: Statement;
  private readonly startChange: Statement;
  private readonly endChange: Statement;
  private readonly undoChange: Statement;
  private readonly countChanges: Statement<{ count: number }>;

  /** Who waits for the open transaction. */
  private waiting: SaveListener[] = [];
  /** How many rows had been written by the last commit. */
  private committedRows = 0;
  private isClosing = false;
  private closeListener = () => {};
  private readonly companions: (() => Promise<unknown>)[] = [];

  private tableListenerCount = 0;
  private readonly rollbackListeners: (() => void)[] = [];
  private laterChanges: (() => void)[] = [];
  private laterTimer: NodeJS.Timeout | undefined;
  private isCommitPlanned = false;
  private readonly logFile: LogFile | undefined;
  private readonly logThread: LogThread | undefined;

  constructor(readonly path: string) {
    this.connection = new DatabaseSync(path);
    // With "normal", a commit doesn't wait for the disk. This class does, without standing still meanwhile.
    this.connection.exec(`
      PRAGMA journal_mode = WAL;
      PRAGMA synchronous = NORMAL;
      PRAGMA temp_store = MEMORY;
      PRAGMA cache_size = -65536;
      PRAGMA foreign_keys = ON;
      PRAGMA wal_autocheckpoint = ${MAX_LOG_PAGES};
    `);
    this.begin = this.prepare("BEGIN IMMEDIATE");
    this.commit = this.prepare("COMMIT");
    this.startChange = this.prepare("SAVEPOINT change");
    this.endChange = this.prepare("RELEASE change");
    this.undoChange = this.prepare("ROLLBACK TO change");
    this.countChanges = this.prepare("SELECT total_changes() AS count");
    if (path === IN_MEMORY) return;

    // The first transaction makes the log. Later there may be so many sockets that no file can be opened any more.
    this.begin.run();
    this.commit.run();
    this.logFile = new LogFile(`${path}-wal`);
    this.logThread = new LogThread(path);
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

  /**
   * The same for work that changes all with a single statement, which undoes itself when it fails. To mark where the
   * change begins would take as long as a message does.
   */
  changeAtOnce<Result>(work: () => Result): Result {
    this.joinTransaction();
    try {
      return work();
    } catch (error) {
      if (!this.connection.isTransaction) this.handleLostTransaction(error);
      throw error;
    }
  }

  /** Does a change together with others, soon. Only for what may be missing after a crash. */
  changeLater(work: () => void): void {
    if (this.isClosing) return;

    this.laterChanges.push(work);
    this.laterTimer ??= setTimeout(() => this.doLaterChanges(), LATER_DELAY_MS).unref();
  }

  /** Does now what was put off. */
  doLaterChanges(): void {
    clearTimeout(this.laterTimer);
    this.laterTimer = undefined;
    const changes = this.laterChanges;
    if (changes.length === 0) return;

    this.laterChanges = [];
    try {
      this.change(() => {
        for (const work of changes) work();
      });
    } catch (error) {
      console.error("Changes that had time are lost:", error);
    }
  }

  /** Grows with each row that is written. */
  get writtenRows(): number {
    return this.countChanges.get()!.count;
  }

  /** Calls back when everything so far is on disk, in the order of the calls; at once when that is so already. */
  whenSaved(listener: SaveListener): void {
    if (this.isCommitPlanned) this.waiting.push(listener);
    else if (this.logFile) this.logFile.whenSaved(listener);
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

  /**
   * The same when one of the tables changes, whichever statement does it. The listener hears it amid the statement and
   * must not use the database.
   */
  onTablesChanged(tables: readonly string[], listener: () => void): void {
    const name = `tell_${++this.tableListenerCount}`;
    this.connection.function(name, () => {
      listener();
      return null;
    });
    for (const table of tables) {
      for (const event of ["INSERT", "UPDATE", "DELETE"]) {
        // Belongs to this connection: the file knows nothing of it.
        this.execute(
          `CREATE TEMP TRIGGER ${name}_${event}_${table} AFTER ${event} ON main.${table} BEGIN SELECT ${name}(); END`,
        );
      }
    }
  }

  /** Whether it still takes changes. */
  get isOpen(): boolean {
    return !this.isClosing;
  }

  /** Calls back when the file is left complete and nobody here uses it any more. */
  onClosed(listener: () => void): void {
    this.closeListener = listener;
  }

  /** Ends what else works with the file before that is closed. */
  beforeClosing(end: () => Promise<unknown>): void {
    this.companions.push(end);
  }

  async close(): Promise<void> {
    this.doLaterChanges();
    this.commitChanges();
    // Requests under way go on meanwhile. What they began now would be neither finished nor undone.
    this.isClosing = true;
    await this.saved();
    await Promise.all(this.companions.map((end) => end()));
    await this.logThread?.stop();
    this.emptyLog();
    this.connection.close();
    this.logFile?.close();
    this.closeListener();
  }

  /** Leaves one complete file behind, also while prepared statements still hold on to the connection. */
  private emptyLog(): void {
    try {
      this.connection.exec("PRAGMA wal_checkpoint(TRUNCATE)");
    } catch (error) {
      // A full disk has no room for a second copy. Nothing is lost: the next start reads the log.
      console.error("The log of the database stays beside it:", String(error));
    }
  }

  private joinTransaction(): void {
    if (this.isClosing) throw new Error("The database is closing and takes no more changes");
    if (!this.connection.isTransaction) this.begin.run();
    if (this.isCommitPlanned) return;

    // Everything that arrived with the same turn of the event loop gets in before this runs.
    this.isCommitPlanned = true;
    setImmediate(() => this.commitChanges());
  }

  /** Happens by itself. Whoever can't wait calls it before the changes of others join, which may fail. */
  commitChanges(): void {
    if (!this.isCommitPlanned) return;
    this.isCommitPlanned = false;

    try {
      if (this.connection.isTransaction) this.commit.run();
    } catch (error) {
      if (this.connection.isTransaction) this.connection.exec("ROLLBACK");
      this.handleLostTransaction(error);
      return;
    }
    const listeners = this.waiting.splice(0);
    if (!this.logFile) {
      tell(listeners);
    } else if (this.hasChanged()) {
      this.logFile.save(listeners);
    } else {
      // They have only read, perhaps what is still on its way to the disk.
      for (const listener of listeners) this.logFile.whenSaved(listener);
    }
  }

  private hasChanged(): boolean {
    const before = this.committedRows;
    this.committedRows = this.writtenRows;
    return this.committedRows !== before;
  }

  private undo(reason: unknown): void {
    if (this.connection.isTransaction) {
      // Most have only read something before they were refused.
      const isUndone = this.writtenRows !== this.committedRows;
      this.undoChange.run();
      this.endChange.run();
      if (isUndone) for (const listener of this.rollbackListeners) listener();
    } else {
      // A full disk and the like make the database give up the whole transaction, earlier changes included.
      this.handleLostTransaction(reason);
    }
  }

  private handleLostTransaction(reason: unknown): void {
    for (const listener of this.rollbackListeners) listener();
    tell(
      this.waiting.splice(0),
      new LostTransaction("The changes were not written", { cause: reason }),
    );
  }
}
