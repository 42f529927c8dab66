import {
  button,
  choose,
  expectToBeFree,
  expectToHear,
  expectToSee,
  openGroup,
  PATIENCE,
  press,
  test,
} from "./callers.ts";
import { expect } from "./fixtures.ts";

// Several browsers that film take their time on a busy machine.
test.describe.configure({ timeout: 120_000 });

/** Newcomers find no room for pictures, and sound still passes. */
const BUSY_PERCENT = 85;
/** A shorter burst of work keeps out nobody. */
const LOAD_MEASURED_MS = 6000;

test("whoever comes while the service can hardly keep up talks without pictures, and reads why", async ({
  anna,
  ben,
  carl,
  service,
}) => {
  const people = [anna, ben, carl];
  const late = [ben, carl];
  const userIDs = people.map(({ userID }) => userID);
  await Promise.all(people.map(({ page }) => expect(page.getByText("欢迎使用")).toBeVisible()));
  await service.post("/test/create-group", { name: "船社", userIDs });
  await openGroup(anna.page, "船社");
  await press(anna, "视频通话");
  await choose(anna.page.getByRole("dialog"), "Ben", "Carl");
  await Promise.all(late.map((person) => expect(button(person, "接听")).toBeVisible(PATIENCE)));
  await service.post("/test/disturb-media", { busyPercent: BUSY_PERCENT });
  await anna.page.waitForTimeout(LOAD_MEASURED_MS);

  await Promise.all(late.map((person) => press(person, "接听")));
  for (const person of late) {
    await expect(person.page.getByText("你暂时只能语音通话")).toBeVisible(PATIENCE);
    await expect(button(person, "摄像头已关")).toBeVisible(PATIENCE);
    await expectToHear(person, ...people.filter((other) => other !== person));
    await expect(person.page.locator(`[id="${anna.userID}"] video`)).toBeHidden();
  }
  await expectToSee(anna, anna);
  await expectToHear(anna, ...late);

  await service.post("/test/disturb-media", {});
  for (const person of late) {
    await expect(person.page.getByText("你可以打开摄像头")).toBeVisible(PATIENCE);
    await expectToSee(person, anna);
  }
  await press(carl, "摄像头已关");
  await expectToSee(anna, carl);
  await expectToSee(ben, carl);
  await press(anna, "挂断");
  await press(ben, "挂断");
  await Promise.all(people.map(expectToBeFree));
});
