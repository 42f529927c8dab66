import {
  button,
  countOpenCameras,
  expectToHear,
  expectToSee,
  openChats,
  press,
  talk,
  test,
} from "./callers.ts";
import { expect, withoutNetwork } from "./fixtures.ts";

// Several browsers that film take their time on a busy machine.
test.describe.configure({ timeout: 120_000 });

const BREAK_MS = 1500;
/** A request without an answer has been repeated by then. */
const REPETITION_MS = 6000;

test("what somebody switches off and on in a break holds, at once and for good", async ({
  anna,
  ben,
  service,
}) => {
  await openChats(service, anna, ben);
  await talk(anna, ben, "视频通话");
  await Promise.all([expectToHear(ben, anna), expectToSee(ben, anna)]);

  await test.step("the microphone goes off in a break, and on again after it", async () => {
    await withoutNetwork(anna, async () => {
      await press(anna, "麦克风已开");
      await anna.page.waitForTimeout(BREAK_MS);
    });
    await press(anna, "麦克风已关");
    await anna.page.waitForTimeout(REPETITION_MS);
    await expectToHear(ben, anna);
  });

  await test.step("the camera goes out while the line is down", async () => {
    await withoutNetwork(anna, async () => {
      await press(anna, "摄像头已开");
      await expect(button(anna, "摄像头已关")).toBeVisible();
      expect(await countOpenCameras(anna)).toBe(0);
      await anna.page.waitForTimeout(BREAK_MS);
    });
    await press(anna, "摄像头已关");
    await anna.page.waitForTimeout(REPETITION_MS);
    await expectToSee(ben, anna);
  });
});
