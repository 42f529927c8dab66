/*
 * Checks when notices appear, where a click on them leads and when they are taken back. The
 * browser's own notices are replaced by a list inside the page: replaceNotices installs it, the
 * page code fills it through the service worker registration, and the tests read it from
 * shownNotices or from an attribute of the html element. replaceNotices reloads the page, so it
 * has to run before the messages that a test is about.
 */
import type { Page } from "@playwright/test";

import { expect, openChat, test } from "./fixtures.ts";

test("on a phone a notice tells of a message and leads to its chat, as push notices do", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = ben;
  await replaceNotices(page);
  const from = { from: anna.userID, to: ben.userID };
  await service.post("/test/send-text", { ...from, text: "你好" });
  await expect(page.getByText("你好")).toBeVisible();
  await service.post("/test/send-text", { ...from, text: "在吗" });
  await expect(page.locator("html")).toHaveAttribute("data-notice", "Zorvik|Anna: 在吗");

  const chat = page.getByRole("textbox", { name: "请输入消息" });
  // The text box belongs to an open chat, so its absence shows that the notice came while no chat
  // was open.
  await expect(chat).toBeHidden();
  await clickNotice(page, `C2C${anna.userID}`);
  await expect(chat).toBeVisible();

  await page.getByRole("button", { name: "返回" }).tap();
  await page.reload();
  await expect(chat).toBeHidden();
  // The second way into a chat, without any notice: an event on window that names the
  // conversation.
  await page.evaluate((conversationID) => {
    const event = new CustomEvent("zorvik:openConversation", { detail: { conversationID } });
    window.dispatchEvent(event);
  }, `C2C${anna.userID}`);
  await expect(chat).toBeVisible();
});

test("notices go when their chat was read elsewhere, and a call's when it rings no longer", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = ben;
  await replaceNotices(page);
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  const from = { from: anna.userID, to: ben.userID };
  await service.post("/test/send-text", { ...from, text: "你好" });
  await expect(page.getByRole("listitem").getByText("你好")).toBeVisible();
  await service.post("/test/send-text", { ...from, text: "在吗" });
  const shown = () => page.evaluate(() => shownNotices.map(({ body }) => body));
  await expect.poll(shown).toContain("Anna: 在吗");

  // A second page of the same context shares its storage, so it opens as ben too and can read the
  // chat in his place.
  const desktop = await page.context().newPage();
  await desktop.goto("/");
  await desktop.getByRole("listitem").getByText("在吗").click();
  await expect.poll(shown).toEqual([]);

  await desktop.close();
  await openChat(anna, "Ben");
  await anna.page.getByRole("button", { name: "语音通话" }).click();
  // An exact list: the notice of the call is the only one.
  await expect.poll(shown).toEqual([expect.stringContaining("发起通话")]);
  await anna.page.getByRole("button", { name: "挂断" }).click();
  // The notice of the ended call has taken the place of the ringing one, since there is still just
  // one.
  await expect.poll(shown).toEqual([expect.stringContaining("取消通话")]);
});

/** What the page has shown and not taken back. */
declare const shownNotices: { readonly body?: string }[];

/** The browser of the tests shows none. As on phones, only a worker may. */
async function replaceNotices(page: Page): Promise<void> {
  // An init script takes effect from the next navigation on, hence the reload at the end.
  await page.addInitScript(() => {
    class PageNotification {
      static readonly permission = "granted";

      constructor() {
        // Page code that calls new Notification() fails here, so notices must go through the
        // registration.
        throw new TypeError("Illegal constructor");
      }
    }
    Object.assign(window, { Notification: PageNotification });
    // The page and the test see this same array, so a closed notice vanishes from shownNotices
    // too.
    const notices: Partial<Notification>[] = [];
    Object.assign(window, { shownNotices: notices });
    Object.assign(ServiceWorkerRegistration.prototype, {
      async showNotification(title: string, options: NotificationOptions) {
        document.documentElement.dataset.notice = `${title}|${options.body}`;
        const close = (): void => void notices.splice(notices.indexOf(notice), 1);
        const notice: Partial<Notification> = { ...options, close };
        notices.push(notice);
      },
      // Hands out a copy, so that closing notices in a loop does not skip any.
      getNotifications: async () => [...notices],
    });
  });
  await page.reload();
}

async function clickNotice(page: Page, conversationID: string): Promise<void> {
  // Needs a service worker that is already running in the page's context.
  const [worker] = page.context().serviceWorkers();
  await worker.evaluate(
    (data) => {
      const notification = { data, close() {} };
      // A plain Event has neither notification nor waitUntil, so both are added for the worker's
      // click handler.
      const event = Object.assign(new Event("notificationclick"), { notification, waitUntil() {} });
      dispatchEvent(event);
    },
    { conversationID },
  );
}
