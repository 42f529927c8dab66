/*
 * Checks which file answers a request for the page. The first test makes two small builds in a
 * temporary folder; the second reads the app's public folder by a relative path, so it depends on
 * where the tests are started.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import type { FilePart, WebRequest } from "../web/web-request.ts";
import { PageFiles } from "./page.ts";

/**
 * Answers the text of the file that the reply points to, or undefined if there is no reply.
 */
async function read(page: PageFiles, path: string): Promise<string | undefined> {
  const reply = await page.answer({ method: "GET", path, headers: {} } as WebRequest);
  return reply && (await readFile((reply.body as FilePart).file, "utf8"));
}

it("still has the parts of the build before for pages that are open", async () => {
  const parent = await mkdtemp(join(tmpdir(), "zorvik-page-"));
  const write = async (build: string, file: string) => {
    await mkdir(join(parent, build, "assets"), { recursive: true });
    await writeFile(join(parent, build, file), `${file} of ${build}`);
  };
  await write("page", "index.html");
  await write("page-before", "index.html");
  // PageFiles is given just "page" and has to find "page-before" next to it. Both have an
  // index.html, and that of "page" wins.
  await write("page-before", "assets/menu-1.js");

  const page = new PageFiles(join(parent, "page"));
  expect(await read(page, "/")).toBe("index.html of page");
  expect(await read(page, "/assets/menu-1.js")).toBe("assets/menu-1.js of page-before");
  expect(await read(page, "/assets/menu-2.js")).toBeUndefined();
  await rm(parent, { recursive: true });
});

it("explains errors of calls wherever they refer to", async () => {
  const page = new PageFiles("src/app/public");
  // Another language, page name or a bare folder leads to the same help.
  for (const path of ["en/index.html", "en/QVMR.html", "zh-cn/"]) {
    const help = await read(page, `/qvmr/webrtc/doc/${path}`);
    expect(help).toContain("5301 DEVICE_NOT_FOUND_ERROR");
  }
});
