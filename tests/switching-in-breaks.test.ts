/*
 * Checks that what somebody switches while the line or the service is down still holds afterwards.
 * One video call goes through all three steps, so each step switches back on what it switched off
 * before the next begins. The waits of REPETITION_MS give a belated request the chance to overturn
 * the newest choice, which the check after them would reveal.
 */
import {
  button,
  countOpenCameras,
  expectToHear,
  expectToSee,
  hearTones,
  openChats,
  press,
  talk,
  test,
} from "./callers.ts";
import { expect, withoutNetwork } from "./fixtures.ts";

// Several browsers that film take their time on a busy machine.
test.describe.configure({ timeout: 120_000 });

const BREAK_MS = 1500;
/** In hertz. */
const BENS_TONE = 1000;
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
      // The camera has to be let go on Anna's own page, without waiting for the line to return.
      expect(await countOpenCameras(anna)).toBe(0);
      await anna.page.waitForTimeout(BREAK_MS);
    });
    await press(anna, "摄像头已关");
    await anna.page.waitForTimeout(REPETITION_MS);
    await expectToSee(ben, anna);
  });

  await test.step("the loudspeaker goes off and the call gets small while the service starts again", async () => {
    await service.pause();
    await press(anna, "扬声器已开");
    await press(anna, "最小化");
    await anna.page.waitForTimeout(BREAK_MS);
    await service.resume();
    await expectToHear(ben, anna);
    await anna.page.waitForTimeout(REPETITION_MS);
    // Only Anna's loudspeaker is off: Ben hears her, while no tone of his may sound on her side.
    expect(await hearTones(anna, [BENS_TONE])).toEqual([]);

    await press(anna, "返回通话");
    await expect(anna.page.getByText(/网络不佳$/)).toBeHidden();
    await press(anna, "扬声器已关");
    await Promise.all([expectToHear(anna, ben), expectToSee(anna, ben)]);
  });
});
