/*
 * Two browser tests play a live group from both ends. Anna creates it with openLiveGroup, and the
 * ID that comes back is what enterLiveGroup types into a guest's search, so creating has to come
 * before entering. From then on one person acts, and the test waits for the result in the log on
 * another person's page. The first test follows which messages are still there after leaving,
 * returning and reloading; the second follows muting and removal through the owner's side panel.
 */
import type { Page } from "@playwright/test";

import { expect, openGroup, openPerson, type Person, test, write, pressRow } from "./fixtures.ts";

test("whoever enters a live group, or comes back to it, finds what was said last", async ({
  anna,
  ben,
  service,
}) => {
  // They become friends first, because openLiveGroup then picks Ben by his nickname.
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  const { page } = anna;
  const groupID = await openLiveGroup(anna, ben);
  await write(anna, "欢迎");
  await expect(page.getByRole("log")).toContainText("欢迎");

  await enterLiveGroup(ben.page, groupID);
  await expect(ben.page.getByRole("log")).toContainText("欢迎");
  await write(ben, "你好");
  await expect(page.getByRole("log")).toContainText("你好");

  // The direct message gives Anna another chat to go to, so that she can leave the live group by
  // opening it.
  await service.post("/test/send-text", { from: ben.userID, to: anna.userID, text: "在吗" });
  // Each person is paired with their own way out: Anna opens another chat from her list, while
  // Ben's page has a back button.
  for (const [person, back] of [
    [anna, () => pressRow(page.getByRole("button", { name: /在吗/ }))],
    [ben, () => ben.page.getByRole("button", { name: "返回" }).first().click()],
  ] as const) {
    await back();
    // This has to hold before the group is opened again. Otherwise the check after it could pass
    // on a log that was never left.
    await expect(person.page.getByRole("log").getByText("你好")).toHaveCount(0);
    await person.page.getByRole("button", { name: "音乐会" }).first().click();
    // The s flag lets the dot match line breaks too, so both messages must be there and in the
    // order in which they were written.
    await expect(person.page.getByRole("log")).toContainText(/欢迎.*你好/s);
  }

  // On no list of chats any more, but still among the owner's groups.
  await page.reload();
  // After the reload Anna gets in through openGroup instead of the button that was pressed above.
  await openGroup(page, "音乐会");
  await expect(page.getByRole("log")).toContainText(/欢迎.*你好/s);
  await write(anna, "开始了");
  await expect(ben.page.getByRole("log")).toContainText("开始了");

  // A new page enters again.
  await ben.page.reload();
  // Nothing is pressed after the reload, so the chat must open by itself and bring back a message
  // from before it.
  await expect(ben.page.getByRole("log")).toContainText("开始了");
  // Reading old messages isn't enough: only a new one that reaches Anna shows that Ben takes part
  // again.
  await write(ben, "真好");
  await expect(page.getByRole("log")).toContainText("真好");
});

test("the owner of a live group sees who is there, mutes somebody for a while, and removes somebody", async ({
  anna,
  ben,
  browser,
  service,
}) => {
  const { page } = anna;
  // Carl is opened by hand and not by a fixture, so the test must close his browser context itself
  // at its end.
  const carl = await openPerson(browser, service, "Carl", { hasPhone: true });
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  const groupID = await openLiveGroup(anna, ben);
  for (const guest of [ben, carl]) await enterLiveGroup(guest.page, groupID);

  await page.getByRole("button", { name: "更多" }).click();
  // A locator is looked up anew at each use, so this one still works after the reload further
  // down.
  const panel = page.getByRole("region", { name: "群" });
  await expect(panel.getByRole("button", { name: "群成员 3 人" })).toBeVisible();
  await panel.getByRole("button", { name: "群管理" }).click();
  // Picks one person for an action of the panel. The list may offer radio buttons or checkboxes,
  // and the locator takes whichever is there.
  const choose = async (action: string, name: string) => {
    await panel.getByRole("button", { name: action }).click();
    await page.getByRole("radio", { name }).or(page.getByRole("checkbox", { name })).click();
    await page.getByRole("button", { name: "完成" }).click();
  };

  await choose("新增禁言用户", "Ben");
  await expect(ben.page.getByRole("log").getByText("Ben 被禁言")).toBeVisible();
  await write(ben, "太吵了");
  // The muted message still stands in Ben's own log. That Anna didn't get it is checked only after
  // a later message has arrived.
  await expect(ben.page.getByRole("log").getByText("太吵了")).toBeVisible();

  // Also a new page knows who is muted.
  await page.reload();
  await openGroup(page, "音乐会");
  await page.getByRole("button", { name: "更多" }).click();
  await panel.getByRole("button", { name: "群管理" }).click();
  await choose("移除禁言用户", "Ben");
  await expect(ben.page.getByRole("log").getByText("Ben 被取消禁言")).toBeVisible();
  await write(ben, "安静了");
  // Waiting for the later message first gives the next line its meaning: by then the muted one
  // would have come too.
  await expect(page.getByRole("log")).toContainText("安静了");
  await expect(page.getByRole("log")).not.toContainText("太吵了");

  // Removing members is offered one level above the page for muting, so the panel has to go back
  // first.
  await panel.getByRole("button", { name: "返回" }).click();
  await choose("删除成员", "Carl");
  // Unlike muting, removal asks for confirmation.
  await page.getByRole("button", { name: "确定" }).click();
  await expect(ben.page.getByRole("log").getByText("Carl 被踢出群组")).toBeVisible();
  await expect(panel.getByRole("button", { name: "Carl" })).toHaveCount(0);
  await expect(carl.page.getByText("您已被管理员移出群聊")).toBeVisible();
  await carl.page.context().close();
});

/** The owner invites somebody, who still has to enter. */
async function openLiveGroup({ page }: Person, invited: Person): Promise<string> {
  // The time in milliseconds keeps the IDs of successive groups apart; two made within the same
  // millisecond would share one.
  const groupID = `live-${Date.now()}`;
  await page.getByRole("button", { name: "发起会话" }).click();
  await page.getByRole("menuitem", { name: "发起群聊" }).click();
  await page.getByRole("checkbox", { name: invited.nickname }).click();
  await page.getByRole("button", { name: "完成" }).click();
  await page.getByRole("textbox", { name: "群名称" }).fill("音乐会");
  await page.getByRole("textbox", { name: /群ID/ }).fill(groupID);
  await page.getByRole("radio", { name: "直播群" }).click();
  await page.getByRole("button", { name: "确认" }).click();
  // The ID is handed out only once creation is confirmed, so a guest who searches for it finds an
  // existing group.
  await expect(page.getByText("群组创建成功")).toBeVisible();
  return groupID;
}

/**
 * Searches by ID, then opens the result by the name that openLiveGroup gives to its groups. It
 * returns when the log is visible, so callers can expect messages from then on.
 */
async function enterLiveGroup(page: Page, groupID: string): Promise<void> {
  await page.getByRole("button", { name: "通讯录" }).click();
  await page.getByRole("button", { name: "添加好友/群聊" }).first().click();
  await page.getByRole("searchbox").fill(groupID);
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "音乐会" }).click();
  await page.getByRole("button", { name: "加入直播群" }).click();
  await page.getByRole("button", { name: "进入群聊" }).click();
  await expect(page.getByRole("log")).toBeVisible();
}
