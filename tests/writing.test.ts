/*
 * Follows a text from the keyboard to the log: composed with an input method, typed, pasted, left
 * half-written or refused. Before each test the two become friends and one text is sent, so the
 * expected lists of their chat start with 在吗. openChat returns the field, and later steps lean on
 * its focus, since keyboard.type goes to whatever holds it. messages reads the texts of the open
 * chat, on either page.
 */
import type { Page } from "@playwright/test";

import { expect, openChat, test, pressRow } from "./fixtures.ts";

/**
 * While an input method handles a key, keydown carries this code in place of the key's own, which
 * would be 13 for Enter.
 */
const AN_INPUT_METHODS_KEY = 229;

test.beforeEach(async ({ anna, ben, service }) => {
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  await service.post("/test/send-text", { from: anna.userID, to: ben.userID, text: "在吗" });
});

test("an Enter that confirms a candidate sends nothing, the next one sends", async ({ anna }) => {
  const field = await openChat(anna, "Ben");
  await expect(field).toBeFocused();
  // Playwright's keyboard can't compose, so these steps use the DevTools protocol, which exists
  // only in Chromium.
  const keyboard = await anna.page.context().newCDPSession(anna.page);
  for (const text of ["w", "wo", "wo z", "wo zai"]) {
    await keyboard.send("Input.imeSetComposition", {
      text,
      selectionStart: text.length,
      selectionEnd: text.length,
    });
  }
  // The key still says Enter. Only the code and the running composition tell that it belongs to
  // the input method, so code that looked at the key alone would send here.
  await keyboard.send("Input.dispatchKeyEvent", {
    type: "rawKeyDown",
    key: "Enter",
    windowsVirtualKeyCode: AN_INPUT_METHODS_KEY,
  });
  // Puts the chosen candidate in place of the composition "wo zai".
  await keyboard.send("Input.insertText", { text: "我在" });
  await expect(field).toHaveText("我在");
  await expect(messages(anna.page)).toHaveText(["在吗"]);

  await anna.page.keyboard.press("Enter");

  await expect(messages(anna.page)).toHaveText(["在吗", "我在"]);
  await expect(field).toHaveText("");
  await expect(field).toBeFocused();
});

test("lines and emoji arrive as they were typed on a phone and pasted on a desktop", async ({
  anna,
  ben,
}) => {
  const bensField = await openChat(ben, "Anna");
  const annasField = await openChat(anna, "Ben");

  await bensField.tap();
  await ben.page.keyboard.type("第一行");
  // On the phone Enter only breaks the line; the button sends.
  await ben.page.keyboard.press("Enter");
  await ben.page.keyboard.type("第二行[微笑]");
  await ben.page.getByRole("button", { name: "发送" }).tap();
  // innerText keeps line breaks as they are drawn, which textContent may not. The emoji is an
  // image and adds no text.
  await expect(messages(anna.page).last()).toHaveText("第一行\n第二行", { useInnerText: true });
  await expect(messages(anna.page).getByAltText("[微笑]")).toBeVisible();

  await anna.page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  // Three things in one paste: characters that look like markup and must stay text, a Windows line
  // break that must become a single one, and the code of an emoji.
  await anna.page.evaluate(() => navigator.clipboard.writeText("<b>one</b>\r\ntwo [赞]"));
  await annasField.press("Control+v");
  await expect(annasField.getByAltText("[赞]")).toBeVisible();
  // Control+Enter and Shift+Enter both break the line, and only the bare Enter sends. [赞] becomes
  // an image, which leaves "two " with its space.
  await annasField.press("Control+Enter");
  await anna.page.keyboard.type("three");
  await annasField.press("Shift+Enter");
  await anna.page.keyboard.type("four");
  await annasField.press("Enter");
  await expect(messages(ben.page).last()).toHaveText("<b>one</b>\ntwo \nthree\nfour", {
    useInnerText: true,
  });
});

test("nothing is lost that somebody types while the large editor is on its way", async ({
  anna,
}) => {
  let letEditorCome = () => {};
  const isTyping = new Promise<void>((resolve) => (letEditorCome = resolve));
  // Set before the chat is opened, so that the editor can't slip in before the first characters.
  await anna.page.route(/rich-editor/, async (route) => {
    await isTyping;
    await route.continue();
  });
  const field = await openChat(anna, "Ben");
  await expect(field).toBeFocused();
  const text = "the quick brown fox jumps over the lazy dog, again and again and again";

  await anna.page.keyboard.type("()");
  // Puts the caret between the brackets. If it were lost when the editor changes, the text would
  // land outside them.
  await anna.page.keyboard.press("ArrowLeft");
  letEditorCome();
  // 70 characters with 5 ms between them take some 350 ms, so the editor can arrive in the middle
  // of the typing.
  await anna.page.keyboard.type(text, { delay: 5 });

  await expect(anna.page.locator(".ProseMirror")).toHaveText(`(${text})`);
});

test("the back key of a phone leads from a half-written message to the conversations", async ({
  ben,
}) => {
  const { page } = ben;
  // Each round adds "half" to the same draft, so the final text shows that none was lost. The way
  // back comes before and after the button, which must not upset the history.
  for (const leave of [
    () => page.goBack(),
    () => page.getByRole("button", { name: "返回" }).tap(),
    () => page.goBack(),
  ]) {
    const field = await openChat(ben, "Anna");
    await field.tap();
    await page.keyboard.type("half");
    await leave();
    await expect(page.getByText("[草稿]")).toBeVisible();
  }
  await expect(await openChat(ben, "Anna")).toHaveText("halfhalfhalf");
});

test("a refused message says why, and goes out again when the other no longer minds", async ({
  anna,
  ben,
}) => {
  const field = await openChat(anna, "Ben");
  await ben.page.getByText("通讯录").tap();
  await ben.page.getByText("我的好友").tap();
  // The name may also stand in hidden parts of the page, and only a visible one can be tapped.
  await ben.page.getByText("Anna", { exact: true }).locator("visible=true").tap();
  const block = ben.page.getByRole("switch", { name: "加入黑名单" });
  await block.tap();
  // The block has to be in force before the message is sent, or it would not be refused.
  await expect(block).toBeChecked();

  await field.fill("你在吗？");
  await field.press("Enter");
  await expect(anna.page.getByText("对方拒收了您的消息")).toBeVisible();
  // Two taps as quick as those of tests would count as one.
  await ben.page.waitForTimeout(300);
  await block.tap();
  await expect(block).not.toBeChecked();
  await anna.page.getByRole("button", { name: "发送失败" }).click();
  await anna.page.getByRole("dialog").getByRole("button", { name: "确定" }).click();

  await expect(anna.page.getByRole("button", { name: "发送失败" })).toBeHidden();
  await expect(field).toBeFocused();
  await ben.page.getByText("发送消息").tap();
  // Once only: the refused attempt has left nothing behind on this side.
  await expect(messages(ben.page)).toHaveText(["在吗", "你在吗？"]);
});

test("a message that can't be delivered says so and keeps its mark", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = anna;
  const field = await openChat(anna, "Ben");
  await service.post("/test/forbid-talk", { userIDs: [anna.userID, ben.userID] });
  await field.fill("你在吗？");
  await field.press("Enter");
  await expect(page.getByText("无法发送该消息", { exact: true })).toBeVisible();

  const mark = page.getByRole("button", { name: "发送失败" });
  await expect(mark).toBeVisible();
  // A note to herself gives a second chat to switch to, so that the mark is seen to survive
  // leaving the first.
  await service.post("/test/send-text", { from: anna.userID, to: anna.userID, text: "备忘" });
  await pressRow(page.getByText("备忘"));
  await expect(messages(page)).toHaveText(["备忘"]);
  await page.getByText("Ben", { exact: true }).click();
  await expect(messages(page)).toHaveText(["在吗", "你在吗？"]);
  await expect(mark).toBeVisible();
  await expect(messages(ben.page)).toHaveCount(0);
});

function messages(page: Page) {
  return page.getByRole("log").locator(".message-text-container");
}
