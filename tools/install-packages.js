import { statSync } from "node:fs";

import { run } from "./run.js";

/** Installs the packages when the lock file is newer than what was installed last. */
export async function installPackages() {
  const installedAt = modifiedAt("../node_modules/.package-lock.json");
  if (installedAt >= modifiedAt("../package-lock.json")) return;

  console.log("Installing packages …");
  const { hasSucceeded, output } = await run("npm install --no-audit --no-fund");
  if (!hasSucceeded) throw new Error(`The packages could not be installed.\n${output}`);
}

/** @param {string} path */
function modifiedAt(path) {
  return statSync(new URL(path, import.meta.url), { throwIfNoEntry: false })?.mtimeMs ?? 0;
}
