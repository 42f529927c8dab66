/** How soon the room behind somebody is hidden, and how long the page works on each frame from then on. */
import { existsSync } from "node:fs";
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";

import { chromium } from "@playwright/test";
import { build } from "vite";

import type { CallPage } from "../../tests/call-page/call-page.ts";
import { LocalService } from "../../tests/service.ts";

/**
 * Exists only in the page. Functions given to page.evaluate are sent there as text, so they can
 * use it but nothing else from this module.
 */
declare const callPage: CallPage;

const SYSTEM_BROWSER = "/usr/bin/chromium-headless-shell";
const MEASURE_MS = 5000;
const PLUGIN = "VirtualBackground";

const folder = await mkdtemp(join(tmpdir(), "zorvik-background-"));
const pageFolder = join(folder, "page");
await build({
  configFile: resolve("tests/small-page.config.ts"),
  root: resolve("tests/call-page"),
  build: { outDir: pageFolder },
});
const portrait = await readFile("tests/portrait.jpg");
const cameraFile = join(folder, "portrait.mjpeg");
// Motion JPEG is a row of JPEG pictures, so the portrait twice makes a video of somebody who keeps
// still.
await writeFile(cameraFile, Buffer.concat([portrait, portrait]));

const service = await LocalService.start({ PAGE_DIR: pageFolder });
/**
 * Without the system's browser, undefined lets Playwright start its own.
 */
const browser = await chromium.launch({
  executablePath: existsSync(SYSTEM_BROWSER) ? SYSTEM_BROWSER : undefined,
  args: [
    "--use-fake-ui-for-media-stream",
    "--use-fake-device-for-media-stream",
    `--use-file-for-fake-video-capture=${cameraFile}`,
  ],
});
const page = await browser.newPage();
await page.goto(service.address);
await page.evaluate(() => callPage.client.startLocalVideo());

console.log(`The room is hidden ${await start("blur")} ms after the first wish, loading included`);
for (const type of ["blur", "color"]) {
  // The plugin still runs from the start before, so it has to stop before its next start can be
  // timed.
  await page.evaluate((name) => callPage.client.stopPlugin(name), PLUGIN);
  const startMs = await start(type);
  const times = (await page.evaluate(measureFrames, MEASURE_MS)).sort((one, other) => one - other);
  // Of 150 sorted times these are the ones at index 75 and 142.
  const [median, slow] = [0.5, 0.95].map((share) => times[Math.floor(times.length * share)]);
  console.log(
    `"${type}": hidden after ${startMs} ms; then ${median.toFixed(1)} ms a frame of 640 × 480,`,
    `${slow.toFixed(1)} ms at most for 95 of 100; ${Math.round((times.length / MEASURE_MS) * 1000)} frames a second`,
  );
}
await browser.close();
await service.stop();
await rm(folder, { recursive: true });

function start(type: string): Promise<number> {
  return page.evaluate(
    async ([name, wanted]) => {
      // Timed inside the page, so that the way between Node and the browser doesn't count.
      const startedAt = performance.now();
      await callPage.client.startPlugin(name, { type: wanted });
      return Math.round(performance.now() - startedAt);
    },
    [PLUGIN, type] as const,
  );
}

/** Frames are drawn as soon as the camera's video tells of them. */
async function measureFrames(durationMs: number): Promise<number[]> {
  const times: number[] = [];
  const { prototype } = HTMLVideoElement;
  const request = prototype.requestVideoFrameCallback;
  // Wraps each handler that is registered from now on, also when a handler asks for the next
  // frame. Only the time until it returns counts, not work it leaves for later.
  prototype.requestVideoFrameCallback = function (handleFrame) {
    return request.call(this, (...details) => {
      const startedAt = performance.now();
      handleFrame(...details);
      times.push(performance.now() - startedAt);
    });
  };
  await new Promise((done) => setTimeout(done, durationMs));
  // Without this, the next measurement would wrap the wrapper.
  prototype.requestVideoFrameCallback = request;
  return times;
}
