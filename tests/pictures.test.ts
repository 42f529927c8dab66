import { expect } from "./fixtures.ts";
import type { PicturePage } from "./picture-page/picture-page.ts";
import { testWithPage } from "./small-pages.ts";

declare const picturePage: PicturePage;

const test = testWithPage("picture-page");

for (const kind of ["webgl", "2d"] as const) {
  test(`a picture that is drawn with ${kind} keeps its colours where they are`, async ({
    page,
  }) => {
    await page.goto("/");
    await page.evaluate((chosen) => picturePage.draw(chosen, "colors"), kind);
    await expect
      .poll(() => page.evaluate(() => picturePage.readCorners()))
      .toEqual(["red", "lime", "blue", "white"]);
  });

  test(`a camera that is drawn with ${kind} keeps its pace, also behind other tabs`, async ({
    page,
  }) => {
    await page.goto("/");
    await page.evaluate((chosen) => picturePage.draw(chosen, "camera"), kind);
    const countPictures = () => page.evaluate(() => picturePage.countPictures(2));
    await expect.poll(countPictures).toBeGreaterThan(10);
    expect(await countPictures()).toBeLessThan(40);

    await page.evaluate(() => picturePage.hide());
    await expect.poll(countPictures).toBeGreaterThan(10);
    expect(await countPictures()).toBeLessThan(40);
  });
}

test("the owner learns when the browser takes WebGL away", async ({ page }) => {
  await page.goto("/");
  await page.evaluate(() => picturePage.draw("webgl", "camera"));
  expect(await page.evaluate(() => picturePage.loseContext())).toContain("webgl context lost");
});
