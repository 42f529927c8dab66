/*
 * Checks that a remote picture can still be seen after its decoding has moved to a plug-in, once
 * for each of three renderers. One page sends a track painted red above blue; the other enters the
 * same room, sees it and is then switched over with callPage.decode. lookAt is polled until the
 * element and both colours are right. callPage exists only in the browser, so it is declared here
 * and used inside evaluate.
 */
import type { VideoPlayer } from "../src/media/track/players/video-player.ts";
import type { CallPage } from "./call-page/call-page.ts";
import { expect, type Person } from "./fixtures.ts";
import { expectPictures, test } from "./room-callers.ts";
import type { Place } from "./senses.ts";

declare const callPage: CallPage;

test.describe.configure({ timeout: 90_000 });

const WITH_PATIENCE = { timeout: 30_000 };
/**
 * The middle of the upper half and the middle of the lower half, as fractions of the picture.
 */
const ABOVE_AND_BELOW: Place[] = [
  [0.5, 0.25],
  [0.5, 0.75],
];

/**
 * What is in the view of somebody's picture, and its colours above and below. A canvas of WebGL is empty again as soon as
 * the browser has shown it, so this looks just before that, until there is a new picture.
 */
function lookAt({ page }: Person, { userID }: Person) {
  return page.evaluate(
    async ([userId, places]) => {
      let colors: string[] = [];
      for (let frame = 0; frame < 60; frame++) {
        await new Promise(requestAnimationFrame);
        // No answer counts as black, so the loop tries the next frame, 60 at most.
        colors = callPage.see(userId, places) ?? ["black"];
        if (!colors.includes("black")) break;
      }
      const { remoteVideoTrack } = callPage.client.room.remotePublishedUserMap.get(userId)!;
      // Without an element the first entry is undefined, which matches no expected list, and the
      // poll looks again.
      return [(remoteVideoTrack.player as VideoPlayer).elementToRender?.tagName, ...colors];
    },
    [userID, ABOVE_AND_BELOW] as const,
  );
}

for (const { fallback, renderer, element } of [
  { fallback: "wasm", renderer: "webgl", element: "CANVAS" },
  { fallback: "wasm_2d", renderer: "2d", element: "CANVAS" },
  { fallback: "wasm_video", renderer: "videoFrame", element: "VIDEO" },
]) {
  test(`what a plug-in decodes is seen with the renderer ${renderer}`, async ({ anna, ben }) => {
    await anna.page.evaluate(() => callPage.enter("studio"));
    await anna.page.evaluate(() => {
      const videoTrack = callPage.paint(["red", "blue"]);
      return callPage.client.startLocalVideo({ option: { videoTrack } });
    });
    await ben.page.evaluate(() => callPage.enter("studio"));
    await expectPictures(ben, anna);

    const downgrade = await ben.page.evaluate(
      ([userId, advice]) => callPage.decode(userId, advice),
      [anna.userID, fallback],
    );
    expect(downgrade).toMatchObject({ type: "wasm", renderer });
    await expect.poll(() => lookAt(ben, anna), WITH_PATIENCE).toEqual([element, "red", "blue"]);
  });
}
