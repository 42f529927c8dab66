/*
 * Drives pages through what can interrupt a chat: a forced new log-in, a newer build, reloads,
 * lost focus, a second tab and a log-out. beginChat prepares friendship and one text through the
 * service, then opens the chat, and later checks use that text as a landmark. Focus and build
 * changes are staged from outside, by replacing document.hasFocus, dispatching window events and
 * answering version.json. Where timing matters, a promise that the test itself resolves holds a
 * request back, and waits are registered before the action that sets them off.
 */
import type { Page } from "@playwright/test";

import { expect, logIn, logOut, openChat, type Person, test, write } from "./fixtures.ts";
import type { LocalService } from "./service.ts";

/**
 * Only the first person's page opens the chat. A test that needs it open on the other side has to
 * do that itself.
 */
async function beginChat(anna: Person, ben: Person, service: LocalService): Promise<void> {
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  await service.post("/test/send-text", { from: ben.userID, to: anna.userID, text: "在吗" });
  await openChat(anna, "Ben");
}

/** As somebody who turns to another window, or comes back. */
function look(page: Page, isThere: boolean): Promise<void> {
  // The callback runs in the page, so isThere is handed over as an argument; a closure would not
  // reach it. Both halves are needed: hasFocus for code that asks, the event for code that
  // listens. The replacement lasts until the next call or the next document.
  return page.evaluate((hasFocus) => {
    document.hasFocus = () => hasFocus;
    window.dispatchEvent(new Event(hasFocus ? "focus" : "blur"));
  }, isThere);
}

test("what is written while a log-in is renewed goes out with the next one", async ({
  anna,
  ben,
  service,
}) => {
  await beginChat(anna, ben, service);
  let letThrough = () => {};
  const isThrough = new Promise<void>((resolve) => (letThrough = resolve));
  // Parks the request until letThrough is called, which keeps the renewal half done for as long as
  // the test needs. The route must stand before the kick that sets the request off.
  await anna.page.route("**/api/auth/usersig", async (route) => {
    await isThrough;
    await route.continue();
  });
  // waitForRequest sees only what starts after it is called, so it comes before the kick. Awaiting
  // it makes sure that the renewal has begun before anything is written.
  const renewal = anna.page.waitForRequest("**/api/auth/usersig");
  await service.post("/test/kick", { userID: anna.userID, type: 3 });
  await renewal;
  await write(anna, "我在");
  await expect(anna.page.getByRole("log")).toContainText("我在");
  await expect(ben.page.getByText("我在")).toHaveCount(0);

  letThrough();
  await expect(ben.page.getByRole("listitem").getByText("我在")).toBeVisible();
  // Exactly one: sending it after the renewal must not put a second bubble beside the one already
  // shown.
  await expect(anna.page.getByRole("log").getByText("我在")).toHaveCount(1);
});

test("a newer build brings back the open chat, what is written in it, and the language", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = anna;
  // The language is switched first, so that finding the field by /message/i after the reload also
  // shows that the choice was kept.
  await page.getByRole("button", { name: "简体中文" }).click();
  await page.getByText("English").click();
  await beginChat(anna, ben, service);
  await page.getByRole("textbox", { name: /message/i }).click();
  await page.keyboard.type("Half a th");

  // Changes only the answer of hasFocus; unlike look(), it sends no blur event.
  await page.evaluate(() => {
    document.hasFocus = () => false;
  });
  // The page may look for it by itself at this moment.
  const isLoadedAgain = page.waitForEvent("load");
  // Used up after one answer, so the page that has loaded again is not told of a newer build a
  // second time.
  await page.route("**/version.json*", (route) => route.fulfill({ json: { buildId: "newer" } }), {
    times: 1,
  });
  await page.evaluate(() => window.dispatchEvent(new Event("online")));
  await isLoadedAgain;
  await expect(page.getByRole("log")).toContainText("在吗");
  await expect(page.getByRole("textbox", { name: /message/i })).toContainText("Half a th");
});

test("whoever begins something while a newer build is on its way goes on with it", async ({
  anna,
}) => {
  const { page } = anna;
  await expect(page.getByText("欢迎使用")).toBeVisible();
  let answer = () => {};
  const isAnswered = new Promise<void>((resolve) => (answer = resolve));
  // The fragment is cut off because browsers do not send it with a request.
  await page.route(anna.page.url().replace(/#.*/, ""), async (route) => {
    if (route.request().isNavigationRequest()) await isAnswered;
    // The browser may wait for it no longer.
    await route.continue().catch(() => {});
  });
  await page.route("**/version.json*", (route) => route.fulfill({ json: { buildId: "newer" } }), {
    times: 1,
  });
  // Measured while the old page stands still, because the click below goes to bare coordinates.
  // boundingBox gives null for an invisible element, hence the "!".
  const { x, y } = (await page.getByRole("button", { name: "设置" }).boundingBox())!;
  const isOnItsWay = page.waitForRequest((request) => request.isNavigationRequest());
  await page.evaluate(() => window.dispatchEvent(new Event("online")));
  await isOnItsWay;

  // Presses on a locator would wait for the new page.
  await page.mouse.click(x + 5, y + 5);
  await page.getByRole("button", { name: "编辑资料" }).click();
  const name = page.getByRole("textbox", { name: "昵称" });
  await name.fill("Anna Karlsson");
  answer();
  // The new document has been released by now. Three seconds give it time to replace the page,
  // which must not happen while the name is being edited.
  await page.waitForTimeout(3000);
  await expect(name).toHaveValue("Anna Karlsson");

  // Cancelling ends the edit, and the reload that was put off then takes place.
  const isLoadedAgain = page.waitForEvent("load");
  await page.getByRole("button", { name: "取消" }).click();
  await isLoadedAgain;
});

test("a reload leaves the chat open with what is written in it, and on a phone the way back", async ({
  anna,
  ben,
  service,
}) => {
  await beginChat(anna, ben, service);
  await openChat(ben, "Anna");
  for (const { page } of [anna, ben]) {
    const field = page.getByRole("textbox", { name: "请输入消息" });
    await field.click();
    await page.keyboard.type("写到一半");
    await page.reload();
    // Once more, before the chat is there.
    await page.reload();
    await expect(field).toHaveText("写到一半");
    await expect(page.getByRole("log")).toContainText("在吗");
  }
  await ben.page.goBack();
  await expect(ben.page.getByText("[草稿]写到一半")).toBeVisible();
  // This time the list was open before the reload, so the list has to come back and the log has to
  // stay hidden.
  await ben.page.reload();
  await expect(ben.page.getByText("[草稿]写到一半")).toBeVisible();
  await expect(ben.page.getByRole("log")).toBeHidden();
});

test("whoever has gone back in a chat is there again after a reload", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = anna;
  // Numbers of three digits keep the texts distinct: getByText matches parts of a text, so "Verse
  // 1" would also find "Verse 15".
  for (let number = 100; number < 160; number += 1) {
    const text = `Verse ${number}`;
    await service.post("/test/send-text", { from: ben.userID, to: anna.userID, text });
  }
  await openChat(anna, "Ben");
  const verse = page.getByRole("log").getByText("Verse 115");
  // 44 verses are newer than 115, so it may take several presses. isVisible answers at once
  // without waiting, so each round must see the loading end before it looks again.
  while (!(await verse.isVisible())) {
    await page.getByRole("button", { name: "查看更多" }).click();
    await expect(page.locator("[aria-busy=true]")).toHaveCount(0);
  }
  await verse.evaluate((element) => element.scrollIntoView({ block: "center" }));
  await expect(page.getByRole("button", { name: "回到最新位置" })).toBeVisible();
  await page.reload();
  await expect(verse).toBeInViewport();
});

test("a message counts as read when its reader is back", async ({ anna, ben, service }) => {
  await beginChat(anna, ben, service);
  const { page } = anna;
  // Away before the text comes, so it arrives in an open chat that nobody looks at and has to be
  // counted as unread.
  await look(page, false);
  await service.post("/test/send-text", { from: ben.userID, to: anna.userID, text: "还在吗" });
  const row = page.getByRole("button", { name: /还在吗/ });
  await expect(row).toContainText("1");

  await look(page, true);
  // Anchored to the start, so that a 1 further on in the row, as in a time, would not matter.
  await expect(row).not.toContainText(/^1/);
});

test("a sender is told that a message was read when its reader is back, and not before", async ({
  anna,
  ben,
  service,
}) => {
  await beginChat(anna, ben, service);
  await ben.page.getByText("在吗").tap();
  await look(anna.page, false);
  await write(ben, "还在吗");
  const sent = ben.page.getByRole("log").locator(".message-bubble").filter({ hasText: "还在吗" });
  await expect(anna.page.getByRole("log")).toContainText("还在吗");

  // What her page has told by now is there before this.
  await anna.page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 500)));
  await service.post("/test/send-text", { from: anna.userID, to: ben.userID, text: "稍等" });
  await expect(ben.page.getByRole("log")).toContainText("稍等");
  await expect(sent).toContainText("未读");
  // Nothing but the focus changes here, so the step from 未读 to 已读 is owed to the return alone.
  await look(anna.page, true);
  await expect(sent).toContainText("已读");
});

test("a chat that is deleted in one tab is empty in another, and goes on there", async ({
  anna,
  ben,
  service,
}) => {
  await beginChat(anna, ben, service);
  // Pages of one context share cookies and storage, so the new tab needs no log-in of its own.
  const other = await anna.page.context().newPage();
  await other.goto("/");
  await other.getByRole("button", { name: "Ben" }).click({ button: "right" });
  await other.getByRole("menuitem", { name: "删除会话" }).click();
  await other.getByRole("button", { name: "确定" }).click();
  await expect(anna.page.getByRole("main").getByText("在吗")).toHaveCount(0);

  await service.post("/test/send-text", { from: ben.userID, to: anna.userID, text: "还在吗" });
  await expect(anna.page.getByRole("log")).toContainText("还在吗");
  await expect(other.getByRole("button", { name: /还在吗/ })).toBeVisible();
});

test("all tabs follow a log-out and the next log-in", async ({ anna, ben, service }) => {
  await beginChat(anna, ben, service);
  const other = await anna.page.context().newPage();
  await other.goto("/");
  await expect(other.getByText("欢迎使用")).toBeVisible();

  await logOut(other);
  await expect(anna.page.getByRole("button", { name: "登录", exact: true })).toBeVisible();

  // A different person on purpose: the first tab can't have kept this name from the session
  // before.
  await logIn(other, ben.userID);
  await anna.page.getByRole("button", { name: "个人中心" }).hover();
  await expect(anna.page.getByText("Ben", { exact: true })).toBeVisible();
});

test("the login screen says why a session has ended, and the log-out needs no network", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = anna;
  // Registered at the start because the script may be fetched at any time from here on. It is
  // awaited before the network goes, since it could not be fetched after that.
  const settingsLoaded = page.waitForResponse(/SettingMenu.*\.js/);
  await beginChat(anna, ben, service);
  // The token ends before the kick. With a valid one, the same kick leads to a renewal, as in the
  // first test.
  await service.post("/test/end-token", { userID: anna.userID });
  await service.post("/test/kick", { userID: anna.userID, type: 3 });
  await expect(page.getByRole("alert")).toHaveText("登录已失效，请重新登录");

  await logIn(page, anna.userID);
  await settingsLoaded;
  await page.context().setOffline(true);
  await logOut(page);
  await expect(page.getByRole("button", { name: "登录", exact: true })).toBeVisible();
  await expect(page.getByRole("alert")).toHaveCount(0);
});
