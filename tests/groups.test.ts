import type { Page } from "@playwright/test";

import { expect, openGroup, test } from "./fixtures.ts";

test("members of a group find it, chat in it, and take it off the list when they have left", async ({
  anna,
  ben,
  service,
}) => {
  await expect(anna.page.getByRole("button", { name: "通讯录" })).toBeVisible();
  const userIDs = [ben.userID, anna.userID];
  await service.post("/test/create-group", { name: "船社", userIDs });

  await openGroup(ben.page, "船社");
  await openGroup(anna.page, "船社");
  await anna.page.getByRole("textbox", { name: "请输入消息" }).click();
  await anna.page.keyboard.type("周六见");
  await anna.page.getByRole("button", { name: "发送", exact: true }).click();
  await expect(ben.page.getByRole("log").getByText("周六见")).toBeVisible();

  await openContacts(anna.page);
  await anna.page.getByRole("button", { name: "船社" }).click();
  await anna.page.getByRole("button", { name: "退出群聊" }).click();
  await expect(anna.page.getByText("退出群组成功")).toBeVisible();
  await expect(anna.page.getByRole("button", { name: "我的群聊" })).toBeHidden();

  await anna.page.getByRole("button", { name: "消息" }).click();
  const conversation = anna.page.getByRole("listitem").getByRole("button", { name: "船社" });
  await conversation.click({ button: "right" });
  await anna.page.getByRole("menuitem", { name: "删除会话" }).click();
  await anna.page.getByRole("button", { name: "确定" }).click();
  await expect(conversation).toBeHidden();
});

async function openContacts(page: Page): Promise<void> {
  await page.getByRole("button", { name: "通讯录" }).click();
}

test("whoever enters a live group, or comes back to it, finds what was said last", async ({
  anna,
  ben,
  service,
}) => {
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  const groupID = `live-${Date.now()}`;
  const { page } = anna;
  await page.getByRole("button", { name: "发起会话" }).click();
  await page.getByRole("menuitem", { name: "发起群聊" }).click();
  await page.getByRole("checkbox", { name: "Ben" }).click();
  await page.getByRole("button", { name: "完成" }).click();
  await page.getByRole("textbox", { name: "群名称" }).fill("音乐会");
  await page.getByRole("textbox", { name: /群ID/ }).fill(groupID);
  await page.getByRole("radio", { name: "直播群" }).click();
  await page.getByRole("button", { name: "确认" }).click();
  await expect(page.getByText("群组创建成功")).toBeVisible();
  await write(page, "欢迎");
  await expect(page.getByRole("log")).toContainText("欢迎");

  await openContacts(ben.page);
  await ben.page.getByRole("button", { name: "添加好友/群聊" }).first().click();
  await ben.page.getByRole("searchbox").fill(groupID);
  await ben.page.keyboard.press("Enter");
  await ben.page.getByRole("button", { name: "音乐会" }).click();
  await ben.page.getByRole("button", { name: "加入直播群" }).click();
  await ben.page.getByRole("button", { name: "进入群聊" }).click();
  await expect(ben.page.getByRole("log")).toContainText("欢迎");
  await write(ben.page, "你好");
  await expect(page.getByRole("log")).toContainText("你好");

  await service.post("/test/send-text", { from: ben.userID, to: anna.userID, text: "在吗" });
  for (const [person, back] of [
    [anna, () => page.getByRole("button", { name: /在吗/ }).click()],
    [ben, () => ben.page.getByRole("button", { name: "返回" }).first().click()],
  ] as const) {
    await back();
    await expect(person.page.getByRole("log").getByText("你好")).toHaveCount(0);
    await person.page.getByRole("button", { name: "音乐会" }).first().click();
    await expect(person.page.getByRole("log")).toContainText(/欢迎.*你好/s);
  }

  // On no list of chats any more, but still among the owner's groups.
  await page.reload();
  await openGroup(page, "音乐会");
  await expect(page.getByRole("log")).toContainText(/欢迎.*你好/s);
  await write(page, "开始了");
  await expect(ben.page.getByRole("log")).toContainText("开始了");
});

async function write(page: Page, text: string): Promise<void> {
  await page.getByRole("textbox", { name: "请输入消息" }).click();
  await page.keyboard.type(text);
  await page.getByRole("button", { name: "发送", exact: true }).click();
}
