/*
 * Searches a chat page as a person would, on a wide screen and on a phone, and follows what is
 * found to its place in the chat. Friendships and messages are made directly at the service
 * beforehand, so only the reader's page is operated. What counts is what can be seen: results, the
 * found message within view, and on a phone where each step back leads. Elements are found by
 * their Chinese labels, which therefore have to match the page's wording.
 */
import { expect, test } from "./fixtures.ts";

test("a search finds an old message and leads to its place in the chat", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = anna;
  const write = (text: string) =>
    service.post("/test/send-text", { from: ben.userID, to: anna.userID, text });
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  await write("The key is under the blue flower pot");
  // Sent one after the other, so that their order is certain. They push the first message far up,
  // out of reach of the newest part of the chat.
  for (let number = 1; number <= 60; number++) await write(`Message ${number}`);
  await write("Where was the KEY again?");

  // In all conversations: the conversation, what was found in it, and the message in its chat.
  const field = page.getByRole("textbox", { name: "搜索" });
  // Spaces, order and capitals must not matter: both "The key is under..." and "Where was the KEY
  // again?" contain the two words, the numbered messages neither. That makes the 2 results
  // expected below.
  await field.fill("  key   THE ");
  await field.press("Enter");
  await page.getByRole("button", { name: /Ben.*2条相关结果/ }).click();
  await expect(page.getByText("Where was the KEY again?")).toHaveCount(2);
  await page.getByRole("listitem").getByText("is under").click();
  const old = page.getByRole("log").getByText("The key is under the blue flower pot");
  await expect(old).toBeInViewport();
  await expect(page.getByRole("tablist")).toBeHidden();

  // Who reads on from there comes to the newest, and the chat goes on.
  const newest = page.getByRole("log").getByText("Where was the KEY again?");
  await page.getByRole("log").hover();
  // One turn of the wheel may not reach the end, as the chat can grow while it is scrolled. The
  // short timeout makes a failed round give way quickly to the next turn.
  await expect(async () => {
    await page.mouse.wheel(0, 2000);
    await expect(newest).toBeInViewport({ timeout: 200 });
  }).toPass();
  // Exactly 60 means that reading on has left no gap and shown no message twice.
  await expect(page.getByRole("log").getByText(/^Message \d+$/)).toHaveCount(60);
  await write("Found it");
  await expect(page.getByRole("log").getByText("Found it")).toBeInViewport();

  // In the open conversation, by keyboard.
  await page.getByRole("button", { name: "搜索", exact: true }).click();
  const search = page.getByRole("region", { name: "搜索会话内容" });
  // The newest messages are listed before anything is typed; that "Message 60" disappears later
  // shows that the search has taken effect.
  await expect(search.getByText("Message 60")).toBeVisible();
  // Typed without a click into the field, so opening the search has to put the focus there.
  await page.keyboard.type("again");
  await page.keyboard.press("Enter");
  await expect(search.getByText("Message 60")).toBeHidden();
  await search.getByRole("button", { name: "定位到聊天位置" }).press("Enter");
  await expect(search).toBeHidden();
  await expect(page.getByRole("log").getByText("Where was the KEY again?")).toBeInViewport();
});

test("on a phone the way back leads from a found message to the others, to the search, and to the list", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = ben;
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  for (const text of ["周六去划船", "周六几点"]) {
    await service.post("/test/send-text", { from: anna.userID, to: ben.userID, text });
  }
  await page.getByRole("textbox", { name: "搜索" }).tap();
  await page.keyboard.type("周六");
  await page.keyboard.press("Enter");
  const conversation = page.getByRole("button", { name: /Anna.*2条相关结果/ });
  await conversation.tap();
  await expect(page.getByText("周六去划船")).toBeVisible();
  // Back to the conversation's entry in the results, which has to open a second time.
  await page.goBack();
  await conversation.tap();
  await page.getByText("周六去划船").tap();

  await expect(page.getByRole("log").getByText("周六去划船")).toBeInViewport();
  await page.goBack();
  const other = page.locator(".search-container").getByText("周六几点");
  await expect(other).toBeVisible();
  await other.tap();
  await expect(page.getByRole("log").getByText("周六几点")).toBeInViewport();
  // Three steps: from the chat to the messages found, from there to the search, and from there to
  // the list.
  for (let step = 0; step < 3; step += 1) await page.goBack();
  await expect(page.getByRole("listitem").getByRole("button", { name: "Anna" })).toBeVisible();
  await expect(page.getByRole("tablist")).toBeHidden();
});

test("on a phone the way back leads from a message found in its chat to the others, and then to the chat", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = ben;
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  for (const text of ["周六去划船", "周六几点"]) {
    await service.post("/test/send-text", { from: anna.userID, to: ben.userID, text });
  }
  await page.getByRole("listitem").getByRole("button", { name: "Anna" }).tap();
  await page.getByRole("button", { name: "搜索", exact: true }).tap();
  const search = page.getByRole("region", { name: "搜索会话内容" });
  // The second round starts from the search that the first one came back to, so results have to
  // stay usable after a return.
  for (const text of ["周六去划船", "周六几点"]) {
    await search.getByText(text).tap();
    await expect(search).toBeHidden();
    await expect(page.getByRole("log").getByText(text)).toBeInViewport();
    await page.goBack();
    await expect(search).toBeVisible();
  }
  // A single step has to close the search, so the two visits may not have left further steps
  // behind.
  await page.goBack();
  await expect(search).toBeHidden();
  await expect(page.getByRole("log")).toBeVisible();
});

test("friends and groups are found with each letter, and lead to their chats", async ({
  anna,
  ben,
  service,
}) => {
  const { page } = anna;
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  const field = page.getByRole("textbox", { name: "搜索" });
  const found = page.locator(".search-container");
  await field.click();
  await page.keyboard.type("be");
  await expect(found.getByRole("heading", { name: "联系人" })).toBeVisible();
  // The field now holds "bexyz", which fits nobody. Enter isn't pressed, so results have to follow
  // the typing itself.
  await page.keyboard.type("xyz");
  await expect(found.getByRole("button", { name: "Ben" })).toBeHidden();
  await field.fill("BEN");
  // No group was made, so this tab stays empty although the same word finds a friend in the other.
  await page.getByRole("tab", { name: "群聊" }).click();
  await expect(found.getByText("暂无搜索结果")).toBeVisible();
  await page.getByRole("tab", { name: "联系人" }).click();
  await found.getByRole("button", { name: "Ben" }).click();
  await expect(page.getByRole("log")).toBeVisible();
  await expect(page.getByRole("heading", { name: "Ben" })).toBeVisible();
  await expect(page.getByRole("tablist")).toBeHidden();
});
