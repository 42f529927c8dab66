import type { Database, Statement } from "../../database/database.ts";
import { EVERYWHERE, piecesOf } from "./word-pieces.ts";

const NAMES_AT_ONCE = 500;

interface NameTables {
  /** The index, the list of what is not in it yet, and the number that both go by. */
  readonly words: string;
  readonly changes: string;
  readonly key: string;
  /** Where the names stand, and what people look for of a row. */
  readonly table: string;
  readonly text: string;
}

/** Takes new and changed names of people or groups into their index. */
export class NameIndex {
  private readonly readChanged: Statement<{ id: number; text: string }>;
  private readonly write: Statement;
  private readonly forget: Statement;

  constructor(database: Database, { words, changes, key, table, text }: NameTables) {
    this.readChanged = database.prepare(
      `SELECT c.${key} AS id, ${text} AS text FROM ${changes} c JOIN ${table} USING (${key})
       WHERE c.${key} > 0 ORDER BY c.${key} LIMIT ${NAMES_AT_ONCE}`,
    );
    this.write = database.prepare(`INSERT OR REPLACE INTO ${words} (rowid, pieces) VALUES (?, ?)`);
    this.forget = database.prepare(`DELETE FROM ${changes} WHERE ${key} <= ?`);
  }

  /** Call it within a change. */
  update(): void {
    const changed = this.readChanged.all();
    for (const { id, text } of changed) this.write.run(id, piecesOf(EVERYWHERE, text));
    const last = changed.at(-1);
    if (last) this.forget.run(last.id);
  }
}
