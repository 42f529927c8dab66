import { expectToHear, expectToSee, openChats, PATIENCE, talk, test } from "./callers.ts";
import { expect } from "./fixtures.ts";

// Several browsers that film take their time on a busy machine.
test.describe.configure({ timeout: 120_000 });

const OTHER_IS_LOST = "当前通话对方网络不佳";

/** What comes is counted every 2 s, and only who was counted before can be missed. */
const UNTIL_COUNTED_MS = 5000;

test("whoever sees the other's picture stand still reads why, until it moves again", async ({
  anna,
  ben,
  service,
}) => {
  await openChats(service, anna, ben);
  await talk(anna, ben, "视频通话");
  await expectToSee(anna, ben);
  await expectToHear(anna, ben);

  const note = anna.page.getByText(OTHER_IS_LOST);
  await anna.page.waitForTimeout(UNTIL_COUNTED_MS);
  await service.post("/test/disturb-media", { userID: ben.userID, uplinkKilobits: 0 });
  await expect(note).toBeVisible(PATIENCE);
  await service.post("/test/disturb-media", {});
  await expect(note).toBeHidden(PATIENCE);
});
