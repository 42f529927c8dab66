/*
 * Sends painted pictures from one browser to another and compares the colours that arrive with
 * those expected. Code inside evaluate runs in the page, where callPage holds the call client; it
 * can't reach the test's variables, so these are handed over as arguments. film starts Anna's
 * picture, and see reads four points of what Ben receives and gives them back as two rows. As a
 * change takes a while to cross the connection, most checks poll see until the rows fit. Tests
 * that need objects of the page again later keep them by evaluateHandle.
 */
import { readFile } from "node:fs/promises";

import sharp from "sharp";

import type { LocalVideoOptions } from "../src/media/client/call-options.ts";
import type { CallPage } from "./call-page/call-page.ts";
import { expect, type Person } from "./fixtures.ts";
import { expectPictures, test } from "./room-callers.ts";
import type { Place } from "./senses.ts";

declare const callPage: CallPage;

/** What the camera films, row by row, and the pictures that are drawn over it. */
const SCENE = ["red lime", "blue white"];
/**
 * The path runs 8 to the right, 8 down and back to the left edge, which fills the whole 8 by 8
 * square. Quotes, spaces and angle brackets have to be encoded to stand in a data URL.
 */
const YELLOW_PICTURE = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" width="8" height="8"><path fill="yellow" d="M0 0h8v8H0z"/></svg>',
)}`;

/** How long the other side may see the same picture while something is switched. */
const MAX_STANDSTILL_MS = 2000;

type Look = Pick<NonNullable<LocalVideoOptions["option"]>, "mirror" | "rotation">;

type Small = Pick<NonNullable<LocalVideoOptions["option"]>, "small" | "smallMode">;

/**
 * One step of the first test. Whatever a step leaves out stays as the steps before have set it;
 * "none" is therefore needed to take a watermark away. The rows in seen run from top to bottom,
 * with the left field first.
 */
interface Change {
  name: string;
  options?: { mute?: LocalVideoOptions["mute"]; option?: Look };
  watermark?: { width: number; height: number } | "none";
  seen: string[];
}

/**
 * The order matters, as each step builds on the one before: "seen again" still expects yellow at
 * the upper left because the watermark was never removed. "view" mirrors nothing for others, while
 * "publish" and "both" do. A turn by 90 goes clockwise, so blue from the lower left comes to the
 * upper left. Mirroring follows the turn: "blue red" becomes "red blue". The other way round, the
 * upper row would be "white lime".
 */
const changes: Change[] = [
  {
    name: "mirrored",
    options: { option: { mirror: "publish" } },
    seen: ["lime red", "white blue"],
  },
  { name: "not mirrored", options: { option: { mirror: "view" } }, seen: SCENE },
  { name: "turned", options: { option: { rotation: 90 } }, seen: ["blue red", "white lime"] },
  {
    name: "turned and mirrored",
    options: { option: { mirror: "both" } },
    seen: ["red blue", "lime white"],
  },
  {
    name: "upright again",
    options: { option: { rotation: 0, mirror: "view" } },
    seen: SCENE,
  },
  {
    name: "with a watermark",
    watermark: { width: 320, height: 240 },
    seen: ["yellow lime", "blue white"],
  },
  {
    name: "hidden behind a picture",
    options: { mute: YELLOW_PICTURE },
    seen: ["yellow yellow", "yellow yellow"],
  },
  { name: "seen again", options: { mute: false }, seen: ["yellow lime", "blue white"] },
  { name: "without the watermark", watermark: "none", seen: SCENE },
];

/** Films four coloured fields in place of a room. */
async function film({ page }: Person, option: Small = {}): Promise<void> {
  await page.evaluate(
    async ([small, scene]) => {
      // A painted track takes the place of a camera, so the colours are known exactly.
      const videoTrack = callPage.paint(scene);
      await callPage.client.startLocalVideo({ option: { ...small, videoTrack } });
    },
    [option, SCENE] as const,
  );
}

/** The colours in the four corners of what arrives. */
async function see({ page }: Person, speaker: Person): Promise<string[] | undefined> {
  // The outer loop goes over y, which gives (0.2, 0.2), (0.8, 0.2), (0.2, 0.8), (0.8, 0.8): the
  // upper row first, as the slices below expect. The points keep away from the middle, where
  // neighbouring colours run into each other.
  const corners: Place[] = [0.2, 0.8].flatMap((y) => [0.2, 0.8].map((x): Place => [x, y]));
  const colors = await page.evaluate(([userId, places]) => callPage.see(userId, places), [
    speaker.userID,
    corners,
  ] as const);
  // Undefined passes through when there is no picture, and tests wait for just that after a pause.
  return colors && [colors.slice(0, 2).join(" "), colors.slice(2).join(" ")];
}

test("others see the camera mirrored, turned, marked or hidden, and never a gap in between", async ({
  anna,
  ben,
}) => {
  for (const { page } of [anna, ben]) await page.evaluate(() => callPage.enter("mirror"));
  await film(anna);
  await expect.poll(() => see(ben, anna)).toEqual(SCENE);
  // The page's list of loaded resources tells whether the code for changing pictures was fetched.
  // It must not be before the first change, and must be after them.
  const countGraphFiles = () =>
    anna.page.evaluate(
      () =>
        performance.getEntriesByType("resource").filter(({ name }) => name.includes("camera-graph"))
          .length,
    );
  expect(await countGraphFiles()).toBe(0);

  // The handle refers to the living object in Ben's page. The watcher goes on writing to it during
  // the steps, and its values are read at the end.
  const gaps = await ben.page.evaluateHandle((userId) => {
    const downlink = callPage.client.room.remotePublishedUserMap.get(userId)!;
    const video = downlink.remoteVideoTrack.player.element as HTMLVideoElement;
    const surface = new OffscreenCanvas(8, 8).getContext("2d", { willReadFrequently: true })!;
    const found = { longestMs: 0, blackPictures: 0 };
    let last = performance.now();
    const watch = () => {
      const now = performance.now();
      // A gap is known when the next picture comes: with pictures at 0, 40 and 340 ms the longest
      // is 300. A picture that never came again would make the polling below fail instead.
      found.longestMs = Math.max(found.longestMs, now - last);
      last = now;
      surface.drawImage(video, 0, 0, 8, 8);
      const [red, green, blue] = surface.getImageData(1, 1, 1, 1).data;
      // The upper left field is red, lime, blue or yellow in these steps, and each of them has one
      // channel at its full 255. A brightest channel below 64 therefore means a black picture.
      if (Math.max(red, green, blue) < 64) found.blackPictures++;
      // A request is good for one picture, so the watcher has to ask again.
      video.requestVideoFrameCallback(watch);
    };
    video.requestVideoFrameCallback(watch);
    return found;
  }, anna.userID);

  for (const { name, options, watermark, seen } of changes) {
    await test.step(name, async () => {
      await anna.page.evaluate(
        async ([change, mark, imageUrl]) => {
          const { client } = callPage;
          const { videoManager } = client.room;
          if (change) await client.updateLocalVideo(change);
          if (mark === "none") await videoManager.deleteWatermark();
          else if (mark) await videoManager.setWatermark({ ...mark, imageUrl });
        },
        [options, watermark, YELLOW_PICTURE] as const,
      );
      await expect.poll(() => see(ben, anna), { intervals: [100] }).toEqual(seen);
    });
  }
  const { longestMs, blackPictures } = await gaps.jsonValue();
  expect(longestMs).toBeLessThan(MAX_STANDSTILL_MS);
  expect(blackPictures).toBe(0);
  expect(await countGraphFiles()).toBeGreaterThan(0);
  const isCaptured = await anna.page.evaluate(() => {
    const { localMainVideoTrack } = callPage.client.room;
    // With every change undone, the captured track itself has to be sent again, without a detour
    // through the drawing code.
    return localMainVideoTrack?.outMediaTrack === localMainVideoTrack?.mediaTrack;
  });
  expect(isCaptured).toBe(true);
});

test("a plug-in from elsewhere sends a picture of its own, and records how the sound comes about", async ({
  anna,
  ben,
}) => {
  for (const { page } of [anna, ben]) await page.evaluate(() => callPage.enter("masks"));
  await film(anna);
  await expect.poll(() => see(ben, anna)).toEqual(SCENE);

  await anna.page.evaluate(async () => {
    const context = document.createElement("canvas").getContext("2d")!;
    // A canvas stream yields a picture when something is drawn, so the same yellow is painted
    // again and again. 300 by 150 is the size of a canvas that was given none.
    setInterval(() => {
      context.fillStyle = "yellow";
      context.fillRect(0, 0, 300, 150);
    }, 50);
    const [track] = context.canvas.captureStream().getVideoTracks();
    await callPage.client.room.videoManager.enableAr(track);
  });
  await expect.poll(() => see(ben, anna)).toEqual(["yellow yellow", "yellow yellow"]);
  await anna.page.evaluate(() => callPage.client.room.videoManager.disableAr());
  await expect.poll(() => see(ben, anna)).toEqual(SCENE);

  // The wait starts before the download is set off and is awaited later; started afterwards, it
  // could miss the event.
  const download = anna.page.waitForEvent("download");
  await anna.page.evaluate(async () => {
    await callPage.client.startLocalAudio();
    const save = await callPage.client.room.audioManager.dump(1);
    save?.();
  });
  const file = await download;
  expect(file.suggestedFilename()).toBe("mic.pcm");
  // Half a second at least.
  expect((await readFile(await file.path())).length).toBeGreaterThan(100_000);
});

for (const smallMode of ["canvas", "api"] as const) {
  test(`who wants the small picture sees the same in it, with messages and after each pause, made by "${smallMode}"`, async ({
    anna,
    ben,
  }) => {
    for (const { page } of [anna, ben]) {
      await page.goto("/#messages");
      // Going to an address that differs in its part after # alone doesn't load the page again, so
      // a reload makes it start with that setting.
      await page.reload();
      await page.evaluate(() => callPage.enter("miniature"));
    }
    await film(anna, { small: true, smallMode });
    await expect.poll(() => see(ben, anna)).toEqual(SCENE);

    await ben.page.evaluate(
      (userId) =>
        callPage.client.updateRemoteVideo({ userId, streamType: "main", option: { small: true } }),
      anna.userID,
    );
    // The small picture shows the same colours as the big one, so its width has to prove which of
    // them arrives.
    const getWidth = async () =>
      (await ben.page.evaluate(() => callPage.getReceived()))[anna.userID]?.width;
    await expect.poll(getWidth).toBe(160);
    expect(await see(ben, anna)).toEqual(SCENE);

    // The round ends with "view", so that the checks after the pauses can expect the plain scene
    // again.
    for (const [mirror, seen] of [
      ["publish", ["lime red", "white blue"]],
      ["view", SCENE],
    ] as const) {
      await anna.page.evaluate(
        (value) => callPage.client.updateLocalVideo({ option: { mirror: value } }),
        mirror,
      );
      await expect.poll(() => see(ben, anna)).toEqual(seen);
    }
    // The promise is wrapped in an object because evaluateHandle waits for a promise that is
    // returned bare. It would wait for a message that is sent further down.
    const message = await ben.page.evaluateHandle(() => ({
      first: new Promise<string>((resolve) => {
        callPage.client.on("sei-message", ({ data }) => resolve(new TextDecoder().decode(data)));
      }),
    }));
    await anna.page.evaluate(() =>
      callPage.client.sendSEIMessage(new TextEncoder().encode("hello").buffer),
    );
    expect(await message.evaluate(({ first }) => first)).toBe("hello");

    for (const [off, on] of [
      [{ mute: true }, { mute: false }],
      [{ capture: false }, { capture: true }],
    ]) {
      await anna.page.evaluate((option) => callPage.client.updateLocalVideo(option), off);
      await expect.poll(() => see(ben, anna)).toBeUndefined();
      // Long enough to be taken for broken.
      const countReports = () => ben.page.evaluate(() => callPage.client.room.heartbeatCount);
      const count = await countReports();
      // The pause lasts until the count has grown by five: from 10 it goes on at 15.
      await expect.poll(countReports).toBeGreaterThan(count + 4);
      await anna.page.evaluate((option) => callPage.client.updateLocalVideo(option), on);
      await expect.poll(() => see(ben, anna)).toEqual(SCENE);
      // Ben's wish for the small picture has to outlast the pause; he doesn't ask for it again.
      expect(await getWidth()).toBe(160);
    }
  });
}

test("a screen can be shown in the camera's place, which gives it back afterwards", async ({
  anna,
  ben,
}) => {
  for (const { page } of [anna, ben]) await page.evaluate(() => callPage.enter("lectern"));
  // The first round has nothing to give back, so Ben must see nothing before and after the screen.
  // In the second the scene has to return, though Anna doesn't start it again.
  for (const [camera, seen] of [
    ["no camera", undefined],
    ["a camera", SCENE],
  ] as const) {
    if (seen) await film(anna);
    await expect.poll(() => see(ben, anna), camera).toEqual(seen);
    await anna.page.evaluate(async () => {
      const videoTrack = callPage.paint(["yellow"]);
      await callPage.client.startScreenShare({ streamType: "main", option: { videoTrack } });
    });
    await expect
      .poll(() => see(ben, anna), { timeout: 20_000 })
      .toEqual(["yellow yellow", "yellow yellow"]);
    await anna.page.evaluate(() => callPage.client.stopScreenShare());
    await expect.poll(() => see(ben, anna), camera).toEqual(seen);
  }
  await anna.page.evaluate(() => callPage.client.room.singlePC?.startReconnection());
  await expectPictures(ben, anna);
});

test("a picture whose connection is gone stays, also when the next one brings nothing", async ({
  anna,
  ben,
}) => {
  for (const { page } of [anna, ben]) await page.evaluate(() => callPage.enter("pier"));
  await film(anna);
  await expect.poll(() => see(ben, anna)).toEqual(SCENE);
  await ben.page.evaluate(async (userId) => {
    const { singlePC, remotePublishedUserMap } = callPage.client.room;
    const { remoteVideoTrack } = remotePublishedUserMap.get(userId)!;
    // The track is read anew at each call, since the second loss concerns the one that the new
    // connection brought. The listener is set before the connection is closed, so the event can't
    // be missed.
    const loseConnection = async () => {
      const track = remoteVideoTrack.mediaTrack!;
      const end = new Promise((resolve) => track.addEventListener("ended", resolve));
      singlePC!.getPeerConnection()!.close();
      await end;
    };
    await loseConnection();
    const next = new Promise((resolve) =>
      remoteVideoTrack.once("output-media-track-changed", resolve),
    );
    // Not awaited: the second loss is to come as soon as a new track is there, before any picture
    // is known to have arrived through it.
    void singlePC!.startReconnection();
    await next;
    await loseConnection();
  }, anna.userID);
  const { channels } = await sharp(await ben.page.locator("video").screenshot()).stats();
  // Each of red, green and blue is full in two of the four fields, which makes a mean of about
  // 127. A black view would be near 0. The slice leaves out transparency.
  for (const { mean } of channels.slice(0, 3)) expect(mean).toBeGreaterThan(100);
});

test("all views of oneself are mirrored alike", async ({ anna }) => {
  const mirrored = await anna.page.evaluate(async () => {
    const { client } = callPage;
    const view = [1, 2].map(() => document.body.appendChild(document.createElement("div")));
    await client.startLocalVideo({ view, option: { mirror: true } });
    const read = () => view.map((each) => each.querySelector("video")!.style.transform !== "");
    const before = read();
    await client.updateLocalVideo({ option: { mirror: false } });
    return [...before, ...read()];
  });
  expect(mirrored).toEqual([true, true, false, false]);
});

test("a camera and a picture are sent as one, and each can change or go", async ({ anna, ben }) => {
  for (const { page } of [anna, ben]) await page.evaluate(() => callPage.enter("collage"));
  await film(anna);
  const mix = await anna.page.evaluateHandle(async (picture) => {
    const { client } = callPage;
    const { mixTrack, camera } = callPage.createMix();
    const scene = client.getVideoTrack()!;
    // A clone is captured, so that the scene itself remains for capturing again, whatever becomes
    // of the clone.
    await camera.capture({ customSource: scene.clone() });
    mixTrack.resizeMixCanvas(640, 480);
    mixTrack.setMixBackground("blue");
    // The camera fills the upper left quarter of 640 by 480. The point (0.2, 0.2) is pixel (128,
    // 96), which is 0.4 of the way across and down the camera's picture and so in its red field.
    // Mirrored, the same point shows lime.
    mixTrack.addCameraSource("anna", camera, { width: 320, height: 240, zIndex: 1 });
    const image = Object.assign(new Image(), { src: picture });
    await image.decode();
    mixTrack.addImageSource("flag", image, { x: 320, width: 320, height: 240, zIndex: 2 });
    await mixTrack.startMix();
    await client.updateLocalVideo({ option: { videoTrack: mixTrack.outMediaTrack! } });
    return { mixTrack, camera, scene, image };
  }, YELLOW_PICTURE);
  await expect.poll(() => see(ben, anna)).toEqual(["red yellow", "blue blue"]);

  const refusal = await mix.evaluate(({ mixTrack, image }) => {
    mixTrack.updateCameraSource("anna", { mirror: true });
    // The camera already has zIndex 1. If nothing is thrown, undefined comes back and the check
    // below fails.
    try {
      mixTrack.addImageSource("other", image, { zIndex: 1 });
      return undefined;
    } catch (error) {
      return String(error);
    }
  });
  expect(refusal).toContain("input already exists at zIndex 1");
  await expect.poll(() => see(ben, anna)).toEqual(["lime yellow", "blue blue"]);

  // A camera that is captured anew looks as before.
  await mix.evaluate(({ camera, scene }) => camera.capture({ customSource: scene.clone() }));
  // Just y is given, so x stays 320 and the picture moves from the upper right to the lower right.
  await mix.evaluate(({ mixTrack }) => mixTrack.updateImageSource("flag", { y: 240 }));
  await expect.poll(() => see(ben, anna)).toEqual(["lime blue", "blue yellow"]);

  await mix.evaluate(({ mixTrack }) => mixTrack.removeCameraSource("anna"));
  await expect.poll(() => see(ben, anna)).toEqual(["blue blue", "blue yellow"]);
});

test("a mix keeps the pace that it was given, also when a screen moves after a while", async ({
  anna: { page },
}) => {
  const pictures = await page.evaluate(async () => {
    const { mixTrack, camera } = callPage.createMix();
    const canvas = Object.assign(document.createElement("canvas"), { width: 320, height: 240 });
    const surface = canvas.getContext("2d")!;
    const [customSource] = canvas.captureStream().getVideoTracks();
    const move = () => surface.fillRect(0, 0, 320, 240);
    const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
    move();
    await camera.capture({ customSource });
    mixTrack.addCameraSource("screen", camera, { zIndex: 1 });
    await mixTrack.startMix();
    await pause(500);
    move();
    await pause(500);

    mixTrack.setFps(10);
    // The canvas rests for a second, then changes once. Pictures are counted from half a second
    // after that, while the source is still again, so the mix has to keep drawing by itself. At 10
    // a second, two seconds would give about 20; the check asks for three.
    await pause(1000);
    move();
    await pause(500);
    let count = 0;
    mixTrack.on("render", () => count++);
    await pause(2000);
    mixTrack.close();
    return count;
  });
  expect(pictures).toBeGreaterThan(2);
});
