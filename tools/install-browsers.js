import { existsSync } from "node:fs";
import { setTimeout } from "node:timers/promises";

import { run } from "./run.js";

const PACKAGES = [
  "chromium-headless-shell",
  // Takes the codec of most other browsers' pictures from the library.
  "firefox-esr libavcodec-extra",
  // The engine of iPhones and Safari, which wants a screen.
  "webkit2gtk-driver xvfb",
  "fonts-noto-cjk fonts-noto-color-emoji",
].join(" ");
const LOCK_RETRY_MS = 3_000;
const LONGEST_LOCK_WAIT_MS = 15 * 60_000;

/**
 * Installs the browsers for the tests, with fonts for Chinese and emoji: from the system's packages where it has them,
 * else Chromium alone.
 */
export async function installBrowsers() {
  if (!existsSync("/usr/bin/apt-get")) return run("playwright install chromium-headless-shell");

  const present = await run(`dpkg --status ${PACKAGES}`);
  if (present.hasSucceeded) return present;

  const update = await aptGet("update");
  return update.hasSucceeded ? aptGet(`install --yes --no-install-recommends ${PACKAGES}`) : update;
}

/** @param {string} task */
async function aptGet(task) {
  const sudo = process.getuid?.() === 0 ? "" : "sudo ";
  const giveUpAt = Date.now() + LONGEST_LOCK_WAIT_MS;
  while (true) {
    const result = await run(`${sudo}DEBIAN_FRONTEND=noninteractive apt-get ${task}`);
    const isLocked = !result.hasSucceeded && result.output.includes("Could not get lock");
    if (!isLocked || Date.now() > giveUpAt) return result;

    await setTimeout(LOCK_RETRY_MS);
  }
}
