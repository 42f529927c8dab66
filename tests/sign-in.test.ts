/*
 * Walks through registering, logging in and out and choosing a language, on pages operated as a
 * user would, by the names of their controls. Some tests begin at the forms with a bare page,
 * others with Anna or Ben, who are already at home. `expectHomeOf` is the common proof that a
 * login worked. `watchForLoginScreen` has to be called before the reload that it is to observe.
 */
import { randomUUID } from "node:crypto";
import type { Page } from "@playwright/test";

import { expect, logIn, logOut, PASSWORD, register, test } from "./fixtures.ts";
import { NEW_PRESS_MS } from "./hands.ts";

test("somebody registers, logs out and in again, and a reload keeps them there", async ({
  page,
}) => {
  // Eight digits of a random UUID keep names from colliding between runs. With "mia-" they make 12
  // characters, within the 4 to 32 that the form allows.
  const username = `mia-${randomUUID().slice(0, 8)}`;
  await page.goto("/");
  await expect(page).toHaveTitle("Zorvik");
  await page.getByRole("link", { name: "没有账号？去注册" }).click();
  // The blanks around the name have to be dropped on registering, as the logins below use the name
  // without them.
  await page.getByRole("textbox", { name: "请输入用户名" }).fill(` ${username} `);
  await page.getByRole("textbox", { name: "请输入昵称" }).fill("Mia");
  await page.getByRole("textbox", { name: "请输入密码" }).fill(PASSWORD);
  await page.getByRole("textbox", { name: "请再次输入密码" }).fill(PASSWORD);
  // Lets the click on the link grow old enough for the next one to count as a press of its own.
  await page.waitForTimeout(NEW_PRESS_MS);
  await page.getByRole("button", { name: "注册并登录" }).click();
  await expect(page.getByText("注册成功")).toBeVisible();
  await expectHomeOf(page, "Mia");

  await logOut(page);
  await logIn(page, username, "wrong horse");
  await expect(page.getByRole("alert")).toHaveText("用户名或密码错误");

  await logIn(page, username);
  await expectHomeOf(page, "Mia");

  const hasSeenLogin = await watchForLoginScreen(page);
  await page.reload();
  await expectHomeOf(page, "Mia");
  // Asked only when home is visible, so that the whole way there has been watched.
  expect(await hasSeenLogin()).toBe(false);
});

test("a form tells what is wrong with it, and asks nobody before it is right", async ({ page }) => {
  const requests: string[] = [];
  // Listens before the page is opened, so no request is missed.
  page.on("request", (request) => requests.push(new URL(request.url()).pathname));
  await page.goto("/#/register");
  // "1a" has 2 characters where 4 are needed, "12345" has 5 where 6 are needed, the repetition
  // differs, and the nickname stays empty: four faults for the loop below.
  await page.getByRole("textbox", { name: "请输入用户名" }).fill("1a");
  await page.getByRole("textbox", { name: "请输入密码" }).fill("12345");
  await page.getByRole("textbox", { name: "请再次输入密码" }).fill("123456");
  await page.keyboard.press("Enter");

  // Of several faulty fields the first takes the focus.
  await expect(page.getByRole("textbox", { name: "请输入用户名" })).toBeFocused();
  for (const fault of ["用户名需 4-32 位", "请输入昵称", "密码至少 6 位", "两次输入的密码不一致"]) {
    await expect(page.locator(".fault").getByText(fault)).toBeVisible();
  }
  expect(requests.filter((path) => path.startsWith("/api"))).toEqual([]);
});

test("a login that the network interrupts says so, and works the next time", async ({
  page,
  service,
}) => {
  const { userID } = await register(service, "Mia");
  const filesOfLogin = await (await page.request.get("/")).text();
  // The HTML names the files that the login screen needs at once. An asset that it does not name
  // is loaded later, so aborting only those leaves the form working and breaks the way from there
  // to home.
  const isLater = ({ pathname }: URL) =>
    pathname.startsWith("/assets/") && !filesOfLogin.includes(pathname);
  await page.route(isLater, (route) => route.abort());
  await page.goto("/");
  await logIn(page, userID);
  await expect(page.getByRole("alert")).toHaveText("网络错误，请稍后重试");

  await page.unroute(isLater);
  // Nothing is filled in again: the form has to have kept the name and the password through the
  // failure.
  await page.keyboard.press("Enter");
  await expectHomeOf(page, "Mia");
});

test("whoever chooses another language finds it at home and on the way out", async ({ anna }) => {
  const { page } = anna;
  await page.getByRole("button", { name: "简体中文" }).press("Enter");
  // Rests on the order of the menu: one step down from where it opens has to be English.
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Enter");

  await expect(page.getByText("Welcome")).toBeVisible();
  await page.reload();
  await expect(page.getByText("Welcome")).toBeVisible();
  await expect(page.locator("html")).toHaveAttribute("lang", "en");
  await page.getByRole("button", { name: "Settings" }).click();
  await page.getByRole("button", { name: "Logout" }).click();
  await expect(page.getByRole("button", { name: "log in" })).toBeVisible();
});

test("whoever reads no Chinese finds another language before the log-in, and on a phone in the settings", async ({
  page,
  ben,
}) => {
  await page.goto("/#/register");
  await page.getByRole("textbox", { name: "请输入用户名" }).fill("maria");
  await page.getByRole("textbox", { name: "请输入昵称" }).click();
  await chooseLanguage(page, "简体中文", "English");
  // The nickname was entered and left empty on the way to the menu, which must not count as a
  // fault yet.
  await expect(page.locator("[aria-invalid=true]")).toHaveCount(0);
  await expect(page.getByRole("textbox", { name: "Please enter your username" })).toHaveValue(
    "maria",
  );
  await page.getByRole("link", { name: "Log in" }).click();
  await expect(page.getByRole("button", { name: "log in" })).toBeVisible();

  await ben.page.getByRole("button", { name: "个人中心" }).click();
  await ben.page.getByRole("button", { name: "Language" }).click();
  await ben.page.getByRole("dialog").getByRole("button", { name: "English" }).click();
  await expect(ben.page.getByRole("button", { name: "Language English" })).toBeVisible();
  await ben.page.getByRole("button", { name: "Logout" }).click();
  // The login screen already shows the English that Ben chose in the settings, so that is the
  // button to look for.
  await chooseLanguage(ben.page, "English", "繁體中文");
  await expect(ben.page.getByRole("button", { name: "登錄" })).toBeVisible();
});

test("on a phone the tabs lead to the profile", async ({ ben }) => {
  await ben.page.getByRole("button", { name: "个人中心" }).click();

  await expect(ben.page.getByText("Ben", { exact: true })).toBeVisible();
  // The profile is a tab of home, so the route stays the same.
  await expect(ben.page).toHaveURL(/\?h5=1#\/home$/);
});

/**
 * `present` has to be the name that the button shows at the moment, as the button is found by it.
 */
async function chooseLanguage(page: Page, present: string, wanted: string): Promise<void> {
  await page.getByRole("button", { name: present }).click();
  await page.getByRole("menuitemradio", { name: wanted }).click();
}

async function expectHomeOf(page: Page, nickname: string): Promise<void> {
  // The nickname is looked for after the hover, which brings it up.
  await page.getByRole("button", { name: "个人中心" }).hover();
  await expect(page.getByText(nickname, { exact: true })).toBeVisible();
}

/** From the next load of the page on. The answer tells whether the login screen was there at any moment. */
async function watchForLoginScreen(page: Page): Promise<() => Promise<boolean>> {
  // An init script runs on later loads, before the page's own scripts, and leaves the present
  // document alone.
  await page.addInitScript(() => {
    const observer = new MutationObserver(() => {
      // The mark stays when the form goes away again. It belongs to the document, so a further
      // load starts without it.
      if (document.querySelector("form")) document.documentElement.dataset.sawLogin = "";
    });
    observer.observe(document, { childList: true, subtree: true });
  });
  return () => page.evaluate(() => "sawLogin" in document.documentElement.dataset);
}
