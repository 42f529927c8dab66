/*
 * Checks what happens to presses that follow another too quickly: double clicks, double taps and a
 * key held down. The second press must neither undo the first nor hit what has just appeared in
 * the same place, so the tests look for the traces that it would leave. Where two presses are
 * meant as separate ones, NEW_PRESS_MS goes by between them. Entering emojis is the exception, as
 * there both taps count.
 */
import { expect, openChat, openGroup, register, test, write } from "./fixtures.ts";
import { middleOf, NEW_PRESS_MS, pressSeveralTimes, pressTwice } from "./hands.ts";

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
  // The offer to edit the text again appears once the message is withdrawn. A second press that
  // reached it would have put the text back into the field.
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
  // Left unsent while the answer is still coming. The button to send appears once the answer is
  // stopped, and a second press that hit it would send this.
  await page.keyboard.type("half");
  await pressTwice(stop);
  await expect(page.getByRole("button", { name: "发送", exact: true })).toBeVisible();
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
  // A second request to dissolve the group would leave a toast of its own.
  await expect(page.locator(".toast")).toHaveCount(1);
});

test("Enter that is held down too long answers no question", async ({ anna, ben, service }) => {
  const { page } = anna;
  await service.post("/test/send-text", { from: ben.userID, to: anna.userID, text: "在吗" });
  const row = page.getByRole("listitem").getByRole("button", { name: "Ben" });
  await row.click({ button: "right" });
  await page.getByRole("menuitem", { name: "删除会话" }).focus();
  // Pressed without being released, so the key is still down when the dialog opens with its answer
  // focused.
  await page.keyboard.down("Enter");
  const answer = page.getByRole("dialog").getByRole("button", { name: "确定" });
  await expect(answer).toBeFocused();
  // Another `down` without an `up` in between arrives as a repetition of the held key, which must
  // not confirm the deletion.
  await page.keyboard.down("Enter");
  await page.waitForTimeout(NEW_PRESS_MS);
  await expect(answer).toBeFocused();
  await page.keyboard.up("Enter");
  // Only a press after the release is an answer.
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
  // The list has just opened under the finger, and the second tap must not have chosen anybody in
  // it.
  await expect(member).not.toBeChecked();
  await pressTwice(member);
  // Two taps that both counted would have left the box unchecked again.
  await expect(member).toBeChecked();

  // Looked up anew at each use, so it finds the last such button of whatever is open by then.
  const back = page.getByRole("button", { name: "返回" }).last();
  await pressTwice(back);
  await expect(member).toBeHidden();
  // Without this wait the next taps could pass for a continuation of the last ones. Each pair is
  // to lead back exactly one step.
  await page.waitForTimeout(NEW_PRESS_MS);
  await pressTwice(back);
  await expect(page.getByRole("button", { name: "解散群聊" })).toBeVisible();
  await page.waitForTimeout(NEW_PRESS_MS);
  await pressTwice(back);
  await expect(page.getByRole("log")).toBeVisible();

  await page.getByRole("button", { name: "表情" }).tap();
  await pressTwice(page.getByRole("button", { name: "[微笑]" }));
  const emoji = page.getByRole("textbox", { name: "请输入消息" }).locator("img");
  // Two quick taps on an emoji are typing, so both are kept.
  await expect(emoji).toHaveCount(2);
  await page.getByRole("button", { name: "表情" }).tap();

  await pressTwice(back);
  await expect(page.getByRole("navigation")).toBeVisible();
  // An open search would mean that the second tap had hit something on the screen below.
  await expect(page.getByRole("searchbox")).toBeHidden();
});

test("whoever takes people out of a choice one by one is heeded, and a double click takes out one", async ({
  anna,
  service,
}) => {
  const { page } = anna;
  for (let guest = 0; guest < 7; guest += 1) {
    const { userID } = await register(service, `Guest${guest}`);
    await service.post("/test/befriend", { userIDs: [anna.userID, userID] });
  }
  await page.getByRole("button", { name: "发起会话" }).click();
  await page.getByRole("menuitem", { name: "发起群聊" }).click();
  const people = page.getByRole("checkbox", { name: /Guest/ });
  // `all()` does not wait for anything, so the list has to be complete before it is walked
  // through.
  await expect(people).toHaveCount(7);
  for (const person of await people.all()) await person.click();

  const takingOut = page.getByRole("button", { name: /取消 Guest/ });
  // Measured once and then kept: when somebody is taken out, the others move up, and the next
  // press in the same place meets another guest.
  const place = await middleOf(takingOut.first());
  await pressSeveralTimes(page, place, 5, 500);
  // From 7 to 3: of the five presses, four take somebody out.
  await expect(takingOut).toHaveCount(3);
  await page.waitForTimeout(NEW_PRESS_MS);
  await pressSeveralTimes(page, place, 2, 400);
  // From 3 to 2: the second press of a lone pair takes nobody out.
  await expect(takingOut).toHaveCount(2);
});
