import type { VideoPlayer } from "../src/media/track/players/video-player.ts";
import type { CallPage } from "./call-page/call-page.ts";
import { expect, type Person } from "./fixtures.ts";
import { testWithPage } from "./small-pages.ts";

declare const callPage: CallPage;

const test = testWithPage("call-page");
test.describe.configure({ timeout: 90_000 });

const WITH_PATIENCE = { timeout: 30_000 };

/** Sends a picture that is red above and blue below. */
async function publishColors({ page }: Person): Promise<void> {
  await page.evaluate(async () => {
    const canvas = Object.assign(document.createElement("canvas"), { width: 640, height: 480 });
    const surface = canvas.getContext("2d")!;
    setInterval(() => {
      surface.fillStyle = "red";
      surface.fillRect(0, 0, 640, 240);
      surface.fillStyle = "blue";
      surface.fillRect(0, 240, 640, 240);
    }, 100);
    const [videoTrack] = canvas.captureStream().getVideoTracks();
    await callPage.client.startLocalVideo({ option: { videoTrack } });
  });
}

/**
 * What is in the view of somebody's picture, and its colours above and below. A canvas of WebGL is empty again as soon as
 * the browser has shown it, so this looks just before that, until there is a new picture.
 */
function lookAt({ page }: Person, { userID }: Person) {
  return page.evaluate(async (userId) => {
    const { remoteVideoTrack } = callPage.client.room.remotePublishedUserMap.get(userId)!;
    const shown = (remoteVideoTrack.player as VideoPlayer).elementToRender!;
    const surface = new OffscreenCanvas(2, 2).getContext("2d")!;
    const readColors = () => {
      surface.drawImage(shown as HTMLCanvasElement | HTMLVideoElement, 0, 0, 2, 2);
      return [0, 1].map((y) => {
        const [red, , blue] = surface.getImageData(0, y, 1, 1).data;
        if (Math.max(red, blue) < 100) return "black";
        return red > blue ? "red" : "blue";
      });
    };
    let colors: string[] = [];
    for (let frame = 0; frame < 60; frame++) {
      await new Promise(requestAnimationFrame);
      colors = readColors();
      if (!colors.includes("black")) break;
    }
    return [shown.tagName, ...colors];
  }, userID);
}

for (const { fallback, renderer, element } of [
  { fallback: "wasm", renderer: "webgl", element: "CANVAS" },
  { fallback: "wasm_2d", renderer: "2d", element: "CANVAS" },
  { fallback: "wasm_video", renderer: "videoFrame", element: "VIDEO" },
]) {
  test(`what a plug-in decodes is seen with the renderer ${renderer}`, async ({ anna, ben }) => {
    await anna.page.evaluate(() => callPage.enter("studio"));
    await publishColors(anna);
    await ben.page.evaluate(() => callPage.enter("studio"));
    const receive = async () => {
      const received = await ben.page.evaluate(() => callPage.getReceived());
      return received[anna.userID]?.pictures ?? 0;
    };
    await expect.poll(receive, WITH_PATIENCE).toBeGreaterThan(0);

    const downgrade = await ben.page.evaluate(
      ([userId, advice]) => callPage.decode(userId, advice),
      [anna.userID, fallback],
    );
    expect(downgrade).toMatchObject({ type: "wasm", renderer });
    await expect.poll(() => lookAt(ben, anna), WITH_PATIENCE).toEqual([element, "red", "blue"]);
  });
}
