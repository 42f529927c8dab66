import { existsSync } from "node:fs";
import { defineConfig } from "@playwright/test";

const SYSTEM_BROWSER = "/usr/bin/chromium-headless-shell";

export default defineConfig({
  testDir: "tests",
  fullyParallel: true,
  forbidOnly: Boolean(process.env.CI),
  retries: 2,
  workers: "50%",
  // On a busy machine everything takes its time, and one that isn't busy needs none of this.
  timeout: 60_000,
  expect: { timeout: 20_000 },
  reporter: [["list"], ["json", { outputFile: "test-results/browser.json" }]],
  use: {
    viewport: { width: 1280, height: 800 },
    locale: "zh-CN",
    screenshot: "only-on-failure",
    // Tracing each test takes as much of the machine as the tests themselves.
    trace: "on-first-retry",
    launchOptions: {
      executablePath: existsSync(SYSTEM_BROWSER) ? SYSTEM_BROWSER : undefined,
      args: ["--use-fake-device-for-media-stream", "--use-fake-ui-for-media-stream"],
    },
  },
});
