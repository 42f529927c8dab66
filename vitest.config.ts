import vue from "@vitejs/plugin-vue";
import { defineConfig } from "vitest/config";

import { runTimeModules } from "./tools/run-time-modules/build-plugin.ts";

export default defineConfig({
  plugins: [vue(), runTimeModules()],
  test: {
    include: ["src/**/*.test.ts", "services/**/*.test.ts", "tools/**/*.test.ts"],
    outputFile: { json: "test-results/unit.json" },
    setupFiles: "tools/browser-globals.ts",
    silent: "passed-only",
    // Several people who enter a service each load the whole client, and all tests do so at the same time.
    hookTimeout: 30_000,
    testTimeout: 20_000,
    restoreMocks: true,
    unstubGlobals: true,
  },
});
