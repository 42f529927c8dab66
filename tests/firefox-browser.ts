import { existsSync } from "node:fs";
import { type Browser, launch, type Page } from "puppeteer-core";

import { type Session, SESSION_STORAGE_KEY } from "./fixtures.ts";

const PROGRAM = "/usr/bin/firefox-esr";
/** Only Debian's packages bring one. */
export const hasFirefox = existsSync(PROGRAM);
/** What its microphone hears. */
export const FIREFOX_TONE = 2000;

const PREFERENCES = {
  "intl.accept_languages": "zh-CN",
  "media.navigator.permission.disabled": true,
  // A camera that shows changing colours, a microphone that hears a tone, and loudspeakers that need no sound card.
  "media.navigator.streams.fake": true,
  "media.navigator.audio.fake_frequency": FIREFOX_TONE,
  "media.cubeb.force_mock_context": true,
  "media.autoplay.default": 0,
  "media.autoplay.blocking_policy": 0,
};

export function launchFirefox(): Promise<Browser> {
  return launch({ browser: "firefox", executablePath: PROGRAM, extraPrefsFirefox: PREFERENCES });
}

/** A page whose next one is somebody's who is logged in. The script runs before everything else in each of them. */
export async function openInFirefox(
  firefox: Browser,
  address: string,
  session: Session,
  initScript?: () => void,
): Promise<Page> {
  const page = await firefox.newPage();
  if (initScript) await page.evaluateOnNewDocument(initScript);
  await page.goto(`${address}/favicon.png`);
  const entry = [SESSION_STORAGE_KEY, JSON.stringify(session)] as const;
  await page.evaluate((...stored) => localStorage.setItem(...stored), ...entry);
  return page;
}
