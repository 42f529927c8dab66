import { DatabaseSync } from "@photostructure/sqlite";
import type { Statement } from "./database.ts";

/** Others keep a file to themselves only for moments, such as when they open it after a crash. */
const MAX_WAIT_MS = 100;

/**
 * For searches, which read a few pages from all over a large file, and other ones each time. What they keep is worth
 * nothing as soon as somebody writes the file, and to get new memory takes longer than to read a page.
 */
export const KEEP_LITTLE = "PRAGMA cache_size = 64";

/** For who reads the database from another thread, or keeps a file of its own that can be made anew. */
export class SideConnection {
  private readonly connection: InstanceType<typeof DatabaseSync>;

  constructor(
    path: string,
    private readonly settings: { readonly isReadOnly: boolean },
  ) {
    const { isReadOnly } = settings;
    this.connection = new DatabaseSync(path, { readOnly: isReadOnly, timeout: MAX_WAIT_MS });
  }

  prepare<Row = unknown>(sql: string): Statement<Row> {
    return this.connection.prepare(sql) as Statement<Row>;
  }

  execute(sql: string): void {
    this.connection.exec(sql);
  }

  /** Reads all of it from one state of the file. */
  read<Result>(work: () => Result): Result {
    this.connection.exec("BEGIN");
    try {
      return work();
    } finally {
      // A damaged file may have been closed meanwhile.
      if (this.connection.isOpen && this.connection.isTransaction) this.connection.exec("COMMIT");
    }
  }

  /** Does all of a change or nothing of it. */
  change(work: () => void): void {
    this.connection.exec("BEGIN IMMEDIATE");
    try {
      work();
      this.connection.exec("COMMIT");
    } catch (error) {
      // A full disk and the like have undone it already.
      if (this.connection.isTransaction) this.connection.exec("ROLLBACK");
      throw error;
    }
  }

  /** Leaves one complete file behind, also while prepared statements still hold on to the connection. */
  close(): void {
    try {
      if (!this.settings.isReadOnly) this.connection.exec("PRAGMA wal_checkpoint(TRUNCATE)");
    } catch {
      // A full disk has no room for it, and a damaged file may be beyond it. The log stays for the next start.
    }
    this.connection.close();
  }
}
