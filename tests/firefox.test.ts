import { existsSync } from "node:fs";
import { launch, type Page } from "puppeteer-core";

import {
  expectLine,
  expectToBeFree,
  getPlayedSounds,
  HEARD_DECIBELS,
  hearTones,
  PATIENCE,
  press,
  test as base,
  watchMedia,
} from "./callers.ts";
import {
  expect,
  openChat,
  register,
  type Session,
  SESSION_STORAGE_KEY,
  write,
} from "./fixtures.ts";
import { measureTones, MIDDLE, readColors } from "./senses.ts";

const PROGRAM = "/usr/bin/firefox-esr";
const TONES = { anna: 500, fay: 2000 };
const LOST_MS = 3_000;
const PREFERENCES = {
  "intl.accept_languages": "zh-CN",
  "media.navigator.permission.disabled": true,
  // A camera that shows changing colours, a microphone that hears a tone, and loudspeakers that need no sound card.
  "media.navigator.streams.fake": true,
  "media.navigator.audio.fake_frequency": TONES.fay,
  "media.cubeb.force_mock_context": true,
  "media.autoplay.default": 0,
  "media.autoplay.blocking_policy": 0,
};

/** Fay, in Firefox. */
const test = base.extend<{ fay: Session & { readonly page: Page } }>({
  fay: async ({ line, service }, use) => {
    const session = await register(service, "Fay");
    const firefox = await launch({
      browser: "firefox",
      executablePath: PROGRAM,
      extraPrefsFirefox: PREFERENCES,
    });
    const page = await firefox.newPage();
    await page.evaluateOnNewDocument(watchMedia);
    await page.goto(`${line.address}/favicon.png`);
    const entry = [SESSION_STORAGE_KEY, JSON.stringify(session)] as const;
    await page.evaluate((...stored) => localStorage.setItem(...stored), ...entry);
    await use({ ...session, page });
    await firefox.close();
  },
});
test.describe.configure({ timeout: 120_000 });
test.skip(!existsSync(PROGRAM), "Only Debian's packages bring a Firefox");

test("Firefox and Chromium write to each other, and talk with picture and sound", async ({
  anna,
  fay,
  line,
  service,
}) => {
  const { page } = fay;
  await page.goto(line.address);
  await service.post("/test/befriend", { userIDs: [anna.userID, fay.userID] });
  await service.post("/test/send-text", { from: anna.userID, to: fay.userID, text: "在吗" });
  await openChat(anna, "Fay");
  await page.locator("::-p-text(在吗)").click();
  await page.locator("[contenteditable]").click();
  await page.keyboard.type("Hello from Firefox");
  await page.keyboard.press("Enter");
  await expectLine(anna, "Hello from Firefox");
  await write(anna, "Hello from Chromium");
  await page.locator("[role=log] ::-p-text(Hello from Chromium)").wait();

  await press(anna, "视频通话");
  await page.locator("[aria-label=接听]").click();
  const seeAnna = () => page.$$eval(`[id="${anna.userID}"] video`, readColors, [MIDDLE]);
  await expect.poll(seeAnna, PATIENCE).toEqual(["red"]);
  const seeFay = async () => {
    const picture = anna.page.locator(`[id="${fay.userID}"] video`);
    const [color = "black"] = (await picture.evaluateAll(readColors, [MIDDLE])) ?? [];
    return color;
  };
  await expect.poll(seeFay, PATIENCE).not.toBe("black");
  const hearAnna = async () => {
    const sounds = await page.evaluateHandle(getPlayedSounds);
    const [level] = await sounds.evaluate(measureTones, [TONES.anna]);
    return level;
  };
  await expect.poll(hearAnna, PATIENCE).toBeGreaterThan(HEARD_DECIBELS);
  await expect.poll(() => hearTones(anna, [TONES.fay]), PATIENCE).toEqual([TONES.fay]);

  await page.locator("[aria-label=挂断]").click();
  await expectToBeFree(anna);
});

test("a line that is away when the page asks for its calls leaves them ringing", async ({
  anna,
  fay,
  line,
  service,
}) => {
  const request = fay.page.waitForRequest((request) => request.url().includes("call-kit"));
  await fay.page.goto(line.address);
  await request;
  line.lose();
  await anna.page.waitForTimeout(LOST_MS);
  line.mend();

  await service.post("/test/befriend", { userIDs: [anna.userID, fay.userID] });
  await service.post("/test/send-text", { from: anna.userID, to: fay.userID, text: "在吗" });
  await openChat(anna, "Fay");
  await press(anna, "语音通话");
  await fay.page.locator("[aria-label=接听]").setTimeout(PATIENCE.timeout).click();
  await press(anna, "挂断");
  await expectToBeFree(anna);
});
