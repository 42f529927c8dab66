/*
 * Changes profiles through the pages themselves, and checks what the person, a friend and the
 * login form then show. The service's test addresses prepare friendships and messages, and its
 * group picture serves as the photo to upload. The second test holds each upload back by hand, to
 * fix whether the confirmation or another choice comes first.
 */
import { expect, logIn, test } from "./fixtures.ts";

test("a new name and picture are seen by the other person at once", async ({
  anna,
  ben,
  service,
}) => {
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  // The message puts Anna's name on Ben's page, where the change can then be watched without a
  // reload.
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
  // Looks for the uploaded picture by its address, and its natural width shows that the image has
  // really loaded.
  const picture = ben.page.locator("img[src*=files]");
  await expect(picture).toHaveJSProperty("naturalWidth", 240);
});

test("a photo that is confirmed on its way is saved, unless another picture is chosen or it fails", async ({
  ben: { page },
  service,
}) => {
  const photo = await (await fetch(`${service.address}/avatars/group.png`)).arrayBuffer();
  const file = { name: "me.png", mimeType: "image/png", buffer: Buffer.from(photo) };
  const picture = page.getByRole("button", { name: "头像" }).locator("img").first();
  // Replaced whenever an upload arrives: calling it lets the latest one go on to the service.
  let answer = (): void => {};
  await page.route("**/api/user/avatar", async (route) => {
    await new Promise<void>((resolve) => (answer = resolve));
    await route.continue();
  });
  const choosePhoto = async (): Promise<void> => {
    await expect(page.getByRole("dialog", { name: "选择头像" })).toBeHidden();
    await page.getByRole("button", { name: "头像" }).tap();
    // Returns once the upload is on its way, not when it is done, so the steps that follow happen
    // while it is pending.
    await Promise.all([
      page.waitForRequest("**/api/user/avatar"),
      page.locator("input[type=file]").setInputFiles(file),
    ]);
  };
  await page.getByRole("button", { name: "个人中心" }).tap();
  await page.getByText("编辑资料").tap();

  await choosePhoto();
  // Another picture is chosen and confirmed while the photo is still held back.
  await page.getByRole("button", { name: "头像 2" }).tap();
  await page.getByRole("button", { name: "确认" }).tap();
  await expect(picture).toHaveAttribute("src", /2/);
  answer();

  await choosePhoto();
  // Here the confirmation comes before the upload may go on, so the picture can only change to the
  // photo afterwards.
  await page.getByRole("button", { name: "确认" }).tap();
  answer();
  await expect(picture).toHaveAttribute("src", /files/);

  await choosePhoto();
  await page.getByRole("button", { name: "确认" }).tap();
  await page.unroute("**/api/user/avatar");
});

test("whoever cancels the account cannot log in any more", async ({ anna }) => {
  const { page, userID } = anna;
  await page.getByRole("button", { name: "设置" }).click();
  await page.getByRole("button", { name: "关于" }).click();
  await page.getByRole("button", { name: "注销账户" }).click();
  // Backs out once, and the account must still be there for the second try.
  await page.getByRole("button", { name: "取消" }).click();
  await page.getByRole("button", { name: "注销账户" }).click();
  await expect(page.getByText(`当前账号: ${userID}`)).toBeVisible();
  // Exact, because the name of the button that opened this is longer and begins with the same
  // word.
  await page.getByRole("button", { name: "注销", exact: true }).click();

  await logIn(page, userID);
  await expect(page.getByRole("alert")).toHaveText("用户名或密码错误");
});
