import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build } from "vite";

import { test } from "./fixtures.ts";
import { LocalService } from "./service.ts";

/** The service shows a page of the tests, such as one that can only call, in place of the app. */
export function testWithPage(folderName: string) {
  return test.extend({
    service: [
      async ({}, use) => {
        const folder = await mkdtemp(join(tmpdir(), "zorvik-page-"));
        await build({
          configFile: join(import.meta.dirname, "small-page.config.ts"),
          root: join(import.meta.dirname, folderName),
          build: { outDir: folder },
        });
        const service = await LocalService.start({ PAGE_DIR: folder });
        await use(service);
        await service.stop();
        await rm(folder, { recursive: true });
      },
      { scope: "worker", timeout: 60_000 },
    ],
  });
}
