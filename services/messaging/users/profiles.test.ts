/*
 * Checks which profile values a user may write, how names are made readable and how people are
 * found by their IDs. The commands run as Anna on a fresh database, so nothing carries over from
 * one case to the next.
 */
import { presetAvatars } from "#common";
import { ErrorCode, ProfileTag, type ProfileValue } from "#messaging/protocol";
import { beforeEach, expect, it } from "vitest";
import readableNames from "../../database/migrations/0025-readable-names.sql?raw";
import { createTestMessaging, type TestMessaging } from "../../testing/test-messaging.ts";

const FILE = `${"0f".repeat(16)}.png`;

let messaging: TestMessaging;
beforeEach(() => {
  messaging = createTestMessaging("anna", "ben");
});

/**
 * Answers the error code, which is 0 when the value was taken. It writes as Anna, which is why a
 * picture under "anna" passes below and one under "ben" doesn't.
 */
function write(tag: string, value: ProfileValue): number {
  const { answer } = messaging.ask("anna", "profile.portrait_set", {
    From_Account: "anna",
    ProfileItem: [{ tag, value }],
  });
  return answer.ErrorCode;
}

it.each([
  ["a name that is no text", ProfileTag.NICK, 123],
  ["a longer name than at the registration", ProfileTag.NICK, "名".repeat(33)],
  ["a signature that is no text", ProfileTag.SELF_SIGNATURE, 123],
  ["a picture on another machine", ProfileTag.AVATAR, "http://evil.example/avatars/1.png"],
  ["a file there that looks like ours", ProfileTag.AVATAR, `http://a.example/avatars/anna/${FILE}`],
  ["somebody else's picture", ProfileTag.AVATAR, `http://files.localhost:8787/avatars/ben/${FILE}`],
])("refuses %s", (_case, tag, value) => {
  expect(write(tag, value)).toBe(ErrorCode.BAD_REQUEST);
});

// Marks that turn the direction of text are dropped, and a name of nothing but invisible
// characters becomes empty. The joiner inside the astronaut stays, or the emoji would fall apart.
it.each([
  ["\u202Eanna\u2069", "anna"],
  ["\u200B \u3164", ""],
  ["安娜 👩‍🚀", "安娜 👩‍🚀"],
])("keeps the name %j as %j, also when it was stored before", (name, kept) => {
  const nickOf = (userId: string) => messaging.say(userId, "ben", "Hello").pushes[0].item;
  expect(write(ProfileTag.NICK, name)).toBe(0);
  expect(nickOf("anna")).toMatchObject({ C2cMsgArray: [{ From_AccountNick: kept }] });

  // Starts anew, because the old Profiles may still hold the name among its briefs and wouldn't
  // notice a write past it. The raw name then goes straight into the table, and the migration has
  // to bring it to the same result as the command.
  messaging = createTestMessaging("anna", "ben");
  messaging.database.prepare("UPDATE profile_fields SET value = ? WHERE value <> ''").run(name);
  messaging.database.execute(readableNames);
  expect(nickOf("anna")).toMatchObject({ C2cMsgArray: [{ From_AccountNick: kept }] });
});

// "wang" is just the beginning of an ID and finds nobody: an unknown user has no fields and drops
// out of the answer.
it.each([
  ["Wang-Lei", "Wang-Lei"],
  ["wang-lei", "Wang-Lei"],
  ["wang", undefined],
])("finds people without regard to case: %s", (To_Account, found) => {
  messaging = createTestMessaging("anna", "Wang-Lei");
  const UserItem = [{ To_Account }];
  const request = { From_Account: "anna", UserItem: UserItem as never };
  const { answer } = messaging.ask("anna", "profile.portrait_get_all", request);
  expect(answer.UserProfileItem[0]?.To_Account).toBe(found);
});

it.each([
  ["a birthday", ProfileTag.BIRTHDAY, 19991231],
  ["no picture", ProfileTag.AVATAR, ""],
  ["a preset picture", ProfileTag.AVATAR, presetAvatars[5]],
  ["one's own picture", ProfileTag.AVATAR, `http://files.localhost:8787/avatars/anna/${FILE}`],
])("takes %s", (_case, tag, value) => {
  expect(write(tag, value)).toBe(0);
});
