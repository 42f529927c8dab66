import { statSync } from "node:fs";
import { join } from "node:path";

import { run } from "./run.js";
import { takeTurn } from "./take-turn.js";

const TURN = join(import.meta.dirname, "../dist/installing");

/** Installs the packages when the lock file is newer than what was installed last. */
export async function installPackages() {
  if (isInstalled()) return;

  const endTurn = await takeTurn(TURN);
  try {
    // Another program may have done it meanwhile.
    if (isInstalled()) return;

    console.log("Installing packages …");
    // Many servers set NODE_ENV to "production", with which npm leaves out what builds the app.
    const { hasSucceeded, output } = await run("npm install --include=dev --no-audit --no-fund");
    if (!hasSucceeded) throw new Error(`The packages could not be installed.\n${output}`);
  } finally {
    endTurn();
  }
}

function isInstalled() {
  const installedAt = modifiedAt("../node_modules/.package-lock.json");
  return installedAt >= modifiedAt("../package-lock.json");
}

/** @param {string} path */
function modifiedAt(path) {
  return statSync(new URL(path, import.meta.url), { throwIfNoEntry: false })?.mtimeMs ?? 0;
}
