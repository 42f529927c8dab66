/*
 * Runs the check in a process of its own for each version, as it may exit, and compares status and
 * error output.
 */
import { spawnSync } from "node:child_process";
import { expect, it } from "vitest";

it.each([
  ["18.20.4", false],
  ["20.10.0", false],
  ["20.20.0", true],
  ["21.7.3", false],
  ["22.11.0", false],
  ["22.12.0", true],
  ["24.0.0", true],
])("lets Node %s run the tools: %s", (node, isNewEnough) => {
  // Runs before the check and makes this Node pass for another version.
  const pretence = `Object.defineProperty(process, "versions", { value: { node: "${node}" } })`;
  const { status, stderr } = spawnSync(process.execPath, [
    "--import",
    `data:text/javascript,${encodeURIComponent(pretence)}`,
    "tools/check-node.js",
  ]);
  expect(status).toBe(isNewEnough ? 0 : 1);
  expect(String(stderr)).toBe(
    isNewEnough ? "" : `Zorvik needs Node 20.20, 22.12 or newer, but this is ${node}.\n`,
  );
});
