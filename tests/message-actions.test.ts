/*
 * Tests what can be done with a message that is already in the chat: seeing its readers, reacting,
 * copying, translating, choosing and taking back. Anna works with mouse and keyboard, Ben by
 * touch, and what one does is checked on the other's page where it should show. The copying tests
 * compare the page's own menu entry with the browser's keys, reading the clipboard after each
 * copy.
 */
import type { Locator, Page } from "@playwright/test";

import { expect, openGroup, test, write } from "./fixtures.ts";
import { pressLong } from "./hands.ts";

const list = (page: Page) => page.getByRole("log");

test("members of a group see who has read their messages, and react to them", async ({
  anna,
  ben,
  service,
}) => {
  // Anna's page must be ready before the group is made, so that the group reaches her as news.
  await expect(anna.page.getByRole("button", { name: "通讯录" })).toBeVisible();
  const userIDs = [ben.userID, anna.userID];
  await service.post("/test/create-group", { name: "船社", userIDs });
  await openGroup(anna.page, "船社");
  await write(anna, "週末去划船");

  // Who has read it.
  await list(anna.page).getByRole("button", { name: "未读" }).click();
  const readers = anna.page.getByRole("dialog", { name: "消息详情" });
  await expect(readers.getByRole("listitem")).toHaveText("Ben");
  await ben.page.getByRole("listitem").getByRole("button", { name: "船社" }).tap();
  // The dialog stays open while Ben reads, so its counts have to change without being opened
  // again.
  await expect(readers.getByRole("tab", { name: "已读" })).toContainText("1");
  await readers.getByRole("tab", { name: "已读" }).click();
  await expect(readers.getByRole("listitem")).toHaveText("Ben");
  await expect(readers).toContainText("加载结束");
  // Whoever presses something beside it doesn't ask for it any more.
  await anna.page.getByRole("textbox", { name: "请输入消息" }).click();
  await expect(readers).toHaveCount(0);
  await expect(list(anna.page)).toContainText("全部已读");

  // A reaction from the phone, and the same from the desktop, taken back again.
  await pressLong(list(ben.page).getByText("週末去划船"));
  await ben.page.getByRole("button", { name: "[微笑]" }).tap();
  await expect(list(anna.page).getByRole("button", { name: "[微笑]" })).toHaveText("Ben");
  await openMenu(anna.page, "週末去划船");
  await anna.page.getByRole("button", { name: "[微笑]", exact: true }).click();
  const reaction = list(ben.page).getByRole("button", { name: "[微笑]" });
  // Both orders of the names are accepted here, whereas the list in the dialog below must show
  // Anna first.
  await expect(reaction).toHaveText(/Ben,Anna|Anna,Ben/);
  await list(anna.page).getByRole("button", { name: "[微笑]" }).click();
  await expect(anna.page.getByRole("dialog").getByRole("listitem")).toHaveText(["Anna", "Ben"]);
  // Anna can take back only her own reaction, so Ben's must remain.
  await anna.page.getByRole("dialog").getByRole("button", { name: "删除" }).click();
  await expect(reaction).toHaveText("Ben");
  await anna.page.keyboard.press("Escape");
});

test("what is marked in the messages is copied as with the keys for it, and nothing else", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = anna;
  // The first message has two lines and an emoji code, because copying must keep the line break
  // and write the emoji as its label.
  for (const text of ["第一行\n第二行[QEPEmoji_Smile]", "週末去划船"]) {
    await service.post("/test/send-text", { from: ben.userID, to: anna.userID, text });
  }
  await page.getByRole("listitem").getByText("週末去划船").click();
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  const last = list(page).getByText("週末去划船");
  const first = list(page).getByText("第一行");
  // Returns the text of each type on the clipboard, the plain one first, and then empties the
  // clipboard. A later copy that does nothing therefore can't pass with what was copied before.
  const readClipboard = () =>
    page.evaluate(async () => {
      const [item] = await navigator.clipboard.read();
      const texts = await Promise.all(
        item.types.map(async (type) => (await item.getType(type)).text()),
      );
      await navigator.clipboard.writeText("");
      return texts;
    });
  const copyFrom = async (message: Locator) => {
    await message.click({ button: "right" });
    await page.getByRole("menuitem", { name: "复制" }).click();
    // The notice of an earlier copy may still be visible, so the first one is enough.
    await expect(page.getByText("文本复制成功").first()).toBeVisible();
    return readClipboard();
  };

  // Three clicks mark the whole line. The browser may add a line break to it, hence the trim.
  await last.click({ clickCount: 3 });
  await page.keyboard.press("Control+c");
  expect((await readClipboard())[0].trim()).toBe("週末去划船");
  await last.click({ clickCount: 3 });
  expect((await copyFrom(last))[0].trim()).toBe("週末去划船");

  // Drags from the left edge of the first message to 25 pixels into the last, which takes in its
  // first two characters.
  const markBoth = async () => {
    await first.hover({ position: { x: 1, y: 5 } });
    await page.mouse.down();
    await last.hover({ position: { x: 25, y: 5 } });
    await page.mouse.up();
  };
  await markBoth();
  await page.keyboard.press("Control+c");
  const byKeys = await readClipboard();
  // The text is marked again so that the menu starts from the same state as the keys did.
  await markBoth();
  expect(byKeys[0]).toBe("第一行\n第二行[微笑]\n週末");
  // Compares each type on the clipboard, so the formatted version has to match as well as the
  // plain text.
  expect(await copyFrom(first)).toEqual(byKeys);

  await page.getByRole("textbox", { name: "请输入消息" }).click();
  // The click into the field has removed the marking. Now the menu copies the whole message it was
  // opened on, as plain text alone.
  expect(await copyFrom(first)).toEqual(["第一行\n第二行[微笑]"]);
});

test("what is marked is copied; by keyboard a message is translated, and several are chosen with a press anywhere", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = anna;
  await service.post("/test/send-text", { from: ben.userID, to: anna.userID, text: "週末去划船" });
  await page.getByRole("listitem").getByText("週末去划船").click();

  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  await list(page)
    .getByText("週末去划船")
    .dblclick({ position: { x: 10, y: 10 } });
  const marked = await page.evaluate(() => String(getSelection()));
  // What a double click marks depends on how the browser splits words, so it is read back. At
  // least one character must follow it: "週末" fits, the whole message doesn't.
  expect("週末去划船").toMatch(new RegExp(`^${marked}.`));
  // The right click lands on the marked word, at the same position, so that the marking is kept.
  await list(page)
    .getByText("週末去划船")
    .click({ button: "right", position: { x: 10, y: 10 } });
  await page.getByRole("menuitem", { name: "复制" }).click();
  await expect(page.getByText("文本复制成功")).toBeVisible();
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe(marked);

  await list(page).focus();
  await page.keyboard.press("ArrowUp");
  await page.keyboard.press("Enter");
  // The menu must hold the focus, or the next key would go elsewhere.
  await expect(page.getByRole("menu")).toBeFocused();
  await page.getByRole("menuitem", { name: "翻译" }).press("Enter");
  // The original begins with 週 and the translation with 周, so this text can't be the message
  // itself.
  await expect(list(page)).toContainText("周末去划船");

  await openMenu(page, "週末去划船");
  await page.getByRole("menuitem", { name: "多选" }).click();
  // The messages move up for these buttons.
  await page.getByRole("button", { name: "逐条转发" }).click({ trial: true });
  // With force, Playwright doesn't insist that the text itself receives the press. Whatever lies
  // over it while choosing may take it.
  await list(page).getByText("週末去划船").click({ force: true });
  await expect(list(page).getByRole("checkbox", { name: "週末去划船" })).toBeChecked();
});

test("a message that is taken back closes its menu at the others", async ({
  anna,
  ben,
  service,
}) => {
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  await service.post("/test/send-text", { from: ben.userID, to: anna.userID, text: "在吗" });
  await anna.page.getByRole("listitem").getByText("在吗").click();
  // Both have the chat open, so Anna's menu is up on her page when Ben takes the message back from
  // his.
  await ben.page.getByRole("listitem").getByText("在吗").click();

  await openMenu(anna.page, "在吗");
  await pressLong(list(ben.page).getByText("在吗"));
  await ben.page.getByRole("menuitem", { name: "撤回" }).tap();

  await expect(list(anna.page)).toContainText("撤回了一条消息");
  // The menu belongs to a message that no longer exists, so it must not stay open with actions for
  // it.
  await expect(anna.page.getByRole("menu")).toBeHidden();
});

/**
 * Returns only when the menu is visible, so callers can press an entry or count on it being open.
 */
async function openMenu(page: Page, text: string): Promise<void> {
  await list(page).getByText(text).click({ button: "right" });
  await expect(page.getByRole("menu")).toBeVisible();
}
