/** What somebody says last holds, also when the line is long and the word before is still on its way. */

import type { CallPage } from "./call-page/call-page.ts";
import { CuttableLine } from "./cuttable-line.ts";
import { FIREFOX_TONE, hasFirefox, launchFirefox, openInFirefox } from "./firefox-browser.ts";
import { expect, openPerson, type Person, register } from "./fixtures.ts";
import {
  enterAndPublish,
  expectPictures,
  expectSilence,
  expectSound,
  test,
} from "./room-callers.ts";

declare const callPage: CallPage;

// Silence has to be listened to for a while.
test.describe.configure({ timeout: 120_000 });

/** Shorter than the way to the service and back. */
const QUICKLY_MS = 150;
/** Until nothing more is heard of a voice that was withdrawn. */
const UNTIL_WITHDRAWN_MS = 1000;
const HEARD_DECIBELS = -75;
/** So long a context stands still before others hear of it. */
const LONG_SUSPENSION_MS = 2000;

test("whoever wants to be silent is, and else is heard, before the page is touched and while its sound stands still", async ({
  anna,
  browser,
  service,
}) => {
  const line = await CuttableLine.open(service.address);
  const ben = await openPerson(browser, service, "Ben", {
    address: line.address,
    initScript: waitForTouch,
  });
  await anna.page.evaluate(() => callPage.enter("choir"));
  // Nobody has clicked yet, so Ben's audio contexts stand still; he must be heard all the same,
  // and be silent at volume 0.
  await ben.page.evaluate(async () => {
    await callPage.enter("choir");
    await callPage.client.startLocalAudio({ option: { captureVolume: 50 } });
  });
  await expectSound(anna, ben);
  await setVolume(ben, 0);
  await expectSilence(anna, ben);
  // The first touch lets his contexts run, and from here the volume has to hold with running
  // sound.
  await ben.page.mouse.click(5, 5);
  await setVolume(ben, 50);
  await expectSound(anna, ben);
  await setVolume(ben, 0);
  await ben.page.evaluate(async () => {
    const { context } = callPage.client.room.audioManager.mix.destination;
    // This is the resume that the context inherits. The empty one then put on the context itself
    // hides it, so whoever calls resume there changes nothing, and the context stays suspended
    // until sound-goes-on.
    const { resume } = context as AudioContext;
    Object.assign(context, { resume: async () => {} });
    await (context as AudioContext).suspend();
    addEventListener("sound-goes-on", () => void resume.call(context));
  });
  await ben.page.waitForTimeout(LONG_SUSPENSION_MS);
  await expectSilence(anna, ben);
  // The volume rises while the context is still suspended: the voice must come without it, and
  // stay when it runs again.
  await setVolume(ben, 50);
  await expectSound(anna, ben);
  await ben.page.evaluate(() => dispatchEvent(new Event("sound-goes-on")));
  await expectSound(anna, ben);
  // Volumes wait for further ones; what is said beside them doesn't.
  await ben.page.evaluate(async () => {
    const { client } = callPage;
    // Not awaited, so the mute after it is asked for while this is still under way. The two
    // contradict each other, and the later one must win.
    void client.updateLocalAudio({ mute: false, option: { captureVolume: 50 } });
    await client.updateLocalAudio({ mute: true });
  });
  await expectSilence(anna, ben);
  await ben.page.context().close();
  line.close();
});

test("the last word on who is heard holds, about one as about everybody", async ({
  anna,
  browser,
  service,
}) => {
  const line = await CuttableLine.open(service.address);
  const ben = await openPerson(browser, service, "Ben", { address: line.address });
  await enterAndPublish(anna, "jury");
  await ben.page.evaluate(() => callPage.enter("jury"));
  // Each round ends once on muted and once on heard, right after a word to the contrary that may
  // still be under way.
  for (const who of [anna.userID, "*"]) {
    await muteInTurn(ben, [who, true], [who, false], [who, true]);
    await expectSilence(ben, anna);
    await muteInTurn(ben, [who, false], [who, true], [who, false]);
    await expectSound(ben, anna);
  }
  // Anna is allowed singly, yet the mute for everybody comes later and holds. Her microphone then
  // goes off and on, so that a fresh start of her sound can't bring it back unnoticed.
  await muteInTurn(ben, [anna.userID, true], [anna.userID, false], ["*", true]);
  await touchMicrophone(anna);
  await expectSilence(ben, anna);
  // The other way round, the word for everybody lifts the earlier mute of Anna alone.
  await muteInTurn(ben, [anna.userID, true], ["*", false]);
  await touchMicrophone(anna);
  await expectSound(ben, anna);
  await ben.page.context().close();
  line.close();
});

test("whoever chooses during a call what matters gets it: each side of a sound, a sharp picture", async ({
  anna,
  browser,
  service,
}) => {
  const line = await CuttableLine.open(service.address);
  const ben = await openPerson(browser, service, "Ben", { address: line.address });
  await anna.page.evaluate(() => callPage.enter("stage"));
  await test.step("a camera that isn't on is no failure, and is seen later", async () => {
    const told = await ben.page.evaluate(async () => {
      const { client } = callPage;
      const states: string[] = [];
      // Listens before entering, so that a state told at any step up to the return is caught.
      client.on("publish-state-changed", ({ state }) => states.push(state));
      await callPage.enter("stage");
      await client.startLocalVideo({ capture: false });
      await client.updateLocalVideo({ option: { qosPreference: "clear" } });
      return states;
    });
    expect(told).toEqual([]);
    await ben.page.evaluate(() => callPage.client.updateLocalVideo({ capture: true }));
    await expectPictures(anna, ben);
  });

  for (const isShared of [true, false]) {
    await test.step(isShared ? "one connection" : "a connection for each stream", async () => {
      await ben.page.evaluate(async (enableSPC) => {
        const { client } = callPage;
        await Promise.all([client.stopLocalAudio(), client.exitRoom()]);
        // Changed between leaving and entering, so that the new call is set up with it.
        Object.assign(client.room, { enableSPC });
        await callPage.enter("stage");
        await client.startScreenShare();
        const context = new AudioContext();
        const sides = new ChannelMergerNode(context, { numberOfInputs: 2 });
        const tone = new OscillatorNode(context);
        const sound = context.createMediaStreamDestination();
        // Output 0 of the tone goes to input 1 of the merger, the right side; input 0 has no
        // source and stays silent. Hence left is false and right true with the stereo profile.
        tone.connect(sides, 0, 1).connect(sound);
        tone.start();
        const [audioTrack] = sound.stream.getAudioTracks();
        await client.startLocalAudio({ option: { audioTrack, profile: "high-stereo" } });
      }, isShared);
      await expect.poll(() => hearSides(anna, ben)).toEqual({ left: false, right: true });
      // With the standard profile the same tone is expected on both sides, so the change has to
      // take hold during the call.
      await ben.page.evaluate(() =>
        callPage.client.updateLocalAudio({ option: { profile: "standard" } }),
      );
      await expect.poll(() => hearSides(anna, ben)).toEqual({ left: true, right: true });

      // Reads what the browser's own senders are set to. Camera and screen each have a video
      // sender, hence two equal entries; while there is no connection the result is undefined and
      // the poll goes on.
      const getPreferences = () =>
        ben.page.evaluate(() =>
          callPage.client.room.uplinkConnection
            ?.getPeerConnection()
            ?.getSenders()
            .filter(({ track }) => track?.kind === "video")
            .map((sender) => Reflect.get(sender.getParameters(), "degradationPreference")),
        );
      for (const [qosPreference, preference] of [
        ["clear", "maintain-resolution"],
        ["smooth", "maintain-framerate"],
      ] as const) {
        await ben.page.evaluate(async (wanted) => {
          await callPage.client.updateLocalVideo({ option: { qosPreference: wanted } });
          await callPage.client.updateScreenShare({ option: { qosPreference: wanted } });
        }, qosPreference);
        await expect.poll(getPreferences).toEqual([preference, preference]);
      }
      await ben.page.evaluate(() => callPage.client.stopScreenShare());
    });
  }
  await ben.page.context().close();
  line.close();
});

test("whoever is withdrawn and sent again at once is heard, in Firefox with a connection for each stream", async ({
  anna,
  service,
}) => {
  test.skip(!hasFirefox, "Only Debian's packages bring a Firefox");
  const line = await CuttableLine.open(service.address);
  const fay = await register(service, "Fay");
  await anna.page.evaluate(() => callPage.enter("booth"));
  const firefox = await launchFirefox();
  try {
    const page = await openInFirefox(firefox, line.address, fay);
    await page.goto(line.address);
    await page.evaluate(async () => {
      Object.assign(callPage.client.room, { enableSPC: false });
      await callPage.enter("booth");
      await callPage.publish();
    });
    const hearFay = async () => {
      const levels = await anna.page.evaluate(({ userID, tone }) => callPage.hear(userID, [tone]), {
        userID: fay.userID,
        tone: FIREFOX_TONE,
      });
      return levels?.[0];
    };
    await expect.poll(hearFay).toBeGreaterThan(HEARD_DECIBELS);
    await page.evaluate(async () => {
      for (const publish of [false, true]) await callPage.client.updateLocalAudio({ publish });
    });
    // Without this wait the poll could be satisfied by sound from before the withdrawal.
    await anna.page.waitForTimeout(UNTIL_WITHDRAWN_MS);
    await expect.poll(hearFay).toBeGreaterThan(HEARD_DECIBELS);
  } finally {
    await firefox.close();
    line.close();
  }
});

/** Runs in the page: for tests it counts as touched from the start, and its sound begins at once. */
function waitForTouch(): void {
  const Context = AudioContext;
  const { resume } = Context.prototype;
  const isTouched = new Promise((resolve) => {
    // Capturing on the window sees the click before a handler further in can stop it.
    addEventListener("click", resolve, { once: true, capture: true });
  });
  // Calls to resume wait here for the click. It is no arrow function, since it needs the context
  // as its this.
  Context.prototype.resume = async function () {
    await isTouched;
    return resume.call(this);
  };
  // A context that starts by itself would defeat the test, so each one is suspended as soon as it
  // is made. It inherits the resume changed above and so gets going through it only after the
  // click.
  window.AudioContext = class extends Context {
    constructor(options?: AudioContextOptions) {
      super(options);
      void this.suspend();
    }
  };
}

async function setVolume({ page }: Person, captureVolume: number): Promise<void> {
  await page.evaluate(
    (volume) => callPage.client.updateLocalAudio({ option: { captureVolume: volume } }),
    captureVolume,
  );
}

async function muteInTurn({ page }: Person, ...words: [who: string, isMuted: boolean][]) {
  for (const word of words) {
    // The void keeps evaluate from waiting for the answer. The words follow each other after 150
    // ms, before the service can have replied to the one before.
    await page.evaluate(
      ([who, isMuted]) => void callPage.client.muteRemoteAudio(who, isMuted),
      word,
    );
    await page.waitForTimeout(QUICKLY_MS);
  }
}

/** Off and on again. */
async function touchMicrophone({ page }: Person): Promise<void> {
  // Ends unmuted, so silence afterwards comes from the listener's mute and not from this
  // microphone.
  for (const mute of [true, false]) {
    await page.evaluate((isMuted) => callPage.client.updateLocalAudio({ mute: isMuted }), mute);
    await page.waitForTimeout(2 * QUICKLY_MS);
  }
}

async function hearSides(listener: Person, speaker: Person) {
  return listener.page.evaluate(async (userId) => {
    const track = callPage.client.getAudioTrack(userId);
    // While there is no track the result is undefined, which equals neither expected value, so the
    // polls go on.
    if (!track) return undefined;

    const context = new AudioContext();
    const sides = new ChannelSplitterNode(context, { numberOfOutputs: 2 });
    context.createMediaStreamSource(new MediaStream([track])).connect(sides);
    const analysers = [0, 1].map((side) => {
      const analyser = new AnalyserNode(context);
      sides.connect(analyser, side);
      return analyser;
    });
    // The analysers need time to fill: their default 2048 samples last about 43 ms at 48 kHz.
    await new Promise((resolve) => setTimeout(resolve, 300));
    const [left, right] = analysers.map((analyser) => {
      const samples = new Float32Array(analyser.fftSize);
      analyser.getFloatTimeDomainData(samples);
      // A full swing reaches 1; a side counts as heard when a single sample exceeds 0.1.
      return Math.max(...samples) > 0.1;
    });
    // Polls call this again and again, and contexts left open would pile up.
    await context.close();
    return { left, right };
  }, speaker.userID);
}
