/**
 * npm test: everything that must hold before a change lands. Its last line is the sum, above which stands each browser
 * test that needed more than one try: luck decides it, and it wants mending.
 */
import "./check-node.js";

import { readFile } from "node:fs/promises";

import { installBrowsers } from "./install-browsers.js";
import { installPackages } from "./install-packages.js";
import { run } from "./run.js";

await installPackages();

const results = await Promise.all([
  check("Types", run("vue-tsc --noEmit")),
  check("Lint", run("npm run --silent lint")),
  check("Format", run("oxfmt --check")),
  check("Build", run("vite build --logLevel warn")),
  check("Browsers for the tests", installBrowsers()),
  check("Unit tests", run("vitest run --reporter=default --reporter=json"), async () => {
    const report = await readReport("unit");
    return { passed: report.numPassedTests, failed: report.numFailedTests };
  }),
]);
/** @type {string[]} */
const triedAgain = [];
results.push(
  await check("Browser tests", run("playwright test"), async () => {
    const { stats, suites } = await readReport("browser");
    triedAgain.push(...nameTriedAgain(suites));
    return { passed: stats.expected + stats.flaky, failed: stats.unexpected };
  }),
);

const passed = results.reduce((sum, result) => sum + result.passed, 0);
const failed = results.reduce((sum, result) => sum + result.failed, 0);
for (const name of triedAgain) console.log(`Passed, but not at the first try: ${name}`);
console.log(`${passed} passed, ${failed} failed`);
process.exitCode = failed === 0 ? 0 : 1;

/**
 * Waits for a program and tells how it went. Whatever fails counts as at least one failure.
 *
 * @param {string} name
 * @param {ReturnType<typeof run>} running
 * @param {() => Promise<{ passed: number; failed: number }>} countTests
 */
async function check(name, running, countTests = async () => ({ passed: 0, failed: 0 })) {
  const { hasSucceeded, output } = await running;
  console.log(hasSucceeded ? `✓ ${name}` : `✗ ${name}\n${output}`);

  const { passed, failed } = await countTests();
  return { passed, failed: hasSucceeded ? 0 : Math.max(failed, 1) };
}

/**
 * @param {import("@playwright/test/reporter").JSONReportSuite[]} suites
 * @returns {string[]}
 */
function nameTriedAgain(suites) {
  return suites.flatMap(({ specs, suites: inner = [] }) => [
    ...specs
      .filter(({ tests }) => tests.some(({ status }) => status === "flaky"))
      .map(({ file, line, title }) => `tests/${file}:${line} ${title}`),
    ...nameTriedAgain(inner),
  ]);
}

/** @param {"unit" | "browser"} runner */
async function readReport(runner) {
  return JSON.parse(await readFile(`test-results/${runner}.json`, "utf8"));
}
