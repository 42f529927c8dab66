/*
 * Checks how pages behave when their connection, their files or their group goes away. Dora's page
 * reaches the service through a CuttableLine, which tests lose, mend or give a new address, while
 * Ben and the direct calls to the service stay connected. Two tests leave that line alone: one
 * answers a script request with 404, and the other dissolves a group. Where something must be
 * interrupted midway, the test first waits for its request or socket and only then cuts the line.
 */
import { openChats } from "./callers.ts";
import { CuttableLine } from "./cuttable-line.ts";
import {
  expect,
  openChat,
  openGroup,
  openPerson,
  type Person,
  test as base,
  write,
} from "./fixtures.ts";

/** Nobody minds a shorter one. */
const BREAK_MS = 3000;

interface Distant {
  line: CuttableLine;
  /** Sits at a desktop, at the other end of the line. */
  dora: Person;
}

/**
 * Because dora asks for line, Playwright opens the line before her page and tears them down in
 * reverse, so her context is closed before the line is.
 */
const test = base.extend<Distant>({
  line: async ({ service }, use) => {
    const line = await CuttableLine.open(service.address);
    await use(line);
    line.close();
  },
  dora: async ({ browser, line, service }, use) => {
    // With the line's address instead of the service's, whatever happens to the line happens to
    // Dora's page.
    const dora = await openPerson(browser, service, "Dora", { address: line.address });
    await use(dora);
    await dora.page.context().close();
  },
});

test("whoever opens the page without a line reads so, and isn't greeted as somebody new", async ({
  ben,
  dora,
  line,
  service,
}) => {
  const { page } = dora;
  const greeting = page.getByRole("button", { name: "添加好友/群聊" });
  await expect(greeting).toBeVisible();
  await service.post("/test/send-text", { from: ben.userID, to: dora.userID, text: "在吗" });
  const chat = page.getByRole("button", { name: /在吗/ });
  await expect(chat).toBeVisible();

  // The wait is set up before the reload, or the event could pass unseen. The line is lost only
  // once the page has opened its socket, since an earlier cut could keep the page itself from
  // loading.
  const socket = page.waitForEvent("websocket");
  await page.reload({ waitUntil: "commit" });
  await socket;
  line.lose();
  const note = page.getByRole("alert").getByText("网络异常，请您检查网络设置");
  await expect(note).toBeVisible();
  // A list of chats that couldn't be loaded must not be taken for the empty list of a new user,
  // who does get this button.
  await expect(greeting).toBeHidden();
  line.mend();
  await expect(chat).toBeVisible();
  await expect(note).toBeHidden();
});

test("a page without one of its first files asks for them ever more seldom, and opens once all are there", async ({
  anna: { page },
}) => {
  let loadCount = 0;
  // Counts page loads: a navigation adds 1, any other request adds 0.
  page.on("request", (request) => (loadCount += Number(request.isNavigationRequest())));
  const script = "**/assets/index-*.js";
  await page.route(script, (route) => route.fulfill({ status: 404 }));
  await page.reload({ waitUntil: "commit" });
  // In these 6000 ms between 2 and 5 loads are allowed. The first is the reload above, so the page
  // must try again at least once and at most four times.
  await page.waitForTimeout(2 * BREAK_MS);
  expect(loadCount).toBeGreaterThan(1);
  expect(loadCount).toBeLessThan(6);
  await page.unroute(script);
  // The pauses between attempts grow, so the next one may be some way off when the script is back.
  // Hence the longer timeout.
  await expect(page.getByRole("navigation")).toBeVisible({ timeout: 15_000 });
});

test("pictures and emoji that a break has kept away come after it, and so does word that they were seen", async ({
  ben,
  dora,
  line,
  service,
}) => {
  const { page } = dora;
  await openChats(service, dora, ben);
  const picker = page.getByRole("button", { name: "表情" });
  await picker.hover();

  // Waiting for the request makes sure that the picture is already on its way when the line is
  // lost.
  const request = page.waitForRequest(/\/files\//);
  await ben.page.locator("input[accept*=png]").setInputFiles("tests/portrait.jpg");
  await request;
  line.lose();
  // The picker is opened during the break, so whatever it still has to load must come after the
  // mending.
  await picker.click();
  await page.waitForTimeout(BREAK_MS);
  line.mend();

  await expect(page.getByRole("button", { name: "[微笑]" })).toBeVisible();
  // An image whose naturalWidth is 0 has not loaded or has failed. Waiting for the emoji button
  // first keeps the count from being 0 merely because no emoji is there yet.
  const countMissing = () =>
    page.evaluate(() => [...document.images].filter((image) => !image.naturalWidth).length);
  await expect.poll(countMissing).toBe(0);
  await page.keyboard.press("Escape");
  await page.getByRole("log").getByRole("button", { name: "[图片]" }).click();
  await expect(page.getByRole("dialog", { name: "图片" })).toBeVisible();
  // The receipt goes the other way, from Dora to Ben, and has to get through after the break as
  // well.
  const sent = ben.page.getByRole("log").locator(".message-bubble").last();
  await expect(sent).toContainText("已读");
});

test("a picture that is on its way while the device gets a new address comes after all", async ({
  ben,
  dora,
  line,
  service,
}) => {
  const { page } = dora;
  await openChats(service, dora, ben);

  const request = page.waitForRequest(/\/files\//);
  await ben.page.locator("input[accept*=png]").setInputFiles("tests/portrait.jpg");
  await request;
  line.changeAddress();
  const picture = page.getByRole("log").getByAltText("[图片]");
  // The picture must still be empty at this point, which shows that it didn't slip through before
  // the address changed.
  await expect(picture).toHaveJSProperty("naturalWidth", 0);
  // The page has to notice by itself that the old connection is dead, so it gets 40 s.
  await expect(picture).not.toHaveJSProperty("naturalWidth", 0, { timeout: 40_000 });
});

test("files that are sent in a break right after the page was opened all arrive after it", async ({
  ben,
  dora,
  line,
  service,
}) => {
  const { page } = dora;
  await service.post("/test/befriend", { userIDs: [ben.userID, dora.userID] });
  await service.post("/test/send-text", { from: dora.userID, to: ben.userID, text: "在吗" });
  let endWait = () => {};
  // The promise runs its callback at once, so endWait is the real resolver before anything can
  // call it.
  const wait = new Promise<void>((resolve) => (endWait = resolve));
  const codeForUploads = "**/message-uploader-*.js";
  // Holds back the code for uploads until endWait is called and then fails the request, as a break
  // would. The page has therefore not loaded it when the files are chosen.
  await page.route(codeForUploads, async (route) => {
    await wait;
    await route.abort();
  });
  await page.reload();
  await Promise.all([openChat(ben, "Dora"), openChat(dora, "Ben")]);

  const chooser = page.locator("input[accept='*']");
  await expect(chooser).toBeAttached();
  line.lose();
  const names = ["一.txt", "二.txt", "三.txt"];
  for (const name of names) {
    const file = { name, mimeType: "text/plain", buffer: Buffer.from(name) };
    await chooser.setInputFiles(file);
  }
  endWait();
  // All three files must be marked as failed before the line returns, so that none of them has
  // been dropped silently.
  await expect(page.getByRole("button", { name: "发送失败" })).toHaveCount(names.length);
  // The route goes before the line is mended; otherwise a new attempt to load the code would be
  // aborted again.
  await page.unroute(codeForUploads);
  line.mend();
  // Nobody presses the marks of failure: the page has to send the files again on its own.
  for (const name of names) await expect(ben.page.getByRole("log")).toContainText(name);
  await expect(page.getByRole("button", { name: "发送失败" })).toHaveCount(0);
});

test("what was said last in a group that is gone can be read, and a new page doesn't open it", async ({
  anna,
  ben,
  service,
}) => {
  const userIDs = [anna.userID, ben.userID];
  await service.post("/test/create-group", { name: "船社", userIDs });
  await openGroup(anna.page, "船社");
  await write(anna, "散了吧");
  const row = ben.page.getByRole("button", { name: "船社" });
  // Ben must have received the message before the group is dissolved, since it is what he reads
  // afterwards.
  await expect(row).toContainText("散了吧");
  await anna.page.getByRole("button", { name: "更多" }).click();
  await anna.page.getByRole("button", { name: "解散群聊" }).click();
  await expect(anna.page.getByText("群组解散成功")).toBeVisible();

  await row.click();
  const log = ben.page.getByRole("log");
  await expect(log).toContainText("散了吧");
  await ben.page.reload();
  // Once the navigation is there the page is up, so the hidden log is not just a page that hasn't
  // loaded yet.
  await expect(ben.page.getByRole("navigation")).toBeVisible();
  await expect(log).toBeHidden();
});
