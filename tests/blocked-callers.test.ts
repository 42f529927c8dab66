/*
 * Checks both sides of blocking in a group of three: a call from the blocked person doesn't ring,
 * yet both can talk once a third person invites. The block is set through the pages, as a user
 * would do it.
 */
import {
  button,
  choose,
  expectToBeFree,
  expectToHear,
  openGroupOf,
  PATIENCE,
  press,
  test,
} from "./callers.ts";
import { expect, type Person } from "./fixtures.ts";

test.describe.configure({ timeout: 120_000 });

/** It takes less until a call rings. */
const LONG_ENOUGH_MS = 4000;

test("whoever is blocked rings nobody, and is heard in the calls of others", async ({
  ben,
  carl,
  distantAnna: anna,
  service,
}) => {
  await openGroupOf(service, [ben, anna, carl]);
  // block finds Ben in Anna's list of friends, so they have to be friends first.
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  await block(anna, ben);
  await press(ben, "语音通话");
  await choose(ben.page.getByRole("dialog"), "Anna");
  await expect(button(ben, "挂断")).toBeVisible(PATIENCE);
  // Nothing tells that a call was withheld, so the test gives it time to ring before looking at
  // Anna.
  await ben.page.waitForTimeout(LONG_ENOUGH_MS);
  await expectToBeFree(anna);
  await press(ben, "挂断");
  await expectToBeFree(ben);

  await press(ben, "语音通话");
  await choose(ben.page.getByRole("dialog"), "Carl");
  await press(carl, "接听");
  await press(carl, "邀请成员");
  await choose(carl.page.getByRole("dialog"), "Anna");
  await press(anna, "接听");
  await expectToHear(anna, ben, carl);
  // Anna doesn't hang up herself; being left alone has to free her.
  for (const person of [ben, carl]) await press(person, "挂断");
  await Promise.all([anna, ben, carl].map(expectToBeFree));
});

async function block({ page }: Person, { nickname }: Person): Promise<void> {
  await page.getByRole("button", { name: "通讯录" }).click();
  await page.getByText("我的好友").click();
  await page.getByText(nickname, { exact: true }).locator("visible=true").click();
  const isBlocked = page.getByRole("switch", { name: "加入黑名单" });
  await isBlocked.click();
  await expect(isBlocked).toBeChecked();
}
