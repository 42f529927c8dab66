/*
 * Puts a camera, a shared screen, a picture and a text into one mix through the mixing manager and
 * judges the result by colour. Four fixed places, one in each quarter of the mix, are read from a
 * video and compared with the expected colours, either in the sender's own preview or in what the
 * other person receives. Sources, places and drags use the coordinates of the mix; helpers turn
 * these into fractions for reading and into page pixels for pointers. The second test stays with
 * the preview and checks refusals, a screen that ends, and a change of size.
 */
import { type QVMRMediaSource, QVMRMediaSourceType } from "../src/media-cloud/types/mixing.ts";
import { QVMRVideoEncParam } from "../src/media-cloud/types/records.ts";
import { QVMRVideoResolution } from "../src/media-cloud/types/video-resolution.ts";
import type { CloudPage } from "./cloud-page/cloud-page.ts";
import { expect, type Person } from "./fixtures.ts";
import { type Place, readColors } from "./senses.ts";
import { testWithPage } from "./small-pages.ts";

/**
 * A global of the page, so it can be used only inside callbacks that run there through evaluate.
 */
declare const cloudPage: CloudPage;

type Point = readonly [x: number, y: number];

const test = testWithPage("cloud-page");
// Two browsers that film, draw and send take their time on a busy machine.
test.describe.configure({ timeout: 120_000 });

const { kCamera, kScreen, kImage, kText } = QVMRMediaSourceType;
const YELLOW_PICTURE = `data:image/svg+xml,${encodeURIComponent(
  '<svg xmlns="http://www.w3.org/2000/svg" width="640" height="360"><path fill="yellow" d="M0 0h640v360H0z"/></svg>',
)}`;
const FILES_OF_MIXING = /media-mixing|mixer-plugin/;

/** A quarter of the mix, which has 1280 by 720 pixels. */
function quarter(left: number, top: number, zOrder: number): QVMRMediaSource["layout"] {
  // The last quarter, for example, is quarter(640, 360, 4): right is 1280 and bottom 720. A higher
  // zOrder lies on top, which shows once the picture is dragged over the camera.
  return { rect: { left, top, right: left + 640, bottom: top + 360 }, zOrder };
}

const camera: QVMRMediaSource = { id: "camera", type: kCamera, layout: quarter(0, 0, 1) };
const screen: QVMRMediaSource = { id: "screen", type: kScreen, layout: quarter(640, 0, 2) };
const picture: QVMRMediaSource = {
  id: "picture",
  type: kImage,
  layout: quarter(0, 360, 3),
  image: { url: YELLOW_PICTURE },
};
const text: QVMRMediaSource = {
  id: "text",
  type: kText,
  layout: quarter(640, 360, 4),
  text: { content: "█", font: "300px sans-serif", color: "magenta" },
};

const IN_CAMERA: Point = [200, 60];
const IN_SCREEN: Point = [840, 60];
const IN_PICTURE: Point = [320, 600];
const IN_TEXT: Point = [720, 500];
/**
 * The order is that of the colours given to expectToSee: camera, screen, picture, text.
 */
const PLACES = [IN_CAMERA, IN_SCREEN, IN_PICTURE, IN_TEXT];

/** Shows the mix at half its size. */
async function openMix({ page }: Person, sources: QVMRMediaSource[]): Promise<void> {
  await page.evaluate(async (all) => {
    const view = document.getElementById("own")!;
    // find() relies on this size: two pixels of the mix are one pixel of the page.
    Object.assign(view.style, { width: "640px", height: "360px" });
    const manager = cloudPage.cloud.getMediaMixingManager();
    await manager.bindPreviewArea(view);
    for (const source of all) await manager.addMediaSource(source);
  }, sources);
}

/** The colours that a view shows at these places of the mix. */
function see({ page }: Person, view: "own" | "other"): Promise<string[] | undefined> {
  // Fractions fit a video of any size: [200, 60] becomes about 0.156 of the width and 0.083 of the
  // height, also after the mix has grown to 1920 by 1080.
  const places = PLACES.map(([x, y]): Place => [x / 1280, y / 720]);
  return page.locator(`#${view} video`).evaluateAll(readColors, places);
}

async function expectToSee(
  person: Person,
  view: "own" | "other",
  ...colors: string[]
): Promise<void> {
  await expect.poll(() => see(person, view), { timeout: 30_000 }).toEqual(colors);
}

/** Where a place of the mix is on the page. */
async function find({ page }: Person, [x, y]: Point): Promise<Point> {
  const view = (await page.locator("#own").boundingBox())!;
  // [320, 600] lies 160 to the right of the view's corner and 300 below it.
  return [view.x + x / 2, view.y + y / 2];
}

async function dragWithMouse(person: Person, from: Point, to: Point): Promise<void> {
  const { mouse } = person.page;
  await mouse.move(...(await find(person, from)));
  await mouse.down();
  await mouse.move(...(await find(person, to)), { steps: 4 });
  await mouse.up();
}

async function dragWithFinger(person: Person, from: Point, to: Point): Promise<void> {
  // The touches go through the DevTools protocol, which Playwright offers for Chromium only.
  const devTools = await person.page.context().newCDPSession(person.page);
  const touch = (type: "touchStart" | "touchMove" | "touchEnd", points: Point[]) =>
    devTools.send("Input.dispatchTouchEvent", {
      type,
      touchPoints: points.map(([x, y]) => ({ x, y })),
    });
  const [start, end] = [await find(person, from), await find(person, to)];
  const middle: Point = [(start[0] + end[0]) / 2, (start[1] + end[1]) / 2];
  await touch("touchStart", [start]);
  for (const point of [middle, end, end]) await touch("touchMove", [point]);
  await touch("touchEnd", []);
}

test("a camera, a screen, a picture and a text are sent as one, and follow mouse and finger", async ({
  anna,
  ben,
}) => {
  await Promise.all([anna, ben].map(({ page }) => page.evaluate(() => cloudPage.enter("studio"))));
  const countFiles = async () => {
    const files = await anna.page.evaluate(() =>
      performance.getEntriesByType("resource").map(({ name }) => name),
    );
    return files.filter((name) => FILES_OF_MIXING.test(name)).length;
  };
  expect(await countFiles()).toBe(0);

  await openMix(anna, [camera, screen, picture, text]);
  expect(await countFiles()).toBeGreaterThan(0);
  await anna.page.evaluate(() => cloudPage.cloud.getMediaMixingManager().startPublish());
  await expectToSee(ben, "other", "lime", "lime", "yellow", "magenta");

  // Moves the picture up by 364, from the lower left quarter onto the camera's. It has the higher
  // zOrder, so yellow hides lime there, and the place it left shows the black canvas.
  await dragWithMouse(anna, IN_PICTURE, [320, 236]);
  await expectToSee(ben, "other", "yellow", "lime", "black", "magenta");
  // Takes the picture by its lower right corner, now in the middle of the mix, and pulls it to the
  // corner of the whole. It then covers all but the text, whose zOrder is 4 against 3.
  await dragWithFinger(anna, [640, 360], [1280, 720]);
  await expectToSee(ben, "other", "yellow", "yellow", "yellow", "magenta");

  // Who leaves shows the camera in the next call, and so does who ends the mix.
  const expectToSeeCamera = () =>
    expect
      .poll(async () => (await see(ben, "other"))?.slice(0, 2), { timeout: 30_000 })
      .toEqual(["lime", "lime"]);
  await anna.page.evaluate(async () => {
    await cloudPage.cloud.exitRoom();
    await cloudPage.call("studio");
  });
  await expectToSeeCamera();
  // The last of these calls holds. No source is added again, so the colours seen afterwards show
  // that the manager has kept sources and layout through the exit and the stop.
  await anna.page.evaluate(async () => {
    const manager = cloudPage.cloud.getMediaMixingManager();
    await cloudPage.cloud.stopLocalPreview();
    await manager.startPublish();
    await manager.stopPublish();
    await manager.startPublish();
  });
  await expectToSee(ben, "other", "yellow", "yellow", "yellow", "magenta");
  await anna.page.evaluate(async () => {
    const { cloud } = cloudPage;
    await cloud.getMediaMixingManager().destroy();
    await cloud.startLocalPreview("own");
  });
  await expectToSeeCamera();

  await anna.page.evaluate(() => cloudPage.cloud.exitRoom());
  expect(await anna.page.evaluate(() => cloudPage.isCapturing())).toBe(false);
  expect(
    await anna.page.evaluate(() => cloudPage.told.filter(([name]) => name === "onError")),
  ).toEqual([]);
});

test("sources can be refused, end by themselves, and grow with the mix", async ({ anna }) => {
  const { page } = anna;
  await page.evaluate(() => {
    const { mediaDevices } = navigator;
    const getDisplayMedia = mediaDevices.getDisplayMedia.bind(mediaDevices);
    mediaDevices.getDisplayMedia = async (options) => {
      const stream = await getDisplayMedia(options);
      // As when the user presses the browser's own button.
      addEventListener("stop-sharing", () => {
        const [track] = stream.getVideoTracks();
        track.stop();
        // Stopping a track from a script fires no ended event, so the event is sent by hand.
        track.dispatchEvent(new Event("ended"));
      });
      return stream;
    };
  });
  await openMix(anna, [screen, picture]);
  await expectToSee(anna, "own", "black", "lime", "yellow", "black");

  // Gives back the error's message as a string, so that a refusal is a value to compare and not a
  // failed evaluate.
  const add = (source: QVMRMediaSource) =>
    page.evaluate(
      (given) =>
        cloudPage.cloud
          .getMediaMixingManager()
          .addMediaSource(given)
          .then(String, (error: Error) => error.message),
      source,
    );
  expect(await add(picture)).toBe("Media source already existed");
  expect(await add({ ...picture, id: "twin" })).toBe("Failed to add media source");
  expect(await add({ ...text, layout: picture.layout })).toBe("all sources mix failed");

  // A handle keeps the array in the page, where the listeners go on filling it after this call has
  // returned. They are set before the screen ends, or its event would be missed.
  const told = await page.evaluateHandle(() => {
    const events: unknown[] = [];
    const manager = cloudPage.cloud.getMediaMixingManager();
    manager.on("onSourceDisconnected", (source) => events.push(source?.id));
    manager.on("onSourceResized", ({ id }, rect) => events.push([id, rect]));
    dispatchEvent(new Event("stop-sharing"));
    return events;
  });
  await expectToSee(anna, "own", "black", "black", "yellow", "black");

  const full = new QVMRVideoEncParam(QVMRVideoResolution.QVMRVideoResolution_1920_1080);
  await page.evaluate(
    (videoEncoderParams) =>
      cloudPage.cloud
        .getMediaMixingManager()
        .updatePublishParams({ videoEncoderParams, canvasColor: "magenta" }),
    full,
  );
  // The mix grows by 1.5, from 1280 by 720 to 1920 by 1080, and the picture with it: top 360
  // becomes 540, right 640 becomes 960. The ended screen is no longer among the sources, so
  // nothing is told of its size.
  expect(await told.jsonValue()).toEqual([
    "screen",
    ["picture", { left: 0, top: 540, right: 960, bottom: 1080 }],
  ]);
  await expectToSee(anna, "own", "magenta", "magenta", "yellow", "magenta");
});
