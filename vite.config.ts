import { writeFile } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import vue from "@vitejs/plugin-vue";
import { defineConfig } from "vite";

import project from "./package.json" with { type: "json" };

const buildId = Date.now().toString(36);
const servicePort = process.env.PORT ?? "8787";
const serviceAddress = `http://127.0.0.1:${servicePort}`;

/** One build makes two things: the page in dist/page, and the service in dist/service. */
export default defineConfig({
  root: projectPath("src/app"),
  base: "./",
  plugins: [vue()],
  define: { "import.meta.env.BUILD_ID": JSON.stringify(buildId) },
  environments: {
    client: {
      build: { outDir: projectPath("dist/page"), emptyOutDir: true },
    },
    service: {
      consumer: "server",
      build: {
        outDir: projectPath("dist/service"),
        emptyOutDir: true,
        copyPublicDir: false,
        target: "node20",
        rolldownOptions: { input: projectPath("services/index.ts") },
      },
    },
  },
  builder: {
    async buildApp(builder) {
      const { client, service } = builder.environments;
      await Promise.all([builder.build(client), builder.build(service)]);
      await writeBuildRecord();
    },
  },
  server: {
    fs: { allow: [projectPath(".")] },
    proxy: { "/api": serviceAddress },
  },
});

/** Comes last: an open page that sees a new build ID reloads at once, and must find the new page complete. */
async function writeBuildRecord(): Promise<void> {
  const record = { buildId, version: project.version, builtAt: new Date().toISOString() };
  await writeFile(projectPath("dist/page/version.json"), JSON.stringify(record));
}

function projectPath(path: string): string {
  return fileURLToPath(new URL(path, import.meta.url));
}
