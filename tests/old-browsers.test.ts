import { expect, openPerson, test } from "./fixtures.ts";

test("browsers of iOS 16 show friends with a photo, and texts with an address", async ({
  anna,
  browser,
  service,
}) => {
  await anna.page.getByRole("button", { name: "设置" }).click();
  await anna.page.getByRole("button", { name: "编辑资料" }).click();
  await anna.page.getByRole("button", { name: "头像 3" }).click();
  await anna.page.getByRole("button", { name: "保存" }).click();
  await expect(anna.page.getByText("修改个人资料成功")).toBeVisible();

  const ida = await openPerson(browser, service, "Ida", {
    hasPhone: true,
    initScript: () => Reflect.deleteProperty(URL, "canParse"),
  });
  const text = "看 https://example.com/";
  await service.post("/test/befriend", { userIDs: [anna.userID, ida.userID] });
  await service.post("/test/send-text", { from: anna.userID, to: ida.userID, text });

  const row = ida.page.getByRole("listitem");
  await expect(row).toContainText(`Anna刚刚${text}`);
  await expect(row.locator("img[src$='avatars/3.png']")).not.toHaveJSProperty("naturalWidth", 0);
  await row.click();
  await expect(ida.page.getByRole("log").getByText(text)).toBeVisible();
  await ida.page.context().close();
});
