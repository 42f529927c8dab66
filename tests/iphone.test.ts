/*
 * Runs the chat in an iPhone's browser engine, with a desktop page as the other side where one is
 * needed. Two fixtures supply the phone and a separately served chat page, and close them when a
 * test is over. The first two tests go through the real service, while the last measures scrolling
 * in the served page with a history of known length.
 */
import { randomUUID } from "node:crypto";
import { resolve } from "node:path";

import {
  expect,
  openChat,
  openGroup,
  PASSWORD,
  register,
  SESSION_STORAGE_KEY,
  test as base,
  write,
} from "./fixtures.ts";
import { PhoneBrowser } from "./phone-browser.ts";
import { serveChatPage } from "../tools/serve-chat-page.ts";

const PICTURE = resolve("tests/portrait.jpg");
const PICTURE_FIELD = "input[accept*=png]";

/**
 * What stands after use() is the cleanup, which Playwright runs when the test has ended, even a
 * failed one. A fixture is set up only for tests that name it, so the chat page is served for the
 * last test alone.
 */
const test = base.extend<{ phone: PhoneBrowser; chatPage: string }>({
  phone: async ({}, use) => {
    const phone = await PhoneBrowser.launch();
    await use(phone);
    await phone.close();
  },
  chatPage: async ({}, use) => {
    const page = await serveChatPage();
    await use(page.address);
    await page.close();
  },
});
test.skip(!PhoneBrowser.isInstalled, "Only Debian's packages bring an iPhone's engine");
test.describe.configure({ timeout: 90_000 });

test("somebody with an iPhone registers, mentions a friend, chooses an emoji, and exchanges pictures", async ({
  anna,
  phone,
  service,
}) => {
  // The random part keeps the name from being taken already. The same name serves as the user ID
  // when the group is made below.
  const username = `ida-${randomUUID().slice(0, 8)}`;
  await phone.open(service.address);
  await phone.tap("没有账号？去注册");
  for (const [field, value] of [
    ["请输入用户名", username],
    ["请输入昵称", "Ida"],
    ["请输入密码", PASSWORD],
    ["请再次输入密码", PASSWORD],
  ]) {
    await phone.tap(field);
    await phone.type(value);
  }
  await phone.tap("注册并登录");
  await phone.tap("通讯录");
  await phone.tap("消息");

  await service.post("/test/create-group", { name: "船社", userIDs: [anna.userID, username] });
  await openGroup(anna.page, "船社");
  await write(anna, "在吗");
  await phone.tap("船社");
  await phone.tap("请输入消息");
  await phone.type("在 @");
  await phone.tap("Anna");
  await phone.type("你呢");
  await phone.tap("表情");
  await phone.tap("[微笑]");
  await phone.tap("发送");
  const messages = anna.page.getByRole("log").locator(".message-li");
  // Nobody types the space after the name: it has to come with the mention that is chosen from the
  // list.
  await expect(messages.last()).toContainText("在 @Anna 你呢");
  await expect(messages.last().getByAltText("[微笑]")).toBeVisible();

  await phone.chooseFile(PICTURE_FIELD, PICTURE);
  // The natural width stays 0 until the picture itself has arrived and been decoded, so an element
  // with a broken address doesn't pass.
  await expect(messages.last().getByAltText("[图片]")).not.toHaveJSProperty("naturalWidth", 0);
  await anna.page.locator(PICTURE_FIELD).setInputFiles(PICTURE);
  await expect
    .poll(() =>
      phone.evaluate(() => {
        const pictures = document.querySelectorAll<HTMLImageElement>("[role=log] [alt='[图片]']");
        // Gives one entry for each picture. Two times true thus means that the phone shows its own
        // picture and Anna's, and no third.
        return Array.from(pictures, ({ naturalWidth }) => naturalWidth > 0);
      }),
    )
    .toEqual([true, true]);
});

test("where a browser can't make calls, both sides are told so", async ({
  anna,
  phone,
  service,
}) => {
  const ida = await register(service, "Ida");
  await service.post("/test/befriend", { userIDs: [anna.userID, ida.userID] });
  await service.post("/test/send-text", { from: ida.userID, to: anna.userID, text: "在吗" });
  await phone.open(service.address);
  // Local storage belongs to an address's origin, so the page has to be open before the session
  // can be put there. The second opening lets the page start with it, which spares the
  // registration form.
  await phone.evaluate(
    (...entry) => localStorage.setItem(...entry),
    SESSION_STORAGE_KEY,
    JSON.stringify(ida),
  );
  await phone.open(`${service.address}/?h5=1`);

  await openChat(anna, "Ida");
  await anna.page.getByRole("button", { name: "语音通话" }).click();
  await phone.tap("接听");
  await phone.see("当前浏览器不支持通话");
  await expect(anna.page.getByRole("log")).toContainText("对方已拒绝");
});

test("whoever reads older messages on an iPhone is left in peace", async ({ chatPage, phone }) => {
  await phone.open(`${chatPage}?messages=200&page=100`);
  await phone.see("197. ok");
  const moved = await phone.evaluate(async () => {
    const log = document.querySelector("[role=log]")!;
    const nextFrames = async () => {
      for (let frame = 0; frame < 3; frame += 1) await new Promise(requestAnimationFrame);
    };
    /** How far the message in the middle moves on the screen. */
    const measure = async (act: () => void) => {
      // The first message that reaches below the middle of the log stands for what is being read.
      // It is held as an element, so its place can be compared before and after the act, three
      // frames later.
      const middle = log.getBoundingClientRect().top + log.clientHeight / 2;
      const message = [...log.querySelectorAll(".message-li")].find(
        (item) => item.getBoundingClientRect().bottom > middle,
      )!;
      const { top } = message.getBoundingClientRect();
      act();
      await nextFrames();
      return Math.round(message.getBoundingClientRect().top - top);
    };

    const scrolled = new Set<number>();
    // The set keeps different distances only, so a single 300 means that no step jumped. The loop
    // ends at 300 or less because a step from 200, say, would be cut off at the top and move by
    // 200.
    while (log.scrollTop > 300) scrolled.add(await measure(() => (log.scrollTop -= 300)));
    const { chat } = window;
    const first = chat.history[100];
    // The message grows to five lines, but what is in the middle of the screen must stay put,
    // hence the expected 0.
    const grown = await measure(() => chat.change(first, { payload: { text: "1\n2\n3\n4\n5" } }));
    const older = await measure(() => log.querySelector("button")!.click());
    const { length } = log.querySelectorAll(".message-li");
    return { scrolled: [...scrolled], grown, older, length };
  });
  expect(moved).toEqual({ scrolled: [300], grown: 0, older: 0, length: 200 });
});
