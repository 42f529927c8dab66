/*
 * Uses the browser's way back as a phone does and checks that each step closes one layer: a menu,
 * a sheet, a picker, a choice of messages and in the end the chat. A step undoes what was opened
 * last, so the order of opening decides what each check has to expect. Checks that something has
 * gone are often paired with one that what lay beneath is still there; expectToClose does this for
 * stacked dialogs. The last test follows the focus instead, into a chat and back to its row.
 */
import type { Page } from "@playwright/test";

import { expect, openGroup, test } from "./fixtures.ts";
import { pressLong } from "./hands.ts";
import { NEW_PRESS_MS } from "./hands.ts";

test("a phone's way back closes the topmost page or sheet, and never the app", async ({ ben }) => {
  const { page } = ben;
  await page.getByRole("button", { name: "发起会话" }).click();
  // Waits for the menu, as a step back taken too early would not be the one that closes it.
  await expect(page.getByRole("menu")).toBeVisible();
  await page.goBack();
  await expect(page.getByRole("menu")).toBeHidden();

  await page.getByRole("button", { name: "个人中心" }).click();
  await page.getByRole("button", { name: "编辑资料" }).click();
  await page.waitForTimeout(NEW_PRESS_MS);
  await page.getByRole("button", { name: "昵称" }).click();
  // The sheet for the nickname lies on top of the profile, so it has to go first and leave the
  // profile for the next step.
  await expectToClose(page, "设置昵称");
  await expectToClose(page, "编辑资料");
  await page.getByRole("button", { name: "关于" }).click();
  await page.getByRole("button", { name: "注销账户" }).click();
  await expectToClose(page, "注销后");
  await expectToClose(page, "SDK版本");
});

test("a remark on a phone is kept, however its field is left", async ({ ben, anna, service }) => {
  const { page } = ben;
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  await page.getByRole("button", { name: "通讯录" }).click();
  await page.getByRole("button", { name: "我的好友" }).click();

  // Two ways to leave the field: a press elsewhere on the page, and the way back.
  const ways = [() => page.getByRole("heading", { name: "好友资料" }).click(), () => page.goBack()];
  // Follows the name under which the friend is listed: the nickname first, then 船长0, which the
  // second round needs to find the row, and at last 船长1.
  let name = anna.nickname;
  for (const [index, leave] of ways.entries()) {
    await page.getByRole("listitem").getByRole("button", { name }).click();
    await page.getByRole("button", { name: "备注名" }).click();
    name = `船长${index}`;
    await page.getByRole("textbox", { name: "备注名" }).fill(name);
    await leave();
    // The press on the heading leaves the friend's page open, so it takes one step back to reach
    // the list. The other way is already such a step.
    if (index === 0) await page.goBack();
    await expect(page.getByRole("listitem").getByRole("button", { name })).toBeVisible();
  }
});

test("a phone's way back leaves a chat last, after what is open in it", async ({
  ben,
  anna,
  service,
}) => {
  const { page } = ben;
  await service.post("/test/send-text", { from: anna.userID, to: ben.userID, text: "在吗" });
  await page.getByRole("button", { name: "Anna" }).click();
  const text = page.getByRole("log").getByText("在吗");

  await page.getByRole("button", { name: "表情" }).tap();
  const emoji = page.getByRole("button", { name: "[微笑]" });
  await expect(emoji).toBeVisible();
  await page.goBack();
  await expect(emoji).toBeHidden();

  const choosing = page.getByRole("menuitem", { name: "多选" });
  await pressLong(text);
  await expect(choosing).toBeVisible();
  await page.goBack();
  await expect(choosing).toBeHidden();

  // The menu is opened a second time, now to start choosing, which is a layer of its own with its
  // own step back.
  await pressLong(text);
  await choosing.tap();
  const box = page.getByRole("checkbox", { name: "在吗" });
  await expect(box).toBeVisible();
  await page.goBack();
  await expect(box).toBeHidden();

  // Three steps back have closed the picker, the menu and the choice, and the chat is still there.
  // Only the fourth may leave it.
  await expect(text).toBeVisible();
  await page.goBack();
  await expect(page.getByRole("log")).toBeHidden();
  await expect(page.getByRole("navigation")).toBeVisible();
});

test("a phone's way back leads from those who have read a message to the chat", async ({
  ben,
  anna,
  service,
}) => {
  const { page } = ben;
  await service.post("/test/create-group", { name: "船社", userIDs: [anna.userID, ben.userID] });
  await openGroup(page, "船社");
  await page.getByRole("textbox", { name: "请输入消息" }).tap();
  await page.keyboard.type("周六见");
  await page.getByRole("button", { name: "发送", exact: true }).tap();
  await page.getByRole("log").getByRole("button", { name: "未读" }).tap();

  const readers = page.getByRole("dialog", { name: "消息详情" });
  await expect(readers).toContainText("Anna");
  // The readers were opened from the chat, so one step must end there and not in the list of
  // groups.
  await page.goBack();
  await expect(readers).toBeHidden();
  await expect(page.getByRole("log").getByText("周六见")).toBeVisible();
});

/** Only what is on top goes. */
async function expectToClose(page: Page, text: string): Promise<void> {
  // Looks only in the dialog that comes last in the document, so the same text in one beneath it
  // can't satisfy the check.
  const top = page.getByRole("dialog").last().getByText(text).first();
  await expect(top).toBeVisible();
  await page.goBack();
  await expect(top).toBeHidden();
  // Still having the navigation shows that the step did not lead out of the app.
  await expect(page.getByRole("navigation")).toBeVisible();
}

test("whoever listens to a phone is led into a chat, to the next message, and back to the list", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = ben;
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  for (const text of ["早", "去不去", "好"]) {
    await service.post("/test/send-text", { from: anna.userID, to: ben.userID, text });
  }
  const chat = page.getByRole("button", { name: anna.nickname });
  await chat.tap();
  await expect(page.getByRole("log")).toBeFocused();

  // The arrow keys mark the newest message, then the one before it.
  await page.keyboard.press("ArrowUp");
  await page.keyboard.press("ArrowUp");
  // Opens the menu of 去不去, the middle one of three, so that a next message is left to take the
  // focus once it is deleted.
  await page.keyboard.press("Enter");
  await page.getByRole("menuitem", { name: "删除" }).tap();
  await expect(page.getByRole("log").getByText("去不去")).toBeHidden();
  await expect(page.locator(":focus")).toContainText("好");

  await page.getByRole("button", { name: "返回" }).tap();
  // The focus returns to the very row that was tapped, so a listener goes on from the same place.
  await expect(chat).toBeFocused();
});
