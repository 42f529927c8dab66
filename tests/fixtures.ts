import { randomUUID } from "node:crypto";
import {
  type Browser,
  type BrowserContextOptions,
  expect,
  type Locator,
  type Page,
  test as base,
} from "@playwright/test";

import { LocalService } from "./service.ts";

export { expect };

/** Somebody with an account and a browser profile of their own, logged in and looking at the home screen. */
export interface Person {
  readonly userID: string;
  readonly nickname: string;
  readonly page: Page;
}

/** What the service answers who logs in, and the page keeps. */
export interface Session {
  readonly userID: string;
  readonly userSig: string;
}

export const SESSION_STORAGE_KEY = "zorvik_session";
/** Of everybody. */
export const PASSWORD = "correct horse";
const AIMING_MS = 350;
const PHONE: BrowserContextOptions = {
  viewport: { width: 390, height: 844 },
  hasTouch: true,
  isMobile: true,
};

interface People {
  /** Sits at a desktop. */
  anna: Person;
  /** Holds a phone. */
  ben: Person;
}

interface Shared {
  /** One for each worker: tests that run side by side don't see each other's people. */
  service: LocalService;
}

export const test = base.extend<People, Shared>({
  service: [
    async ({}, use) => {
      const service = await LocalService.start();
      await use(service);
      await service.stop();
    },
    { scope: "worker" },
  ],
  baseURL: ({ service }, use) => use(service.address),
  anna: async ({ browser, service }, use) => {
    const anna = await openPerson(browser, service, "Anna");
    await use(anna);
    await anna.page.context().close();
  },
  ben: async ({ browser, service }, use) => {
    const ben = await openPerson(browser, service, "Ben", { hasPhone: true });
    await use(ben);
    await ben.page.context().close();
  },
});

/** Somebody with an account, and without a page. */
export function register(service: LocalService, nickname: string): Promise<Session> {
  const username = `${nickname}-${randomUUID().slice(0, 8)}`;
  return service.post("/api/auth/register", { username, nickname, password: PASSWORD });
}

export async function logIn(page: Page, username: string, password = PASSWORD): Promise<void> {
  await page.getByRole("textbox", { name: "请输入用户名" }).fill(username);
  await page.getByRole("textbox", { name: "请输入密码" }).fill(password);
  await page.getByRole("button", { name: "登录", exact: true }).click();
}

export async function logOut(page: Page): Promise<void> {
  await page.getByRole("button", { name: "设置" }).click();
  await page.getByText("退出登录").click();
}

/** The chat with this name, which is on the list. Answers where its next message is written. */
export async function openChat({ page }: Person, name: string): Promise<Locator> {
  await pressRow(page.getByRole("listitem").getByText(name, { exact: true }));
  await expect(page.getByRole("log").locator(".message-li").first()).toBeVisible();
  return page.getByRole("textbox", { name: "请输入消息" });
}

/** As people do it, who take a moment to aim. A quicker press is meant for the row that stood there before. */
export async function pressRow(row: Locator): Promise<void> {
  await expect(row).toBeVisible();
  await row.page().waitForTimeout(AIMING_MS);
  await row.click();
}

/** The group's chat, by way of the contacts. */
export async function openGroup(page: Page, name: string): Promise<void> {
  await page.getByRole("button", { name: "通讯录" }).click();
  await page.getByRole("button", { name: "我的群聊" }).click();
  await page.getByRole("button", { name }).click();
  await page.getByRole("button", { name: "进入群聊" }).click();
  await expect(page.getByRole("log")).toBeVisible();
}

/** Writes and sends a text in the open chat. */
export async function write({ page }: Person, text: string): Promise<void> {
  await page.getByRole("textbox", { name: "请输入消息" }).click();
  await page.keyboard.type(text);
  await page.getByRole("button", { name: "发送", exact: true }).click();
}

/** The page is told that there is no network, and nothing that it sends or waits for passes. */
export async function withoutNetwork({ page }: Person, act: () => Promise<void>): Promise<void> {
  await page.context().setOffline(true);
  await act();
  await page.context().setOffline(false);
}

export interface PersonOptions {
  readonly hasPhone?: boolean;
  /** Where the page opens, when it isn't the service's own address. */
  readonly address?: string;
  /** Runs in the page before everything else. */
  readonly initScript?: () => void;
}

export async function openPerson(
  browser: Browser,
  service: LocalService,
  nickname: string,
  { hasPhone = false, address = service.address, initScript = () => {} }: PersonOptions = {},
): Promise<Person> {
  const session = await register(service, nickname);
  const context = await browser.newContext({
    ...(hasPhone && PHONE),
    baseURL: address,
    locale: "zh-CN",
    storageState: {
      cookies: [],
      origins: [
        {
          origin: address,
          localStorage: [{ name: SESSION_STORAGE_KEY, value: JSON.stringify(session) }],
        },
      ],
    },
  });
  await context.addInitScript(initScript);
  const page = await context.newPage();
  await page.goto(hasPhone ? "/?h5=1" : "/");
  return { userID: session.userID, nickname, page };
}
