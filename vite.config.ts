import { existsSync } from "node:fs";
import { readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";
import { brotliCompress, constants, gzip } from "node:zlib";
import vue from "@vitejs/plugin-vue";
import { defineConfig } from "vite";

import project from "./package.json" with { type: "json" };
import { PAGE_FILES } from "./tools/page-files.ts";
import { runTimeModules } from "./tools/run-time-modules/build-plugin.ts";

/** Kept outside this file, which is loaded once for the page and once for the service. */
const BUILD_ID = (process.env.BUILD_ID ??= Date.now().toString(36));

/** Better compression takes seconds for scripts beyond this, which few pages load. */
const LARGE_SCRIPT_BYTES = 1_000_000;
const QUICK = { params: { [constants.BROTLI_PARAM_QUALITY]: 5 } };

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
        outDir: projectPath("dist/page"),
        emptyOutDir: true,
        rolldownOptions: { output: { codeSplitting: { groups: PAGE_FILES } } },
      },
    },
    service: {
      consumer: "server",
      build: {
        outDir: projectPath("dist/service"),
        emptyOutDir: true,
        copyPublicDir: false,
        target: "node20",
        rolldownOptions: {
          input: {
            index: projectPath("services/index.ts"),
            "media-thread": projectPath("services/media/forwarding/thread.ts"),
          },
        },
      },
    },
  },
  builder: {
    async buildApp(builder) {
      await keepPageBefore();
      const { client, service } = builder.environments;
      await Promise.all([builder.build(client), builder.build(service)]);
      await compressPage();
      await writeBuildRecord();
    },
  },
  server: {
    fs: { allow: [projectPath(".")] },
    proxy: { [SERVICE_PATHS]: { target: SERVICE_ADDRESS, ws: true } },
  },
});

/** Pages that are open go on with it until they reload. A build that was broken off is no use to them. */
async function keepPageBefore(): Promise<void> {
  const [page, pageBefore] = [projectPath("dist/page"), projectPath("dist/page-before")];
  if (!existsSync(`${page}/version.json`)) return;

  await rm(pageBefore, { recursive: true, force: true });
  await rename(page, pageBefore);
}

/**
 * Once and well, so that the service has no work with it. Browsers take the smaller form only from this machine and
 * over encrypted connections.
 */
async function compressPage(): Promise<void> {
  const folder = projectPath("dist/page/");
  const files = (await readdir(folder, { recursive: true })).filter((file) =>
    /\.(html|js|css|svg)$/.test(file),
  );
  const brotli = promisify(brotliCompress);
  const forms = {
    br: (content: Buffer) => brotli(content, content.length > LARGE_SCRIPT_BYTES ? QUICK : {}),
    gz: promisify(gzip),
  };
  await Promise.all(
    files.map(async (file) => {
      const content = await readFile(folder + file);
      for (const [extension, compress] of Object.entries(forms)) {
        await writeFile(`${folder}${file}.${extension}`, await compress(content));
      }
    }),
  );
}

/** Comes last: an open page that sees a new build ID reloads at once, and must find the new page complete. */
async function writeBuildRecord(): Promise<void> {
  const record = { buildId: BUILD_ID, version: project.version, builtAt: new Date().toISOString() };
  await writeFile(projectPath("dist/page/version.json"), JSON.stringify(record));
}

function projectPath(path: string): string {
  return fileURLToPath(new URL(path, import.meta.url));
}
