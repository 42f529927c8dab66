import { chmodSync, existsSync, writeFileSync } from "node:fs";

/** Only this user can read it, also in a folder that is open to others. New files beside it get the same rights. */
export function keepPrivate(path: string): void {
  writeFileSync(path, "", { flag: "a", mode: 0o600 });
  for (const file of [path, `${path}-wal`, `${path}-shm`]) {
    if (existsSync(file)) chmodSync(file, 0o600);
  }
}
