/*
 * Drives the calling layer directly in a small page, without the chat around it. The page keeps
 * the cloud and a list of the events it has reported; the helpers read that list and the video
 * elements from outside. A meeting counts only if both pictures move, the other's voice has a
 * volume and no error was reported. The tests clear the list between stages, so that old events
 * can't satisfy a later check.
 */
import type { CloudPage } from "./cloud-page/cloud-page.ts";
import { expect, type Person } from "./fixtures.ts";
import { testWithPage } from "./small-pages.ts";

/**
 * Exists only for the type checker: the callbacks that use it run in the browser, where the page
 * provides it.
 */
declare const cloudPage: CloudPage;

const test = testWithPage("cloud-page");

function call({ page }: Person, room: string): Promise<void> {
  // The room is passed as an argument because a callback run in the page can't see variables of
  // the test.
  return page.evaluate((name) => cloudPage.call(name), room);
}

/** What a page has been told by this name: the arguments of each time. */
function getTold({ page }: Person, name: string): Promise<unknown[][]> {
  // An entry starts with the event's name, which is cut off: ["onEnterRoom", 5] becomes [5].
  return page.evaluate(
    (wanted) => cloudPage.told.filter(([event]) => event === wanted).map(([, ...args]) => args),
    name,
  );
}

async function expectToSee({ page }: Person, view: "own" | "other"): Promise<void> {
  const picture = page.locator(`#${view} video`);
  // A video element can be present and still show nothing. Only a playing time that grows proves
  // that pictures arrive.
  const getTime = () => picture.evaluate((video: HTMLVideoElement) => video.currentTime);
  await expect(picture).toHaveCount(1);
  const before = await getTime();
  await expect.poll(getTime).toBeGreaterThan(before);
}

async function expectToHear(listener: Person, speaker: Person): Promise<void> {
  await expect
    .poll(async () => {
      // The first argument of a report is a list of speakers with their volumes, and one report
      // with the speaker above 0 is enough.
      const reports = (await getTold(listener, "onUserVoiceVolume")) as [
        { userId: string; volume: number }[],
      ][];
      return reports.some(([volumes]) =>
        volumes.some(({ userId, volume }) => userId === speaker.userID && volume > 0),
      );
    })
    .toBe(true);
}

async function expectToMeet(person: Person, other: Person): Promise<void> {
  await expectToSee(person, "own");
  await expectToSee(person, "other");
  await expectToHear(person, other);
  expect(await getTold(person, "onError")).toEqual([]);
}

test("two people call each other, twice", async ({ anna, ben }) => {
  // The second round shows that leaving the first room has left nothing behind that blocks a new
  // call.
  for (const room of ["garden", "kitchen"]) {
    await Promise.all([call(anna, room), call(ben, room)]);
    await Promise.all([expectToMeet(anna, ben), expectToMeet(ben, anna)]);

    await anna.page.evaluate(() => cloudPage.cloud.exitRoom());
    // Ben must learn of Anna's exit while he is still in the room, so he leaves only afterwards.
    await expect.poll(() => getTold(ben, "onRemoteUserLeaveRoom")).toContainEqual([anna.userID]);
    await ben.page.evaluate(() => cloudPage.cloud.exitRoom());
    for (const { page } of [anna, ben]) {
      await expect(page.locator("video")).toHaveCount(0);
      await expect.poll(() => page.evaluate(() => cloudPage.isCapturing())).toBe(false);
      // Setting the length to 0 empties the page's own array in place. Without it, the volumes of
      // the first call would pass as heard in the second.
      await page.evaluate(() => (cloudPage.told.length = 0));
    }
  }
});

test("entries and exits that make no sense harm nothing", async ({ anna }) => {
  const { page } = anna;
  await page.evaluate(() => cloudPage.cloud.exitRoom());
  await call(anna, "garden");
  await call(anna, "kitchen");
  // The second entry is refused with -2022 because the first room was never left.
  expect(await getTold(anna, "onEnterRoom")).toEqual([[expect.any(Number)], [-2022]]);

  // As for somebody who hangs up while the camera still starts.
  await page.evaluate(async () => {
    const { cloud, told } = cloudPage;
    await cloud.exitRoom();
    told.length = 0;
    // Neither start is awaited, so the exit overtakes them while the devices are still being
    // opened.
    void cloud.startLocalAudio();
    void cloud.startLocalPreview("own");
    await cloud.exitRoom();
  });
  // A camera that finishes starting after the exit must be released as well.
  await expect.poll(() => page.evaluate(() => cloudPage.isCapturing())).toBe(false);
  expect(await getTold(anna, "onError")).toEqual([]);
  await call(anna, "attic");
  await expectToSee(anna, "own");
  // Here nobody leaves the room first, so destroying the cloud has to stop the camera by itself.
  await page.evaluate(() => cloudPage.cloud.destroy());
  await expect.poll(() => page.evaluate(() => cloudPage.isCapturing())).toBe(false);
});
