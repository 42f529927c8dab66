/*
 * Drives the browsers of two or three people through whole calls and checks what they see, hear
 * and find written in their chats. A test first opens the chats or a group through the service,
 * then presses buttons by their labels and waits for the effect on the other side. Between calls
 * that follow one another it waits with expectToBeFree, so that the end of one isn't mixed up with
 * the start of the next. Switches are labelled with the state they are in: pressing "摄像头已关" opens
 * the camera, and the button then answers to "摄像头已开".
 */
import {
  button,
  choose,
  countCameras,
  expectLine,
  expectToBeFree,
  expectToHear,
  expectToSee,
  openChats,
  openGroupOf,
  PATIENCE,
  press,
  talk,
  test,
} from "./callers.ts";
import { expect, openChat, type Person } from "./fixtures.ts";
import { middleOf, NEW_PRESS_MS, pressPlace, pressTwice } from "./hands.ts";

// Several browsers that film take their time on a busy machine.
test.describe.configure({ timeout: 120_000 });

/** A call rings for 30 s, and its end may come a little later. */
const RINGING_MS = 40_000;
/** Long before a call is over that nobody answers. */
const SOON = { timeout: 5000 };

test("two people see and hear each other, and the second call is as good as the first", async ({
  anna,
  ben,
  service,
}) => {
  await openChats(service, anna, ben);
  for (const [caller, callee] of [
    [anna, ben],
    [ben, anna],
  ]) {
    // The second round swaps the roles on the same two pages, so whatever the first call left
    // behind would spoil it.
    await talk(caller, callee, "视频通话");
    for (const person of [anna, ben]) {
      await expectToSee(person, anna);
      await expectToSee(person, ben);
    }
    await expectToHear(anna, ben);
    await expectToHear(ben, anna);

    await press(callee, "挂断");
    await Promise.all([anna, ben].map(expectToBeFree));
    await Promise.all([anna, ben].map((person) => expectLine(person, /^通话时长：00:/)));
  }
});

test("at high zoom a call is answered and ended with the mouse", async ({
  anna,
  carl,
  service,
}) => {
  await openChats(service, anna, carl);
  // Zoom leaves a page fewer pixels to lay itself out in: a window of 1280 by 680 at 400 % has 320
  // by 170. The size is set before the call, so the ringing view has to fit as well.
  await carl.page.setViewportSize({ width: 320, height: 170 });
  await talk(anna, carl, "视频通话");
  await expectToSee(carl, anna);
  await press(carl, "挂断");
  await Promise.all([anna, carl].map(expectToBeFree));
});

test("a call that doesn't come about leaves a line in both chats", async ({
  anna,
  ben,
  carl,
  service,
}) => {
  await openChats(service, anna, ben);
  await press(anna, "语音通话");
  // Ben has to be ringing before Anna gives up, or there would be no call on his side to be
  // cancelled.
  await expect(button(ben, "接听")).toBeVisible(PATIENCE);
  await press(anna, "挂断");
  await Promise.all([anna, ben].map(expectToBeFree));
  await expectLine(anna, "已取消");
  await expectLine(ben, "对方已取消");

  await press(anna, "语音通话");
  await press(ben, "拒绝");
  await Promise.all([anna, ben].map(expectToBeFree));
  await expectLine(anna, "对方已拒绝");
  await expectLine(ben, "已拒绝");

  await talk(anna, ben, "语音通话");
  await expectToHear(anna, ben);
  // Carl needs a chat with Ben before he can call him. The friendship and the text give him one to
  // open while Ben is already talking to Anna.
  await service.post("/test/befriend", { userIDs: [carl.userID, ben.userID] });
  await service.post("/test/send-text", { from: carl.userID, to: ben.userID, text: "在吗" });
  await openChat(carl, "Ben");
  await press(carl, "语音通话");
  await expectLine(carl, "对方忙线中");
  await expectToBeFree(carl);
  // Being called by a third person must not disturb the call that Ben is in.
  await expectToHear(ben, anna);
});

test("a call that nobody answers ends by itself", async ({ anna, ben, service }) => {
  await openChats(service, anna, ben);
  await press(anna, "语音通话");
  await expect(button(ben, "接听")).toBeVisible(PATIENCE);
  // The wait has to outlast the ringing itself, which is why it has a limit of its own. Nobody
  // presses anything meanwhile.
  await expect(button(ben, "接听")).toBeHidden({ timeout: RINGING_MS });
  await Promise.all([anna, ben].map(expectToBeFree));
  await expectLine(anna, "对方无应答");
  await expectLine(ben, "超时无应答");
});

test("two who call each other at the same moment talk at once", async ({ anna, ben, service }) => {
  await openChats(service, anna, ben);
  // Both presses are under way before either is awaited. Nobody presses "接听" afterwards, so the
  // two calls have to become one without an answer.
  await Promise.all([press(anna, "语音通话"), press(ben, "语音通话")]);

  await expectToHear(anna, ben);
  await expectToHear(ben, anna);
  await press(anna, "挂断");
  await Promise.all([anna, ben].map(expectToBeFree));
});

test("two who hang up together leave one line", async ({ ben, distantAnna: anna, service }) => {
  await openChats(service, anna, ben);
  await talk(anna, ben, "语音通话");
  await expectToHear(anna, ben);
  await expectToHear(ben, anna);
  await hangUpTogether(anna, ben);
  await Promise.all([anna, ben].map(expectToBeFree));

  // What the other one might write comes before the next call.
  await press(anna, "语音通话");
  await press(ben, "拒绝");
  await expectLine(anna, "对方已拒绝");
  // Ben's refusal has reached Anna by now, so a second line about the first call would be there to
  // be counted. Counted right after hanging up, it might still be on its way.
  await expect(anna.page.getByRole("log").getByText(/^通话时长：/)).toHaveCount(1);
});

test("when the last two of a group call hang up together, nobody is rung any longer", async ({
  ben,
  carl,
  distantAnna: anna,
  service,
}) => {
  await openGroupOf(service, [anna, ben, carl]);
  await press(anna, "语音通话");
  await choose(anna.page.getByRole("dialog"), "Ben", "Carl");
  await expect(button(carl, "接听")).toBeVisible(PATIENCE);
  await press(ben, "接听");
  await expectToHear(anna, ben);
  await expectToHear(ben, anna);
  await hangUpTogether(anna, ben);
  // Carl has not answered and is still being rung. The limit of 5 s is far below the 30 s of
  // ringing, so a call that merely runs out can't pass for one that was ended.
  await expect(button(carl, "接听")).toBeHidden(SOON);
  await expectLine(anna, "通话结束");
  await Promise.all([anna, ben, carl].map(expectToBeFree));
});

test("a group call goes on when the first one inside leaves it before the caller is there", async ({
  ben,
  carl,
  distantAnna: anna,
  service,
}) => {
  await openGroupOf(service, [anna, ben, carl]);
  await press(anna, "语音通话");
  await choose(anna.page.getByRole("dialog"), "Ben", "Carl");
  await expect(button(carl, "接听")).toBeVisible(PATIENCE);
  await press(ben, "接听");
  // Ben leaves without waiting for any sound, so that he can be gone before Anna has joined him.
  // Carl is still being rung, which is what the call has to live on for.
  await press(ben, "挂断");
  await expectToBeFree(ben);

  await press(carl, "接听");
  await expectToHear(anna, carl);
  await expectToHear(carl, anna);
  await press(anna, "挂断");
  await Promise.all([anna, carl].map(expectToBeFree));
});

test("whoever presses voice isn't seen before he wants to, though the other calls by video", async ({
  anna,
  ben,
  service,
}) => {
  await openChats(service, anna, ben);
  // Ben's call comes while Anna's browser still asks her for the microphone.
  await anna.page.evaluate(() => {
    const { getUserMedia } = MediaDevices.prototype;
    const answered = new Promise((resolve) => document.addEventListener("answer", resolve));
    MediaDevices.prototype.getUserMedia = async function (this: MediaDevices, constraints) {
      await answered;
      return getUserMedia.call(this, constraints);
    };
  });
  await press(anna, "语音通话");
  await press(ben, "视频通话");
  // Anna's microphone is still held back here. It is released once this line stands in her chat,
  // which fixes the order of the two events.
  await expectLine(anna, "发起通话");
  await anna.page.evaluate(() => document.dispatchEvent(new Event("answer")));

  await expectToSee(anna, ben);
  await expectToHear(ben, anna);
  expect(await countCameras(anna)).toBe(0);
  await press(anna, "摄像头已关");
  await expectToSee(ben, anna);
  await press(anna, "挂断");
  await Promise.all([anna, ben].map(expectToBeFree));
});

test("whoever accepts a call twice stays in it with all its sound, and can soon hang up", async ({
  anna,
  ben,
  service,
}) => {
  await openChats(service, anna, ben);
  for (const [caller, callee, kind] of [
    [ben, anna, "视频通话"],
    [anna, ben, "语音通话"],
  ] as const) {
    await press(caller, kind);
    await expect(button(callee, "接听")).toBeVisible(PATIENCE);
    // The place is measured while the button exists. The second press goes to the same spot one
    // second after the first, when the view of the running call has taken over and another control
    // may lie there.
    const place = await middleOf(button(callee, "接听"));
    const firstAt = Date.now();
    await pressPlace(callee.page, place, firstAt);
    const microphone = button(callee, "麦克风已开");
    await expect(microphone).toBeVisible(PATIENCE);
    await pressPlace(callee.page, place, firstAt + 1000);

    await expect(microphone).toHaveAttribute("aria-pressed", "true");
    // Effects of the second press may come late, so the speaker is looked at after a pause.
    await callee.page.waitForTimeout(1500);
    await expect(button(callee, "扬声器已开")).toBeVisible();
    // Two quick presses must count as one. If both counted, the microphone would go from on to off
    // and back to on, and the next check would find no button that says it is off.
    await pressTwice(microphone);
    await expect(button(callee, "麦克风已关")).toHaveAttribute("aria-pressed", "false");
    await press(callee, "挂断");
    await Promise.all([anna, ben].map(expectToBeFree));
  }
});

test("whoever tries the camera while it rings and closes it again isn't seen", async ({
  ben,
  distantAnna: anna,
  service,
}) => {
  await openChats(service, anna, ben);
  await press(ben, "视频通话");
  await press(anna, "摄像头已关");
  // Without this pause the next press could be taken for the second half of a double press and be
  // ignored.
  await anna.page.waitForTimeout(NEW_PRESS_MS);
  await press(anna, "摄像头已开");
  await expect(button(anna, "摄像头已关")).toBeVisible();
  // Trying the camera may have left its mark on the number, so it is compared with itself and not
  // with zero: answering must not add a camera.
  const cameras = await countCameras(anna);
  await press(anna, "接听");
  await expectToSee(anna, ben);
  await expectToHear(ben, anna);
  expect(await countCameras(anna)).toBe(cameras);
  await press(anna, "挂断");
  await Promise.all([anna, ben].map(expectToBeFree));

  // A camera closed in one call must not stay closed in the next: here Anna is seen as soon as she
  // answers.
  await talk(ben, anna, "视频通话");
  await expectToSee(ben, anna);
});

test("a phone's way back makes a call small and doesn't end it", async ({ anna, ben, service }) => {
  await openChats(service, anna, ben);
  await talk(anna, ben, "语音通话");
  await expectToHear(ben, anna);

  // The steps back are told apart by what remains: the first two make the call small, the third
  // leaves the chat while "返回通话" stays, and the fourth takes that button away. The sound and the
  // button to hang up are still there after it.
  await ben.page.goBack();
  await expect(ben.page.getByRole("log")).toBeVisible();
  await press(ben, "返回通话");
  await ben.page.goBack();
  await expect(button(ben, "返回通话")).toBeVisible();
  await ben.page.goBack();
  await expect(ben.page.getByRole("log")).toBeHidden();
  await expect(button(ben, "返回通话")).toBeVisible();
  await ben.page.goBack();
  await expect(button(ben, "返回通话")).toBeHidden();
  await expectToHear(ben, anna);
  await press(ben, "挂断");
  await Promise.all([anna, ben].map(expectToBeFree));
});

test("a phone's way back leads from those who can be invited to the call", async ({
  anna,
  ben,
  service,
}) => {
  await openGroupOf(service, [ben, anna]);
  await press(ben, "语音通话");
  await choose(ben.page.getByRole("dialog"), "Anna");
  await press(ben, "邀请成员");
  const people = ben.page.getByRole("dialog", { name: "邀请成员" });
  await expect(people).toBeVisible();
  await ben.page.goBack();
  await expect(people).toBeHidden();
  await press(ben, "挂断");
  await Promise.all([anna, ben].map(expectToBeFree));
});

test("a third is invited into a group call, and the last one doesn't stay alone", async ({
  anna,
  ben,
  carl,
  service,
}) => {
  const people = [anna, ben, carl];
  await openGroupOf(service, people);

  await press(anna, "视频通话");
  await choose(anna.page.getByRole("dialog"), "Ben");
  await press(ben, "接听");
  await expectToSee(anna, ben);
  await press(anna, "邀请成员");
  await choose(anna.page.getByRole("dialog"), "Carl");
  await press(carl, "接听");
  for (const person of people) {
    // People see themselves too, but are expected to hear just the others.
    for (const other of people) await expectToSee(person, other);
    await expectToHear(person, ...people.filter((other) => other !== person));
  }

  // A small call leaves the whole chat to its user.
  await press(anna, "最小化");
  await press(anna, "更多");
  await expect(anna.page.getByRole("region", { name: "群" })).toBeVisible();

  await press(anna, "挂断");
  await expectToBeFree(anna);
  await expectToHear(carl, ben);
  // Ben's leaving would leave Carl alone. Carl presses nothing, yet has to be free as well.
  await press(ben, "挂断");
  await Promise.all(people.map(expectToBeFree));
});

/** Neither sees the other one go before. */
async function hangUpTogether(...people: Person[]): Promise<void> {
  // The clicks are made inside the pages. An ordinary click first waits for the button to be still
  // and moves the mouse there, which can take longer in one browser than in the other.
  const hangUps = people.map((person) => button(person, "挂断"));
  await Promise.all(
    hangUps.map((hangUp) => hangUp.evaluate((element: HTMLElement) => element.click())),
  );
}
