/*
 * Runs calls between two people in real pages and checks extras of the media client: mixed-in
 * music, a fallback for voices, recordings and messages inside pictures. Both enter the same room
 * and publish first; then one side acts and the other side's page is measured. Handles keep tracks
 * and promises alive in the page between steps, as these can't be copied into the test.
 */
import { readFile } from "node:fs/promises";

import { AudioPlayerMode } from "../src/media/base/enums.ts";
import type { CallPage } from "./call-page/call-page.ts";
import { expect, type Person } from "./fixtures.ts";
import { enterAndPublish, expectPictures, test } from "./room-callers.ts";
import { recordTone } from "./tone-file.ts";

declare const callPage: CallPage;

const TONE_SECONDS = 4;
/** A start code, and the parameters that stand before each key frame. */
const H264_BEGINNING = [0, 0, 0, 1, 0x67];

/** How much louder the tone arrives than what lies beside it, in decibels. */
async function measureTone(listener: Person, speaker: Person, hertz: number): Promise<number> {
  const levels = await listener.page.evaluate(([userId, tones]) => callPage.hear(userId, tones), [
    speaker.userID,
    [hertz, hertz * 0.9, hertz * 1.1],
  ] as const);
  // Without levels the answer is 0, which counts as no tone. Otherwise 3000 Hz is compared with
  // the louder of 2700 and 3300 Hz, so that noise across all pitches doesn't pass for the tone.
  if (!levels) return 0;

  const [tone, ...neighbours] = levels;
  return tone - Math.max(...neighbours);
}

test("music is heard by the others until it ends, also from a server that players dislike", async ({
  anna,
  ben,
}) => {
  await enterAndPublish(anna, "concert");
  await enterAndPublish(ben, "concert");
  // A media element that loads the song is refused, while other kinds of request get the file. The
  // second song is thus heard only if its bytes are fetched in another way.
  await anna.page.route("**/song.wav", (route) =>
    route.request().resourceType() === "media"
      ? route.fulfill({ status: 403 })
      : route.fulfill({ body: recordTone(4000, TONE_SECONDS) }),
  );

  const song = recordTone(3000, TONE_SECONDS).toString("base64");
  // Each song has its own pitch, so what is left of the first can't be taken for the second.
  const songs = [
    { hertz: 3000, url: `data:audio/wav;base64,${song}` },
    { hertz: 4000, url: "/song.wav" },
  ];
  for (const { hertz, url } of songs) {
    await expect.poll(() => measureTone(ben, anna, hertz)).toBeLessThan(20);
    const song = await anna.page.evaluateHandle(async (address) => {
      let onEnded = () => {};
      const end = new Promise<void>((resolve) => (onEnded = resolve));
      await callPage.client.startPlugin("AudioMixer", { id: "song", url: address, onEnded });
      // Wrapped in an object, because a bare promise would be awaited here, and the test would go
      // on only after the song had ended.
      return { end };
    }, url);
    await expect.poll(() => measureTone(ben, anna, hertz)).toBeGreaterThan(30);

    await song.evaluate(({ end }) => end);
    await expect.poll(() => measureTone(ben, anna, hertz)).toBeLessThan(20);
    // Both rounds use the same id, so the first song is stopped before the next one starts.
    await anna.page.evaluate(() => callPage.client.stopPlugin("AudioMixer", { id: "song" }));
  }
});

test("a voice that the browser can't decode is heard all the same", async ({ anna, ben }) => {
  await enterAndPublish(anna, "tower");
  await enterAndPublish(ben, "tower");
  await expectPictures(ben, anna);

  const voice = await ben.page.evaluateHandle(
    (userId) => callPage.client.room.remotePublishedUserMap.get(userId)!.remoteAudioTrack,
    anna.userID,
  );
  // Pretends the failure by sending the track's own event; the sound itself keeps arriving as
  // before.
  await voice.evaluate((track) => track.emit("decode-failed"));
  const getLevel = () =>
    voice.evaluate((track, ownDecoding) => {
      const { mode } = track.player as { mode?: number };
      // The level counts only once the player has changed its mode; until then 0 keeps the poll
      // waiting. The mode is handed over as an argument, since functions that run in the page
      // can't see imports.
      return mode === ownDecoding ? track.getInternalAudioLevel() : 0;
    }, AudioPlayerMode.CONTEXT);
  // The microphone beeps once a second, and the level tells of the last 200 ms.
  await expect.poll(getLevel, { intervals: [150] }).toBeGreaterThan(0.1);
});

test("a developer records what is sent and received, as files that players can begin with", async ({
  anna,
  ben,
}) => {
  await enterAndPublish(anna, "studio");
  await ben.page.goto("/?qvmrDebug=1");
  await enterAndPublish(ben, "studio");
  await expectPictures(ben, anna);

  const dialog = ben.page.getByRole("region", { name: "Call debugging" });
  await dialog.getByLabel("Seconds").fill("2");
  for (const stream of ["Own camera", `${anna.userID}: camera`]) {
    await dialog.getByLabel("Stream").selectOption(stream);
    // Waits for the download before the click that causes it, or a quick one could be missed.
    const download = ben.page.waitForEvent("download");
    await dialog.getByRole("button", { name: "Record" }).click();
    const file = await readFile(await (await download).path());
    expect([...file.subarray(0, H264_BEGINNING.length)]).toEqual(H264_BEGINNING);
    await expect(dialog.getByRole("status")).toHaveText(/^Saved \d\d frames$/);
  }

  await expectPictures(ben, anna);
  await dialog.getByRole("button", { name: "Close" }).click();
  await expect(dialog).toBeHidden();
});

test("messages inside pictures arrive byte for byte, and in their order", async ({ anna, ben }) => {
  for (const { page } of [anna, ben]) {
    await page.goto("/#messages");
    // Going to an address that differs only after the # doesn't load the page again, so the reload
    // makes sure that it starts with this one.
    await page.reload();
  }
  await enterAndPublish(anna, "letters");
  await enterAndPublish(ben, "letters");
  await expectPictures(ben, anna);

  // What looks like the beginning of a picture, with lengths of every form.
  const messages = [3, 255, 1000].map((length) =>
    Array.from({ length }, (_, index) => [0, 0, 1, 3, 0, index % 256][index % 6]),
  );
  const received = await ben.page.evaluateHandle((count) => {
    const arrived: number[][] = [];
    const all = new Promise<number[][]>((resolve) => {
      callPage.client.on("sei-message", ({ data }) => {
        // push returns the new length, so the promise resolves with the third message. The bytes
        // become plain arrays, which can be compared with what was sent.
        if (arrived.push([...new Uint8Array(data)]) === count) resolve(arrived);
      });
    });
    return { all };
  }, messages.length);
  await anna.page.evaluate((contents) => {
    for (const bytes of contents) callPage.client.sendSEIMessage(Uint8Array.from(bytes).buffer);
  }, messages);
  expect(await received.evaluate(({ all }) => all)).toEqual(messages);
});
