import { mkdirSync, readdirSync, statSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";

const SIGN_OF_LIFE_MS = 500;
/** Whoever was silent for so long was killed. */
const LONGEST_SILENCE_MS = 10_000;

/**
 * Lets programs that name the same folder do something one after the other, and answers how to end one's turn. Needs no
 * package. Each turn is a file with the next number, which only one program can make; while it lasts the file stays new.
 *
 * @param {string} folder
 * @returns {Promise<() => void>}
 */
export async function takeTurn(folder) {
  mkdirSync(folder, { recursive: true });
  for (let isWaiting = false; ; isWaiting = true) {
    const latest = Math.max(0, ...readdirSync(folder).map(Number));
    if (!isLasting(join(folder, String(latest)))) {
      const file = join(folder, String(latest + 1));
      if (make(file)) return keepNew(file);
    }
    if (!isWaiting) console.log("Waiting for another installation to end …");
    await setTimeout(SIGN_OF_LIFE_MS);
  }
}

/** @param {string} file */
function isLasting(file) {
  const changedAt = statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0;
  return Date.now() - changedAt < LONGEST_SILENCE_MS;
}

/** @param {string} file */
function make(file) {
  try {
    writeFileSync(file, "", { flag: "wx" });
    return true;
  } catch (error) {
    if (/** @type {NodeJS.ErrnoException} */ (error).code === "EEXIST") return false;
    throw error;
  }
}

/** @param {string} file */
function keepNew(file) {
  const signs = setInterval(() => utimesSync(file, new Date(), new Date()), SIGN_OF_LIFE_MS);
  return () => {
    clearInterval(signs);
    utimesSync(file, 0, 0);
  };
}
