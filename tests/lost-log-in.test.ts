/*
 * Checks what becomes of an open chat when its session is interrupted or ended. Cleo writes
 * through the service alone, so news can be sent at any moment without a second page. The first
 * test kicks Anna out and pauses the service, and expects her chat to carry on; the second ends
 * her token before the kick, then logs in as Cleo on the same page.
 */
import { expect, logIn, type Person, register, test } from "./fixtures.ts";
import type { LocalService } from "./service.ts";

/** A friend who writes through the service, without a page. */
async function befriendCleo(anna: Person, service: LocalService) {
  const { userID } = await register(service, "Cleo");
  await service.post("/test/befriend", { userIDs: [anna.userID, userID] });
  return {
    userID,
    write: (text: string) =>
      service.post("/test/send-text", { from: userID, to: anna.userID, text }),
  };
}

test("an open chat outlives a kick-out and a service that starts again", async ({
  anna,
  service,
}) => {
  const cleo = await befriendCleo(anna, service);
  await cleo.write("Are you there?");
  await anna.page.getByRole("listitem").getByText("Are you there?").click();
  // A count of exactly 1 rules out a message that is lost and also one that is shown twice after
  // reconnecting. The list of chats must follow too.
  const expectNews = async (text: string) => {
    await expect(anna.page.getByRole("log").getByText(text)).toHaveCount(1);
    await expect(anna.page.getByRole("listitem")).toContainText(text);
  };

  // The token stays valid here, so the page can come back without anybody logging in.
  await service.post("/test/kick", { userID: anna.userID, type: 3 });
  await cleo.write("Still there?");
  await expectNews("Still there?");

  await service.pause();
  await service.resume();
  await cleo.write("And now?");
  await expectNews("And now?");
});

test("whoever logs in after a session has ended sees nothing of it", async ({ anna, service }) => {
  const { page } = anna;
  const cleo = await befriendCleo(anna, service);
  await cleo.write("For Anna alone");
  await page.getByRole("listitem").getByText("For Anna alone").click();

  // The token ends before the kick, so the page can't return to Anna's session with it.
  await service.post("/test/end-token", { userID: anna.userID });
  await service.post("/test/kick", { userID: anna.userID, type: 3 });
  await logIn(page, cleo.userID);

  await page.getByRole("button", { name: "个人中心" }).hover();
  // Cleo's name shows that the new session is in place before the rest of the page is judged.
  await expect(page.getByText("Cleo", { exact: true })).toBeVisible();
  // Cleo has written to Anna, so the chat is listed; it must be Cleo's own view, and not open.
  await expect(page.getByText("欢迎使用")).toBeVisible();
});
