import type { Page } from "@playwright/test";

import { expect, test } from "./fixtures.ts";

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
  await expect(chat).toBeHidden();
  await clickNotice(page, `C2C${anna.userID}`);
  await expect(chat).toBeVisible();

  await page.getByRole("button", { name: "返回" }).tap();
  await page.reload();
  await expect(chat).toBeHidden();
  await page.evaluate((conversationID) => {
    const event = new CustomEvent("zorvik:openConversation", { detail: { conversationID } });
    window.dispatchEvent(event);
  }, `C2C${anna.userID}`);
  await expect(chat).toBeVisible();
});

/** The browser of the tests shows none. As on phones, only a worker may. */
async function replaceNotices(page: Page): Promise<void> {
  await page.addInitScript(() => {
    class PageNotification {
      static readonly permission = "granted";

      constructor() {
        throw new TypeError("Illegal constructor");
      }
    }
    Object.assign(window, { Notification: PageNotification });
    ServiceWorkerRegistration.prototype.showNotification = async (title, options) => {
      document.documentElement.dataset.notice = `${title}|${options?.body}`;
    };
  });
  await page.reload();
}

async function clickNotice(page: Page, conversationID: string): Promise<void> {
  const [worker] = page.context().serviceWorkers();
  await worker.evaluate(
    (data) => {
      const notification = { data, close() {} };
      const event = Object.assign(new Event("notificationclick"), { notification, waitUntil() {} });
      dispatchEvent(event);
    },
    { conversationID },
  );
}
