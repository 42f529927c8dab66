/*
 * Presses the tool buttons of a chat on one page and checks the outcome, often in the log of the
 * other. One text is sent before each test, so counts of messages include it. tool finds a button
 * by its exact name, and messages finds the contents of the bubbles in whichever chat is open. A
 * file chooser is awaited in two steps, registered before the press and used after it, because the
 * event can come at once. The video is not a stored file: recordUprightFilm records it inside the
 * browser.
 */
import type { Locator, Page } from "@playwright/test";

import { expect, openChat, register, test } from "./fixtures.ts";
import { NEW_PRESS_MS } from "./hands.ts";

test.beforeEach(async ({ anna, ben, service }) => {
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  await service.post("/test/send-text", { from: anna.userID, to: ben.userID, text: "在吗" });
});

test("emoji are put between words, and stickers are sent at once", async ({ anna, ben }) => {
  await openChat(ben, "Anna");
  const field = await openChat(anna, "Ben");
  const { page } = anna;
  await field.pressSequentially("早");

  await tool(page, "表情").click();
  await page.getByRole("button", { name: "[微笑]" }).click();
  await expect(page.getByRole("tabpanel")).toBeHidden();
  // Typed without touching the field again, so this half arrives only if the focus went back
  // there, behind the emoji.
  await page.keyboard.type("安");
  await page.keyboard.press("Enter");
  // The emoji is an image and adds nothing to the text, so 早, emoji, 安 reads as 早安. Its alt text
  // is checked separately.
  await expect(messages(ben.page).last()).toHaveText("早安");
  await expect(messages(ben.page).getByAltText("[微笑]")).toBeVisible();

  await tool(page, "表情").click();
  await page.getByRole("tab", { name: "贴纸 1" }).click();
  await page.getByRole("button", { name: "贴纸 1", exact: true }).click();
  // The first text, the line with the emoji and the sticker make 3, and no Enter was pressed for
  // the sticker.
  await expect(messages(ben.page)).toHaveCount(3);
});

test("files, ratings and ready phrases go out with a press", async ({ anna, ben }) => {
  await openChat(ben, "Anna");
  const field = await openChat(anna, "Ben");
  const { page } = anna;

  // The same file goes out twice, so that choosing an equal one again is covered too. With the
  // first text, the counts are 2 and then 3.
  for (const count of [2, 3]) {
    const chooser = page.waitForEvent("filechooser");
    await tool(page, "文件").click();
    const file = { name: "航线.txt", mimeType: "text/plain", buffer: Buffer.from("向北") };
    await (await chooser).setFiles(file);
    await expect(messages(ben.page)).toHaveCount(count);
    await expect(messages(ben.page).last()).toContainText("航线.txt");
  }

  await tool(page, "评价").click();
  await page.getByRole("button", { name: "3 星" }).click();
  // The second press on the same star must leave a rating that can still be submitted.
  await page.getByRole("button", { name: "3 星" }).click();
  await page.getByRole("dialog").getByRole("textbox").fill("很快");
  await page.getByRole("button", { name: "提交评价" }).click();
  await expect(messages(ben.page).last()).toContainText("很快");

  await tool(page, "常用语").click();
  await page.keyboard.press("Escape");
  await expect(page.getByRole("dialog")).toBeHidden();
  await page.waitForTimeout(NEW_PRESS_MS);
  await tool(page, "常用语").click();
  await page.getByRole("button", { name: "好的，就这么说定了。" }).click();
  await expect(messages(ben.page).last()).toHaveText("好的，就这么说定了。");
  await expect(field).toBeFocused();
});

test("a picture and a film that can't be used say so, and no torn picture stays", async ({
  anna,
}) => {
  await openChat(anna, "Ben");
  const { page } = anna;
  // Both files hold the same few bytes of plain text. The first has an ordinary name and type, so
  // only its content can give it away; the second already has an unknown type.
  for (const [name, fileName, mimeType] of [
    ["图片", "船.jpg", "image/jpeg"],
    ["视频", "船.xyz", "video/x-unknown"],
  ] as const) {
    const chooser = page.waitForEvent("filechooser");
    await tool(page, name).click();
    await (await chooser).setFiles({ name: fileName, mimeType, buffer: Buffer.from("向北") });
    const reason = page.getByText(/格式/);
    await expect(reason).toBeVisible();
    // The notice has to go before the next round, or the check for the second file could be met by
    // the notice of the first.
    await expect(reason).toBeHidden();
  }
  // The torn one waits unseen behind the tile: it is asked for again when the line is back.
  await expect(messages(page).getByRole("img", { name: "[图片]" })).toHaveCSS("opacity", "0");
  const marks = page.getByRole("button", { name: "发送失败" });
  await expect(marks).toHaveCount(2);
  await marks.last().click();
  const question = page.getByRole("dialog");
  await expect(question).toHaveText(/格式/);
  await question.getByRole("button", { name: "确定" }).click();
  // Confirming clears the mark that was pressed and leaves the other one alone.
  await expect(marks).toHaveCount(1);
});

test("on a phone several emoji are chosen in a row, until the keyboard or the messages are wanted", async ({
  ben,
}) => {
  const { page } = ben;
  const field = await openChat(ben, "Anna");
  const picker = page.getByRole("tabpanel");

  await tool(page, "表情").tap();
  await picker.getByRole("button", { name: "[微笑]" }).tap();
  // The picker has to stay open after the first choice here, whereas on the desktop page it closes
  // after one.
  await picker.getByRole("button", { name: "[大笑]" }).tap();
  await expect(field.getByRole("img")).toHaveCount(2);
  await expect(page.getByRole("log").getByText("在吗")).toBeInViewport();
  await field.tap();
  await expect(picker).toBeHidden();

  await tool(page, "表情").tap();
  await expect(picker).toBeVisible();
  // The position counts from the upper left corner of the log. Without it the tap would go to the
  // middle.
  await page.getByRole("log").tap({ position: { x: 200, y: 20 } });
  await expect(picker).toBeHidden();
});

test("chosen messages go on as one card, in the order in which they were written", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = anna;
  // A third person writes, so the card carries messages out of a chat in which its receiver takes
  // no part.
  const carl = await register(service, "Carl");
  for (const text of ["周六", "八点", "码头见"]) {
    await service.post("/test/send-text", { from: carl.userID, to: anna.userID, text });
  }
  const field = await openChat(anna, "Carl");
  const chooser = page.waitForEvent("filechooser");
  await tool(page, "文件").click();
  const buffer = Buffer.from("09:12");
  await (await chooser).setFiles({ name: "潮汐.txt", mimeType: "text/plain", buffer });
  // Left unfinished in the field, to show at the end that forwarding does not touch it.
  await field.pressSequentially("还没写完");

  await messages(page).getByText("码头见").click({ button: "right" });
  await page.getByText("多选").click();
  // Pressed first with nothing chosen. The answer also shows that the message whose menu was
  // opened is not chosen by itself, so the clicks below choose all four.
  await page.getByRole("button", { name: "合并转发" }).click();
  await expect(page.getByText("未选择消息")).toBeVisible();
  // Clicked from the newest to the oldest, so a card that followed the order of the clicks would
  // fail the checks below.
  for (const text of ["潮汐.txt", "码头见", "八点", "周六"]) {
    await page.getByRole("checkbox", { name: text }).click();
  }
  await page.getByRole("button", { name: "合并转发" }).click();
  const dialog = page.getByRole("dialog", { name: "转发" });
  await dialog.getByRole("checkbox", { name: "Ben" }).click();
  await dialog.getByRole("button", { name: "完成" }).click();

  await expect(dialog).toBeHidden();
  await expect(field).toHaveText("还没写完");
  await openChat(ben, "Anna");
  const card = messages(ben.page).getByRole("button");
  // The s flag lets the dot match line breaks too. The file is looked for only in the opened card.
  await expect(card).toContainText(/周六.*八点.*码头见/s);
  await card.tap();
  await expect(ben.page.getByRole("dialog")).toContainText(/周六.*八点.*码头见.*潮汐.txt/s);
  const download = ben.page.waitForEvent("download");
  // 5.00B is the size of "09:12", five characters of one byte each.
  await ben.page.getByRole("button", { name: "潮汐.txt 5.00B" }).tap();
  expect((await download).suggestedFilename()).toBe("潮汐.txt");
});

test("a video shows its first frame in its own shape, also where the service makes no cover", async ({
  anna,
  ben,
}) => {
  await openChat(ben, "Anna");
  await openChat(anna, "Ben");
  // evaluate can't hand over a Blob, so the film crosses as base64 text and becomes bytes again
  // here.
  const film = Buffer.from(await anna.page.evaluate(recordUprightFilm), "base64");
  const chooser = anna.page.waitForEvent("filechooser");
  await tool(anna.page, "视频").click();
  await (await chooser).setFiles({ name: "船.mp4", mimeType: "video/mp4", buffer: film });

  const cover = messages(ben.page).getByRole("button", { name: "[视频]" }).locator("img").first();
  // It is read, sent and drawn before anybody sees it.
  await expect(cover).toHaveJSProperty("naturalWidth", 180);
  await expect(cover).toHaveJSProperty("naturalHeight", 320);
  const box = await cover.boundingBox();
  // 320 / 180 is about 1.78, so 1.5 leaves some room but still fails for a square or a lying box.
  expect(box!.height).toBeGreaterThan(box!.width * 1.5);
});

/**
 * Runs in the page through evaluate, so it must not use anything from the module around it.
 */
async function recordUprightFilm(): Promise<string> {
  const canvas = Object.assign(document.createElement("canvas"), { width: 180, height: 320 });
  const context = canvas.getContext("2d")!;
  const recorder = new MediaRecorder(canvas.captureStream(25), {
    mimeType: "video/mp4;codecs=vp9",
  });
  const pieces: Blob[] = [];
  recorder.ondataavailable = ({ data }) => pieces.push(data);
  const stopped = new Promise((resolve) => (recorder.onstop = resolve));
  // Asks for a piece about every 100 ms, so that the loop can see while it draws whether something
  // has been recorded.
  recorder.start(100);
  // On a busy machine the first picture takes its time.
  for (let hue = 0; hue < 300 || !pieces.some(({ size }) => size > 0); hue += 30) {
    context.fillStyle = `hsl(${hue} 80% 50%)`;
    context.fillRect(0, 0, 180, 320);
    await new Promise((resolve) => setTimeout(resolve, 40));
  }
  // The recorder hands out its last piece before onstop, so the film is complete only after that
  // wait.
  recorder.stop();
  await stopped;
  const bytes = new Uint8Array(await new Blob(pieces).arrayBuffer());
  // Each byte becomes one character from 0 to 255, the range that btoa accepts.
  return btoa(Array.from(bytes, (byte) => String.fromCharCode(byte)).join(""));
}

function tool(page: Page, name: string): Locator {
  return page.getByRole("button", { name, exact: true });
}

function messages(page: Page): Locator {
  return page.getByRole("log").locator(".message-bubble .content");
}
