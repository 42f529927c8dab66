import { networkInterfaces } from "node:os";

import { expect, test } from "@playwright/test";

import { LocalService } from "./service.ts";

const PASSWORD = "correct horse";

/** How other machines of the same network reach this one. */
const outerAddress = Object.values(networkInterfaces())
  .flatMap((addresses) => addresses ?? [])
  .find(({ family, internal }) => family === "IPv4" && !internal)?.address;

let service: LocalService;
test.beforeAll(async () => {
  service = await LocalService.start({ HOST: "0.0.0.0" });
  for (const username of ["anna", "ben-"]) {
    await service.post("/api/auth/register", { username, nickname: username, password: PASSWORD });
  }
});
test.afterAll(() => service.stop());

for (const host of ["localhost", "127.0.0.1", outerAddress]) {
  test(`the page does all that people need when it is opened at ${host}`, async ({ page }) => {
    test.skip(!host, "This machine has no network");
    const refusals: string[] = [];
    page.on("console", (message) => {
      if (message.text().includes("Content Security Policy")) refusals.push(message.text());
    });
    await page.goto(service.address.replace("localhost", String(host)));
    await page.getByRole("textbox", { name: "请输入用户名" }).fill("anna");
    await page.getByRole("textbox", { name: "请输入密码" }).fill(PASSWORD);
    await page.getByRole("button", { name: "登录", exact: true }).click();

    await service.post("/test/send-text", {
      from: "ben-",
      to: "anna",
      text: "在吗[QEPEmoji_Smile]",
    });
    await page.getByText("在吗").click();
    const messages = page.getByRole("log");
    await expect(messages.getByAltText("[微笑]").last()).not.toHaveJSProperty("naturalWidth", 0);
    await page.getByRole("textbox", { name: "请输入消息" }).click();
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
