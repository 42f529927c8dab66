/*
 * Lets Fay in Firefox and Anna in Chromium write and call each other, and takes Fay's line away at
 * awkward moments. Anna's page is driven by Playwright and Fay's by Puppeteer, so the two have
 * different locators and ways to wait. Fay's page reaches the service over `line`, which the tests
 * lose and mend. Her fixture only prepares the page: each test opens the app itself, after it has
 * set up what it wants to watch or clear.
 */
import { setTimeout as pause } from "node:timers/promises";
import type { Page } from "puppeteer-core";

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
import { FIREFOX_TONE, hasFirefox, launchFirefox, openInFirefox } from "./firefox-browser.ts";
import { expect, openChat, PASSWORD, register, type Session, write } from "./fixtures.ts";
import { measureTones, MIDDLE, readColors } from "./senses.ts";

/**
 * The two tones differ, so that each side can tell the other's sound from its own.
 */
const TONES = { anna: 500, fay: FIREFOX_TONE };
const LOST_MS = 3_000;
/** By then a page that may would have loaded itself anew. */
const UNTIL_RELOAD_MS = 6_000;

/** Fay, in Firefox. */
const test = base.extend<{ fay: Session & { readonly page: Page } }>({
  fay: async ({ line, service }, use) => {
    const session = await register(service, "Fay");
    const firefox = await launchFirefox();
    // The session is kept in the storage of this address, so the tests have to open the app at
    // `line.address` for Fay to be logged in.
    const page = await openInFirefox(firefox, line.address, session, watchMedia);
    await use({ ...session, page });
    await firefox.close();
  },
});
test.describe.configure({ timeout: 120_000 });
test.skip(!hasFirefox, "Only Debian's packages bring a Firefox");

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
  // Only the open chat counts here, as the conversation list may show the same text as its last
  // message.
  await page.locator("[role=log] ::-p-text(Hello from Chromium)").wait();

  await press(anna, "视频通话");
  await page.locator("[aria-label=接听]").click();
  const seeAnna = () => page.$$eval(`[id="${anna.userID}"] video`, readColors, [MIDDLE]);
  await expect.poll(seeAnna, PATIENCE).toEqual(["red"]);
  // Firefox's camera shows changing colours, so no particular one can be expected. As long as
  // there is no video or no reading the answer is "black", and the poll goes on.
  const seeFay = async () => {
    const picture = anna.page.locator(`[id="${fay.userID}"] video`);
    const [color = "black"] = (await picture.evaluateAll(readColors, [MIDDLE])) ?? [];
    return color;
  };
  await expect.poll(seeFay, PATIENCE).not.toBe("black");
  const hearAnna = async () => {
    // The sounds stay in the page behind a handle, and the measuring is done there, as live audio
    // objects can't be passed out of it.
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
  // The wait begins before the page is opened, or the request could pass unnoticed. The line holds
  // everything back for 100 ms each way, which leaves a moment to lose it before the answer
  // arrives.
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

test("a log-in that is half typed when the line takes the home screen away is kept, and leads there", async ({
  fay: { page, userID },
  line,
}) => {
  // Without the stored session the page shows the log-in form.
  await page.evaluate(() => localStorage.clear());
  const request = page.waitForRequest((request) => request.url().includes("HomeScreen"));
  await page.goto(line.address);
  await request;
  line.lose();
  await page.locator("[name=username]").fill(userID);
  await page.locator("[name=password]").click();
  // Only "corr" is typed before the line comes back, and "ect horse" follows after it.
  await page.keyboard.type(PASSWORD.slice(0, 4));
  await pause(LOST_MS);
  line.mend();
  // A page that loaded itself anew in this time would lose the first half of the password, and the
  // log-in would fail. The rest is typed without another click, so the focus has to survive as
  // well.
  await pause(UNTIL_RELOAD_MS);
  await page.keyboard.type(PASSWORD.slice(4));
  await page.keyboard.press("Enter");
  await page.locator("nav").setTimeout(PATIENCE.timeout).wait();
});
