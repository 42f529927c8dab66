import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";

/** Only Linux has it: it tells a program that runs how large its files may be. */
const LIMITER = "/usr/bin/prlimit";
export const canFillDisk = existsSync(LIMITER);

/** Meanwhile the system refuses all that this process writes to files, as on a full disk. */
export async function withFullDisk<Result>(work: () => Promise<Result>): Promise<Result> {
  limitFiles("0");
  try {
    return await work();
  } finally {
    limitFiles("unlimited");
  }
}

function limitFiles(size: string): void {
  execFileSync(LIMITER, [`--pid=${process.pid}`, `--fsize=${size}:`]);
}
