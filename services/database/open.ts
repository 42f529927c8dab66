import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { Database, IN_MEMORY } from "./database.ts";
import { migrations } from "./migrations/index.ts";

const DATABASE_FILE = "zorvik.sqlite";

/** Opens the database of a data folder and brings its tables up to date. */
export function openDatabase(dataFolder: string): Database {
  mkdirSync(dataFolder, { recursive: true, mode: 0o700 });
  return migrate(new Database(join(dataFolder, DATABASE_FILE)));
}

/** A database that is gone when it is closed. */
export function openDatabaseInMemory(): Database {
  return migrate(new Database(IN_MEMORY));
}

function migrate(database: Database): Database {
  const { user_version: done } = database
    .prepare<{ user_version: number }>("PRAGMA user_version")
    .get()!;
  if (done > migrations.length) {
    throw new Error(
      `The data folder comes from a newer version of the service (${done}, known up to ${migrations.length})`,
    );
  }

  for (let version = done + 1; version <= migrations.length; version++) {
    database.execute(
      `BEGIN IMMEDIATE; ${migrations[version - 1]}; PRAGMA user_version = ${version}; COMMIT;`,
    );
  }
  return database;
}
