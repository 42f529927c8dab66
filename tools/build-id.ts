import { createHash } from "node:crypto";
import { readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";

/** What the page is made from. */
const SOURCES = [
  "src",
  "tools/run-time-modules",
  "tools/page-files.ts",
  "vite.config.ts",
  "package-lock.json",
];

/** Names a build by its sources: open pages stay as they are when the same page is only built again. */
export function makeBuildId(project: string): string {
  const hash = createHash("sha256");
  for (const path of SOURCES.flatMap((source) => listFiles(join(project, source)))) {
    hash.update(path.slice(project.length)).update(readFileSync(path));
  }
  return hash.digest("hex").slice(0, 12);
}

function listFiles(path: string): string[] {
  if (statSync(path).isFile()) return [path];

  const files = readdirSync(path, { recursive: true, withFileTypes: true });
  return files
    .filter((file) => file.isFile())
    .map((file) => join(file.parentPath, file.name))
    .toSorted();
}
