/*
 * Measures how loud one page receives another, to check the removal of noise, the removal of echo
 * from a shared screen, and the ear monitor. `speak` plays a recording or random noise as the
 * microphone and enters a room, and `measureLevel` turns what arrives into decibels. The tests
 * compare such levels with others from the same run, and use fixed limits mainly to wait until
 * sound arrives at all. `shareScreen` has to run before `playFilm`, as it leaves `filmVolume` on
 * the window.
 */
import { readFile } from "node:fs/promises";
import { join } from "node:path";

import type { CallPage } from "./call-page/call-page.ts";
import { expect, type Person } from "./fixtures.ts";
import { test } from "./room-callers.ts";

declare const callPage: CallPage;
declare const filmVolume: GainNode;

// Sound has to be listened to for a while.
test.describe.configure({ timeout: 120_000 });

/** Somebody who says three sentences in six seconds. */
const SPEECH_FILE = join(import.meta.dirname, "speech.ogg");
/**
 * Averages of speech are taken over one whole round of the loop, so it does not matter where in
 * the speech a measurement begins.
 */
const SPEECH_MS = 6000;

/** Takes a sound for the microphone's; it goes on from the start when it ends. */
async function speak({ page }: Person, room: string, sound: "speech" | "noise", delay = 0) {
  // Goes to the page as a plain list of numbers and is made into bytes again there.
  const file = [...(await readFile(SPEECH_FILE))];
  // Pages make no sound before they are touched.
  await page.mouse.click(5, 5);
  await page.evaluate(
    async ({ strRoomId, file, hasSpeech, startSecond }) => {
      const context = new AudioContext({ sampleRate: 48_000 });
      // 96,000 samples at 48,000 a second make two seconds of noise, with values between -0.2 and
      // 0.2.
      const noise = context.createBuffer(1, 96_000, 48_000);
      noise.copyToChannel(
        Float32Array.from({ length: noise.length }, () => Math.random() * 0.4 - 0.2),
        0,
      );
      const speech = await context.decodeAudioData(Uint8Array.from(file).buffer);
      const buffer = hasSpeech ? speech : noise;
      const source = new AudioBufferSourceNode(context, { buffer, loop: true });
      const microphone = context.createMediaStreamDestination();
      source.connect(microphone);
      // `delay` is a place in the recording, in seconds, and no wait: with 3 the sound starts at
      // once, three seconds into the speech.
      source.start(0, startSecond);

      const [audioTrack] = microphone.stream.getAudioTracks();
      await callPage.enter(strRoomId);
      await callPage.client.startLocalAudio({ option: { audioTrack } });
    },
    { strRoomId: room, file, hasSpeech: sound === "speech", startSecond: delay },
  );
}

/** How loud somebody is heard on average, in decibels. */
async function measureLevel(listener: Person, speaker: Person, durationMs: number) {
  // Reads a running total. Somebody of whom nothing has been received counts as 0.
  const getEnergy = async () => {
    const received = await listener.page.evaluate(() => callPage.getReceived());
    return received[speaker.userID]?.soundEnergy ?? 0;
  };
  const before = await getEnergy();
  await listener.page.waitForTimeout(durationMs);
  const energy = (await getEnergy()) - before;
  // A gain of 0.02 in 2000 ms is 0.01 a second, or about -20 decibels. The tiny addend keeps the
  // logarithm finite: no energy at all gives about -100.
  return 10 * Math.log10(energy / (durationMs / 1000) + 1e-10);
}

/**
 * Goes by what the browser lists as loaded and cuts off the folders, so that
 * "/assets/audioProcessor-wasm.js" becomes "audioProcessor-wasm.js".
 */
function getLoadedModules({ page }: Person): Promise<string[]> {
  return page.evaluate(() =>
    performance
      .getEntriesByType("resource")
      .map(({ name }) => name.replace(/.*\//, ""))
      .filter((name) => name.includes("-wasm")),
  );
}

/**
 * Compares the two tracks by identity, inside the page, because tracks cannot be handed out of it.
 * Needs a microphone that has been started.
 */
function isSentAsCaptured({ page }: Person): Promise<boolean> {
  return page.evaluate(() => {
    const { mediaTrack, outMediaTrack } = callPage.client.room.localMainAudioTrack!;
    return outMediaTrack === mediaTrack;
  });
}

test("noise is taken away, speech is not, and nothing is loaded before that is wanted", async ({
  anna,
  ben,
}) => {
  await speak(anna, "workshop", "noise");
  await speak(ben, "workshop", "speech");
  // The levels to compare with are taken only after sound arrives in both directions.
  await expect.poll(() => measureLevel(ben, anna, 500)).toBeGreaterThan(-40);
  await expect.poll(() => measureLevel(anna, ben, 500)).toBeGreaterThan(-40);
  const noise = await measureLevel(ben, anna, 1000);
  const speech = await measureLevel(anna, ben, SPEECH_MS);
  expect(await getLoadedModules(anna)).toEqual([]);
  expect(await isSentAsCaptured(anna)).toBe(true);

  for (const { page } of [anna, ben])
    await page.evaluate(() => callPage.client.startPlugin("AIDenoiser", {}));
  // Time for the plugin to load and settle, so that no untreated sound gets into the averages.
  await anna.page.waitForTimeout(2000);
  const [noiseLeft, speechLeft] = [
    await measureLevel(ben, anna, 1000),
    await measureLevel(anna, ben, SPEECH_MS),
  ];
  // Twenty decibels less is a hundredth of the energy: noise at -25 has to fall below -45, while
  // speech may move by less than 2 either way.
  expect(noiseLeft).toBeLessThan(noise - 20);
  expect(Math.abs(speechLeft - speech)).toBeLessThan(2);

  await anna.page.evaluate(() => callPage.client.stopPlugin("AIDenoiser"));
  await expect.poll(() => measureLevel(ben, anna, 1000)).toBeGreaterThan(noise - 3);
  expect(await isSentAsCaptured(anna)).toBe(true);
});

/** Shares a screen whose sound holds what the page plays, as a whole screen's does, and something else if wanted. */
async function shareScreen(sharer: Person, speaker: Person): Promise<void> {
  const file = [...(await readFile(SPEECH_FILE))];
  await sharer.page.evaluate(
    async ([userId, bytes]) => {
      const context = new AudioContext({ sampleRate: 48_000 });
      const sound = context.createMediaStreamDestination();
      // The way of the voice through the room: 60 ms late and at 0.8 of its amplitude, about 2
      // decibels quieter. The film goes to `sound` directly.
      const air = new DelayNode(context, { delayTime: 0.06 });
      air.connect(new GainNode(context, { gain: 0.8 })).connect(sound);
      const play = (track: MediaStreamTrack) =>
        context.createMediaStreamSource(new MediaStream([track])).connect(air);
      play(callPage.client.getAudioTrack(userId)!);
      // The voice may come on a new track later, for instance after a reconnection. If that were
      // not played as well, there would be no echo left to remove and the check would prove
      // nothing.
      callPage.client.on("track", ({ track, userId: speakerId }) => {
        if (track.kind === "audio" && speakerId === userId) play(track);
      });

      const buffer = await context.decodeAudioData(Uint8Array.from(bytes).buffer);
      const film = new AudioBufferSourceNode(context, { buffer, loop: true });
      // The film runs from the start but is silent until `playFilm` raises this gain to 1.
      const volume = new GainNode(context, { gain: 0 });
      film.connect(volume).connect(sound);
      film.start();
      Object.assign(window, { filmVolume: volume });

      const canvas = document.createElement("canvas");
      canvas.getContext("2d")!.fillRect(0, 0, 10, 10);
      const [videoTrack] = canvas.captureStream(5).getVideoTracks();
      const [audioTrack] = sound.stream.getAudioTracks();
      // These tracks do not come from a real screen capture, so their settings are replaced to
      // read like those of a whole monitor whose sound the browser has not freed of echo.
      videoTrack.getSettings = () => ({ displaySurface: "monitor" });
      audioTrack.getSettings = () => ({ echoCancellation: false });
      await callPage.client.startScreenShare({
        option: { systemAudio: true, videoTrack, audioTrack },
      });
    },
    [speaker.userID, file] as const,
  );
}

async function playFilm({ page }: Person, isPlaying: boolean): Promise<void> {
  await page.evaluate((volume) => {
    filmVolume.gain.value = volume;
  }, Number(isPlaying));
}

/** Answers how loud the latest frames of a voice are, as callers get them. */
async function listenToFrames({ page }: Person, speaker: Person): Promise<() => Promise<number>> {
  // The object stays in the page, where each frame updates it, and the handle reads its present
  // value later.
  const last = await page.evaluateHandle(async (userId) => {
    const sound = { level: 0 };
    callPage.client.on("audio-frame", ({ userId: speakerId, data }) => {
      const samples = data as Float32Array;
      const loudest = samples.reduce((level, sample) => Math.max(level, Math.abs(sample)), 0);
      // A peak fades by 5 percent with each quieter frame: 0.2 followed by silence gives 0.19,
      // then about 0.18. A short pause between words therefore does not read as silence.
      if (speakerId === userId) sound.level = Math.max(loudest, sound.level * 0.95);
    });
    await callPage.client.callExperimentalAPI("enableAudioFrameEvent", { userId, enable: true });
    return sound;
  }, speaker.userID);
  return () => last.evaluate(({ level }) => level);
}

test("a shared screen sends nobody's voice back, but all else that it plays", async ({
  anna,
  ben,
}) => {
  // 6000 / 2000 = 3 seconds: Ben's voice begins in the middle of the recording, while the film,
  // made from the same file, begins at its start.
  await speak(ben, "presentation", "speech", SPEECH_MS / 2000);
  await anna.page.mouse.click(5, 5);
  // Anna starts no microphone, so all that Ben can hear of her is the sound of her screen.
  await anna.page.evaluate(() => callPage.enter("presentation"));
  await expect.poll(() => measureLevel(anna, ben, 500)).toBeGreaterThan(-40);

  await shareScreen(anna, ben);
  // The test has not started the plugin itself; sharing has to load it.
  await expect.poll(() => getLoadedModules(anna)).toEqual(["audioProcessor-wasm.js"]);
  await anna.page.waitForTimeout(2000);
  // Sound stumbles now and then, and the canceller has to learn the new delay.
  const measureEcho = async () => {
    // A stumble can let echo through and raise one reading. The lower of two rounds leaves it out,
    // unless both were hit.
    const first = await measureLevel(ben, anna, SPEECH_MS);
    return Math.min(first, await measureLevel(ben, anna, SPEECH_MS));
  };
  const echo = await measureEcho();
  const getFrameLevel = await listenToFrames(anna, ben);
  await expect.poll(getFrameLevel).toBeGreaterThan(0.01);
  // Makes the connection start over, after which the echo has to be removed as well as before.
  await anna.page.evaluate(() => callPage.client.room.singlePC?.startReconnection());
  await anna.page.waitForTimeout(2000);
  const echoAfterLoss = await measureEcho();
  expect(await getFrameLevel()).toBeGreaterThan(0.01);

  await playFilm(anna, true);
  // Each stumble of the sound changes the average.
  await expect(async () => {
    const both = await measureLevel(ben, anna, SPEECH_MS);
    await ben.page.evaluate(() => callPage.client.updateLocalAudio({ mute: true }));
    await anna.page.waitForTimeout(500);
    const filmAlone = await measureLevel(ben, anna, SPEECH_MS);
    // Comes before the check, so that a failed round leaves Ben talking for the next one.
    await ben.page.evaluate(() => callPage.client.updateLocalAudio({ mute: false }));
    // If Ben's voice came back through the screen, the level would change with his muting.
    expect(Math.abs(both - filmAlone)).toBeLessThan(2);
  }).toPass();
  await playFilm(anna, false);
  await anna.page.evaluate(() => callPage.client.stopPlugin("AudioProcessor"));
  await anna.page.waitForTimeout(500);
  // The yardstick: with the film silent and the plugin stopped, only the untreated echo is left.
  // If it is at -25, both earlier readings have to be below -40.
  const unprocessed = await measureLevel(ben, anna, SPEECH_MS);
  expect(echo).toBeLessThan(unprocessed - 15);
  expect(echoAfterLoss).toBeLessThan(unprocessed - 15);
});

test("whoever listens to the own voice is heard as before", async ({ anna, ben }) => {
  await speak(anna, "studio", "speech");
  await ben.page.evaluate(() => callPage.enter("studio"));
  await expect.poll(() => measureLevel(ben, anna, 500), { timeout: 20_000 }).toBeGreaterThan(-40);
  const before = await measureLevel(ben, anna, SPEECH_MS);
  await anna.page.evaluate(async () => {
    await callPage.client.startPlugin("AudioProcessor", {});
    // From here on Anna's page plays her own voice. If the processor took it for an echo, Ben
    // would hear her more quietly.
    await callPage.client.updateLocalAudio({ option: { earMonitorVolume: 50 } });
  });
  await anna.page.waitForTimeout(1000);
  expect(await measureLevel(ben, anna, SPEECH_MS)).toBeGreaterThan(before - 3);
});
