/*
 * Sends call signals that no real client produced and checks that they change nothing about who
 * hears whom. describeCall builds the signal, toElement wraps it as a custom message, and the
 * service delivers it in Carl's name. The room and group come from a real call, read from Carl's
 * console, so the made-up signals point at a call that is really going on.
 */
import {
  button,
  choose,
  expectToBeFree,
  expectToHear,
  openGroupOf,
  press,
  test,
} from "./callers.ts";
import { expect, type Person } from "./fixtures.ts";

test.describe.configure({ timeout: 120_000 });

/** What a client of ours says of a call, whatever is true. */
function describeCall(
  command: string,
  room: string,
  inviter: string,
  { groupID = "", members = [] as readonly string[] } = {},
) {
  // The description is nested as text in data, and toElement turns the whole signal into text once
  // more. Without a groupID the signal describes a call between two people.
  const call = { businessID: "av_call", call_type: 1, call_id: room, str_room_id: room };
  const data = JSON.stringify({ ...call, data: { cmd: command, inviter, members } });
  return { businessID: 1, inviteID: command, groupID, actionType: 1, inviter, data };
}

function toElement(signal: object) {
  return { MsgType: "KOVCustomElem", MsgContent: { Data: JSON.stringify(signal) } };
}

function pictureOf(viewer: Person, seen: Person) {
  // The attribute selector also takes IDs that start with a digit, which a selector with # would
  // reject.
  return viewer.page.locator(`[id="${seen.userID}"]`);
}

test("nobody listens unseen: neither to one who is lured into a group's call, nor after saying goodbye", async ({
  anna,
  ben,
  carl,
  service,
}) => {
  // The wait starts before the call, because the line is logged when the call reaches Carl.
  const received = carl.page.waitForEvent("console", (line) =>
    line.text().includes("ON_CALL_RECEIVED event data"),
  );
  await openGroupOf(service, [anna, ben, carl]);
  await press(anna, "语音通话");
  await choose(anna.page.getByRole("dialog"), "Carl");
  await press(carl, "接听");
  await expectToHear(anna, carl);
  const [, details] = (await received).text().split("event data: ");
  const { callId: room, chatGroupID: groupID } = JSON.parse(details) as Record<string, string>;

  // Who is named twice is still one.
  const lure = describeCall("audioCall", room, carl.userID, { members: [ben.userID] });
  await service.post("/test/send-element", {
    from: carl.userID,
    to: ben.userID,
    element: toElement({ ...lure, timeout: 30, inviteeList: [ben.userID] }),
  });
  await press(ben, "接听");
  // Ben accepts, but the room already holds others, so his call ends instead of letting him listen
  // in.
  await expect(ben.page.getByText("有其他人进入，通话已结束")).toBeVisible();
  await expectToBeFree(ben);

  await press(anna, "邀请成员");
  // Now Ben is invited from within the call, so the same room has to admit him.
  await choose(anna.page.getByRole("dialog"), "Ben");
  await press(ben, "接听");
  await expectToHear(anna, ben, carl);
  const goodbye = describeCall("hangup", room, carl.userID, { groupID });
  await service.post("/test/send-element", {
    from: carl.userID,
    groupID,
    element: toElement({ ...goodbye, timeout: 0, inviteeList: [] }),
  });
  // When the line stands in the chat, both have heard it.
  await expect(anna.page.getByRole("log").getByText("通话结束")).toBeVisible();
  await expectToHear(ben, anna, carl);
  // Carl only claimed to have hung up. Whoever can still hear him must also still see him.
  for (const person of [anna, ben]) await expect(pictureOf(person, carl)).toBeVisible();

  // A real hang-up does remove his picture, and the call goes on for the other two.
  await press(carl, "挂断");
  for (const person of [anna, ben]) await expect(pictureOf(person, carl)).toHaveCount(0);
  await expect(button(anna, "挂断")).toBeVisible();
});
