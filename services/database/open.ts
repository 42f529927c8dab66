import { existsSync, statSync } from "node:fs";
import { join } from "node:path";
import { hasSignatureKey } from "../accounts/user-signature.ts";
import { occupyDataFolder } from "../data-folder.ts";
import { StartProblem } from "../start-problem.ts";
import { Database, IN_MEMORY } from "./database.ts";
import { migrations } from "./migrations/index.ts";
import { keepPrivate } from "./private-file.ts";

const DATABASE_FILE = "zorvik.sqlite";

/** Opens the database of a data folder, which is then closed to other services, and brings its tables up to date. */
export function openDatabase(dataFolder: string): Database {
  const leaveFolder = occupyDataFolder(dataFolder);
  try {
    const path = join(dataFolder, DATABASE_FILE);
    refuseLostDatabase(path, dataFolder);
    keepPrivate(path);
    const database = migrate(new Database(path));
    database.onClosed(leaveFolder);
    return database;
  } catch (error) {
    leaveFolder();
    throw error;
  }
}

/** A database that is gone when it is closed. */
export function openDatabaseInMemory(): Database {
  return migrate(new Database(IN_MEMORY));
}

/** The key is made after the database. Opening an empty file also throws away its log, which may hold the rest. */
function refuseLostDatabase(path: string, dataFolder: string): void {
  const isEmpty = !existsSync(path) || statSync(path).size === 0;
  if (!isEmpty || !hasSignatureKey(dataFolder)) return;

  throw new StartProblem(
    `${path} is missing or empty, but there were accounts. ` +
      "Put a copy of the folder in its place, or move it away to begin anew.",
  );
}

function migrate(database: Database): Database {
  const { user_version: done } = database
    .prepare<{ user_version: number }>("PRAGMA user_version")
    .get()!;
  if (done > migrations.length) {
    throw new StartProblem(
      `The data folder comes from a newer version of the service (${done}, known up to ${migrations.length}). ` +
        "Update this one, or set DATA_DIR to another folder.",
    );
  }

  for (let version = done + 1; version <= migrations.length; version++) {
    database.execute(
      `BEGIN IMMEDIATE; ${migrations[version - 1]}; PRAGMA user_version = ${version}; COMMIT;`,
    );
  }
  return database;
}
