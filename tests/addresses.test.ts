/*
 * Opens the pages in real browsers at different addresses of one local service and checks that
 * pictures, messages, profile changes and calls work, or say why they cannot. The service and its
 * two accounts are made once and shared by all the tests, so messages and avatars of one test are
 * still there in the next. That is why many locators take the first or the last match.
 */
import { networkInterfaces } from "node:os";

import { expect, type Page, test } from "@playwright/test";

import { logIn, PASSWORD } from "./fixtures.ts";
import { LocalService } from "./service.ts";

const PICTURE = "tests/portrait.jpg";

/** How other machines of the same network reach this one. */
const outerAddress = Object.values(networkInterfaces())
  .flatMap((addresses) => addresses ?? [])
  .find(({ family, internal }) => family === "IPv4" && !internal)?.address;

let service: LocalService;
test.beforeAll(async () => {
  // Listening on all interfaces lets the page be opened at the outer address as well as at
  // localhost.
  service = await LocalService.start({ HOST: "0.0.0.0" });
  for (const username of ["anna", "ben-"]) {
    await service.post("/api/auth/register", { username, nickname: username, password: PASSWORD });
  }
});
test.afterAll(() => service.stop());

// The list is built while the file loads. Without a network the last host is undefined, and its
// test is declared all the same but skipped.
for (const host of ["localhost", "127.0.0.1", outerAddress]) {
  test(`the page does all that people need when it is opened at ${host}`, async ({ page }) => {
    test.skip(!host, "This machine has no network");
    const refusals: string[] = [];
    // Must listen before the page is opened, or refusals during loading would be missed.
    page.on("console", (message) => {
      if (message.text().includes("Content Security Policy")) refusals.push(message.text());
    });
    await openAt(String(host), page, "anna");

    await service.post("/test/send-text", {
      from: "ben-",
      to: "anna",
      text: "在吗[QEPEmoji_Smile]",
    });
    await page.getByRole("listitem").getByText("在吗").click();
    const messages = page.getByRole("log");
    // An image that failed to load has a naturalWidth of 0, which mere visibility would not show.
    await expect(messages.getByAltText("[微笑]").last()).not.toHaveJSProperty("naturalWidth", 0);
    await page.getByRole("textbox", { name: "请输入消息" }).click();
    // The host makes the text differ from run to run, so a message left by an earlier host cannot
    // match.
    await page.keyboard.type(`我在 ${host}`);
    await page.keyboard.press("Enter");
    await expect(messages.getByText(`我在 ${host}`)).toBeVisible();

    await page.getByRole("button", { name: "设置" }).click();
    await page.getByRole("button", { name: "编辑资料" }).click();
    await page.getByRole("button", { name: "头像 3" }).click();
    await page.getByRole("textbox", { name: "昵称" }).fill(`Anna at ${host}`);
    await page.keyboard.press("Enter");
    await expect(page.getByText("修改个人资料成功")).toBeVisible();
    const picture = page.locator("img[src$='avatars/3.png']").first();
    await expect(picture).not.toHaveJSProperty("naturalWidth", 0);
    expect(refusals).toEqual([]);
  });
}

test("a page whose socket stays silent may ask by plain HTTP what is the matter", async ({
  page,
}) => {
  await page.goto(service.address);
  // Runs inside the page, so the browser's limits on requests to another host apply to it, as they
  // would not to a request made by the test itself.
  const answer = await page.evaluate(async () => {
    const path = "/v3/netcheck/getconninfo";
    return (await fetch(`http://ws.localhost:${location.port}${path}`)).status;
  });
  expect(answer).toBe(200);
});

test("a browser that finds this machine as localhost alone has pictures and photos all the same", async ({
  playwright,
  launchOptions,
}) => {
  // Makes every name under localhost, such as ws.localhost, fail to resolve, while localhost
  // itself still works.
  const args = ["--host-resolver-rules=MAP *.localhost ~NOTFOUND"];
  // The rule is a launch argument, so this test needs a browser of its own and closes it at the
  // end.
  const browser = await playwright.chromium.launch({ ...launchOptions, args });
  const [anna, ben] = await Promise.all([browser.newPage(), browser.newPage()]);
  await openAt("localhost", anna, "anna");
  await anna.getByRole("button", { name: "设置" }).click();
  await anna.getByRole("button", { name: "编辑资料" }).click();
  await anna.locator("input[accept='image/*']").setInputFiles(PICTURE);
  const photo = "img[src*='/avatars/anna/']";
  await anna.getByRole("button", { name: "保存" }).click();
  await expect(anna.getByText("修改个人资料成功")).toBeVisible();

  await openAt("localhost", ben, "ben-");
  // The message gives ben a chat with anna, where her new photo can be seen.
  await service.post("/test/send-text", { from: "anna", to: "ben-", text: "照片" });
  await ben.getByRole("listitem").getByText("照片").click();
  await expect(ben.getByRole("log").locator(photo).last()).not.toHaveJSProperty("naturalWidth", 0);
  // The other direction: ben sends a picture, and it has to load on anna's page.
  await ben.locator("input[accept*=png]").setInputFiles(PICTURE);
  await anna.getByRole("listitem").getByText("[图片]").click();
  const picture = anna.getByRole("log").getByAltText("[图片]");
  await expect(picture).not.toHaveJSProperty("naturalWidth", 0);
  await browser.close();
});

test("whoever calls, or is called, at another machine without encryption reads what is missing", async ({
  browser,
}) => {
  test.skip(!outerAddress, "This machine has no network");
  const [anna, ben] = await Promise.all([browser.newPage(), browser.newPage()]);
  // Browsers treat localhost as a secure context even over plain HTTP, but not the outer address.
  // So only ben's page lacks access to the microphone.
  await openAt("localhost", anna, "anna");
  await openAt(outerAddress!, ben, "ben-");
  await service.post("/test/send-text", { from: "ben-", to: "anna", text: "通话吗" });
  for (const page of [anna, ben])
    await page.getByRole("listitem").getByText("通话吗").first().click();

  const note = "通话需要双方都用 https:// 打开页面";
  await ben.getByRole("button", { name: "语音通话" }).click();
  await expect(ben.getByText(note)).toBeVisible();
  // Waits until the note has gone, so that the check after the second call cannot find the old
  // one.
  await expect(ben.getByText(note)).toBeHidden();

  await anna.getByRole("button", { name: "语音通话" }).click();
  await ben.getByRole("button", { name: "接听" }).click();
  // This time anna calls and ben answers, and both sides must be told.
  for (const page of [anna, ben]) await expect(page.getByText(note)).toBeVisible();
  await Promise.all([anna, ben].map((page) => page.close()));
});

async function openAt(host: string, page: Page, username: string): Promise<void> {
  // Only the host is exchanged; scheme and port stay as the service gave them.
  await page.goto(service.address.replace("localhost", host));
  await logIn(page, username);
}
