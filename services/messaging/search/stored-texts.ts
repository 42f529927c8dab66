import { IN_MEMORY, type Database, type Statement } from "../../database/database.ts";
import { KEEP_LITTLE, SideConnection } from "../../database/side-connection.ts";

interface StoredText {
  readonly position: number;
  readonly body: string;
}

/** The messages that searches compare. They lie far apart, and would drive out what the database keeps in memory. */
export class StoredTexts {
  private readonly readTexts: Statement<StoredText> | undefined;

  constructor(database: Database) {
    if (database.path === IN_MEMORY) return;

    const connection = new SideConnection(database.path, { isReadOnly: true });
    connection.execute(KEEP_LITTLE);
    this.readTexts = connection.prepare(
      "SELECT m.position, m.body FROM json_each(?) CROSS JOIN messages m ON m.position = value",
    );
    database.beforeClosing(async () => connection.close());
  }

  /** In the order of the positions. */
  read(positions: readonly number[]): StoredText[] {
    return this.readTexts?.all(JSON.stringify(positions)) ?? [];
  }
}
