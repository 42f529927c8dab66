import type { CallPage } from "./call-page/call-page.ts";
import { expect, type Person } from "./fixtures.ts";
import { expectPictures, test } from "./room-callers.ts";

declare const callPage: CallPage;

test.describe.configure({ timeout: 90_000 });

const WITH_PATIENCE = { timeout: 30_000 };

/** Sends a green person whose mask, to the right, shows the upper half only. */
async function publishMaskedPicture({ page }: Person): Promise<void> {
  await page.evaluate(async () => {
    const videoTrack = callPage.paint(["lime white", "lime black"], 640, 240);
    await callPage.client.startLocalVideo({ option: { videoTrack } });
  });
}

/** What is seen in the middle of the upper and the lower half of the view's canvas. */
function lookAtCanvas({ page }: Person) {
  return page.evaluate(() => {
    const canvas = document.querySelector<HTMLCanvasElement>("#seat canvas");
    const surface = canvas?.getContext("2d");
    if (!canvas || !surface) return undefined;

    const { width, height } = canvas;
    const [upper, lower] = [0.25, 0.75].map((y) => {
      const [red, green, , alpha] = surface.getImageData(width / 4, y * height, 1, 1).data;
      if (alpha === 0) return "nothing";
      return green > 128 && red < 128 ? "the person" : "something else";
    });
    return { shape: width / height, upper, lower };
  });
}

/** Moves the friend, who floats over the page, by so much. */
async function drag({ page }: Person, { x, y }: { x: number; y: number }): Promise<void> {
  const view = (await page.locator("#seat canvas").boundingBox())!;
  const [left, top] = [view.x + 20, view.y + 20];
  await page.mouse.move(left, top);
  await page.mouse.down();
  await page.mouse.move(left + x, top + y);
  await page.mouse.up();
}

/** In pixels; NaN when the page alone decides where the friend is. */
function getPlace({ page }: Person): Promise<{ left: number; top: number }> {
  return page.locator("#seat canvas").evaluate(({ parentElement }) => {
    const { left, top } = parentElement!.style;
    return { left: parseFloat(left), top: parseFloat(top) };
  });
}

test("a friend is shown in a canvas, and without the room when the friend's client cuts it out", async ({
  anna,
  ben,
}) => {
  await anna.page.evaluate(() => callPage.enter("balcony"));
  await publishMaskedPicture(anna);
  await ben.page.evaluate(() => callPage.enter("balcony"));
  await expectPictures(ben, anna);

  const video = { userId: anna.userID, streamType: "main" } as const;
  await ben.page.evaluate(async (shown) => {
    const view = Object.assign(document.createElement("div"), { id: "seat" });
    document.body.append(view);
    await callPage.client.stopRemoteVideo(shown);
    await callPage.client.startRemoteVideo({ ...shown, view, option: { canvasRender: true } });
  }, video);
  await expect
    .poll(() => lookAtCanvas(ben), WITH_PATIENCE)
    .toEqual({ shape: 640 / 240, upper: "the person", lower: "the person" });

  const lookAfterMessage = async () => {
    await ben.page.evaluate((shown) => {
      const data = Uint8Array.of(0, 1, 1).buffer;
      callPage.client.room.emit("sei-message", { ...shown, seiPayloadType: 50, data });
    }, video);
    return lookAtCanvas(ben);
  };
  await expect
    .poll(lookAfterMessage, WITH_PATIENCE)
    .toEqual({ shape: 320 / 240, upper: "the person", lower: "nothing" });

  // The friend can be moved a moment after the room has gone.
  await expect(async () => {
    await drag(ben, { x: 100, y: 60 });
    // Phones scale the page, and tell places in whole pixels.
    const { left, top } = await getPlace(ben);
    expect(left).toBeCloseTo(100, -1);
    expect(top).toBeCloseTo(60, -1);
  }).toPass(WITH_PATIENCE);

  await ben.page.evaluate(
    (shown) => callPage.client.updateRemoteVideo({ ...shown, option: { draggable: false } }),
    video,
  );
  await drag(ben, { x: 10, y: 10 });
  expect(await getPlace(ben)).toEqual({ left: NaN, top: NaN });

  await ben.page.evaluate((shown) => callPage.client.stopRemoteVideo(shown), video);
  expect(await lookAtCanvas(ben)).toBeUndefined();
});
