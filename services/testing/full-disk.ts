import { execFileSync } from "node:child_process";

/** Only Linux lets a program that runs be told how large its files may be. */
export const canFillDisk = process.platform === "linux";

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
  execFileSync("prlimit", [`--pid=${process.pid}`, `--fsize=${size}:`]);
}
