/*
 * Checks that the sound of a microphone and the sound of a shared screen reach a listener
 * independently of each other. Each source has a tone or a colour of its own, so what Ben's page
 * receives tells which of Anna's sources got through. A page has to pass through `enter` first: it
 * joins the room and leaves `startShare` on the window, which later calls need. `perceive` folds
 * tones and colours into one string, and the tests poll it until it equals the wanted one.
 */
import type { CallPage } from "./call-page/call-page.ts";
import { expect, type Person } from "./fixtures.ts";
import { test } from "./room-callers.ts";
import { MIDDLE } from "./senses.ts";

declare const callPage: CallPage;

/** What can be heard of somebody, in hertz, and seen. */
const VOICE = 500;
/**
 * Has to differ from VOICE, since `perceive` tells the screen's sound from the microphone's by
 * frequency alone.
 */
const FILM = 2000;
const FACE = "red";
const SCREEN = "lime";
const HEARD_DECIBELS = -55;

/** Enters with a camera and a microphone, and has a screen with sound ready. */
async function enter({ page }: Person, room: string): Promise<void> {
  // Pages make no sound before they are touched.
  await page.mouse.click(5, 5);
  // The function runs in the browser and cannot reach this module's constants, so they are handed
  // over as arguments.
  await page.evaluate(
    async ([strRoomId, voice, film, face, screen]) => {
      const context = new AudioContext();
      const hum = (frequency: number) => {
        const sound = context.createMediaStreamDestination();
        const tone = new OscillatorNode(context, { frequency });
        tone.connect(new GainNode(context, { gain: 0.2 })).connect(sound);
        tone.start();
        return sound.stream.getAudioTracks()[0];
      };
      // Later `evaluate` calls cannot reach `context` or `hum`, so the way to share is kept on the
      // window. Its tracks are made inside the call, which gives each share new ones.
      Object.assign(window, {
        startShare: (publish: boolean) =>
          callPage.client.startScreenShare({
            publish,
            option: {
              systemAudio: true,
              videoTrack: callPage.paint([screen], 320, 240),
              audioTrack: hum(film),
            },
          }),
      });
      const { client } = callPage;
      await callPage.enter(strRoomId);
      await client.startLocalAudio({ option: { audioTrack: hum(voice) } });
      await client.startLocalVideo({ option: { videoTrack: callPage.paint([face], 320, 240) } });
    },
    [room, VOICE, FILM, FACE, SCREEN] as const,
  );
}
declare function startShare(publish: boolean): Promise<void>;

/**
 * With `publish` false the share starts without reaching others, until `updateScreenShare`
 * publishes it.
 */
function share({ page }: Person, publish = true): Promise<void> {
  return page.evaluate((isPublished) => startShare(isPublished), publish);
}

async function speak({ page }: Person, options: { publish?: boolean; mute?: boolean }) {
  await page.evaluate((wanted) => callPage.client.updateLocalAudio(wanted), options);
}

/** Which of the tones arrive, and the colours of the camera's picture and the screen's. Who is said to be muted makes no silence. */
async function perceive({ page }: Person, speaker: Person): Promise<string> {
  // The page answers levels in this order, so `levels[index]` belongs to `tones[index]`, and
  // wanted strings have to name VOICE before FILM.
  const tones = [VOICE, FILM];
  const { levels, colors } = await page.evaluate(
    async ([userId, asked, place]) => ({
      levels: await callPage.hear(userId, asked),
      colors: (["camera", "screen"] as const).flatMap(
        (stream) => callPage.see(userId, [place], stream) ?? [],
      ),
    }),
    [speaker.userID, tones, MIDDLE] as const,
  );
  // Levels of [-30, -80] keep only 500, which with both pictures gives "500 red lime".
  const heard = tones.filter((_, index) => levels && levels[index] > HEARD_DECIBELS);
  // Without any levels nothing is added, so a sound that is missing reads "red" and one that
  // arrives without a tone reads "silence red".
  const silence = levels && heard.length === 0 ? ["silence"] : [];
  return [...heard, ...silence, ...colors].join(" ");
}

test("a microphone that is off stays off while a screen is shared with its sound, and the other way round", async ({
  anna,
  ben,
}) => {
  await Promise.all([enter(anna, "lecture"), enter(ben, "lecture")]);
  const expectToPerceive = (...wanted: unknown[]) =>
    expect.poll(() => perceive(ben, anna)).toBe(wanted.join(" "));
  await expectToPerceive(VOICE, FACE);

  await share(anna, false);
  // The poll below would match at once, before a share that got out by mistake had time to arrive.
  await anna.page.waitForTimeout(1000);
  await expectToPerceive(VOICE, FACE);
  await anna.page.evaluate(() => callPage.client.updateScreenShare({ publish: true }));
  await expectToPerceive(VOICE, FILM, FACE, SCREEN);

  for (const [off, on] of [
    [{ publish: false }, { publish: true }],
    [{ mute: true }, { mute: false }],
  ]) {
    await speak(anna, off);
    await expectToPerceive(FILM, FACE, SCREEN);
    await speak(anna, on);
    await expectToPerceive(VOICE, FILM, FACE, SCREEN);
  }

  // Here the share ends and starts again while the microphone is off, and neither may switch it
  // on.
  for (const off of [{ publish: false }, { mute: true }]) {
    await speak(anna, off);
    await anna.page.evaluate(() => callPage.client.stopScreenShare());
    await expectToPerceive(FACE);
    await share(anna);
    await expectToPerceive(FILM, FACE, SCREEN);
    // Naming both keys undoes either way of being off, so the next round begins with a microphone
    // that is on.
    await speak(anna, { publish: true, mute: false });
    await expectToPerceive(VOICE, FILM, FACE, SCREEN);
  }
  await anna.page.evaluate(() => callPage.client.stopScreenShare());
  await expectToPerceive(VOICE, FACE);
});

test("a share is heard though the microphone is muted, also over a connection of its own", async ({
  anna,
  ben,
}) => {
  await anna.page.evaluate(() => void (callPage.client.room.enableSPC = false));
  await Promise.all([enter(anna, "studio"), enter(ben, "studio")]);
  const expectToPerceive = (...wanted: unknown[]) =>
    expect.poll(() => perceive(ben, anna)).toBe(wanted.join(" "));
  await expectToPerceive(VOICE, FACE);
  await speak(anna, { mute: true });
  await expectToPerceive(FACE);
  await share(anna);
  await expectToPerceive(FILM, FACE, SCREEN);

  // The service forgets who was muted when somebody joins anew.
  await anna.page.evaluate(async () => {
    // The share ends first, so the muted microphone is the only sound that Anna still has when she
    // joins anew.
    await callPage.client.stopScreenShare();
    await callPage.client.room.reJoin();
  });
  // The handle keeps the array in Ben's page, where events that come after this call still add to
  // it.
  const voices = await ben.page.evaluateHandle(async () => {
    const { client } = callPage;
    await client.exitRoom();
    const available: unknown[] = [];
    // Listens before entering again, so that voices announced on entry are counted too.
    client.on("remote-audio-available", (voice) => available.push(voice));
    await callPage.enter("studio");
    return available;
  });
  // Once Anna's picture is there, Ben's entry has gone through, and an empty list means something.
  await expectToPerceive(FACE);
  expect(await voices.jsonValue()).toEqual([]);
});

test("a share that is stopped while it starts takes nothing else away", async ({
  anna,
  ben,
  service,
}) => {
  await Promise.all([enter(anna, "office"), enter(ben, "office")]);
  const expectToPerceive = (...wanted: unknown[]) =>
    expect.poll(() => perceive(ben, anna)).toBe(wanted.join(" "));
  await expectToPerceive(VOICE, FACE);

  for (const delayMs of [0, 20, 100]) {
    await anna.page.evaluate(async (delay) => {
      await startShare(true);
      await new Promise((resolve) => setTimeout(resolve, delay));
      await callPage.client.stopScreenShare();
    }, delayMs);
    await anna.page.waitForTimeout(500);
    await expectToPerceive(VOICE, FACE);
  }
  // A stop and a start that undo each other fall away.
  await anna.page.evaluate(() =>
    Promise.allSettled([
      startShare(true),
      callPage.client.stopScreenShare(),
      startShare(true),
      startShare(true),
    ]),
  );
  // Rejected calls are let pass above, so only the state in the end counts: the share is running.
  await expectToPerceive(VOICE, FILM, FACE, SCREEN);
  await anna.page.evaluate(() => callPage.client.stopScreenShare());

  await service.pause();
  await service.resume();
  await expectToPerceive(VOICE, FACE);
});
