/*
 * Opens a chat page in a browser and measures where its messages stand while others arrive, older
 * ones load or the user jumps. A worker starts one server for the page and its tests share the
 * address; numbers in the address set how the chat begins. Tests act on the chat through
 * window.chat, as if messages came from outside, and scroll with the wheel like a user. Most
 * compare the place of a message or menu before and after. The distance from the end tells whether
 * the newest message is reached, with 1 px allowed for rounding.
 */
import { expect, test as base, type Locator, type Page } from "@playwright/test";

import { serveChatPage } from "../tools/serve-chat-page.ts";

const test = base.extend<object, { chatPage: string }>({
  chatPage: [
    async ({}, use) => {
      // What follows use runs when the worker is done with the fixture, so the server lives as
      // long as the tests that need it.
      const page = await serveChatPage();
      await use(page.address);
      await page.close();
    },
    { scope: "worker" },
  ],
});

// One after the other, so that the page is built once.
test.describe.configure({ mode: "default" });

const list = (page: Page) => page.getByRole("log");
/**
 * This is 0 at the very end: with 3000 px of messages in a view of 600, scrollTop is 2400 there,
 * and at 2200 the distance is 200.
 */
const distanceFromEnd = (page: Page) =>
  list(page).evaluate((log) => log.scrollHeight - log.clientHeight - log.scrollTop);
/** Where a message stands on the screen. */
const topOf = async (page: Page, text: string) =>
  (await list(page).getByText(text, { exact: true }).boundingBox())?.y ?? NaN;

async function openChat(page: Page, address: string): Promise<void> {
  await page.goto(address);
  await expect(list(page).locator(".message-li").first()).toBeVisible();
}

async function scrollUp(page: Page, distance: number): Promise<void> {
  // The wheel acts on what lies under the mouse, and the mouse call returns before the scrolling
  // is over. Hence the hover before it and the polling after it.
  await list(page).hover();
  await page.mouse.wheel(0, -distance);
  await expect.poll(() => distanceFromEnd(page)).toBeGreaterThanOrEqual(distance - 1);
}

test("a chat is at its newest message in the first frame that shows any", async ({
  page,
  chatPage,
}) => {
  // The script has to be there before the page's own code runs, or the first frames would go by
  // unseen.
  await page.addInitScript(() => {
    const seen: number[] = [];
    Object.assign(window, { seen });
    const channel = new MessageChannel();
    // After the frame's own work: this is what has just been painted.
    channel.port1.onmessage = () => {
      const log = document.querySelector("[role=log]")!;
      seen.push(log.scrollHeight - log.clientHeight - log.scrollTop);
    };
    const look = () => {
      // Messages that come between a frame and the look at it have yet to be painted.
      if (document.querySelector("[role=log] .message-li")) channel.port2.postMessage(0);
      requestAnimationFrame(look);
    };
    requestAnimationFrame(look);
  });
  await openChat(page, chatPage);
  await page.evaluate(() => new Promise((resolve) => setTimeout(resolve, 300)));

  const seen = await page.evaluate(() => (window as unknown as { seen: number[] }).seen);
  // With no frames at all the largest value would be -Infinity and the next check would pass, so
  // there must be some to judge.
  expect(seen.length).toBeGreaterThan(5);
  expect(Math.max(...seen)).toBeLessThanOrEqual(1);
});

test("older messages come in above what the user reads, which stays in its place with its menu", async ({
  page,
  chatPage,
}) => {
  await openChat(page, chatPage);
  await page.getByRole("button", { name: "查看更多" }).scrollIntoViewIfNeeded();
  const text =
    "42. Sounds good. I'll bring the drawings and the two samples that arrived on Monday.";
  // The button has been scrolled to before this is measured, as a click would otherwise scroll by
  // itself and spoil the comparison. For a missing message topOf gives NaN, which is close to
  // nothing and fails the check.
  const before = await topOf(page, text);

  await page.getByRole("button", { name: "查看更多" }).click();
  await expect(list(page).getByText("21. ok")).toBeAttached();

  expect(await topOf(page, text)).toBeCloseTo(before, 0);

  await list(page).getByText(text).click({ button: "right" });
  const menu = page.getByRole("menu");
  const menuBefore = await menu.boundingBox();
  // They can be on their way when the menu is opened.
  const more = page.getByRole("button", { name: "查看更多" });
  // The click is made inside the page: a mouse click could scroll the list or close the open menu.
  await more.evaluate((button: HTMLElement) => button.click());
  await expect(list(page).getByText("5. ok", { exact: true })).toBeAttached();
  expect(await topOf(page, text)).toBeCloseTo(before, 0);
  expect(await menu.boundingBox()).toEqual(menuBefore);

  await page.setViewportSize({ width: 900, height: 500 });
  await expect(menu).toBeInViewport({ ratio: 1 });
});

test("whoever reads older messages is told of new ones and left in peace, until writing or going back", async ({
  page,
  chatPage,
}) => {
  await openChat(page, `${chatPage}?page=60`);
  await scrollUp(page, 1500);
  const text = "41. 明天下午三点，老地方见？";
  const before = await topOf(page, text);

  await expect(page.getByRole("button", { name: "回到最新位置" })).toBeVisible();
  await page.evaluate(() => window.chat.receive("Are you there?"));
  // Index 58 is the 59th message. A change to an old message must not count as news, so the button
  // still has to say one.
  await page.evaluate(() => window.chat.change(window.chat.history[58], { isPeerRead: true }));
  await expect(page.getByRole("button", { name: "1条新消息" })).toBeVisible();
  expect(await topOf(page, text)).toBeCloseTo(before, 0);

  await page.getByRole("button", { name: "1条新消息" }).click();
  await expect(list(page).getByText("Are you there?")).toBeInViewport();
  // The name matches as a part, so this covers the button with whatever number it shows.
  await expect(page.getByRole("button", { name: "新消息" })).toBeHidden();

  await scrollUp(page, 1500);
  await expect(page.getByRole("button", { name: "回到最新位置" })).toBeVisible();
  await page.evaluate(() => window.chat.send("Yes, in a minute."));
  await expect(list(page).getByText("Yes, in a minute.")).toBeInViewport();
  // Writing leads to the end at once, while the message received above left the reader where he
  // was.
  expect(await distanceFromEnd(page)).toBeLessThanOrEqual(1);
});

test("nothing that others write moves an open menu, or messages that are being chosen", async ({
  page,
  chatPage,
}) => {
  await openChat(page, `${chatPage}?page=60`);
  /** New messages come, and an old one grows, as by a reaction. */
  const expectStillness = async (element: Locator, grownIndex: number) => {
    const before = await element.boundingBox();
    await page.evaluate((index) => {
      const { chat } = window;
      // The grown message stands above the watched element. Its extra lines would push that
      // element down if the list didn't make up for them.
      chat.change(chat.history[index], { payload: { text: "One\nTwo\nThree\nFour" } });
      chat.receive("Hello");
      chat.receive(`Newest${"\nline".repeat(9)}`);
    }, grownIndex);
    // The function is used twice in this test, so an earlier "Newest" may be there already; the
    // last one belongs to this round.
    await expect(list(page).getByText("Newest").last()).toBeAttached();
    await page.waitForTimeout(500);
    expect(await element.boundingBox()).toEqual(before);
  };

  const chosen = list(page).getByText("60. 路上有点堵");
  await chosen.click({ button: "right" });
  await expectStillness(page.getByRole("menuitem", { name: "复制" }), 56);
  await page.getByRole("menuitem", { name: "多选" }).click();
  const cancel = page.getByRole("button", { name: "取消" });
  // A trial click waits until the button is still and can be pressed, but doesn't press it. The
  // place is then measured after the bar for choosing has settled.
  await cancel.click({ trial: true });
  await expectStillness(chosen, 30);

  await cancel.click();
  // Once the choosing is over, nothing holds the list back any longer and it has to go to the end
  // by itself.
  await expect.poll(() => distanceFromEnd(page)).toBeLessThanOrEqual(1);
});

test("whoever has scrolled back a little is left in peace for a while, and then led to what has come", async ({
  page,
  chatPage,
}) => {
  await openChat(page, chatPage);
  await scrollUp(page, 200);
  const text = "57. 明天下午三点，老地方见？";
  const before = await topOf(page, text);
  await page.evaluate(() => window.chat.receive("Are you there?"));
  await page.waitForTimeout(3000);
  // After 3 s the view must still be in its place. The check after it keeps trying for a while,
  // which is the time in which the list has to move.
  expect(await topOf(page, text)).toBeCloseTo(before, 0);
  await expect(list(page).getByText("Are you there?")).toBeInViewport();

  await scrollUp(page, 200);
  await list(page).hover();
  await page.mouse.wheel(0, 200);
  await expect.poll(() => distanceFromEnd(page)).toBeLessThanOrEqual(1);
  await page.evaluate(() => window.chat.receive("Still there?"));
  // The user went back to the end without help, so a new message must show within a second and not
  // after the long wait from above.
  await expect(list(page).getByText("Still there?")).toBeInViewport({ timeout: 1000 });

  await scrollUp(page, 200);
  await page.evaluate(() => window.chat.receive("Look!"));
  const read = list(page).getByText(text);
  await read.click({ button: "right" });
  const placeBefore = await read.boundingBox();
  await page.evaluate(() => window.chat.receive(`Long${"\nline".repeat(200)}`));
  // The menu opens while the list is still waiting to move. This pause is longer than the 3 s from
  // above, so a move that was merely put off would show, also after the menu is closed.
  await page.waitForTimeout(5000);
  await page.keyboard.press("Escape");
  await page.waitForTimeout(300);
  expect(await read.boundingBox()).toEqual(placeBefore);
});

test("a jump leads to an old message at once, clear of the edges, and marks it while it is seen", async ({
  page,
  chatPage,
}) => {
  await openChat(page, `${chatPage}?messages=400&page=400`);
  const messages = await page.evaluate(async () => {
    const { chat } = window;
    const log = document.querySelector("[role=log]")!;
    const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));
    const EDGE_PX = 48;
    const seen = [];
    // Two places near the ends, where there is little left to scroll, and one in the middle.
    for (const index of [4, 395, 200]) {
      chat.jumpTo(chat.history[index]);
      // Two frames are all the time the jump gets, so a slow glide to the message would fail. The
      // second frame makes sure that the first one has been laid out.
      await nextFrame();
      await nextFrame();
      const item = document.getElementById(`qep-${chat.history[index].ID}`)!;
      const [view, box] = [log.getBoundingClientRect(), item.getBoundingClientRect()];
      // In a view from 0 to 600, a message from 30 to 70 is visible but not clear, as 30 is less
      // than the 48 px demanded.
      seen.push({
        isClear: box.top - view.top > EDGE_PX && view.bottom - box.bottom > EDGE_PX,
        isMarked: item.querySelector(".content-blinking") !== null,
      });
    }
    return seen;
  });
  expect(messages).toEqual(Array(3).fill({ isClear: true, isMarked: true }));
});

test("after a jump to a message that is not loaded, the way back leads to the newest", async ({
  page,
  chatPage,
}) => {
  await openChat(page, chatPage);
  // Messages are numbered from 1, so index 4 is "5. ok".
  await page.evaluate(() => window.chat.jumpTo(window.chat.history[4]));
  await expect(list(page).getByText("5. ok", { exact: true })).toBeInViewport();

  await page.getByRole("button", { name: "回到最新位置" }).click();
  await expect(list(page).getByText("60. 路上有点堵")).toBeInViewport();
  expect(await distanceFromEnd(page)).toBeLessThanOrEqual(1);
});

test("whoever reads on from an old message comes to the newest, and new ones show again", async ({
  page,
  chatPage,
}) => {
  await openChat(page, `${chatPage}?messages=100`);
  await page.evaluate(() => window.chat.jumpTo(window.chat.history[4]));
  await expect(list(page).getByText("5. ok", { exact: true })).toBeInViewport();
  await page.evaluate(() => window.chat.receive("While you were reading"));

  // Step by step, so that a view which moves by itself is noticed.
  const jumps = await list(page).evaluate(async (log) => {
    const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));
    const found: string[] = [];
    const deadline = performance.now() + 20_000;
    // The loop ends when the message that came meanwhile is in the list, which happens once the
    // reader has got through to the newest. The deadline keeps a list that stops loading from
    // running on for ever.
    while (!log.textContent!.includes("While you") && performance.now() < deadline) {
      const middle = log.getBoundingClientRect().top + log.clientHeight / 2;
      const message = [...log.querySelectorAll(".message-li")].find(
        (item) => item.getBoundingClientRect().bottom > middle,
      )!;
      // With 90 px left the step is 90, since the browser wouldn't scroll further and a full 150
      // would look like a jump. At the end it is 0, and the loop just waits for more messages.
      const step = Math.min(150, log.scrollHeight - log.clientHeight - log.scrollTop);
      const expected = message.getBoundingClientRect().top - step;
      log.scrollTop += step;
      await nextFrame();
      await nextFrame();
      // A message at 300 should stand at 150 after a step of 150. Found at 190, it has been
      // shifted by 40 and is noted.
      const shift = message.getBoundingClientRect().top - expected;
      if (Math.abs(shift) > 1) found.push(`${message.textContent} by ${shift}`);
    }
    return found;
  });
  expect(jumps).toEqual([]);
  const numbers = await list(page).evaluate((log) =>
    [...log.querySelectorAll(".message-li")].map((item) => /(\d+)\. /.exec(item.textContent!)?.[1]),
  );
  // From 5 to 100 there are 96 numbers. Comparing the whole row finds gaps, repeats and wrong
  // order alike; messages without a number are dropped first.
  expect(numbers.filter(Boolean).map(Number)).toEqual(Array.from({ length: 96 }, (_, i) => i + 5));

  await list(page).hover();
  await page.mouse.wheel(0, 5000);
  await expect(page.getByRole("button", { name: "回到最新位置" })).toBeHidden();
  await page.evaluate(() => window.chat.receive("Welcome back"));
  await expect(list(page).getByText("Welcome back")).toBeInViewport();
});

test("a message counts as read when the user has seen it, however long it is", async ({
  page,
  chatPage,
}) => {
  // Flattening opens the nested lists in the recorded calls, and the set counts a message once
  // however often it was reported.
  const readCount = () =>
    page.evaluate(() => new Set(window.chat.callsOf("sendMessageReadReceipt").flat(2)).size);
  await openChat(page, `${chatPage}?page=60`);
  await scrollUp(page, 1500);
  await expect(page.getByRole("button", { name: "回到最新位置" })).toBeVisible();
  // Whatever is in view has been told by now.
  await page.waitForTimeout(300);
  const before = await readCount();

  await page.evaluate(() => window.chat.receive(`Long${"\nline".repeat(200)}`));
  await page.waitForTimeout(300);
  // The long message has arrived below the view and hasn't been seen, so the count must stand
  // still.
  expect(await readCount()).toBe(before);

  await page.getByRole("button", { name: "1条新消息" }).click();
  // Its 201 lines don't fit into the view, so waiting for the whole message to be visible would
  // leave it unread for good.
  await expect.poll(readCount).toBe(before + 1);
});

test("scrolling back through a long chat never jumps", async ({ page, chatPage }) => {
  await page.goto(`${chatPage}?messages=400&page=400`);
  await expect(list(page).getByText("400. ")).toBeVisible();

  const jumps = await list(page).evaluate(async (log) => {
    const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve));
    const found: string[] = [];
    while (log.scrollTop > 0) {
      // The message in the middle is chosen anew for each step, because the last one soon leaves
      // the view. Here the content moves down, so the step is added to its place.
      const middle = log.getBoundingClientRect().top + log.clientHeight / 2;
      const message = [...log.querySelectorAll(".message-li")].find(
        (item) => item.getBoundingClientRect().bottom > middle,
      )!;
      // The last step may be shorter: with 120 px left it is 120, and the expected place stays
      // right.
      const step = Math.min(300, log.scrollTop);
      const expected = message.getBoundingClientRect().top + step;
      log.scrollTop -= step;
      await nextFrame();
      await nextFrame();
      const shift = message.getBoundingClientRect().top - expected;
      if (Math.abs(shift) > 1) found.push(`${message.textContent} by ${shift}`);
    }
    return found;
  });
  expect(jumps).toEqual([]);
});

test("a new message draws nothing but itself, however many there are", async ({
  page,
  chatPage,
}) => {
  await page.goto(`${chatPage}?messages=1500&page=1500`);
  await expect(list(page).getByText("1500. ")).toBeVisible();

  const changes = await page.evaluate(async () => {
    const log = document.querySelector("[role=log]")!;
    const changed = new Set<Element | null>();
    const observer = new MutationObserver((records) => {
      for (const { target, addedNodes } of records) {
        // Both the changed node and those put into it are traced to the message they belong to.
        // Text nodes have no closest, so their parent is asked; changes outside a message give
        // null and are filtered out below.
        for (const node of [target, ...addedNodes]) {
          changed.add(
            (node instanceof Element ? node : node.parentElement)!.closest(".message-li"),
          );
        }
      }
    });
    // Watching begins after the 1500 messages are there and before the new one comes, so drawing
    // the page for the first time isn't counted.
    observer.observe(log, {
      subtree: true,
      childList: true,
      attributes: true,
      characterData: true,
    });
    window.chat.receive("Only me");
    await new Promise((resolve) => setTimeout(resolve, 200));
    return [...changed].filter(Boolean).map((item) => item!.textContent!.trim());
  });
  expect(changes).toEqual([expect.stringContaining("Only me")]);
});
