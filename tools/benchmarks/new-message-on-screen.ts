/** How long the open chat works from the notice of a new message until it is painted, in a short chat and a long one. */
import { existsSync } from "node:fs";

import { chromium, type Browser } from "@playwright/test";

import { serveChatPage } from "../serve-chat-page.ts";

const SYSTEM_BROWSER = "/usr/bin/chromium-headless-shell";
const WARM_UP_COUNT = 50;
const MESSAGE_COUNT = 200;
const LARGEST_DIFFERENCE_MS = 5;

const page = await serveChatPage();
const browser = await chromium.launch({
  executablePath: existsSync(SYSTEM_BROWSER) ? SYSTEM_BROWSER : undefined,
});
const short = await measure(browser, 20);
const long = await measure(browser, 5000);
await browser.close();
await page.close();

if (long - short > LARGEST_DIFFERENCE_MS) {
  console.error("New messages cost more in a long chat than in a short one.");
  process.exitCode = 1;
}

async function measure(browser: Browser, loadedCount: number): Promise<number> {
  const tab = await browser.newPage({ viewport: { width: 1280, height: 800 } });
  await tab.goto(`${page.address}?messages=${loadedCount}&page=${loadedCount}`);
  await tab.locator(".message-li").last().waitFor();
  await tab.waitForTimeout(1000);

  const times = await tab.evaluate(measureInPage, WARM_UP_COUNT + MESSAGE_COUNT);
  await tab.close();
  const sorted = times.slice(WARM_UP_COUNT).sort((first, second) => first - second);
  const median = sorted[Math.floor(sorted.length / 2)];
  const slow = sorted[Math.floor(sorted.length * 0.95)];
  console.info(
    `A new message with ${loadedCount} loaded: ${median.toFixed(1)} ms until painted,`,
    `${slow.toFixed(1)} ms at most for 95 of 100`,
  );
  return median;
}

/** Starts with a frame, so that the wait for the next one is not counted. */
async function measureInPage(count: number): Promise<number[]> {
  const painted = new MessageChannel();
  const times: number[] = [];
  for (let index = 0; index < count; index += 1) {
    await new Promise((resolve) => setTimeout(resolve, 10));
    const time = await new Promise<number>((resolve) => {
      requestAnimationFrame(() => {
        const startedAt = performance.now();
        painted.port1.onmessage = () => resolve(performance.now() - startedAt);
        window.chat.receive(`This is message ${index}`);
        painted.port2.postMessage(undefined);
      });
    });
    times.push(time);
  }
  return times;
}
