/*
 * Makes friends through the pages themselves: one person looks up the other by ID and sends a
 * request, the other accepts it, and both go on to a chat. Further tests follow the count of
 * unseen requests and the card of a friend who is blocked and deleted. The helpers find people by
 * nickname, as a row in a list or as a card, and take the page to look at separately from the
 * person to look for, so the same steps work from either side.
 */
import type { Page } from "@playwright/test";

import { expect, type Person, test } from "./fixtures.ts";

/**
 * The tags are there to be read as text. The card is searched for the whole string, which would
 * not be found if they were turned into bold type.
 */
const WORDS = "我是<b>船社</b>的，一起出海吗？";

/** Anna sits at a desktop, Ben holds a phone. */
for (const [asking, asked] of [
  ["anna", "ben"],
  ["ben", "anna"],
] as const) {
  test(`${asking} finds ${asked} by ID, is accepted, and they chat`, async ({ anna, ben }) => {
    // Playwright reads the wanted fixtures from the parameter pattern, so both are named there and
    // the roles are looked up afterwards.
    const people = { anna, ben };
    const seeker = people[asking];
    const found = people[asked];

    await askForFriendship(seeker.page, found);

    await found.page.getByRole("button", { name: "通讯录 1" }).click();
    await found.page.getByRole("button", { name: "新的联系人 1" }).click();
    // Names match by part, so 新的联系人 would also fit "新的联系人 1". Only the exact name proves that the
    // count is gone.
    await expect(found.page.getByRole("button", { name: "新的联系人", exact: true })).toBeVisible();
    await expect(found.page.getByRole("button", { name: "通讯录", exact: true })).toBeVisible();
    await rowOf(seeker, found.page).click();
    await expect(cardOf(seeker, found.page).getByText(WORDS)).toBeVisible();
    await cardOf(seeker, found.page).getByRole("button", { name: "同意" }).click();
    const firstMessage = cardOf(seeker, found.page).getByRole("button", { name: "发送消息" });
    // The button for agreeing has gone, and the focus must pass to the one in its place and not
    // get lost.
    await expect(firstMessage).toBeFocused();
    await expectUnderLetter(seeker, found.page);

    // The seeker's card has been open since the request was sent, and it has to turn into a
    // friend's card without a reload.
    await expect(cardOf(found, seeker.page).getByText("备注名")).toBeVisible();
    await endSearch(seeker.page);
    await seeker.page.getByRole("button", { name: "我的好友" }).click();
    await expectUnderLetter(found, seeker.page);
    await rowOf(found, seeker.page).click();

    await openChat(found, seeker.page);
    await openChat(seeker, found.page);
    await seeker.page.getByRole("textbox", { name: "请输入消息" }).click();
    await seeker.page.keyboard.type("周六见");
    await seeker.page.getByRole("button", { name: "发送", exact: true }).click();
    await expect(found.page.getByRole("log").getByText("周六见")).toBeVisible();
  });
}

test("a request counts until it is seen, also when the list of them is open", async ({
  anna,
  ben,
}) => {
  const { page } = anna;
  await openContacts(page);
  await page.getByRole("button", { name: "新的联系人" }).click();
  // Leaves the list of requests open within the contacts, so that the single click on the contacts
  // below is enough to show the new request and clear the count.
  await page.getByRole("button", { name: "消息" }).click();

  await askForFriendship(ben.page, anna);
  await page.getByRole("button", { name: "通讯录 1" }).click();
  await expect(rowOf(ben, page)).toBeVisible();
  await expect(page.getByRole("button", { name: "通讯录", exact: true })).toBeVisible();
});

test("whoever is blocked and then deleted as a friend is no friend on the card", async ({
  anna,
  ben,
  service,
}) => {
  await service.post("/test/befriend", { userIDs: [anna.userID, ben.userID] });
  const { page } = anna;
  await openContacts(page);
  await page.getByRole("button", { name: "我的好友" }).click();
  await rowOf(ben, page).click();
  await page.getByRole("switch", { name: "加入黑名单" }).click();
  await cardOf(ben, page).getByRole("button", { name: "删除好友" }).click();
  await expect(page.getByText("删除好友成功")).toBeVisible();
  // Deleting the friend doesn't lift the block, and the card must not offer to write to or delete
  // somebody who is no friend any more.
  await expect(cardOf(ben, page).getByRole("switch")).toBeChecked();
  await expect(cardOf(ben, page).getByRole("button")).toHaveCount(0);
});

async function askForFriendship(page: Page, person: Person): Promise<void> {
  await openContacts(page);
  await page.getByRole("button", { name: "添加好友/群聊" }).first().click();
  await page.getByRole("searchbox").fill(person.userID);
  await page.keyboard.press("Enter");
  await rowOf(person, page).click();
  await cardOf(person, page).getByRole("textbox", { name: "请填写验证信息" }).fill(WORDS);
  await page.getByRole("button", { name: "发送申请" }).click();
  // Waits for the confirmation, so that callers can turn to the other person's page with the
  // request made.
  await expect(page.getByText("申请已发送")).toBeVisible();
}

async function openContacts(page: Page): Promise<void> {
  await page.getByRole("button", { name: "通讯录" }).click();
}

/** On a phone the way back from the person who was found ends it. */
async function endSearch(page: Page): Promise<void> {
  // The pattern is anchored, so longer names that contain these words don't match. Where several
  // fit, the last in the page is taken.
  await page
    .getByRole("button", { name: /^(取消|返回)$/ })
    .last()
    .click();
}

async function openChat(person: Person, page: Page): Promise<void> {
  await cardOf(person, page).getByRole("button", { name: "发送消息" }).click();
  await expect(page.getByRole("heading", { name: person.nickname })).toBeVisible();
}

async function expectUnderLetter({ nickname }: Person, page: Page): Promise<void> {
  // The heading is the first letter with the number of friends under it: Ben stands under "B (1)",
  // Anna under "A (1)".
  await expect(page.getByRole("heading", { name: `${nickname[0]} (1)` })).toBeVisible();
}

function rowOf({ nickname }: Person, page: Page) {
  return page.getByRole("listitem").getByRole("button", { name: nickname });
}

function cardOf({ nickname }: Person, page: Page) {
  return page.getByRole("region", { name: nickname });
}
