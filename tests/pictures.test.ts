/*
 * Draws a test picture and the camera through both kinds of context, and checks the track that
 * comes out from inside the page. Every test loads the page afresh and calls draw before anything
 * else, since the later calls read what it left there. Results are polled, because the first
 * pictures may come late.
 */
import { expect } from "./fixtures.ts";
import type { PicturePage } from "./picture-page/picture-page.ts";
import { testWithPage } from "./small-pages.ts";

declare const picturePage: PicturePage;

const test = testWithPage("picture-page");
test.describe.configure({ timeout: 90_000 });

/** Of 30 that the camera brings in two seconds. A busy machine without a graphics card draws few, but one alone stands still. */
const MIN_PICTURES = 2;
/**
 * Two seconds at 15 pictures each make 30. The room above that allows for uneven timing, while a
 * graph that draws much faster than its camera fails.
 */
const MAX_PICTURES = 40;
const WITH_PATIENCE = { timeout: 30_000 };

for (const kind of ["webgl", "2d"] as const) {
  test(`a picture that is drawn with ${kind} keeps its colours where they are`, async ({
    page,
  }) => {
    await page.goto("/");
    await page.evaluate((chosen) => picturePage.draw(chosen, "colors"), kind);
    await expect
      .poll(() => page.evaluate(() => picturePage.readCorners()), WITH_PATIENCE)
      .toEqual(["red", "lime", "blue", "white"]);
  });

  test(`a camera that is drawn with ${kind} goes on, also behind other tabs`, async ({ page }) => {
    await page.goto("/");
    await page.evaluate((chosen) => picturePage.draw(chosen, "camera"), kind);
    // Each call watches for about two seconds, so a poll repeats whole counts.
    const countPictures = () => page.evaluate(() => picturePage.countPictures(2));
    await expect.poll(countPictures, WITH_PATIENCE).toBeGreaterThanOrEqual(MIN_PICTURES);
    expect(await countPictures()).toBeLessThan(MAX_PICTURES);

    await page.evaluate(() => picturePage.hide());
    await expect.poll(countPictures, WITH_PATIENCE).toBeGreaterThanOrEqual(MIN_PICTURES);
    expect(await countPictures()).toBeLessThan(MAX_PICTURES);
  });
}

test("the owner learns when the browser takes WebGL away", async ({ page }) => {
  await page.goto("/");
  await page.evaluate(() => picturePage.draw("webgl", "camera"));
  expect(await page.evaluate(() => picturePage.loseContext())).toContain("webgl context lost");
});
