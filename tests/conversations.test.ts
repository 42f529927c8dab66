/*
 * Drives the conversation list in the browser while other people's messages come in through the
 * service's test routes. `write` makes two people friends and sends a text between them, `rowOf`
 * finds the row that shows it, and `choose` picks an entry from that row's menu. The tests then
 * wait for what the list shows: its order, the count of unread messages and the last text. Since
 * rows are ordered by their newest message, the order in which the tests write decides the order
 * they expect.
 */
import type { Locator, Page } from "@playwright/test";

import { expect, register, test } from "./fixtures.ts";
import type { LocalService } from "./service.ts";

test("unread messages are counted until the chat is opened", async ({ anna, ben, service }) => {
  await write(service, ben.userID, anna.userID, "早上好");
  await write(service, ben.userID, anna.userID, "在吗？");
  const row = rowOf(anna.page, "Ben");
  // The row's text begins with the count and ends with the newest message, so two messages from
  // Ben give "2", the name and then "在吗？".
  await expect(row).toHaveText(/^2\s*Ben.*在吗？$/);

  await row.click();
  await expect(anna.page.getByRole("heading", { name: "Ben" })).toBeVisible();
  // The name now stands first, which means that the count before it is gone.
  await expect(row).toHaveText(/^Ben/);
  await expect(row).toHaveAttribute("aria-current", "true");
});

test("a pinned conversation stays first, and a muted one counts quietly", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = anna;
  const { userID: carl } = await register(service, "Carl");
  await write(service, carl, anna.userID, "hi");
  await write(service, ben.userID, anna.userID, "早上好");
  // A list of patterns checks number and order at once: Ben wrote after Carl, so he stands above
  // him.
  await expect(page.getByRole("listitem")).toHaveText([/Ben/, /Carl/]);

  await choose(page, "Carl", "置顶会话");
  await expect(page.getByRole("listitem")).toHaveText([/Carl/, /Ben/]);
  await choose(page, "Carl", "取消置顶");
  // Without the pin the newest message decides again, and Ben's is newer than Carl's.
  await expect(page.getByRole("listitem")).toHaveText([/Ben/, /Carl/]);

  await choose(page, "Carl", "消息免打扰");
  await expect(rowOf(page, "Carl").getByAltText("消息免打扰")).toBeVisible();
  await write(service, carl, anna.userID, "还在吗？");
  // Carl's chat was never opened, so "hi" and this text make two. Muted, they appear as "[2条]"
  // before the text and not as a number before the name.
  await expect(rowOf(page, "Carl")).toHaveText(/^Carl.*\[2条\]还在吗？$/);
  await choose(page, "Carl", "取消免打扰");
  // `[^\]]*` allows no closing bracket between name and text, so the quiet form of the count has
  // to be gone.
  await expect(rowOf(page, "Carl")).toHaveText(/^2\s*Carl[^\]]*还在吗？$/);
});

test("on a phone a conversation is deleted after a question", async ({ anna, ben, service }) => {
  const { page } = ben;
  await write(service, anna.userID, ben.userID, "早上好");
  await choose(page, "Anna", "删除会话");
  await page.getByRole("button", { name: "取消" }).click();
  await expect(rowOf(page, "Anna")).toBeVisible();

  await choose(page, "Anna", "删除会话");
  await expect(page.getByRole("dialog")).toContainText(/Anna.*将清空该聊天的消息记录/);
  await page.getByRole("button", { name: "确定" }).click();
  await expect(rowOf(page, "Anna")).toBeHidden();
});

test("the Tab key passes the conversations in one step, and the arrows lead through them", async ({
  anna: { page, userID },
  service,
}) => {
  for (const nickname of ["Carl", "Dora", "Emil"]) {
    // Each message is awaited before the next, which puts Emil, the last to write, on top.
    await write(service, (await register(service, nickname)).userID, userID, "hi");
  }
  await expect(page.getByRole("listitem")).toHaveText([/Emil/, /Dora/, /Carl/]);

  await page.getByRole("button", { name: "发起会话" }).focus();
  await page.keyboard.press("Tab");
  await expect(rowOf(page, "Emil")).toBeFocused();
  await page.keyboard.press("Tab");
  // The second Tab leaves the whole list, not just Emil's row. Shift+Tab then comes back to it,
  // and one arrow down leads from Emil to Dora.
  await expect(page.getByRole("listitem").locator(":focus")).toHaveCount(0);
  await page.keyboard.press("Shift+Tab");
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Enter");
  // Nothing is clicked before typing: Enter on the row has to put the focus where a message is
  // written.
  await page.keyboard.type("hello");
  await page.keyboard.press("Enter");
  await expect(page.getByRole("log")).toContainText("hello");
  await expect(page.getByRole("listitem")).toHaveText([/Dora/, /Emil/, /Carl/]);
});

async function write(service: LocalService, from: string, to: string, text: string): Promise<void> {
  // This is asked with each message, so the route has to bear two people who are friends already.
  await service.post("/test/befriend", { userIDs: [from, to] });
  await service.post("/test/send-text", { from, to, text });
}

/**
 * A name given as a string matches any part of the button's name, so people in one test need names
 * that don't occur in each other's rows.
 */
function rowOf(page: Page, name: string): Locator {
  return page.getByRole("listitem").getByRole("button", { name });
}

/** Opens the menu of a conversation, as a right click or a long press does. */
async function choose(page: Page, name: string, action: string): Promise<void> {
  await rowOf(page, name).click({ button: "right" });
  await page.getByRole("menuitem", { name: action }).click();
}
