/*
 * Turns an error met while starting into a sentence for whoever starts the service. A table leads
 * from a code to a function of the settings, so that the text can name the port, address or folder
 * at stake and the variable to change. Codes that call for the same advice share one of the
 * functions at the end, which the table can name before they appear because function declarations
 * are hoisted.
 */
import type { Settings } from "./settings.ts";

/** Keeps the service from starting. The text says what is wrong and what to do, for whoever starts it. */
export class StartProblem extends Error {}

/** What the system and the database name by a code. */
const TEXTS = new Map<string | undefined, (settings: Settings) => string>([
  [
    "listen EADDRINUSE",
    ({ port }) =>
      `Port ${port} is taken. End the program that uses it, or set PORT to another one.`,
  ],
  [
    "listen EACCES",
    ({ port }) => `This user may not open port ${port}. Set PORT to a number above 1023.`,
  ],
  ["listen EADDRNOTAVAIL", unknownHost],
  ["ENOTFOUND", unknownHost],
  ["EAI_AGAIN", unknownHost],
  [
    "bind EADDRINUSE",
    ({ mediaPorts }) =>
      `Sound and picture can't have port ${mediaPorts.join(" and ")}. End the program that uses it, or set MEDIA_PORT to another one.`,
  ],
  [
    "bind EACCES",
    ({ mediaPorts }) =>
      `This user may not open port ${mediaPorts.join(" and ")}. Set MEDIA_PORT to a number above 1023.`,
  ],
  ["bind EADDRNOTAVAIL", unknownMediaHost],
  ["bind EINVAL", unknownMediaHost],
  [
    "SQLITE_BUSY",
    ({ dataFolder }) =>
      `Another service uses ${dataFolder}. End that one, or set DATA_DIR to another folder.`,
  ],
  ["ENOSPC", fullDisk],
  ["SQLITE_FULL", fullDisk],
  [
    "SQLITE_IOERR",
    ({ dataFolder }) =>
      `The disk that holds ${dataFolder} fails or is full. Free some space, or set DATA_DIR to another folder.`,
  ],
  ["EACCES", lockedFolder],
  ["EPERM", lockedFolder],
  ["EROFS", lockedFolder],
  ["ENOTDIR", lockedFolder],
  ["EEXIST", lockedFolder],
  ["SQLITE_CANTOPEN", lockedFolder],
  ["SQLITE_READONLY", lockedFolder],
  ["SQLITE_NOTADB", damagedDatabase],
  ["SQLITE_CORRUPT", damagedDatabase],
]);

/** Puts an error of the system or the database into words. One that nobody has foreseen stays as it is. */
export function toStartProblem(error: unknown, settings: Settings): unknown {
  // Walks from the outermost error down its chain of causes, since a wrapper may carry no known
  // code itself. The first match wins, and a cause that isn't an Error ends the walk.
  for (let reason = error; reason instanceof Error; reason = reason.cause) {
    const { code, syscall, sqliteCodeName } = reason as NodeJS.ErrnoException & {
      readonly sqliteCodeName?: string;
    };
    // The system call is tried first, as one code can concern different ports: "listen EADDRINUSE"
    // speaks of PORT, "bind EADDRINUSE" of MEDIA_PORT. "write ENOSPC" isn't in the table, so
    // "ENOSPC" alone is looked up next. The database's own name goes before the plain code.
    const text = TEXTS.get(`${syscall} ${code}`) ?? TEXTS.get(sqliteCodeName ?? code);
    // The outermost error becomes the cause, so the whole chain is kept and not just the reason
    // that matched.
    if (text) return new StartProblem(text(settings), { cause: error });
  }
  return error;
}

function unknownHost({ host }: Settings): string {
  return `This machine has no address ${host}. Set HOST to one that it has.`;
}

function unknownMediaHost({ mediaHost }: Settings): string {
  return `Sound and picture can't have the address ${mediaHost}. Set MEDIA_HOST to an IPv4 address of this machine, or to 0.0.0.0 for all.`;
}

function fullDisk({ dataFolder }: Settings): string {
  return `The disk that holds ${dataFolder} is full. Free some space, or set DATA_DIR to another folder.`;
}

function lockedFolder({ dataFolder }: Settings): string {
  return `This user can't write to ${dataFolder}. Allow it, or set DATA_DIR to another folder.`;
}

function damagedDatabase({ dataFolder }: Settings): string {
  return `The database in ${dataFolder} is damaged. Put a copy of the folder in its place, or move it away to begin anew.`;
}
