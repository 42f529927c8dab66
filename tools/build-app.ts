import { existsSync, mkdirSync } from "node:fs";
import { mkdir, readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { promisify } from "node:util";
import { brotliCompress, constants, gzip } from "node:zlib";
import type { ViteBuilder } from "vite";

import project from "../package.json" with { type: "json" };
import { lockFile } from "../services/file-lock.ts";

const RETRY_MS = 300;

/** Better compression takes seconds for scripts beyond this, which few pages load. */
const LARGE_SCRIPT_BYTES = 1_000_000;
const QUICK = { params: { [constants.BROTLI_PARAM_QUALITY]: 5 } };

/**
 * Makes "page" and "service" in the folder `dist`. Both are built in `unfinished` and take their places once they are
 * complete: services that run from there go on, and a build that is broken off leaves no trace.
 */
export async function buildApp(
  builder: ViteBuilder,
  { dist, unfinished, buildId }: { dist: string; unfinished: string; buildId: string },
): Promise<void> {
  const endTurn = await waitForTurn(dist);
  try {
    const { client, service } = builder.environments;
    await Promise.all([builder.build(client), builder.build(service)]);
    const page = join(unfinished, "page");
    await compressPage(page);
    await writeBuildRecord(page, buildId);

    // Pages that are open go on with the one before until they reload, which the same build doesn't make them do.
    const replaced = join(unfinished, "replaced");
    const isSame = (await readBuildId(join(dist, "page"))) === buildId;
    await replace(join(dist, "page"), page, join(isSame ? replaced : dist, "page-before"));
    await replace(join(dist, "service"), join(unfinished, "service"), join(replaced, "service"));
    await rm(unfinished, { recursive: true });
  } finally {
    endTurn();
  }
}

/** Only one build at a time writes into the folder. Answers how to let the next one begin. */
export async function waitForTurn(dist: string): Promise<() => void> {
  mkdirSync(dist, { recursive: true });
  for (let isWaiting = false; ; isWaiting = true) {
    try {
      return lockFile(join(dist, "build.lock"));
    } catch (error) {
      if ((error as { sqliteCodeName?: string }).sqliteCodeName !== "SQLITE_BUSY") throw error;
    }
    if (!isWaiting) console.log("Waiting for another build to end …");
    await setTimeout(RETRY_MS);
  }
}

async function replace(folder: string, successor: string, newPlace: string): Promise<void> {
  await rm(newPlace, { recursive: true, force: true });
  await mkdir(join(newPlace, ".."), { recursive: true });
  if (existsSync(folder)) await rename(folder, newPlace);
  await rename(successor, folder);
}

/**
 * Once and well, so that the service has no work with it. Browsers take the smaller form only from this machine and
 * over encrypted connections.
 */
async function compressPage(page: string): Promise<void> {
  const files = (await readdir(page, { recursive: true })).filter((file) =>
    /\.(html|js|css|svg)$/.test(file),
  );
  const brotli = promisify(brotliCompress);
  const forms = {
    br: (content: Buffer) => brotli(content, content.length > LARGE_SCRIPT_BYTES ? QUICK : {}),
    gz: promisify(gzip),
  };
  await Promise.all(
    files.map(async (file) => {
      const path = join(page, file);
      const content = await readFile(path);
      for (const [extension, compress] of Object.entries(forms)) {
        await writeFile(`${path}.${extension}`, await compress(content));
      }
    }),
  );
}

/** Open pages that see a new build ID here reload. */
async function writeBuildRecord(page: string, buildId: string): Promise<void> {
  const record = { buildId, version: project.version, builtAt: new Date().toISOString() };
  await writeFile(join(page, "version.json"), JSON.stringify(record));
}

async function readBuildId(page: string): Promise<unknown> {
  const path = join(page, "version.json");
  return existsSync(path) ? JSON.parse(await readFile(path, "utf8")).buildId : undefined;
}
