/*
 * Checks how much the pages load and how they deal with new builds. Files named in the HTML of the
 * first page are fetched and weighed by their content-length, while for a chat the responses are
 * counted as the browser gets them. The same list of files is searched for the build's id, and a
 * made-up newer version shows when the page updates itself.
 */
import { expect, test } from "./fixtures.ts";

const LOGIN_PAGE_BUDGET_BYTES = 80 * 1024;
const CHAT_BUDGET_BYTES = 212 * 1024;

test("the login page is light", async ({ request }) => {
  const files = scriptsAndStyles(await (await request.get("/")).text());
  const sizes = await Promise.all(
    files.map(async (file) => Number((await request.get(file)).headers()["content-length"])),
  );

  const total = sizes.reduce((sum, size) => sum + size, 0);
  // An empty list sums to 0, which the upper limit alone would let through.
  expect(total).toBeGreaterThan(0);
  expect(total).toBeLessThan(LOGIN_PAGE_BUDGET_BYTES);
});

test("a chat opens with little to load; what else there is comes when it is needed", async ({
  anna: { page, userID },
  ben,
  service,
}) => {
  // Then nothing is fetched ahead.
  await page.addInitScript(() => {
    Object.defineProperty(navigator, "connection", { value: { saveData: true } });
  });
  // What the first page still fetches would count as well.
  await page.goto("about:blank");
  // Keyed by address, so a file that is answered twice counts once.
  const sizes = new Map<string, number>();
  page.on("response", (response) => {
    const isCounted = /\.(js|css)$/.test(response.url()) && !response.url().includes("rich-editor");
    if (isCounted) sizes.set(response.url(), Number(response.headers()["content-length"]));
  });
  await page.goto("/");
  await service.post("/test/send-text", { from: ben.userID, to: userID, text: "在吗" });
  await page.getByRole("listitem").getByText("在吗").click();
  await expect(page.getByRole("log")).toContainText("在吗");

  const total = [...sizes.values()].reduce((sum, size) => sum + size, 0);
  // The lower limit, 106 KiB, guards against a count that misses the files.
  expect(total).toBeGreaterThan(CHAT_BUDGET_BYTES / 2);
  expect(total).toBeLessThan(CHAT_BUDGET_BYTES);
});

test("the page knows that it is the newest build, and so does not reload itself", async ({
  request,
}) => {
  const { buildId } = await (await request.get("/version.json")).json();
  const files = scriptsAndStyles(await (await request.get("/")).text());
  const texts = await Promise.all(files.map(async (file) => (await request.get(file)).text()));

  expect(texts.join("")).toContain(buildId);
});

test("a newer build waits until what somebody is writing is sent", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = anna;
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  await service.post("/test/send-text", { from: ben.userID, to: anna.userID, text: "在吗" });
  await page.getByRole("listitem").getByText("在吗").click();
  await page.getByRole("textbox", { name: "请输入消息" }).click();
  await page.keyboard.type("我在");

  let checkCount = 0;
  await page.route("**/version.json*", (route) => {
    checkCount += 1;
    return route.fulfill({ json: { buildId: "newer" } });
  });
  const comeBack = () => page.evaluate(() => window.dispatchEvent(new Event("focus")));
  // With text still unsent, coming back must not even ask for the version, as the count of 0
  // shows.
  await comeBack();
  await page.keyboard.press("Enter");
  await expect(page.getByRole("log").getByText("我在")).toBeVisible();
  expect(checkCount).toBe(0);

  // The text may still be on its way.
  await expect(async () => {
    // Each try comes back anew, since a single focus could fall before the text is sent.
    await comeBack();
    await expect(page.getByText("发现新版本，正在更新...")).toBeVisible({ timeout: 500 });
  }).toPass();
});

/** The files that the browser loads before it shows the first screen. */
function scriptsAndStyles(page: string): string[] {
  // match gives null when nothing fits. The names have no leading slash and are resolved against
  // the base address of the request.
  return page.match(/assets\/[^"]+\.(?:js|css)/g) ?? [];
}
