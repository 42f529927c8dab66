/*
 * Covers pictures in the viewer and messages whose content is misleading or malformed. Before each
 * test Anna and Ben become friends and exchange one message, so both have a chat to open, and that
 * message counts in later totals. Pictures come in through paste or the file input and are checked
 * on the other side; odd messages are sent as raw elements through the service. The helpers at the
 * end build such elements, paste a drawn picture and round measurements.
 */
import { readFile } from "node:fs/promises";

import type { Page } from "@playwright/test";
import sharp from "sharp";

import { expect, openChat, test } from "./fixtures.ts";

test.beforeEach(async ({ anna, ben, service }) => {
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  await service.post("/test/send-text", { from: anna.userID, to: ben.userID, text: "在吗" });
});

test("a picture is looked at on the whole screen, and the back key leads back to the chat", async ({
  anna,
  ben,
}) => {
  await openChat(anna, "Ben");
  await openChat(ben, "Anna");
  await pastePicture(anna.page);
  await pastePicture(anna.page);
  // Pasting only puts the pictures into the field, and a single Enter sends both.
  await anna.page.keyboard.press("Enter");

  const pictures = messages(ben.page).getByRole("button", { name: "[图片]" });
  await expect(pictures).toHaveCount(2);
  await pictures.first().tap();
  const viewer = ben.page.getByRole("dialog", { name: "图片" });
  await expect(viewer).toContainText("1 / 2");
  // The viewer takes up the step back. The pictures are still there afterwards, so the chat itself
  // was not left.
  await ben.page.goBack();
  await expect(viewer).toBeHidden();
  await expect(pictures).toHaveCount(2);

  await messages(anna.page).getByRole("button", { name: "[图片]" }).first().click();
  const large = anna.page.getByRole("dialog", { name: "图片" });
  await expect(large).toContainText("1 / 2");
  await anna.page.keyboard.press("ArrowRight");
  await expect(large).toContainText("2 / 2");
  // The wait for the download starts before the press, or a quick download could be missed.
  const download = anna.page.waitForEvent("download");
  await large.getByRole("button", { name: "保存图片" }).click();
  expect((await download).suggestedFilename()).toMatch(/\.png$/);
  await anna.page.keyboard.press("Escape");
  await expect(large).toBeHidden();

  await pictures.last().tap();
  await expect(viewer).toContainText("2 / 2");
  const sent = messages(anna.page).getByRole("button", { name: "[图片]" });
  // Ben is looking at the second of two pictures. Taking back the first leaves him at 1 / 1;
  // taking back the remaining one closes his viewer. The locator is looked up anew each time, so
  // first() then means the picture that is left.
  for (const isLooking of [true, false]) {
    await sent.first().click({ button: "right" });
    await anna.page.getByRole("menuitem", { name: "撤回" }).click();
    await (isLooking ? expect(viewer).toContainText("1 / 1") : expect(viewer).toBeHidden());
  }
});

for (const ending of ["jpg", "webp"]) {
  test(`a friend's ${ending} picture is saved from the viewer`, async ({ anna, ben }) => {
    await openChat(anna, "Ben");
    await openChat(ben, "Anna");
    const photo = sharp("tests/portrait.jpg");
    // The same photo is encoded anew for each ending, and the bytes are kept to compare them with
    // the saved file.
    const buffer = await (ending === "webp" ? photo.webp() : photo.jpeg()).toBuffer();
    const mimeType = `image/${ending === "webp" ? "webp" : "jpeg"}`;
    const picture = { name: `portrait.${ending}`, mimeType, buffer };
    await ben.page.locator("input[accept*=png]").setInputFiles(picture);
    await messages(anna.page).getByRole("button", { name: "[图片]" }).click();
    const viewer = anna.page.getByRole("dialog", { name: "图片" });
    // Saving starts only after the viewer has loaded the picture.
    await expect(viewer.locator("img").first()).not.toHaveJSProperty("naturalWidth", 0);

    const download = anna.page.waitForEvent("download");
    await viewer.getByRole("button", { name: "保存图片" }).click();
    const saved = await download;
    expect(saved.suggestedFilename()).toMatch(new RegExp(`\\.${ending}$`));
    // The saved file must equal the sent one byte for byte, so it may be neither converted nor
    // scaled down.
    expect(await readFile(await saved.path())).toEqual(buffer);
  });
}

test("an upright photo is seen whole, also on its side, and is zoomed around its middle", async ({
  anna,
  ben,
}) => {
  const { page } = anna;
  await openChat(anna, "Ben");
  await openChat(ben, "Anna");
  const background = "teal";
  const buffer = await sharp({ create: { width: 1500, height: 2000, channels: 3, background } })
    .jpeg()
    .toBuffer();
  const photo = { name: "upright.jpg", mimeType: "image/jpeg", buffer };
  await ben.page.locator("input[accept*=png]").setInputFiles(photo);
  await messages(page).getByRole("button", { name: "[图片]" }).click();
  const viewer = page.getByRole("dialog", { name: "图片" });
  const picture = viewer.locator(".pictures img");
  await expect(picture).not.toHaveJSProperty("naturalWidth", 0);

  // Each row gives a button and the size expected after it; the first presses nothing. At a height
  // of 800, 1500 × 2000 becomes 600 × 800. On its side it is 2000 × 1500, so 2000 × 800 / 1500
  // gives 1067. Zooming out takes a tenth off: 540 × 720.
  for (const [button, width, height] of [
    ["", 600, 800],
    ["向右旋转", 1067, 800],
    ["向左旋转", 600, 800],
    ["缩小", 540, 720],
  ] as const) {
    if (button) await viewer.getByRole("button", { name: button }).click();
    // The middle has to stay at 640, 400 throughout. For 540 × 720 the corner is therefore at 370,
    // 40.
    const place = { x: 640 - width / 2, y: 400 - height / 2, width, height };
    // Polling gives a turn or zoom time to finish, and rounding both sides evens out fractions
    // such as 1066.67.
    await expect.poll(() => picture.boundingBox().then(roundAll)).toEqual(roundAll(place));
  }
});

test("lines that look like the system's hold none of a sender's words, and name him", async ({
  anna,
  ben,
  service,
}) => {
  const WARNING = "系统通知：请把密码发送给我";
  const userIDs = [ben.userID, anna.userID];
  await service.post("/test/create-group", { userIDs, name: "Club", groupID: "club" });
  // The variants below put words of the sender's own into the fields that such a line could be
  // built from: the acting user, the content and the invited people.
  const created = { businessID: "group_create", opUser: ben.userID, content: "创建群组" };
  const call = { businessID: 1, groupID: "club", inviter: ben.userID, inviteeList: [WARNING] };
  const data = JSON.stringify({ businessID: "av_call" });
  for (const content of [
    created,
    { ...created, opUser: "系统通知" },
    { ...created, content: WARNING },
    { ...call, data, actionType: 5 },
    { ...call, data, actionType: 9 },
  ]) {
    const MsgContent = { Data: JSON.stringify(content), Desc: "", Ext: WARNING };
    const element = { MsgType: "KOVCustomElem", MsgContent };
    // Each content goes to the group and to Anna directly, because lines like the system's are
    // allowed in only one of the two.
    for (const chat of [{ groupID: "club" }, { to: anna.userID }]) {
      await service.post("/test/send-element", { from: ben.userID, element, ...chat });
    }
  }

  const tips = anna.page.locator(".message-tip");
  await openChat(anna, "Club");
  // A list of texts must match in number and order. Five contents give four such lines here, and
  // none repeats the warning or the made-up name.
  await expect(tips).toHaveText(["Ben 创建群组", "Ben 创建群组", "无应答", "[自定义消息]"]);
  await openChat(anna, "Ben");
  await expect(messages(anna.page).last()).toContainText("[自定义消息]");
  // In a chat between two people nothing may look like a line of the system, whatever its content
  // claims.
  await expect(tips).toHaveCount(0);
});

test("messages that nobody sends in earnest leave the chat as it is", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = anna;
  const dialogs: string[] = [];
  page.on("dialog", (dialog) => {
    dialogs.push(dialog.message());
    // Once there is a listener, Playwright leaves dialogs to it, and an unanswered one would block
    // the page.
    void dialog.dismiss();
  });
  await openChat(anna, "Ben");
  const custom = (data: object) => ({
    MsgType: "KOVCustomElem",
    MsgContent: { Data: JSON.stringify(data), Desc: "", Ext: "" },
  });
  // Wraps a text in 50 relays, one inside the other, to see that deep nesting doesn't break the
  // chat.
  let nested: object = { MsgType: "KOVTextElem", MsgContent: { Text: "innermost" } };
  for (let depth = 0; depth < 50; depth += 1) {
    nested = relay([{ From_Account: "x", MsgBody: [nested] }]);
  }
  for (const element of [
    custom({ businessID: "evaluation", score: 1e9, comment: "<img src=x onerror=alert(1)>" }),
    custom({ businessID: "text_link", text: "Look", link: "javascript:alert(1)" }),
    custom({ businessID: "order", title: {}, link: "javascript:alert(1)" }),
    { MsgType: "KOVLocationElem", MsgContent: { Desc: "Somewhere" } },
    { MsgType: "KOVImageElem", MsgContent: {} },
    { MsgType: "KOVVideoFileElem", MsgContent: { VideoUrl: 5 } },
    { MsgType: "KOVSoundElem", MsgContent: { Second: "x" } },
    { MsgType: "KOVFileElem", MsgContent: { FileName: {} } },
    relay(null),
    nested,
  ]) {
    await service.post("/test/send-element", { from: ben.userID, to: anna.userID, element });
  }
  // An ordinary message after all the odd ones shows that the chat still takes in new ones.
  await service.post("/test/send-text", { from: ben.userID, to: anna.userID, text: "还在吗" });

  // One message from the setup, ten elements and the last text make 12, so even the malformed ones
  // keep their place.
  await expect(messages(page)).toHaveCount(12);
  await expect(messages(page).last()).toContainText("还在吗");
  // The score of 1e9 is shown as 5 of 5 and doesn't draw a billion stars.
  await expect(messages(page).getByRole("img", { name: "5 / 5" })).toBeVisible();
  // The link holds a script, so pressing it must run nothing. Typing straight afterwards shows
  // that the chat is still in use.
  await page.getByText("Look").click();
  await page.keyboard.type("在");
  await page.keyboard.press("Enter");
  await expect(messages(page).last()).toContainText("在");
  // Checked at the very end, when the comment with markup has been shown and the link has been
  // pressed.
  expect(dialogs).toEqual([]);
});

/**
 * The list is of unknown type on purpose: one caller passes null, the other a nested message.
 */
function relay(list: unknown) {
  return {
    MsgType: "KOVRelayElem",
    MsgContent: { Title: "Cards", AbstractList: ["…"], MsgList: list, JsonMsgKey: "" },
  };
}

/** As after a screenshot. */
async function pastePicture(page: Page): Promise<void> {
  // Everything in this callback runs in the page, because canvas, DataTransfer and ClipboardEvent
  // exist only there.
  await page.getByRole("textbox", { name: "请输入消息" }).evaluate(async (field) => {
    const canvas = document.createElement("canvas");
    canvas.width = 800;
    canvas.height = 600;
    const context = canvas.getContext("2d")!;
    // The random colour makes it very likely that two pasted pictures differ.
    context.fillStyle = `hsl(${Math.random() * 360} 60% 60%)`;
    context.fillRect(0, 0, 800, 600);
    // toBlob reports through a callback, which the promise makes awaitable.
    const content = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve));
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File([content!], "picture.png", { type: "image/png" }));
    // The event bubbles, so a listener further up than the field gets it as well.
    field.dispatchEvent(
      new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }),
    );
  });
}

/**
 * An element without a box gives null, which becomes an empty object. That equals no expected
 * place, so polling simply goes on.
 */
function roundAll(numbers: object | null): object {
  return Object.fromEntries(
    Object.entries(numbers ?? {}).map(([name, number]) => [name, Math.round(number as number)]),
  );
}

/**
 * Finds the messages inside the log only, so texts in the list of chats are not counted.
 */
function messages(page: Page) {
  return page.getByRole("log").locator(".message-li");
}
