/*
 * Checks in a temporary project folder that a changed lock file is noticed by its content.
 */
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";

import { isInstalled, rememberInstalled } from "./install-packages.js";

it("wants new packages after an update from an archive that keeps the times of files", () => {
  const project = mkdtempSync(join(tmpdir(), "zorvik-packages-"));
  const lockFile = join(project, "package-lock.json");
  writeFileSync(lockFile, "old");
  expect(isInstalled(project)).toBe(false);

  // `rememberInstalled` writes its record in here and doesn't create the folder.
  mkdirSync(join(project, "node_modules"));
  rememberInstalled(project);
  expect(isInstalled(project)).toBe(true);

  writeFileSync(lockFile, "new");
  // Dated 1970, the changed file looks older than the record.
  utimesSync(lockFile, 0, 0);
  expect(isInstalled(project)).toBe(false);
  rmSync(project, { recursive: true });
});
