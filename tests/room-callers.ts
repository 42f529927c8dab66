/** People whose page can only call. Tests drive its media client: how they enter a room, and what arrives there. */
import type { CallPage, Received } from "./call-page/call-page.ts";
import { expect, type Person } from "./fixtures.ts";
import { testWithPage } from "./small-pages.ts";

declare const callPage: CallPage;

export const test = testWithPage("call-page");

/** With the browser's made-up camera and microphone. */
export async function enterAndPublish({ page }: Person, room: string): Promise<void> {
  await page.evaluate((roomId) => callPage.enter(roomId), room);
  await page.evaluate(() => callPage.publish());
}

export async function getReceived(
  listener: Person,
  speaker: Person,
): Promise<Received | undefined> {
  const received = await listener.page.evaluate(() => callPage.getReceived());
  return received[speaker.userID];
}

/** Whether somebody's picture moves. */
export async function expectPictures(listener: Person, speaker: Person): Promise<void> {
  const before = (await getReceived(listener, speaker))?.pictures ?? 0;
  const countPictures = async () => (await getReceived(listener, speaker))?.pictures ?? 0;
  await expect.poll(countPictures, { timeout: 30_000 }).toBeGreaterThan(before + 5);
}

/** The made-up microphones beep every second. */
const BEEP_MS = 1500;

export async function expectSound(listener: Person, speaker: Person): Promise<void> {
  const before = (await getReceived(listener, speaker))?.soundEnergy ?? 0;
  const getEnergy = async () => (await getReceived(listener, speaker))?.soundEnergy ?? 0;
  await expect.poll(getEnergy).toBeGreaterThan(before);
}

export async function expectSilence(listener: Person, speaker: Person): Promise<void> {
  let before: number | undefined;
  await expect
    .poll(
      async () => {
        const earlier = before;
        before = (await getReceived(listener, speaker))?.soundEnergy;
        return before !== undefined && before === earlier;
      },
      { intervals: [BEEP_MS] },
    )
    .toBe(true);
}
