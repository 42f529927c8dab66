/*
 * Presses things twice in quick succession and checks that the second press does no harm where the
 * first has changed the page. `pressTwice` sends raw input to the browser, as touch or mouse, and
 * the tests then look for traces of a second effect: a closed menu, a sent text, another toast, a
 * step too many. Some cases go the other way and expect both presses to count, as with emojis. A
 * held Enter key is tried in the same spirit.
 */
import type { Locator } from "@playwright/test";

import { expect, openChat, openGroup, test, write } from "./fixtures.ts";

const PAUSE_MS = 150;

/**
 * As hands do it that mean one press: the second lands in the same place, whatever is there by then. The browser is told
 * when, because on a busy machine the pauses get longer.
 */
async function pressTwice(target: Locator): Promise<void> {
  const page = target.page();
  // The input below goes to bare coordinates and scrolls nothing into view, so the target has to
  // be wholly visible first.
  await expect(target).toBeInViewport({ ratio: 1 });
  const { x, y, width, height } = (await target.boundingBox())!;
  // The middle is measured once, before the first press. The second goes there even if the target
  // has moved or gone.
  const place = { x: x + width / 2, y: y + height / 2 };
  // Ben's phone reports touch points and gets taps; Anna's desktop gets mouse clicks.
  const hasTouch = await page.evaluate(() => navigator.maxTouchPoints > 0);
  const input = await page.context().newCDPSession(page);
  const firstAt = Date.now();
  for (const clickCount of [1, 2]) {
    // The protocol counts in seconds. The presses are stamped 150 and 300 ms after `firstAt`, so
    // they stay 150 ms apart for the browser however late they are really sent.
    const timestamp = (firstAt + clickCount * PAUSE_MS) / 1000;
    if (hasTouch) {
      const touchPoints = [place];
      await input.send("Input.dispatchTouchEvent", { type: "touchStart", touchPoints, timestamp });
      await input.send("Input.dispatchTouchEvent", {
        type: "touchEnd",
        touchPoints: [],
        timestamp,
      });
    } else {
      // The click count goes from 1 to 2, so that the browser takes the second press as part of a
      // double click.
      const mouse = { ...place, button: "left", clickCount, timestamp } as const;
      await input.send("Input.dispatchMouseEvent", { ...mouse, type: "mousePressed" });
      await input.send("Input.dispatchMouseEvent", { ...mouse, type: "mouseReleased" });
    }
    // The page gets time to react to the first press, so that the second meets whatever has come
    // in its place.
    await page.waitForTimeout(PAUSE_MS);
  }
}

test("the second press of two closes no menu, and goes to nothing that has just come there", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = anna;
  const list = page.getByRole("log");
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  await service.post("/test/send-text", { from: ben.userID, to: anna.userID, text: "在吗" });
  const field = await openChat(anna, "Ben");
  for (const name of ["表情", "发起会话", "简体中文"]) {
    const opener = page.getByRole("button", { name, exact: true });
    await pressTwice(opener);
    // Had the second press counted, it would have closed again what the first one opened.
    await expect(opener).toHaveAttribute("aria-expanded", "true");
    await page.keyboard.press("Escape");
  }

  await write(anna, "周六去划船");
  await list.getByText("周六去划船").click({ button: "right" });
  await pressTwice(page.getByRole("menuitem", { name: "撤回" }));
  await expect(list.getByText("重新编辑")).toBeVisible();
  // An empty field shows that the second press didn't land on "重新编辑" and bring the recalled text
  // back.
  await expect(field).toHaveText("");
});

test("whoever stops a robot's answer with two presses sends nothing half-written", async ({
  anna,
}) => {
  const { page } = anna;
  await page.getByRole("button", { name: "通讯录" }).click();
  await page.getByRole("button", { name: "添加好友/群聊" }).first().click();
  await page.getByRole("searchbox").fill("guide");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Zorvik Guide" }).click();
  await page.getByRole("button", { name: "发送申请" }).click();
  await page.getByRole("button", { name: "发送消息" }).click();

  await write(anna, "hello");
  const stop = page.getByRole("button", { name: "停止回答" });
  await expect(stop).toBeVisible();
  // This is typed without a click on the field, so the focus has to be there again after `write`
  // has pressed the send button.
  await page.keyboard.type("half");
  await pressTwice(stop);
  await expect(page.getByRole("button", { name: "发送", exact: true })).toBeVisible();
  // Once the answer has stopped there is a send button again. A second press that reached it would
  // have sent "half" and emptied the field.
  await expect(page.getByRole("textbox", { name: "请输入消息" })).toHaveText("half");
});

test("a group that is dissolved with two presses is dissolved once", async ({ anna, service }) => {
  const { page } = anna;
  await expect(page.getByText("欢迎使用")).toBeVisible();
  await service.post("/test/create-group", { name: "船社", userIDs: [anna.userID] });
  await openGroup(page, "船社");
  await page.getByRole("button", { name: "更多" }).click();
  await pressTwice(page.getByRole("button", { name: "解散群聊" }));
  await expect(page.getByText("群组解散成功")).toBeVisible();
  // A second attempt to dissolve the group would have brought a toast of its own, whether it
  // succeeded or failed.
  await expect(page.locator(".toast")).toHaveCount(1);
});

test("Enter that is held down too long answers no question", async ({ anna, ben, service }) => {
  const { page } = anna;
  await service.post("/test/send-text", { from: ben.userID, to: anna.userID, text: "在吗" });
  const row = page.getByRole("listitem").getByRole("button", { name: "Ben" });
  await row.click({ button: "right" });
  // The entry is focused and not clicked, because the same Enter that chooses it has to be still
  // down when the question appears.
  await page.getByRole("menuitem", { name: "删除会话" }).focus();
  await page.keyboard.down("Enter");
  const answer = page.getByRole("dialog").getByRole("button", { name: "确定" });
  await expect(answer).toBeFocused();
  // Pressing a key down that was never released counts as a repeat, as when somebody holds it. The
  // question has to stay open until Enter is released and pressed anew.
  await page.keyboard.down("Enter");
  await page.waitForTimeout(PAUSE_MS);
  await expect(answer).toBeFocused();
  await page.keyboard.up("Enter");
  await page.keyboard.press("Enter");
  await expect(row).toBeHidden();
});

test("two quick taps on a phone go one step, and what is typed that quickly is typed", async ({
  anna,
  ben: { page, userID },
  service,
}) => {
  await service.post("/test/create-group", { name: "船社", userIDs: [userID, anna.userID] });
  await openGroup(page, "船社");
  await pressTwice(page.getByRole("button", { name: "更多" }));
  await page.getByRole("button", { name: "群管理" }).tap();
  await pressTwice(page.getByRole("button", { name: "新增管理员" }));
  const member = page.getByRole("checkbox", { name: "Anna" });
  // The member list has just come to where the button was, and the second press must not tick
  // anybody in it.
  await expect(member).not.toBeChecked();
  await pressTwice(member);
  // Two presses that both counted would tick the box and clear it again.
  await expect(member).toBeChecked();

  // The locator is looked up anew at each use, so it means the last such button on the page at
  // that moment. Each pair of presses may lead back one step only: from the members to the group's
  // management, to its panel, to the chat.
  const back = page.getByRole("button", { name: "返回" }).last();
  await pressTwice(back);
  await expect(member).toBeHidden();
  await pressTwice(back);
  await expect(page.getByRole("button", { name: "解散群聊" })).toBeVisible();
  await pressTwice(back);
  await expect(page.getByRole("log")).toBeVisible();

  await page.getByRole("button", { name: "表情" }).tap();
  await pressTwice(page.getByRole("button", { name: "[微笑]" }));
  const emoji = page.getByRole("textbox", { name: "请输入消息" }).locator("img");
  // Here both presses are meant, as with quick typing, so two pictures are expected.
  await expect(emoji).toHaveCount(2);
  await page.getByRole("button", { name: "表情" }).tap();

  await pressTwice(back);
  await expect(page.getByRole("navigation")).toBeVisible();
  // The second press falls on the list that has just appeared, and must not open a search there.
  await expect(page.getByRole("searchbox")).toBeHidden();
});
