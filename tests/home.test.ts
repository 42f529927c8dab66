/*
 * Checks the main page as its users meet it: at small window sizes, for listeners, behind other
 * tabs and with a failing network. The tests mostly prepare friendships, groups and messages
 * through the service's test endpoints and then act in a page by role and accessible name, so a
 * changed label breaks them as much as a changed layout. Sizes, routes and the offline state last
 * until something resets them, which makes the order of steps within a test matter.
 */
import { expect, openGroup, test, withoutNetwork, write } from "./fixtures.ts";

test("everything is in reach on a small laptop, in half a window and at double size", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = anna;
  await service.post("/test/send-text", { from: ben.userID, to: anna.userID, text: "在吗" });
  await page.getByRole("button", { name: "Ben" }).click();

  // The open page is resized from one size to the next without a reload, so the layout has to
  // adapt while a chat is open. A ratio of 1 asks for the whole element in the viewport, not just
  // an edge of it.
  for (const [width, height] of [
    [1366, 600],
    [800, 480],
    [640, 480],
  ]) {
    await page.setViewportSize({ width, height });
    await page.getByRole("textbox", { name: "请输入消息" }).click();
    await expect(page.getByRole("heading", { name: "Ben" })).toBeInViewport({ ratio: 1 });
    await expect(page.getByRole("button", { name: "发送", exact: true })).toBeInViewport({
      ratio: 1,
    });
  }
  await page.getByRole("button", { name: "搜索", exact: true }).click();
  // The window still has the 640 by 480 of the last round, the tightest case for a search next to
  // a chat. Without a box the width is undefined, which toBeGreaterThan refuses, so a hidden
  // editor fails here too.
  const editor = await page.getByRole("textbox", { name: "请输入消息" }).boundingBox();
  expect(editor?.width).toBeGreaterThan(250);
  await page.keyboard.press("Escape");

  await page.getByRole("button", { name: "设置" }).click();
  await page.getByRole("button", { name: "编辑资料" }).click();
  await expect(page.getByRole("button", { name: "保存" })).toBeInViewport({ ratio: 1 });
});

test("in a narrow window one thing after the other takes the page", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = anna;
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  await service.post("/test/send-text", { from: ben.userID, to: anna.userID, text: "在吗" });
  await page.setViewportSize({ width: 320, height: 480 });
  // Used to leave the chat and later the friend's details. The locator is evaluated at each click,
  // so it finds whichever button is there by then.
  const back = page.getByRole("button", { name: "返回" });
  const wholly = { ratio: 1 };

  await page.getByRole("listitem").getByText("在吗").click();
  await write(anna, "我在，你们到哪儿了？我在码头上等你们，天气真好");
  await expect(page.getByRole("log").getByText("我在，")).toBeInViewport(wholly);
  await expect(page.getByRole("button", { name: "发送", exact: true })).toBeInViewport(wholly);
  await back.click();

  await page.getByRole("button", { name: "通讯录" }).click();
  await page.getByRole("button", { name: "我的好友" }).click();
  await page.getByRole("button", { name: "Ben" }).click();
  await expect(page.getByRole("button", { name: "发送消息" })).toBeInViewport(wholly);
  await back.click();
  await page.getByRole("button", { name: "设置" }).click();
  await page.getByRole("button", { name: "编辑资料" }).click();
  await expect(page.getByRole("button", { name: "保存" })).toBeInViewport(wholly);
  // The scroll width grows as soon as something sticks out sideways. Equal to the window's 320
  // pixels, it shows that the page needs no horizontal scrolling.
  expect(await page.evaluate(() => document.scrollingElement!.scrollWidth)).toBe(320);
});

test("empty places lead a new user to the search for people", async ({ anna, ben }) => {
  const field = { name: "请输入用户/群聊 ID" };
  await ben.page.getByRole("button", { name: "添加好友/群聊" }).click();
  await expect(ben.page.getByRole("searchbox", field)).toBeFocused();

  await anna.page.getByRole("button", { name: "发起会话" }).click();
  await anna.page.getByRole("menuitem", { name: "发起单聊" }).click();
  await anna.page.getByRole("dialog").getByRole("button", { name: "添加好友/群聊" }).click();
  await expect(anna.page.getByRole("searchbox", field)).toBeFocused();
});

test("who listens hears who wrote, what a number counts and who is there", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = anna;
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  await service.post("/test/send-text", { from: ben.userID, to: anna.userID, text: "在吗" });

  const row = page.getByRole("listitem").getByRole("button", { name: "Ben" });
  // The pattern is tied to the start of the name, so the order counts: presence first, then the
  // number with its meaning, then the person.
  await expect(row).toHaveAccessibleName(/^在线 1 未读 Ben/);
  await page.getByRole("button", { name: "通讯录" }).click();
  // The button is found by its name including the count, so this click also proves that one unread
  // message is announced there. The chat must still be unopened, because opening it is what clears
  // the count.
  await page.getByRole("button", { name: "消息 1" }).click();
  await row.click();
  await expect(page.getByRole("log")).toMatchAriaSnapshot(`
    - log:
      - paragraph: Ben
      - text: 在吗
  `);
  await service.post("/test/send-text", { from: ben.userID, to: anna.userID, text: "周六见" });
  // Exactly one match is wanted: none would leave the listener uninformed, and two would have the
  // message read out twice.
  await expect(page.getByRole("status").getByText("Ben: 周六见")).toHaveCount(1);
});

test("a tab behind others tells how much is unread, and the number stays in one line", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = anna;
  await expect(page).toHaveTitle("Zorvik");
  // Ten messages are the fewest that give a number of two digits, which is where a narrow badge
  // could break into two lines.
  for (let count = 1; count <= 10; count++) {
    await service.post("/test/send-text", { from: ben.userID, to: anna.userID, text: "在吗" });
  }
  await expect(page).toHaveTitle("(10) Zorvik");
  const count = page.getByRole("button", { name: "消息 10" }).getByText("10");
  // Two lines of text wouldn't fit into less than 20 pixels, so the height tells whether the
  // digits stand side by side.
  expect((await count.boundingBox())?.height).toBeLessThan(20);

  await page.getByRole("listitem").getByRole("button", { name: "Ben" }).click();
  await expect(page).toHaveTitle("Zorvik");
});

test("an open chat on a phone tells of a lost connection", async ({ anna, ben, service }) => {
  const { page } = ben;
  await service.post("/test/send-text", { from: anna.userID, to: ben.userID, text: "在吗" });
  await page.getByRole("button", { name: "Anna" }).click();
  await withoutNetwork(ben, () => expect(page.getByRole("alert")).toContainText("网络异常"));
  await expect(page.getByRole("alert")).toBeHidden();
});

test("what is pressed for the first time opens without a network, and is done when it is back", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = anna;
  const userIDs = [anna.userID, ben.userID];
  await service.post("/test/befriend", { userIDs });
  await service.post("/test/create-group", { name: "船社", userIDs });
  await openGroup(page, "船社");
  await write(anna, "周日见");
  // Joins the addresses of what the page has loaded so far into one string, so that a part of a
  // file name is enough to look for.
  const fetched = () =>
    page.evaluate(() =>
      performance
        .getEntriesByType("resource")
        .map(({ name }) => name)
        .join(),
    );
  // Waiting for AboutBox first gives the second check its meaning: asked too early, it would pass
  // merely because nothing had been loaded yet. The wait also has to end before the network goes,
  // since the parts opened below can't be fetched afterwards.
  await expect.poll(fetched).toContain("AboutBox");
  expect(await fetched()).not.toContain("MessageStream");

  await page.context().setOffline(true);
  await page.getByRole("log").getByText("周日见").click({ button: "right" });
  // The recall is pressed while offline and can't reach the service yet. Its result is looked for
  // only at the end, after the network is back and other parts of the page have been opened in
  // between.
  await page.getByRole("menuitem", { name: "撤回" }).click();
  await page.getByRole("button", { name: "表情" }).click();
  await expect(page.getByRole("button", { name: "[微笑]" })).toBeVisible();
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "搜索", exact: true }).click();
  await expect(page.getByRole("region", { name: "搜索会话内容" })).toBeVisible();
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "更多" }).click();
  await expect(page.getByRole("region", { name: "群" })).toContainText("船社");
  await page.getByRole("button", { name: "设置" }).click();
  await page.getByRole("button", { name: "编辑资料" }).click();
  await expect(page.getByRole("button", { name: "保存" })).toBeVisible();

  await page.context().setOffline(false);
  await expect(page.getByRole("log")).toContainText("您撤回了一条消息");
});

test("what can't be loaded says that the network is missing, and opens when it is back", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = anna;
  await service.post("/test/send-text", { from: ben.userID, to: anna.userID, text: "在吗" });
  // Set before the chat is opened, so that an early load of the picker fails as well and can't
  // leave a finished copy behind.
  await page.route(/EmojiPickerDialog/, (route) => route.abort("internetdisconnected"));
  await page.getByRole("button", { name: "Ben" }).click();
  const notice = page.getByText("网络异常，请您检查网络设置");
  await page.getByRole("button", { name: "表情" }).click();
  await expect(notice).toBeVisible();
  await page.keyboard.press("Escape");
  await expect(notice).toBeHidden();
  // The second press shows that a failed load isn't silently remembered: the notice has to come
  // again.
  await page.getByRole("button", { name: "表情" }).click();
  await expect(notice).toBeVisible();
  // Nothing is pressed after this. The picker that is already open has to try again by itself and
  // replace the notice with the emojis.
  await page.unroute(/EmojiPickerDialog/);
  await expect(page.getByRole("button", { name: "[微笑]" })).toBeVisible();
});
