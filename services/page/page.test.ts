import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import type { WebRequest } from "../web/web-request.ts";
import { PageFiles } from "./page.ts";

it("still has the parts of the build before for pages that are open", async () => {
  const parent = await mkdtemp(join(tmpdir(), "zorvik-page-"));
  const write = async (build: string, file: string) => {
    await mkdir(join(parent, build, "assets"), { recursive: true });
    await writeFile(join(parent, build, file), `${file} of ${build}`);
  };
  await write("page", "index.html");
  await write("page-before", "index.html");
  await write("page-before", "assets/menu-1.js");

  const page = new PageFiles(join(parent, "page"));
  const read = async (path: string) => {
    const request = { method: "GET", path, headers: {} } as WebRequest;
    return String((await page.answer(request))?.body);
  };
  expect(await read("/")).toBe("index.html of page");
  expect(await read("/assets/menu-1.js")).toBe("assets/menu-1.js of page-before");
  expect(await read("/assets/menu-2.js")).toBe("undefined");
  await rm(parent, { recursive: true });
});

it("explains errors of calls wherever they refer to", async () => {
  const page = new PageFiles("src/app/public");
  for (const path of ["en/index.html", "en/QVMR.html", "zh-cn/"]) {
    const request = { method: "GET", path: `/qvmr/webrtc/doc/${path}`, headers: {} } as WebRequest;
    expect(String((await page.answer(request))?.body)).toContain("5301 DEVICE_NOT_FOUND_ERROR");
  }
});
