/*
 * Checks that a text which can't be delivered is neither lost nor doubled when its tab closes, the
 * outage lasts, the page reloads or the service refuses it. Both pages have the chat open before
 * each test, with one text in it, which therefore leads the expected lists. service.pause and
 * service.resume frame an outage. texts reads the whole log, so comparing it with an array checks
 * content, order and number at once. The last test holds back an upload and looks at a newer build
 * and at leaving the page meanwhile.
 */
import type { Locator, Page } from "@playwright/test";

import { expect, openChat, openGroup, type Person, test, write, pressRow } from "./fixtures.ts";

test.beforeEach(async ({ anna, ben, service }) => {
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  await service.post("/test/send-text", { from: ben.userID, to: anna.userID, text: "在吗" });
  await openChat(anna, "Ben");
  await openChat(ben, "Anna");
});

test("what is written without a connection outlives its tab, and reaches the other once", async ({
  anna,
  ben,
  service,
}) => {
  const other = await anna.page.context().newPage();
  await other.goto("/");
  // The same user with another page, since helpers such as openChat take a Person.
  const secondTab: Person = { ...anna, page: other };
  await openChat(secondTab, "Ben");

  await service.pause();
  await write(anna, "我在隧道里");
  await write(anna, "一会儿见");
  // The writing tab goes while the service is still paused, so the other tab must already know the
  // texts and be the one that gets them out.
  await anna.page.close();
  await expect(texts(other)).toHaveText(["在吗", "我在隧道里", "一会儿见"]);
  await service.resume();

  await expect(texts(ben.page)).toHaveText(["在吗", "我在隧道里", "一会儿见"]);
  await expect(texts(other)).toHaveText(["在吗", "我在隧道里", "一会儿见"]);
  // After a reload the list is built afresh, so a text that was both kept and delivered would show
  // up twice here.
  await other.reload();
  await openChat(secondTab, "Ben");
  await expect(texts(other)).toHaveText(["在吗", "我在隧道里", "一会儿见"]);
  await expect(other.getByRole("button", { name: "发送失败" })).toHaveCount(0);
});

test("texts of a long outage are marked, and leave by themselves in their order when it ends", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = anna;
  await page.clock.install();
  // The app starts anew under the installed clock, so the 35 seconds below pass for it without
  // being waited for.
  await page.reload();
  await openChat(anna, "Ben");
  await service.pause();
  await write(anna, "我在隧道里");
  await page.clock.fastForward(20_000);
  await write(anna, "一会儿见");
  await page.clock.fastForward(15_000);
  // The first text has waited 35 seconds by now and the second 15, so one mark or two will do.
  await expect(page.getByRole("button", { name: "发送失败" })).not.toHaveCount(0);
  await expect(page.getByRole("img", { name: "有消息未发送" })).toBeVisible();

  await service.resume();
  for (const each of [page, ben.page]) {
    await expect(texts(each)).toHaveText(["在吗", "我在隧道里", "一会儿见"]);
  }
  await expect(page.getByRole("button", { name: "发送失败" })).toHaveCount(0);
  await expect(page.getByRole("img", { name: "有消息未发送" })).toHaveCount(0);
});

test("a text is there once though the page went before it heard that it was sent", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = anna;
  await service.post("/test/create-group", { name: "船社", userIDs: [ben.userID, anna.userID] });
  // Stands for a page that goes before it can strike a sent text off its storage: removeItem does
  // nothing, so what was kept stays. The reload brings a new document with the real method.
  await page.evaluate(() => {
    Storage.prototype.removeItem = () => {};
  });
  await write(anna, "周六见");
  await openGroup(page, "船社");
  await write(anna, "八点");
  await expect(page.getByRole("button", { name: "船社" })).toContainText("八点");
  await page.reload();

  const countKept = () =>
    page.evaluate(() => Object.keys(localStorage).filter((key) => key.includes("unsent")).length);
  // Polled because the page clears up by itself after loading. No chat is opened until nothing is
  // kept any more.
  await expect.poll(countKept).toBe(0);
  await pressRow(page.getByRole("button", { name: "船社" }));
  await expect(texts(page)).toHaveText(["八点"]);
  await openChat(anna, "Ben");
  await expect(texts(page)).toHaveText(["在吗", "周六见"]);
  await expect(texts(ben.page)).toHaveText(["在吗", "周六见"]);
});

test("a refused text is marked in chat and list, also after a reload, until it is deleted", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = anna;
  await service.post("/test/forbid-talk", { userIDs: [anna.userID, ben.userID] });
  await write(anna, "你好？");
  const failure = page.getByRole("button", { name: "发送失败" });
  await expect(failure).toBeVisible();
  await page.reload();

  // The list has to show the mark before the chat is opened again.
  await expect(page.getByRole("img", { name: "有消息未发送" })).toBeVisible();
  await openChat(anna, "Ben");
  await expect(failure).toBeVisible();
  await texts(page).last().click({ button: "right" });
  await page.getByRole("menuitem", { name: "删除" }).click();
  await expect(texts(page)).toHaveText(["在吗"]);
  await expect(page.getByRole("img", { name: "有消息未发送" })).toHaveCount(0);
});

test("a newer build waits for an upload, and the browser asks before somebody leaves it", async ({
  anna,
  ben,
}) => {
  const { page } = anna;
  let letThrough = () => {};
  const isThrough = new Promise<void>((resolve) => (letThrough = resolve));
  // Only a PUT waits. fallback passes the request on to handlers registered earlier, which
  // continue would skip.
  await page.route("**/*", async (route) => {
    if (route.request().method() === "PUT") await isThrough;
    await route.fallback();
  });
  const upload = page.waitForRequest((request) => request.method() === "PUT");
  const chooser = page.waitForEvent("filechooser");
  await page.getByRole("button", { name: "文件", exact: true }).click();
  const file = { name: "航线.txt", mimeType: "text/plain", buffer: Buffer.from("向北") };
  await (await chooser).setFiles(file);
  await upload;

  // Not limited to one answer: the first look must change nothing while the upload runs, and a
  // later one must still find the newer build.
  await page.route("**/version.json*", (route) => route.fulfill({ json: { buildId: "newer" } }));
  const comeBack = () => page.evaluate(() => window.dispatchEvent(new Event("focus")));
  await comeBack();
  const question = page.waitForEvent("dialog");
  // Not awaited, as the reload hangs until the question is answered. The catch takes up the
  // rejection that may follow its dismissal.
  void page.reload().catch(() => {});
  expect((await question).type()).toBe("beforeunload");
  await (await question).dismiss();
  await expect(page.getByText("发现新版本，正在更新...")).toHaveCount(0);

  letThrough();
  await expect(ben.page.getByRole("log")).toContainText("航线.txt");
  const isLoadedAgain = page.waitForEvent("load");
  await comeBack();
  await isLoadedAgain;
});

/**
 * Defined last, yet ready in time: the tests run only after the whole module has been evaluated.
 */
const texts = (page: Page): Locator => page.getByRole("log").locator(".message-text-container");
