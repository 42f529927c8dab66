/*
 * Takes a group through its life in two browser pages: made over the service's test endpoint,
 * written in by one member and read by the other, then left and deleted by the writer. The steps
 * build on each other, because the row in the message list stays after the leaving and has to be
 * deleted by hand.
 */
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

  await anna.page.getByRole("button", { name: "通讯录" }).click();
  await anna.page.getByRole("button", { name: "船社" }).click();
  await anna.page.getByRole("button", { name: "退出群聊" }).click();
  await expect(anna.page.getByText("退出群组成功")).toBeVisible();
  await expect(anna.page.getByRole("button", { name: "船社" })).toBeHidden();

  await anna.page.getByRole("button", { name: "消息" }).click();
  // A locator is looked up anew at each use, so the same constant finds the row to press and later
  // shows that it is gone.
  const conversation = anna.page.getByRole("listitem").getByRole("button", { name: "船社" });
  await conversation.click({ button: "right" });
  await anna.page.getByRole("menuitem", { name: "删除会话" }).click();
  await anna.page.getByRole("button", { name: "确定" }).click();
  await expect(conversation).toBeHidden();
});
