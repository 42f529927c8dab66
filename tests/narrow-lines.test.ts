/*
 * Plays a video call over a line that the service narrows, and measures what reaches the receiver.
 * The fake cameras play a generated moving film; receive() reads Ben's counters twice and gives
 * back their growth as a share of missing sound, a number of pictures and a bit rate. The test
 * narrows what comes to him, lifts the limit, then narrows his uplink, and watches his note about
 * a bad network come and go.
 */
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { openChats, PATIENCE, talk, test as base } from "./callers.ts";
import { expect, openPerson, type Person } from "./fixtures.ts";
import { writeMovingFilm } from "./moving-film.ts";
import { type ReceivedMedia, readReceivedMedia, watchConnections } from "./received-media.ts";

/** A picture that stands still fits through any line. */
const test = base.extend<object, { film: string }>({
  film: [
    async ({}, use) => {
      // The process number keeps workers that run side by side from writing the same file.
      const film = join(tmpdir(), `zorvik-film-${process.pid}.y4m`);
      await writeMovingFilm(film);
      await use(film);
      await rm(film);
    },
    { scope: "worker" },
  ],
});
test.describe.configure({ timeout: 120_000 });

const NARROW_KILOBITS = 300;
const NARROW_UPLINK_KILOBITS = 100;
/** What a whole picture takes at least, also on a busy machine. */
const WHOLE_KILOBITS = 500;
/** The voice may suffer for so long after the line has become narrow. */
const FIRST_MS = 5000;
const MEASURE_MS = 2000;
const MOST_MISSING = 0.02;

test("over a line that gets narrow the voice stays whole and pictures go on, and the old picture comes back", async ({
  playwright,
  launchOptions,
  film,
  service,
}) => {
  // The flag is read when the browser starts, hence a browser of its own; the other arguments are
  // kept.
  const args = [...launchOptions.args!, `--use-file-for-fake-video-capture=${film}`];
  const browser = await playwright.chromium.launch({ ...launchOptions, args });
  const [anna, ben] = await Promise.all(
    ["Anna", "Ben"].map((name) =>
      openPerson(browser, service, name, { initScript: watchConnections }),
    ),
  );
  const note = ben.page.getByText("当前通话你的网络不佳");
  await openChats(service, anna, ben);
  await talk(anna, ben, "视频通话");
  await expect
    .poll(async () => (await receive(ben)).kilobits, PATIENCE)
    .toBeGreaterThan(WHOLE_KILOBITS);

  const { userID } = ben;
  await service.post("/test/disturb-media", { userID, kilobits: NARROW_KILOBITS });
  await ben.page.waitForTimeout(FIRST_MS);
  // Each try measures a new stretch, and all three limits must hold within the same one.
  await expect(async () => {
    const { missing, pictures, kilobits } = await receive(ben);
    expect(missing).toBeLessThan(MOST_MISSING);
    expect(pictures).toBeGreaterThan(0);
    expect(kilobits).toBeLessThan(NARROW_KILOBITS);
  }).toPass(PATIENCE);
  await expect(note).toBeVisible();

  await service.post("/test/disturb-media", {});
  await expect
    .poll(async () => (await receive(ben)).kilobits, PATIENCE)
    .toBeGreaterThan(WHOLE_KILOBITS);
  await expect(note).toBeHidden();

  // Only his own browser knows that the others' view of him suffers.
  await service.post("/test/disturb-media", { userID, uplinkKilobits: NARROW_UPLINK_KILOBITS });
  await expect(note).toBeVisible(PATIENCE);
  await service.post("/test/disturb-media", {});
  await expect(note).toBeHidden(PATIENCE);
  await browser.close();
});

/** What arrives during the next seconds. */
async function receive({ page }: Person) {
  const before = await readReceivedMedia(page);
  await page.waitForTimeout(MEASURE_MS);
  const after = await readReceivedMedia(page);
  const grown = (count: (received: ReceivedMedia) => number) => count(after) - count(before);
  // Bytes times 8 over milliseconds are kilobits per second: 125,000 bytes in 2000 ms give 500.
  // With no new samples, missing is 0 / 0, and NaN fails the comparison, so a voice that stops
  // doesn't pass as whole.
  return {
    missing: grown(({ madeUpSamples }) => madeUpSamples) / grown(({ samples }) => samples),
    pictures: grown(({ pictures }) => Object.values(pictures).reduce((sum, one) => sum + one, 0)),
    kilobits: (grown(({ pictureBytes }) => pictureBytes) * 8) / MEASURE_MS,
  };
}
