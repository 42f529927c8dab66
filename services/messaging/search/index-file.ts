import { existsSync } from "node:fs";
import { keepPrivate } from "../../database/private-file.ts";
import { SideConnection } from "../../database/side-connection.ts";

/** Rises whenever texts are cut or marked in another way. An index from before is then made anew. */
const VERSION = 2;

/**
 * A row of the words is a message by its position, in pieces of two or three letters (word-pieces.ts). Only whether a
 * piece is in a message is kept, neither where nor the text itself.
 */
const TABLES = `
  CREATE VIRTUAL TABLE words USING fts5 (
    pieces, content = '', contentless_delete = 1, detail = none, tokenize = "ascii tokenchars '_'"
  );
  CREATE TABLE progress (
    id INTEGER PRIMARY KEY CHECK (id = 1),
    after INTEGER NOT NULL, up_to INTEGER NOT NULL, change INTEGER NOT NULL
  );
  PRAGMA user_version = ${VERSION};`;

/**
 * Each step adds a part, and parts are merged when there are so many of one size. With fewer, the whole index would be
 * written anew every few messages.
 */
const MERGE_SETTINGS = `INSERT INTO words (words, rank) VALUES ('automerge', 8), ('usermerge', 4)`;

const DAMAGE = /^SQLITE_(CONSTRAINT|CORRUPT|ERROR|NOTADB)/;

/** What the index knows: the messages between two positions, as they were after a numbered change. */
export interface Progress {
  readonly after: number;
  readonly upTo: number;
  readonly change: number;
}

export const READ_PROGRESS = "SELECT after, up_to AS upTo, change FROM progress";

export function indexPathOf(databasePath: string): string {
  return databasePath.replace(/(\.\w+)?$/, "-search$1");
}

/** For the only one who writes it. Throws when what is there can't be used. */
export function openIndex(path: string): SideConnection {
  const isNew = !existsSync(path);
  keepPrivate(path);
  const index = new SideConnection(path, { isReadOnly: false });
  try {
    index.execute("PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL");
    if (isNew) index.change(() => index.execute(TABLES));
    const { user_version: version } = index
      .prepare<{ user_version: number }>("PRAGMA user_version")
      .get()!;
    if (version !== VERSION) throw new UnusableIndex(`It has version ${version}`);
    index.execute(MERGE_SETTINGS);
    return index;
  } catch (error) {
    index.close();
    throw error;
  }
}

/** It has to be made anew. */
export class UnusableIndex extends Error {}

export function isDamage(error: unknown): boolean {
  const { sqliteCodeName } = error as { readonly sqliteCodeName?: string };
  return error instanceof UnusableIndex || DAMAGE.test(sqliteCodeName ?? "");
}
