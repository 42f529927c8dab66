import { createHash } from "node:crypto";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";

import { run } from "./run.js";
import { takeTurn } from "./take-turn.js";

const PROJECT = join(import.meta.dirname, "..");
const TURN = join(PROJECT, "dist/installing");

/** Installs the packages when the lock file isn't the one for which they were installed last. */
export async function installPackages() {
  if (isInstalled(PROJECT)) return;

  const endTurn = await takeTurn(TURN);
  try {
    // Another program may have done it meanwhile.
    if (isInstalled(PROJECT)) return;

    console.log("Installing packages …");
    // Many servers set NODE_ENV to "production", with which npm leaves out what builds the app.
    const { hasSucceeded, output } = await run("npm install --include=dev --no-audit --no-fund");
    if (!hasSucceeded) throw new Error(`The packages could not be installed.\n${output}`);
    rememberInstalled(PROJECT);
  } finally {
    endTurn();
  }
}

/**
 * Times of files tell nothing: archives keep those of another machine.
 *
 * @param {string} project
 */
export function isInstalled(project) {
  const record = recordOf(project);
  return existsSync(record) && readFileSync(record, "utf8") === digestLockFile(project);
}

/** @param {string} project */
export function rememberInstalled(project) {
  writeFileSync(recordOf(project), digestLockFile(project));
}

/** @param {string} project */
function recordOf(project) {
  return join(project, "node_modules/.installed-lock-file");
}

/** @param {string} project */
function digestLockFile(project) {
  return createHash("sha256")
    .update(readFileSync(join(project, "package-lock.json")))
    .digest("hex");
}
