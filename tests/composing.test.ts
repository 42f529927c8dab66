/*
 * Drives the message field in real pages: sending, mentions, quotes, pasted and dropped files,
 * where the focus goes, and what becomes of half-written words. The tests arrange friends, groups
 * and first messages by posts to the service, then act through the page and look at the result
 * there or on the page of the one who is written to. Words that move between windows depend on
 * which page is hidden, so those tests switch that state by hand and in a set order. Files come as
 * made-up paste and drop events, and a paste goes to whatever has the focus.
 */
import type { Page } from "@playwright/test";

import { CuttableLine } from "./cuttable-line.ts";
import { expect, logOut, openChat, openGroup, openPerson, test, pressRow } from "./fixtures.ts";

test("words, a picture and a file go out together in their order, and all arrive", async ({
  anna,
  ben,
  service,
}) => {
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  await service.post("/test/send-text", { from: anna.userID, to: ben.userID, text: "在吗" });
  const field = await openChat(anna, "Ben");
  await openChat(ben, "Anna");

  await field.pressSequentially("看");
  await pasteFiles(anna.page);
  // The paste has to land before the next words are typed, or they could get in front of the
  // files. A file stands in the field as an image with its name as the alternative text.
  await expect(field.getByAltText("会议纪要.pdf")).toBeVisible();
  // Typed at the page and not at the field, so the words go to wherever the paste has left the
  // caret.
  await anna.page.keyboard.type("怎么样？");
  await anna.page.keyboard.press("Enter");

  await expect(field).toHaveText("");
  const sent = anna.page.getByRole("log").locator("[id^=qep-]");
  // One message from the set-up and four from the single Enter: 在吗 is 0, 看 is 1, the picture 2,
  // the document 3 and 怎么样？ 4.
  await expect(sent).toHaveCount(5);
  await expect(sent.nth(1)).toContainText("看");
  await expect(sent.nth(4)).toContainText("怎么样？");
  const received = ben.page.getByRole("log").locator("[id^=qep-]");
  await expect(received).toHaveCount(5);
  await expect(received.nth(2).getByRole("img").last()).toBeVisible();
  await expect(received.nth(3)).toContainText("会议纪要.pdf");
  await expect(received.nth(4)).toContainText("怎么样？");
  // Nothing is marked as failed, and the list has followed down to the newest message, so it
  // offers no way back there.
  await expect(anna.page.getByRole("button", { name: /发送失败|回到最新位置/ })).toHaveCount(0);
});

test("what was written and not sent survives a reload, but no log-out", async ({
  anna,
  ben,
  service,
}) => {
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  const { page } = anna;
  // There is no message yet, so the chat is on no list.
  await page.getByRole("button", { name: "通讯录" }).click();
  await page.getByRole("button", { name: "我的好友" }).click();
  await page.getByRole("button", { name: "Ben" }).click();
  await page.getByRole("button", { name: "发送消息" }).click();
  const field = page.getByRole("textbox", { name: "请输入消息" });
  await field.pressSequentially("写到一半");
  await page.reload();
  // A locator is resolved anew at each use, so the same one finds the field of the reloaded page.
  await expect(field).toHaveText("写到一半");

  await logOut(page);
  await expect(page.getByRole("button", { name: "登录" })).toBeVisible();
  // Looks through the whole storage, whatever the key, for the beginning of 写到一半. It polls, as the
  // storage may be emptied a little after the log-in button shows.
  await expect.poll(() => page.evaluate(() => JSON.stringify(localStorage))).not.toContain("写到");
});

test("whoever opens a chat at a desktop can write at once, also when it is open already", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = anna;
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  await service.post("/test/send-text", { from: ben.userID, to: anna.userID, text: "在吗" });
  const row = page.getByRole("listitem").getByRole("button", { name: "Ben" });
  const field = page.getByRole("textbox", { name: "请输入消息" });
  // The order counts, since the ways run on one page from top to bottom: the first opens the chat,
  // and those after it find it open already. A click or a key press on the row takes the focus
  // from the field, so the field has to get it back.
  const ways = {
    "two clicks": () => row.dblclick(),
    "another click": () => row.click(),
    "a reload": () => page.reload(),
    "the friend's card": async () => {
      await page.getByRole("button", { name: "通讯录" }).click();
      await page.getByRole("button", { name: "我的好友" }).click();
      await page.getByRole("button", { name: "Ben" }).click();
      await page.getByRole("button", { name: "发送消息" }).click();
    },
    "the search": async () => {
      const search = page.getByRole("textbox", { name: "搜索" });
      await search.fill("在吗");
      await search.press("Enter");
      // A hit has its matching words in a mark element, which tells it from other list items.
      await page
        .getByRole("listitem")
        .filter({ has: page.locator("mark") })
        .click();
      await page.getByRole("button", { name: "进入聊天" }).click();
    },
    "the keyboard": () => row.press("Enter"),
  };
  for (const [way, open] of Object.entries(ways)) {
    await open();
    // The way is given as the message, so a failure names the one that broke.
    await expect(field, way).toBeFocused();
  }
});

test("whoever writes elsewhere when a chat comes late goes on writing there", async ({
  browser,
  ben,
  service,
}) => {
  // Anna reaches the service through a line that the test can cut, so she is opened by hand and
  // not taken from the fixtures. For that reason the test also closes her context and the line
  // itself.
  const line = await CuttableLine.open(service.address);
  const anna = await openPerson(browser, service, "Anna", { address: line.address });
  const { page } = anna;
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  await page.getByRole("button", { name: "通讯录" }).click();
  await page.getByRole("button", { name: "我的好友" }).click();
  await page.getByRole("button", { name: "Ben" }).click();
  // Cut before the chat is asked for, so that it can't arrive until the line is mended. By then
  // Anna is already in the search field.
  line.cut();
  await page.getByRole("button", { name: "发送消息" }).click();
  // Without the exact name this would match 发送消息 too, as names are matched by part.
  await page.getByRole("button", { name: "消息", exact: true }).click();
  const search = page.getByRole("textbox", { name: "搜索" });
  await search.click();
  line.mend();
  await expect(page.getByRole("heading", { name: "Ben" })).toBeVisible();
  // A chat that grabs the focus may do so just after its heading shows. Without the pause the next
  // check could pass too early.
  await page.waitForTimeout(100);
  await expect(search).toBeFocused();
  await page.context().close();
  line.close();
});

test("members are mentioned by keys or by touch, and addresses stay what they are", async ({
  anna,
  ben,
  service,
}) => {
  await expect(anna.page.getByRole("button", { name: "通讯录" })).toBeVisible();
  await service.post("/test/create-group", { name: "船社", userIDs: [ben.userID, anna.userID] });
  await openGroup(anna.page, "船社");
  const field = anna.page.getByRole("textbox", { name: "请输入消息" });

  // An @ within a word must not offer members. If it did, the Enter after it would pick one and
  // not send the address.
  await field.pressSequentially("ben@example.com");
  await anna.page.keyboard.press("Enter");
  await openChat(ben, "船社");
  // Two small letters are enough to find Ben, and Anna drops out of the options.
  await field.pressSequentially("@be");
  await expect(anna.page.getByRole("option")).toHaveText(["Ben"]);
  await anna.page.keyboard.press("Enter");
  await anna.page.keyboard.type("在吗");
  await anna.page.keyboard.press("Enter");
  const texts = ben.page.getByRole("log").locator(".message-text-container");
  await expect(texts).toHaveText(["ben@example.com", "@Ben 在吗"]);

  await ben.page.getByRole("textbox", { name: "请输入消息" }).tap();
  // Here nothing follows the @, so members are offered at once, and the pick is made by touch.
  await ben.page.keyboard.type("在 @");
  await ben.page.getByRole("option", { name: "Anna" }).tap();
  await ben.page.keyboard.type("你呢");
  await ben.page.getByRole("button", { name: "发送" }).tap();
  await expect(anna.page.getByRole("log")).toContainText("在 @Anna 你呢");
});

test("a quote waits with the words for it while another chat is open", async ({
  anna,
  ben,
  service,
}) => {
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  await service.post("/test/send-text", { from: ben.userID, to: anna.userID, text: "周六见？" });
  // A note to herself gives Anna a second chat to go to.
  await service.post("/test/send-text", { from: anna.userID, to: anna.userID, text: "备忘" });
  const { page } = anna;
  const field = await openChat(anna, "Ben");
  // Bound to the input area, since the same line shows up in the log once the answer is sent.
  const preview = page.locator(".message-input").getByText("Ben: 周六见？");

  await page.getByRole("log").getByText("周六见？").click({ button: "right" });
  await page.getByText("引用", { exact: true }).click();
  await expect(preview).toBeVisible();
  await expect(field).toBeFocused();
  await page.keyboard.type("好");
  await pressRow(page.getByRole("listitem").getByText("备忘"));
  await expect(preview).toBeHidden();

  await openChat(anna, "Ben");
  await expect(preview).toBeVisible();
  await expect(field).toHaveText("好");
  await field.press("Enter");
  // The name in front tells the quote from the message itself, which reads only 周六见？.
  await expect(page.getByRole("log").getByText("Ben: 周六见？")).toBeVisible();
  await expect(preview).toBeHidden();
});

test("who reads English is told in English why a file can't be sent", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = anna;
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  await service.post("/test/send-text", { from: ben.userID, to: anna.userID, text: "Hello" });
  await page.getByRole("button", { name: "简体中文" }).click();
  await page.getByText("English").click();
  await openChat(anna, "Ben");

  // The paste goes to the focused element, so the field is clicked first. Its English name also
  // shows that the language has changed.
  await page.getByRole("textbox", { name: "Enter a message" }).click();
  await page.evaluate(() => {
    const clipboardData = new DataTransfer();
    // A file without parts has a size of 0. The field still takes it in, and the reason for
    // refusing it comes with the sending.
    clipboardData.items.add(new File([], "course.txt", { type: "text/plain" }));
    const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
    document.activeElement?.dispatchEvent(event);
  });
  await expect(page.getByAltText("course.txt")).toBeVisible();
  await page.keyboard.press("Enter");
  await expect(page.getByText("The file is empty")).toBeVisible();
});

test("what is half-written goes along from window to window, and is sent from one", async ({
  anna,
  ben,
  service,
}) => {
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  await service.post("/test/send-text", { from: ben.userID, to: anna.userID, text: "在吗" });
  // A page in the same context shares the storage and thus the log-in.
  const other = await anna.page.context().newPage();
  await other.goto("/");
  /** Two tabs of a window. */
  const show = async (shown: Page, hidden: Page) => {
    // The page that is left is hidden first, and this is awaited, so it can hand over its words
    // before the other one comes into sight and looks for them.
    await setHidden(hidden, true);
    await setHidden(shown, false);
  };
  const field = await openChat(anna, "Ben");
  await field.pressSequentially("我在");
  await show(other, anna.page);
  const otherField = await openChat({ ...anna, page: other }, "Ben");
  await expect(otherField).toHaveText("我在");
  // Puts the caret behind the words taken over, so that 我在 and 路上 become 我在路上.
  await otherField.press("End");
  await otherField.pressSequentially("路上");

  await show(anna.page, other);
  await expect(field).toHaveText("我在路上");
  await field.press("Enter");
  await expect(field).toHaveText("");
  await show(other, anna.page);
  await expect(otherField).toHaveText("");
});

test("what is half-written stays where no other window takes it over, also when its page is loaded anew out of sight", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = anna;
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  await service.post("/test/send-text", { from: ben.userID, to: anna.userID, text: "在吗" });
  const other = await page.context().newPage();
  await other.goto("/");
  const field = await openChat(anna, "Ben");
  const otherField = await openChat({ ...anna, page: other }, "Ben");

  await field.pressSequentially("我在");
  // Both pages are hidden and then both shown, so neither comes into sight while the other is
  // being left. The words must stay where they were written.
  for (const isHidden of [true, false]) {
    for (const each of [page, other]) await setHidden(each, isHidden);
  }
  await expect(field).toHaveText("我在");
  await setHidden(other, true);
  await setHidden(page, true);
  // A reload drops the value that setHidden puts on the document. This script runs before the
  // page's own on each later load, so the page starts out hidden. The property stays configurable,
  // or setHidden could not change it afterwards.
  await page.addInitScript(() =>
    Object.defineProperty(document, "hidden", { configurable: true, value: true }),
  );
  // The second reload shows that the first has not used up what was kept.
  for (let reloads = 0; reloads < 2; reloads += 1) {
    await page.reload();
    await expect(field).toHaveText("我在");
  }
  await setHidden(page, false);
  await setHidden(other, false);

  await otherField.pressSequentially("路上");
  for (const isHidden of [true, false]) {
    // Unlike above, the pages change at the same time, now with different words in each, so either
    // may be first.
    await Promise.all([page, other].map((each) => setHidden(each, isHidden)));
  }
  // No visible sign tells that the exchange is over, so the pages get time to settle.
  await page.waitForTimeout(300);
  const texts = await Promise.all([field, otherField].map((each) => each.innerText()));
  // It is left open which field holds which words. Whether they stand apart or as two lines in one
  // field, the result is the same sorted pair. Lost words would leave one entry, and doubled ones
  // would make three.
  expect(texts.join("\n").trim().split(/\n+/).sort()).toEqual(["我在", "路上"]);
});

test("files that are dropped on the messages wait in the field, except where nobody may write", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = anna;
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  await service.post("/test/send-text", { from: ben.userID, to: anna.userID, text: "在吗" });
  const field = await openChat(anna, "Ben");
  const log = page.getByRole("log");
  const drop = (name: string) =>
    log.evaluate((target, fileName) => {
      const dataTransfer = new DataTransfer();
      dataTransfer.items.add(new File(["向北"], fileName, { type: "text/plain" }));
      const options = { dataTransfer, bubbles: true, cancelable: true };
      // dispatchEvent gives false when a handler has prevented the default. Two times false means
      // that the page takes both events itself and does not leave the file to the browser.
      return ["dragover", "drop"].map((type) => target.dispatchEvent(new DragEvent(type, options)));
    }, name);

  expect(await drop("航线.txt")).toEqual([false, false]);
  await expect(field.getByAltText("航线.txt")).toBeVisible();
  await field.press("Enter");
  await expect(log).toContainText("航线.txt");

  await log.getByText("在吗").click({ button: "right" });
  await page.getByRole("menuitem", { name: "多选" }).click();
  // While messages are being selected nobody can write, yet the page still has to catch the drop.
  // The file just must not turn up in the field after the selection is cancelled.
  expect(await drop("潮汐.txt")).toEqual([false, false]);
  await page.getByRole("button", { name: "取消" }).click();
  await expect(field).toHaveText("");
  // A waiting file is an image and adds no text, so the check for empty text alone would miss it.
  await expect(field.getByRole("img")).toHaveCount(0);
});

/** Pages of tests are all in sight. */
function setHidden(page: Page, isHidden: boolean): Promise<void> {
  return page.evaluate((value) => {
    // An own property hides the browser's getter. It must be configurable, as a second call would
    // otherwise throw. It lasts until the page is loaded anew.
    Object.defineProperty(document, "hidden", { configurable: true, value });
    // Setting the property fires nothing, so the event that listeners wait for is sent by hand.
    document.dispatchEvent(new Event("visibilitychange"));
  }, isHidden);
}

/** As after copying a picture and a document in a file manager. */
async function pasteFiles(page: Page): Promise<void> {
  await page.evaluate(async () => {
    // A drawn canvas yields a real picture that can be decoded, which the check for a visible
    // image at the receiver needs. Without options the blob is a PNG.
    const canvas = new OffscreenCanvas(90, 60);
    canvas.getContext("2d")!.fillRect(0, 0, 90, 60);
    const picture = await canvas.convertToBlob();
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File([picture], "船.png", { type: picture.type }));
    clipboardData.items.add(new File(["%PDF"], "会议纪要.pdf", { type: "application/pdf" }));
    const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
    // The event has to bubble to reach handlers further up, and it goes nowhere useful unless the
    // field has the focus when this is called.
    document.activeElement?.dispatchEvent(event);
  });
}
