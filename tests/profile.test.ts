import { expect, logIn, test } from "./fixtures.ts";

test("a new name and picture are seen by the other person at once", async ({
  anna,
  ben,
  service,
}) => {
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  await service.post("/test/send-text", { from: anna.userID, to: ben.userID, text: "在吗" });
  await expect(ben.page.getByText("Anna", { exact: true })).toBeVisible();

  const { page } = anna;
  await page.getByRole("button", { name: "设置" }).click();
  await page.getByRole("button", { name: "编辑资料" }).click();
  const photo = await (await fetch(`${service.address}/avatars/group.png`)).arrayBuffer();
  await page.locator("input[type=file]").setInputFiles({
    name: "me.png",
    mimeType: "image/png",
    buffer: Buffer.from(photo),
  });
  await page.getByRole("textbox", { name: "昵称" }).fill("安娜");
  await page.keyboard.press("Enter");

  await expect(page.getByText("修改个人资料成功")).toBeVisible();
  await expect(page.getByRole("dialog")).toBeHidden();
  await expect(ben.page.getByText("安娜", { exact: true })).toBeVisible();
  const picture = ben.page.locator("img[src*=files]");
  await expect(picture).toHaveJSProperty("naturalWidth", 240);
});

test("whoever cancels the account cannot log in any more", async ({ anna }) => {
  const { page, userID } = anna;
  await page.getByRole("button", { name: "设置" }).click();
  await page.getByRole("button", { name: "关于" }).click();
  await page.getByRole("button", { name: "注销账户" }).click();
  await page.getByRole("button", { name: "取消" }).click();
  await page.getByRole("button", { name: "注销账户" }).click();
  await expect(page.getByText(`当前账号: ${userID}`)).toBeVisible();
  await page.getByRole("button", { name: "注销", exact: true }).click();

  await logIn(page, userID);
  await expect(page.getByRole("alert")).toHaveText("用户名或密码错误");
});
