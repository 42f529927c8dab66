import { defineConfig } from "vite";

import { runTimeModules } from "../tools/run-time-modules/build-plugin.ts";

/** Builds a page of the tests. Callers say which, and where to. */
export default defineConfig({
  logLevel: "error",
  plugins: [runTimeModules()],
});
