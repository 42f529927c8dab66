/*
 * Checks that language settings reach what people read: refusals, calls, menus, the open chat and
 * the direction of writing. Labels are written out in the language a page should have, so finding
 * a button is itself part of the proof. People with special settings get a page of their own
 * through openPerson and an init script, and the test closes its context. The last test measures
 * letters on the screen with the helper at the end.
 */
import type { Locator } from "@playwright/test";

import { openChats, press } from "./callers.ts";
import { expect, openPerson, test } from "./fixtures.ts";

/** What somebody presses to make a group, and reads when its ID is taken. */
const REFUSED_GROUPS = [
  {
    // Runs in the browser, where names of this module don't exist, so key and value are written
    // out in both entries.
    initScript: () => localStorage.setItem("zorvik_language", "en"),
    labels: ["Start chat", "New group chat", "Done", "Group name", "Group ID", "Confirm"],
    refusal: "This group ID is taken",
  },
  {
    initScript: () => localStorage.setItem("zorvik_language", "zh_tw"),
    labels: ["發起對話", "發起群聊", "完成", "群名稱", "群ID", "確認"],
    refusal: "群 ID 已被使用",
  },
] as const;

test("whoever is refused something reads why, in their own language and without a code", async ({
  browser,
  ben,
  service,
}) => {
  // The ID is taken before anybody tries it. A refused attempt makes no group, so the same ID
  // serves for both languages.
  const groupID = "boats";
  await service.post("/test/create-group", { name: "船社", userIDs: [ben.userID], groupID });
  for (const { initScript, labels, refusal } of REFUSED_GROUPS) {
    const { page, userID } = await openPerson(browser, service, "Carl", { initScript });
    await service.post("/test/befriend", { userIDs: [ben.userID, userID] });
    // The order here has to match the labels above. Being constant, each list has a fixed length
    // of six, so no label can be undefined for the type checker.
    const [start, newGroup, done, name, id, confirm] = labels;
    await page.getByRole("button", { name: start }).click();
    await page.getByRole("menuitem", { name: newGroup }).click();
    await page.getByRole("checkbox", { name: "Ben" }).click();
    await page.getByRole("button", { name: done }).click();
    await page.getByRole("textbox", { name }).fill("Club");
    await page.getByRole("textbox", { name: id }).fill(groupID);
    await page.getByRole("button", { name: confirm }).click();
    // Compares the whole text, so an error code before or after the sentence would fail.
    await expect(page.getByRole("alert")).toHaveText(refusal);
    await page.context().close();
  }
});

test("calls speak the language of the page, whatever the browser speaks", async ({
  browser,
  ben,
  service,
}) => {
  // The browser claims English while the page stays Chinese. The Chinese names of the two call
  // buttons pressed below can be found only if the call follows the page.
  const initScript = () => Object.defineProperty(navigator, "language", { value: "en-US" });
  const carl = await openPerson(browser, service, "Carl", { initScript });
  await openChats(service, carl, ben);
  await press(carl, "语音通话");
  await press(carl, "挂断");
  await carl.page.context().close();
});

test("what the service can't translate or write down isn't offered", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = anna;
  await service.post("/test/send-text", { from: ben.userID, to: anna.userID, text: "See you" });
  await page.getByRole("listitem").getByText("See you").click();
  await page.getByRole("log").getByText("See you").click({ button: "right" });
  // Waits for an entry that does belong in the menu. Without it, the count of 0 would also be
  // reached before the menu is open.
  await expect(page.getByRole("menuitem", { name: "多选" })).toBeVisible();
  await expect(page.getByRole("menuitem", { name: "翻译" })).toHaveCount(0);

  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "设置" }).click();
  await expect(page.getByRole("group", { name: "显示在线状态" })).toBeVisible();
  await expect(page.getByRole("group", { name: "翻译语言" })).toHaveCount(0);
});

test("another language leaves the chat open, with what is written in it", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = anna;
  await service.post("/test/send-text", { from: ben.userID, to: anna.userID, text: "See you" });
  await page.getByRole("listitem").getByText("See you").click();
  await page.getByRole("textbox", { name: "请输入消息" }).click();
  await page.keyboard.type("On Sun");
  await page.getByRole("button", { name: "简体中文" }).click();
  await page.getByRole("menuitemradio", { name: "English" }).click();
  await expect(page.getByRole("log").getByText("See you")).toBeVisible();
  // The field's own name is translated too, so it needs a new locator after the change.
  const field = page.getByRole("textbox", { name: "Enter a message" });
  await expect(field).toHaveText("On Sun");
  // Puts the cursor behind the kept text, wherever the change of language left it, so that "On
  // Sun" and "day" join to "On Sunday".
  await field.press("End");
  await page.keyboard.type("day");
  await page.keyboard.press("Enter");
  await expect(page.getByRole("log").getByText("On Sunday")).toBeVisible();
});

test("what is written from right to left ends at the left, in bubbles, summaries and the editor", async ({
  anna,
  ben,
  service,
}) => {
  for (const [person, friend] of [
    [anna, ben],
    [ben, anna],
  ]) {
    const { page } = person;
    // The question mark has no direction of its own. Set from left to right, it would land at the
    // right of the Hebrew words; only a line running from right to left puts it at the left end.
    const text = "מה שלומך?";
    await service.post("/test/send-text", { from: friend.userID, to: person.userID, text });
    const row = page.getByRole("listitem").getByRole("button");
    expect(await isEndAtLeft(row.getByText(text))).toBe(true);
    await row.click();
    // In the second round Ben's log holds the text twice, his own message from the first round and
    // Anna's. Without first() the locator would match both and be refused.
    expect(await isEndAtLeft(page.getByRole("log").getByText(text).first())).toBe(true);

    const editor = page.getByRole("textbox", { name: "请输入消息" });
    await editor.click();
    await page.keyboard.type(text);
    // The large editor may take the text over at this moment.
    await expect.poll(() => isEndAtLeft(editor.getByText(text))).toBe(true);
  }
});

/** Whether the last character of an element's text stands left of the first. */
function isEndAtLeft(element: Locator): Promise<boolean> {
  return element.evaluate((node) => {
    // Takes the first direct child with visible text and passes over blank ones. It has to be a
    // text node, because the offsets below count characters.
    const text = [...node.childNodes].find((child) => child.textContent?.trim())!;
    const leftOf = (place: number): number => {
      const range = document.createRange();
      range.setStart(text, place);
      range.setEnd(text, place + 1);
      return range.getBoundingClientRect().left;
    };
    const content = text.textContent!;
    // Blanks at the ends are left out, as they may have no place on the screen. For two blanks,
    // "ab" and one blank, start is 5 - 3 = 2 and the last place 4 - 1 = 3, the "a" and the "b".
    // Only left edges are compared, so the text has to stand in one line.
    const start = content.length - content.trimStart().length;
    return leftOf(content.trimEnd().length - 1) < leftOf(start);
  });
}
