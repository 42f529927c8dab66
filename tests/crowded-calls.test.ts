import {
  button,
  choose,
  expectToBeFree,
  expectToHear,
  expectToSee,
  openGroupOf,
  PATIENCE,
  press,
  test,
} from "./callers.ts";
import { expect } from "./fixtures.ts";
import { NEW_PRESS_MS } from "./hands.ts";

// Several browsers that film take their time on a busy machine.
test.describe.configure({ timeout: 240_000 });

/** Newcomers find no room for pictures, and sound still passes. */
const BUSY_PERCENT = 85;
/** A shorter burst of work keeps out nobody. */
const LOAD_MEASURED_MS = 6000;
/** Whatever else the machine has to do counts as well. */
const UNTIL_CALM = { timeout: 90_000 };

test("whoever comes or starts a camera while the service can hardly keep up sends no picture, and reads why", async ({
  anna,
  ben,
  carl,
  service,
}) => {
  const people = [anna, ben, carl];
  await openGroupOf(service, people);
  await press(anna, "视频通话");
  await choose(anna.page.getByRole("dialog"), "Carl");
  await press(carl, "接听");
  await expectToSee(anna, carl);
  await service.post("/test/disturb-media", { busyPercent: BUSY_PERCENT });
  await anna.page.waitForTimeout(LOAD_MEASURED_MS);

  await press(anna, "邀请成员");
  await choose(anna.page.getByRole("dialog"), "Ben");
  await press(ben, "接听");
  await expect(ben.page.getByText("你暂时只能语音通话")).toBeVisible(PATIENCE);
  await expect(button(ben, "摄像头已关")).toBeVisible(PATIENCE);
  await expectToHear(ben, anna, carl);
  await expect(ben.page.locator(`[id="${anna.userID}"] video`)).toBeHidden();
  await expectToHear(anna, ben, carl);
  await Promise.all([expectToSee(anna, carl), expectToSee(carl, anna)]);

  await press(carl, "摄像头已开");
  await carl.page.waitForTimeout(NEW_PRESS_MS);
  await press(carl, "摄像头已关");
  await expect(carl.page.getByText("你暂时只能语音通话")).toBeVisible(PATIENCE);
  await expect(button(carl, "摄像头已关")).toBeVisible(PATIENCE);
  await expectToSee(carl, anna);

  await service.post("/test/disturb-media", {});
  // News of somebody's network may soon take the place of the words.
  const both = [ben, carl];
  await Promise.all(
    both.map(({ page }) => expect(page.getByText("你可以打开摄像头")).toBeVisible(UNTIL_CALM)),
  );
  for (const person of both) {
    await press(person, "摄像头已关");
    await expectToSee(anna, person);
  }
  await Promise.all([expectToSee(ben, anna), expectToSee(ben, carl)]);
  await press(anna, "挂断");
  await press(carl, "挂断");
  await Promise.all(people.map(expectToBeFree));
});
