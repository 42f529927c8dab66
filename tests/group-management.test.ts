/*
 * Takes groups through their life with two people looking on: Anna manages them on a desktop, and
 * Ben, on a phone, sees what her steps do to him and takes some of his own. The tests go back and
 * forth between the two pages, and often wait until one shows the news before the other goes on.
 * `chooseMember` serves wherever people are picked from a list. The last test cuts the network in
 * the middle of creating a group, to see that a late answer leaves a newer form alone.
 */
import type { Page } from "@playwright/test";

import { expect, openGroup, register, test, withoutNetwork } from "./fixtures.ts";

test("a group is created, talks, gets an administrator, loses a member and is dismissed", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = anna;
  const conversationOfBen = ben.page.getByRole("listitem").getByRole("button", { name: "徒步" });
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });

  await page.getByRole("button", { name: "发起会话" }).click();
  await page.getByRole("menuitem", { name: "发起群聊" }).click();
  await chooseMember(page, "Ben");
  await page.getByRole("textbox", { name: "群名称" }).fill("徒步");
  await page.getByRole("radio", { name: "陌生人社交群" }).click();
  // A double click must not create two groups, which is why Ben's list is checked for exactly one
  // row.
  await page.getByRole("button", { name: "确认" }).dblclick();
  await expect(page.getByText("群组创建成功")).toBeVisible();
  await expect(conversationOfBen).toHaveCount(1);

  await page.getByRole("textbox", { name: "请输入消息" }).click();
  await page.keyboard.type("周六见 @");
  await page.getByRole("option", { name: "Ben" }).click();
  await page.keyboard.press("Enter");
  await expect(page.getByRole("log").getByText("周六见 @Ben")).toBeVisible();
  // This is checked before Ben opens the chat, while the mention still waits for him in the list.
  await expect(conversationOfBen).toContainText("有人@我");
  await conversationOfBen.click();

  await page.getByRole("button", { name: "更多" }).click();
  const panel = page.getByRole("region", { name: "群" });
  await panel.getByRole("button", { name: "群管理" }).click();
  await panel.getByRole("button", { name: "新增管理员" }).click();
  await chooseMember(page, "Ben");
  // The news shows up in the chat that Ben has opened above. Waiting for it makes sure that he is
  // an administrator before he tries to rename the group.
  await expect(ben.page.getByRole("log").getByText("Ben 成为管理员")).toBeVisible();

  await ben.page.getByRole("button", { name: "更多" }).click();
  await ben.page.getByRole("button", { name: "徒步 编辑" }).click();
  await ben.page.getByRole("textbox", { name: "群名称" }).fill("爬山");
  // Closing the form has to throw "爬山" away: the next step looks for the button under the old
  // name.
  await ben.page.getByRole("button", { name: "关闭" }).click();
  await ben.page.getByRole("button", { name: "徒步 编辑" }).click();
  await ben.page.getByRole("textbox", { name: "群名称" }).fill("周末徒步");
  await ben.page.getByRole("button", { name: "确认" }).click();
  await expect(ben.page.getByText("群名称修改成功")).toBeVisible();

  await panel.getByRole("button", { name: "返回" }).click();
  // Anna's panel has been open all the time, and has to show the name that Ben has given the group
  // meanwhile.
  await expect(panel.getByRole("button", { name: "周末徒步" })).toBeVisible();
  await panel.getByRole("button", { name: "删除成员" }).click();
  await chooseMember(page, "Ben");
  // Unlike adding, removing somebody asks a further question after the choice.
  await page.getByRole("button", { name: "确定" }).click();
  await expect(ben.page.getByRole("status").getByText("您已被管理员移出群聊")).toBeVisible();
  await expect(panel.getByRole("button", { name: "群成员 1 人" })).toBeVisible();
  // Whether this button is there tells if Ben can use the group: it goes when he is removed, and
  // comes back when he is added again. The locator is looked up at each check, so one serves for
  // both.
  const groupButton = ben.page.getByRole("button", { name: "更多", exact: true });
  await expect(groupButton).toBeHidden();
  await panel.getByRole("button", { name: "添加成员" }).click();
  await chooseMember(page, "Ben");
  await expect(groupButton).toBeVisible();

  await panel.getByRole("button", { name: "解散群聊" }).click();
  await expect(page.getByText("群组解散成功")).toBeVisible();
  await expect(panel).toBeHidden();
  await expect(page.getByRole("log")).toBeHidden();
});

test("who asks to join a group is let in from its chat", async ({ anna, ben, service }) => {
  const { page } = anna;
  const carol = await register(service, "Carol");
  // The time makes the ID differ from that of an earlier run on the same service. Ben finds the
  // group by exactly this ID.
  const groupID = `chess-${Date.now()}`;
  const userIDs = [anna.userID, carol.userID];
  await service.post("/test/create-group", { groupID, name: "棋社", userIDs });
  await page.reload();
  await openGroup(page, "棋社");

  await ben.page.getByRole("button", { name: "通讯录" }).click();
  await ben.page.getByRole("button", { name: "添加好友/群聊" }).click();
  await ben.page.getByRole("searchbox").fill(groupID);
  await ben.page.keyboard.press("Enter");
  await ben.page.getByRole("button", { name: "棋社" }).click();
  await ben.page.getByRole("textbox", { name: "请填写验证信息" }).fill("一起下棋");
  await ben.page.getByRole("button", { name: "发送申请" }).click();

  // A request shows in two places, above the chat and in the group's row. Both have to be cleared
  // once it is accepted.
  await expect(page.getByText("1条入群申请")).toBeVisible();
  const conversation = page.getByRole("listitem").getByRole("button", { name: "棋社" });
  await expect(conversation).toContainText("[入群申请]");
  await page.getByRole("button", { name: "点击处理" }).click();
  await expect(page.getByRole("dialog").getByText("一起下棋")).toBeVisible();
  await page.getByRole("button", { name: "同意" }).click();
  await expect(page.getByText("条入群申请")).toHaveCount(0);
  await expect(conversation).not.toContainText("[入群申请]");
  await expect(page.getByRole("log").getByText("Ben 加入群组")).toBeVisible();
});

test("a group that was cancelled in a break leaves the next form open when it comes", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = anna;
  const name = page.getByRole("textbox", { name: "群名称" });
  // Fills in the form and stops short of confirming, so that the test decides what happens to it.
  const begin = async (groupName: string) => {
    await page.getByRole("button", { name: "发起会话" }).click();
    await page.getByRole("menuitem", { name: "发起群聊" }).click();
    await chooseMember(page, "Ben");
    await name.fill(groupName);
  };
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  // The last of what is fetched ahead.
  await page.waitForFunction(() =>
    performance.getEntriesByType("resource").some(({ name: part }) => part.includes("AboutBox")),
  );
  await begin("徒步");
  // The confirmation can't be answered while the network is away, so the first form is cancelled
  // with its request still open. The second is begun offline, which is why the test waits for the
  // parts fetched ahead before it cuts the network.
  await withoutNetwork(anna, async () => {
    await page.getByRole("button", { name: "确认" }).click();
    await page.getByRole("button", { name: "取消" }).click();
    await begin("爬山");
  });
  // The group "徒步" is created after all once the network is back. Its success must not close or
  // empty the form that now holds "爬山".
  await expect(page.getByText("群组创建成功")).toBeVisible();
  await expect(name).toHaveValue("爬山");
});

async function chooseMember(page: Page, name: string): Promise<void> {
  // Any part of a label matches, so `name` has to fit just one person in the list, or the click
  // fails.
  await page.getByRole("checkbox", { name }).click();
  await page.getByRole("button", { name: "完成" }).click();
}
