import type { CallPage, Received } from "./call-page/call-page.ts";
import { expect, openPerson, type Person } from "./fixtures.ts";
import { testWithPage } from "./small-pages.ts";

declare const callPage: CallPage;

type AvailabilityEvent = "remote-audio-unavailable" | "remote-video-unavailable";

const test = testWithPage("call-page");

// Two browsers that film, and a service that starts again, take their time on a busy machine.
test.describe.configure({ timeout: 60_000 });

async function enterAndPublish({ page }: Person, room: string): Promise<void> {
  await page.evaluate((roomId) => callPage.enter(roomId), room);
  await page.evaluate(() => callPage.publish());
}

async function getReceived(listener: Person, speaker: Person): Promise<Received | undefined> {
  const received = await listener.page.evaluate(() => callPage.getReceived());
  return received[speaker.userID];
}

/** Whether new sound and new pictures come in. */
async function expectToReceive(listener: Person, speaker: Person): Promise<void> {
  let before: Received | undefined;
  await expect
    .poll(
      async () => {
        const earlier = before;
        before = await getReceived(listener, speaker);
        if (!earlier || !before) return false;
        return before.soundEnergy > earlier.soundEnergy && before.pictures > earlier.pictures;
      },
      { timeout: 20_000 },
    )
    .toBe(true);
}

/** Waits for something that the media client of a page tells about another person. */
function waitForNews({ page }: Person, event: AvailabilityEvent, about: Person): Promise<void> {
  return page.evaluate(
    ([name, userID]) =>
      new Promise<void>((resolve) => {
        callPage.client.on(name, ({ userId }) => {
          if (userId === userID) resolve();
        });
      }),
    [event, about.userID] as const,
  );
}

test("two people in a room hear and see each other, until one leaves and comes back", async ({
  anna,
  ben,
}) => {
  await enterAndPublish(anna, "garden");
  await enterAndPublish(ben, "garden");
  await expectToReceive(anna, ben);
  await expectToReceive(ben, anna);

  await anna.page.evaluate(() => callPage.client.exitRoom());
  await expect.poll(() => getReceived(ben, anna)).toBeUndefined();
  await anna.page.evaluate(() => callPage.enter("garden"));
  await expectToReceive(ben, anna);
  await expectToReceive(anna, ben);
});

test("others learn when somebody falls silent or turns the camera off, and get both back", async ({
  anna,
  ben,
}) => {
  await enterAndPublish(anna, "study");
  await enterAndPublish(ben, "study");
  await expectToReceive(ben, anna);

  await Promise.all([
    waitForNews(ben, "remote-audio-unavailable", anna),
    waitForNews(ben, "remote-video-unavailable", anna),
    anna.page.evaluate(async () => {
      await callPage.client.updateLocalAudio({ mute: true });
      await callPage.client.updateLocalVideo({ mute: true });
    }),
  ]);
  await anna.page.evaluate(async () => {
    await callPage.client.updateLocalAudio({ mute: false });
    await callPage.client.updateLocalVideo({ mute: false });
  });
  await expectToReceive(ben, anna);
});

test("somebody who comes late hears and sees everybody, also the screen that one shares", async ({
  anna,
  ben,
  browser,
  service,
}) => {
  await enterAndPublish(anna, "cinema");
  await enterAndPublish(ben, "cinema");
  await anna.page.evaluate(() =>
    callPage.client.startScreenShare({ option: { systemAudio: true } }),
  );

  const carl = await openPerson(browser, service, "Carl");
  await carl.page.evaluate(() => callPage.enter("cinema"));
  await Promise.all([expectToReceive(carl, anna), expectToReceive(carl, ben)]);
  const seeScreen = () =>
    carl.page.evaluate(
      (userId) => callPage.client.getVideoSnapshot({ userId, streamType: "sub" }).length,
      anna.userID,
    );
  await expect.poll(seeScreen, { timeout: 20_000 }).toBeGreaterThan(1000);

  await anna.page.evaluate(() => callPage.client.stopScreenShare());
  await expect.poll(seeScreen).toBe(0);
  await expectToReceive(carl, anna);
  await carl.page.context().close();
});

test("people go on being heard when they change the microphone", async ({ anna, ben }) => {
  await enterAndPublish(anna, "stage");
  await enterAndPublish(ben, "stage");
  await expectToReceive(ben, anna);

  const [wanted, used] = await anna.page.evaluate(async () => {
    const { client, QVMR } = callPage;
    const microphoneId = (await QVMR.getMicrophoneList()).at(-1)!.deviceId;
    await client.updateLocalAudio({ option: { microphoneId } });
    return [microphoneId, client.getAudioTrack()?.getSettings().deviceId];
  });
  expect(used).toBe(wanted);
  await expectToReceive(ben, anna);
});

test("a call goes on by itself after the service has started again", async ({
  anna,
  ben,
  service,
}) => {
  await enterAndPublish(anna, "kitchen");
  await enterAndPublish(ben, "kitchen");
  await expectToReceive(anna, ben);

  await service.pause();
  await service.resume();
  await expectToReceive(anna, ben);
  await expectToReceive(ben, anna);
});

test("messages travel inside pictures also where only workers get at them", async ({
  anna,
  ben,
}) => {
  for (const { page } of [anna, ben]) {
    await page.addInitScript(() => {
      Reflect.deleteProperty(RTCRtpSender.prototype, "createEncodedStreams");
    });
    await page.reload();
    await page.evaluate(() => callPage.carryMessages());
  }
  await enterAndPublish(anna, "laboratory");
  await enterAndPublish(ben, "laboratory");
  await expectToReceive(ben, anna);

  const received = ben.page.evaluate(
    () =>
      new Promise((resolve) => {
        callPage.client.on("sei-message", ({ userId, data }) =>
          resolve([userId, ...new Uint8Array(data)]),
        );
      }),
  );
  await anna.page.evaluate(() => {
    const data = [243, Uint8Array.of(0, 0, 1, 2).buffer];
    callPage.client.room.scriptTransformWorker?.postMessage({ type: "sei", data, isMain: true });
  });
  expect(await received).toEqual([anna.userID, 0, 0, 1, 2]);
  await expectToReceive(ben, anna);
});
