/*
 * Lets Anna film a fixed portrait with a fake camera and checks, in the frames Ben's page
 * receives, what the VirtualBackground and BasicBeauty plug-ins do to it. In the receiving page,
 * watch keeps adding colours and sharpness of each frame to one array, and the tests poll that
 * array through a handle. film joins both people, begins watching before the camera starts and
 * returns once the plain wall is seen. Colours are averages over small patches at fixed places, so
 * they hold only for this portrait. One test needs no second person and stays inside a single
 * page.
 */
import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";

import type { JSHandle } from "@playwright/test";

import type { CallPage } from "./call-page/call-page.ts";
import { expect, type Person } from "./fixtures.ts";
import { test as base } from "./room-callers.ts";

declare const callPage: CallPage;

/** The camera films a woman in front of a flag and the model of a rocket. */
const portrait = readFileSync(join(import.meta.dirname, "portrait.jpg"));
const cameraFile = join(mkdtempSync(join(tmpdir(), "zorvik-camera-")), "portrait.mjpeg");
// An MJPEG file is JPEG images one after another, so this makes a film of two equal frames.
writeFileSync(cameraFile, Buffer.concat([portrait, portrait]));

const test = base.extend({
  launchOptions: [
    async ({ launchOptions }, use) => {
      // Arguments set by the base fixtures are kept; without the spread this list would replace
      // them.
      const args = [
        ...(launchOptions.args ?? []),
        `--use-file-for-fake-video-capture=${cameraFile}`,
      ];
      await use({ ...launchOptions, args });
    },
    { scope: "worker" },
  ],
});
test.describe.configure({ timeout: 180_000 });

type Color = [red: number, green: number, blue: number];

/** What arrives at the other side in one frame. */
interface Frame {
  /** How sharp the flag in the room is: 0 for an even colour. */
  flag: number;
  wall: Color;
  cheek: Color;
  /** Where the face is once it is centered. */
  middle: Color;
}

/**
 * BRIGHT_WALL lies 24, 25 and 26 steps above this. With a tolerance of 12 no frame can pass for
 * both, so waiting for one really shows a change.
 */
const WALL: Color = [162, 152, 146];
/** As beauty shows it at its brightest. */
const BRIGHT_WALL: Color = [186, 177, 172];
const BLUE: Color = [0, 0, 255];
const ORANGE: Color = [255, 165, 0];

const ORANGE_PICTURE = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" width="64" height="64"><rect width="64" height="64" fill="orange"/></svg>',
)}`;

/** How much colours may change on their way. */
const COLOR_TOLERANCE = 12;
/** Between parts of a face. */
const SKIN_TOLERANCE = 60;

/** Looks at each frame from now on. */
function watch({ page }: Person, speaker: Person): Promise<JSHandle<Frame[]>> {
  // The handle points to the live array in the page, so each later evaluate sees the frames added
  // since.
  return page.evaluateHandle((userId) => {
    const frames: Frame[] = [];
    const surface = new OffscreenCanvas(640, 480).getContext("2d", { willReadFrequently: true })!;
    // Averages a patch of 24 by 24 pixels. The data holds four bytes per pixel, and the fourth,
    // alpha, is skipped. An even red of 162 sums to 93312, which divided by 576 gives 162 again.
    const read = (x: number, y: number): Color => {
      const { data } = surface.getImageData(x, y, 24, 24);
      const sums: Color = [0, 0, 0];
      for (const [index, value] of data.entries()) if (index % 4 < 3) sums[index % 4] += value;
      return sums.map((sum) => sum / (24 * 24)) as Color;
    };
    // Mean step in red between neighbours in a row, over 80 by 160 pixels in the top left corner.
    // Blurring or an even colour brings it down.
    const readSharpness = () => {
      const [width, height] = [80, 160];
      const { data } = surface.getImageData(8, 8, width, height);
      let sum = 0;
      // The remainder is 0 for the first pixel of a row, as for pixel 80 at index 320. It is left
      // out because the pixel before it lies at the other end of the row above.
      for (let index = 4; index < data.length; index += 4)
        if ((index / 4) % width) sum += Math.abs(data[index] - data[index - 4]);
      return sum / (width * height);
    };
    let watched: HTMLVideoElement | undefined;
    const handleFrame = () => {
      surface.drawImage(watched!, 0, 0, 640, 480);
      const [wall, cheek, middle] = [read(600, 20), read(262, 150), read(308, 250)];
      frames.push({ flag: readSharpness(), wall, cheek, middle });
      // A frame callback fires only once, so it has to be requested again for the next frame.
      watched!.requestVideoFrameCallback(handleFrame);
    };
    // A camera that comes back is shown in another element.
    setInterval(() => {
      const { remoteVideoTrack } = callPage.client.room.remotePublishedUserMap.get(userId) ?? {};
      const video = remoteVideoTrack?.player.element as HTMLVideoElement | undefined;
      // Without the second condition every tick would request another callback for the same
      // element, and frames would be counted several times.
      if (!video || video === watched) return;

      watched = video;
      video.requestVideoFrameCallback(handleFrame);
    }, 10);
    return frames;
  }, speaker.userID);
}

/** In steps of the channel that differs most. */
function getDifference(one: Color, other: Color): number {
  // From WALL to BRIGHT_WALL the channels differ by 24, 25 and 26, so the answer is 26.
  return Math.max(...one.map((value, channel) => Math.abs(value - other[channel])));
}

/** Answers what the other side sees once the colour has come. */
async function waitFor(
  frames: JSHandle<Frame[]>,
  place: "wall" | "middle",
  color: Color,
  tolerance = COLOR_TOLERANCE,
) {
  const lookForDifference = async () => {
    const seen = await frames.evaluate((all, name) => all.at(-1)?.[name], place);
    // Before the first frame there is nothing to compare, and Infinity keeps the poll going.
    return seen ? getDifference(seen, color) : Infinity;
  };
  await expect.poll(lookForDifference, { timeout: 30_000 }).toBeLessThan(tolerance);
  // Read in a second step, so this may be a later frame than the one that matched. The count lets
  // a caller check that more frames follow.
  return frames.evaluate((all) => ({ ...all.at(-1)!, count: all.length }));
}

function callPlugin(
  { page }: Person,
  method: "startPlugin" | "updatePlugin" | "stopPlugin",
  name: string,
  options?: object,
) {
  // evaluate takes a single argument, hence the tuple. A rejection in the page rejects here too,
  // which the tests for failures rely on.
  return page.evaluate(([call, plugin, details]) => callPage.client[call](plugin, details), [
    method,
    name,
    options,
  ] as const);
}

async function film(speaker: Person, listener: Person, room: string): Promise<JSHandle<Frame[]>> {
  for (const { page } of [speaker, listener])
    await page.evaluate((roomId) => callPage.enter(roomId), room);
  const frames = await watch(listener, speaker);
  await speaker.page.evaluate(() => callPage.client.startLocalVideo());
  await waitFor(frames, "wall", WALL);
  return frames;
}

test("once the room is hidden nobody sees it again, whatever is changed, and the face keeps its colours", async ({
  anna,
  ben,
}) => {
  const frames = await film(anna, ben, "study");
  const change = (options: object) =>
    callPlugin(anna, "updatePlugin", "VirtualBackground", options);
  // The picture becomes sharp after a while.
  await expect.poll(() => frames.evaluate((all) => all.at(-1)!.flag)).toBeGreaterThan(4);
  // Taken only after the flag has become sharp, since its sharpness and cheek colour are the
  // measure for everything below.
  const plain = await waitFor(frames, "wall", WALL);

  await callPlugin(anna, "startPlugin", "VirtualBackground", {
    type: "color",
    color: "#0000ff",
    enableEffectOptimization: true,
  });
  const hidden = await waitFor(frames, "wall", BLUE);
  expect(getDifference(hidden.cheek, plain.cheek)).toBeLessThan(COLOR_TOLERANCE);

  // A blurred wall keeps its average colour, so this shows only that the blue is gone. Whether the
  // room stays unreadable is checked by sharpness at the end.
  await change({ type: "blur", enableEffectOptimization: false });
  const blurred = await waitFor(frames, "wall", WALL);
  expect(getDifference(blurred.cheek, plain.cheek)).toBeLessThan(COLOR_TOLERANCE);

  // With the face centered, the middle should show skin. It is another part of the face than the
  // cheek, hence the wider tolerance.
  await change({ type: "image", src: ORANGE_PICTURE, enableFaceCentering: true });
  await waitFor(frames, "wall", ORANGE);
  await waitFor(frames, "middle", plain.cheek, SKIN_TOLERANCE);

  // The failed update must leave the orange picture in place, which is expected again below.
  await expect(change({ src: "/nowhere.png" })).rejects.toThrow("load image failed");
  for (const mirror of ["publish", "view"] as const)
    await anna.page.evaluate(
      (value) => callPage.client.updateLocalVideo({ option: { mirror: value } }),
      mirror,
    );
  await anna.page.evaluate(async () => {
    await callPage.client.stopLocalVideo();
    await callPage.client.startLocalVideo();
  });
  const { count } = await waitFor(frames, "wall", ORANGE);
  const countFrames = () => frames.evaluate((all) => all.length);
  // The last orange frame may date from before the camera stopped. Only further frames prove that
  // the picture arrives again.
  await expect.poll(countFrames, { timeout: 30_000 }).toBeGreaterThan(count + 5);
  const sharpest = await frames.evaluate((all) => {
    // The plain wall has 146 in blue and 162 in red, so it can't match. A blue frame was awaited
    // above within 12 steps, so an index is always found.
    const firstHidden = all.findIndex(({ wall }) => wall[2] > 220 && wall[0] < 40);
    return Math.max(...all.slice(firstHidden).map(({ flag }) => flag));
  });
  // Covers all frames since the first blue one, also those during changes and the restart. With a
  // plain sharpness of 5, none may reach 3.
  expect(sharpest).toBeLessThan(plain.flag * 0.6);

  await callPlugin(anna, "stopPlugin", "VirtualBackground");
  await waitFor(frames, "wall", WALL);
});

test("who can't hide the room is told so, and isn't filmed in another way than before", async ({
  anna,
  ben,
}) => {
  const frames = await film(anna, ben, "attic");
  // Has to be in place before the plug-in starts, so that its request for the model fails.
  await anna.page.route("**/selfie_segmentation.tflite", (route) => route.abort());
  const start = callPlugin(anna, "startPlugin", "VirtualBackground");
  await expect(start).rejects.toThrow("The virtual background can't be loaded");
  // After a failed start there is nothing to update, so this has to be refused as well.
  await expect(callPlugin(anna, "updatePlugin", "VirtualBackground", {})).rejects.toThrow();
  await waitFor(frames, "wall", WALL);
});

test("who turns the camera on again hears of it when the room can't be hidden any more", async ({
  anna: { page },
}) => {
  const error = await page.evaluate(async () => {
    const { client } = callPage;
    await client.startLocalVideo();
    // Settles with whatever onAbort is given. If it isn't called, the test waits until its
    // timeout.
    const abort = new Promise((resolve) => {
      void client.startPlugin("VirtualBackground", { onAbort: resolve });
    });
    await client.updatePlugin("VirtualBackground", { blurLevel: 5 });
    await client.stopLocalVideo();
    // From here on canvas elements in this page give no drawing context. Done any earlier, it
    // could already spoil the first start, whereas the test is about the second.
    Object.assign(HTMLCanvasElement.prototype, { getContext: () => null });
    await client.startLocalVideo();
    return String(await abort);
  });
  expect(error).toContain("webgl2 not supported");
});

test("beauty makes the picture brighter until it is switched off", async ({ anna, ben }) => {
  const frames = await film(anna, ben, "salon");
  await callPlugin(anna, "startPlugin", "BasicBeauty", { beauty: 1, brightness: 1, ruddy: 0 });
  await waitFor(frames, "wall", BRIGHT_WALL);
  await callPlugin(anna, "stopPlugin", "BasicBeauty");
  await waitFor(frames, "wall", WALL);
});

test("the person stays to be seen in front of a hidden room, however often the camera is started", async ({
  anna,
  ben,
}) => {
  const frames = await film(anna, ben, "stairs");
  const plain = await waitFor(frames, "wall", WALL);
  await anna.page.evaluate(async () => {
    const { client } = callPage;
    const background = { type: "color", color: "#0000ff" };
    await client.startPlugin("VirtualBackground", background);
    await client.stopPlugin("VirtualBackground");
    // Deliberately not awaited: the camera stops and starts three times while the plug-in may
    // still be starting, and the start must succeed all the same.
    const start = client.startPlugin("VirtualBackground", background);
    for (let count = 0; count < 3; count++) {
      await client.stopLocalVideo();
      await client.startLocalVideo();
    }
    await start;
  });
  await waitFor(frames, "wall", BLUE);
  // The browser takes a drawing context from somebody when a page wants more than 16.
  await anna.page.evaluate(async () => {
    for (let count = 1; count <= 17; count++) {
      await callPage.client.stopLocalVideo();
      // Only the last of the 17 starts publishes; the others just use up drawing contexts.
      await callPage.client.startLocalVideo({ publish: count === 17 });
    }
  });
  const { count } = await waitFor(frames, "wall", BLUE);
  await expect
    .poll(() => frames.evaluate((all) => all.length), { timeout: 30_000 })
    .toBeGreaterThan(count + 30);
  // A wholly blue picture would pass the check of the wall, so the cheek has to show that the
  // person is still there.
  const { cheek } = await waitFor(frames, "wall", BLUE);
  expect(getDifference(cheek, plain.cheek)).toBeLessThan(COLOR_TOLERANCE);
});
