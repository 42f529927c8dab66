import { fileURLToPath } from "node:url";
import vue from "@vitejs/plugin-vue";
import { defineConfig } from "vite";

import { buildApp } from "./tools/build-app.ts";
import { makeBuildId } from "./tools/build-id.ts";
import { PAGE_FILES } from "./tools/page-files.ts";
import { runTimeModules } from "./tools/run-time-modules/build-plugin.ts";

/** Kept outside this file, which is loaded once for the page and once for the service. */
const BUILD_ID = (process.env.BUILD_ID ??= makeBuildId(projectPath(".")));

/** Where a build grows until it is complete. */
const UNFINISHED = projectPath("dist/unfinished");

/** What `npm run dev` leaves to the service beside it. */
const SERVICE_PATHS = "^/(api|binfo|files|im|info|test|v2|v3|v5)(/|\\?|$)";
const SERVICE_ADDRESS = `http://127.0.0.1:${process.env.PORT ?? 8787}`;

/** One build makes two things: the page in dist/page, and the service in dist/service. */
export default defineConfig({
  root: projectPath("src/app"),
  base: "./",
  plugins: [vue({ features: { optionsAPI: false } }), runTimeModules()],
  define: { "import.meta.env.BUILD_ID": JSON.stringify(BUILD_ID) },
  environments: {
    client: {
      build: {
        outDir: `${UNFINISHED}/page`,
        emptyOutDir: true,
        rolldownOptions: { output: { codeSplitting: { groups: PAGE_FILES } } },
      },
    },
    service: {
      consumer: "server",
      build: {
        outDir: `${UNFINISHED}/service`,
        emptyOutDir: true,
        copyPublicDir: false,
        target: "node20",
        rolldownOptions: {
          input: {
            index: projectPath("services/index.ts"),
            "media-thread": projectPath("services/media/forwarding/thread.ts"),
            "search-thread": projectPath("services/messaging/search/search-thread.ts"),
          },
        },
      },
    },
  },
  builder: {
    buildApp: (builder) =>
      buildApp(builder, { dist: projectPath("dist"), unfinished: UNFINISHED, buildId: BUILD_ID }),
  },
  server: {
    fs: { allow: [projectPath(".")] },
    proxy: { [SERVICE_PATHS]: { target: SERVICE_ADDRESS, ws: true } },
  },
});

function projectPath(path: string): string {
  return fileURLToPath(new URL(path, import.meta.url));
}
