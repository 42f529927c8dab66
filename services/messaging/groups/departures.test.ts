/*
 * Checks who owns a group, and who is still in it, after members have gone. Two tests bring a
 * database up to just before one migration, write rows in the form of that time, run the remaining
 * migrations and look at the result through the messaging commands. The last test needs no old
 * rows: it lets an owner leave through departures and asks for the group afterwards.
 */
import { ErrorCode, GroupType } from "#messaging/protocol";
import { expect, it } from "vitest";
import { Database, IN_MEMORY } from "../../database/database.ts";
import groupsWithoutOwner from "../../database/migrations/0021-groups-without-owner.sql?raw";
import openRequests from "../../database/migrations/0026-open-requests.sql?raw";
import { migrations } from "../../database/migrations/index.ts";
import { createMessagingOn, createTestMessaging } from "../../testing/test-messaging.ts";

it("gives groups an owner whose last one cancelled the account and stayed", () => {
  const database = new Database(IN_MEMORY);
  // Found by its whole text, so the raw import must equal the entry in the list. Were it missing,
  // -1 would make both slices split before the last migration instead.
  const thisOne = migrations.indexOf(groupsWithoutOwner);
  for (const migration of migrations.slice(0, thisOne)) database.execute(migration);
  // The last number is joined_at. In "with admin" ben must win though anna joined earlier, because
  // an admin comes first. In "without" anna's 2 beats ben's 3, and ben is inserted before her so
  // that insertion order can't pass for age. "of one" has nobody to follow, and "of others" has an
  // owner who stays.
  const members = [
    ["with admin", "gone", "Owner", 1],
    ["with admin", "anna", "Member", 2],
    ["with admin", "ben", "Admin", 3],
    ["without", "gone", "Owner", 1],
    ["without", "ben", "Member", 3],
    ["without", "anna", "Member", 2],
    ["of one", "gone", "Owner", 1],
    ["of others", "gone", "Admin", 1],
    ["of others", "ben", "Owner", 3],
    ["of others", "anna", "Admin", 2],
  ] as const;
  // Only "gone" has an account without a password hash. anna has no account row at all and must
  // not be taken for somebody who cancelled.
  database.execute(`
    INSERT INTO accounts (user_id, password_hash, created_at) VALUES ('gone', NULL, 1), ('ben', 'x', 1);
    INSERT INTO users (user_id) VALUES ('gone'), ('anna'), ('ben');
  `);
  const addGroup = database.prepare(
    "INSERT INTO groups (group_id, chat, type) VALUES (?, ?, 'Public')",
  );
  const addMember = database.prepare(
    "INSERT INTO group_members (group_id, user_id, role, joined_at) VALUES (?, ?, ?, ?)",
  );
  // The set keeps the order of first appearance, which fixes both the chat numbers and the order
  // of the expected answers.
  const GroupIdList = [...new Set(members.map(([groupId]) => groupId))];
  GroupIdList.forEach((groupId, index) => addGroup.run(groupId, index));
  for (const member of members) addMember.run(...member);
  for (const migration of migrations.slice(thisOne)) database.execute(migration);

  const { ask } = createMessagingOn(database);
  const { answer } = ask("anna", "group_open_http_svc.get_group_public_info", { GroupIdList });
  // Three members less "gone" leave 2. "of one" ends with its only member and is unknown
  // afterwards.
  expect(answer).toMatchObject({
    GroupInfo: [
      { Owner_Account: "ben", MemberNum: 2 },
      { Owner_Account: "anna", MemberNum: 2 },
      { ErrorCode: ErrorCode.UNKNOWN_GROUP },
      { Owner_Account: "ben", MemberNum: 2 },
    ],
  });
});

it("frees those who once listened to a live group from it, and leaves it to its owner", () => {
  const database = new Database(IN_MEMORY);
  const thisOne = migrations.indexOf(openRequests);
  for (const migration of migrations.slice(0, thisOne)) database.execute(migration);
  // Both groups get the same members in the same roles, so only the type can explain why ben loses
  // one and keeps the other.
  database.execute(`
    INSERT INTO users (user_id) VALUES ('anna'), ('ben');
    INSERT INTO groups (group_id, chat, type) VALUES ('live', 1, 'AVChatRoom'), ('team', 2, 'Public');
    INSERT INTO group_members (group_id, user_id, role)
      VALUES ('live', 'anna', 'Owner'), ('live', 'ben', 'Member'), ('team', 'anna', 'Owner'), ('team', 'ben', 'Member');
    INSERT INTO conversations (user_id, kind, target, chat, changed_position)
      SELECT user_id, 2, group_id, iif(group_id = 'live', 1, 2), 1 FROM group_members;
  `);
  for (const migration of migrations.slice(thisOne)) database.execute(migration);

  const { ask, conversations } = createMessagingOn(database);
  const groupsOf = (userId: string) => {
    const page = { Limit: 10, Offset: 0, Member_Account: userId } as never;
    const { GroupIdList } = ask(userId, "group_open_http_svc.get_joined_group_list", page).answer;
    return GroupIdList?.map(({ GroupId }) => GroupId);
  };
  expect([groupsOf("anna"), groupsOf("ben")]).toEqual([["live", "team"], ["team"]]);
  // The conversation must go along with the membership, so ben's disappears and the owner's stays.
  expect(conversations.find("anna", 2, "live")).toBeDefined();
  expect(conversations.find("ben", 2, "live")).toBeUndefined();
});

it("lets a community go on whose owner cancels the account, whatever role the others have", async () => {
  const { ask, departures } = createTestMessaging("anna", "ben");
  const { GroupId } = ask("anna", "group_open_http_svc.create_group", {
    Name: "Town",
    Type: GroupType.GRP_COMMUNITY,
    MemberList: [{ Member_Account: "ben" }],
  }).answer;
  // Departures looks for an admin first, then for members and custom roles together. Without the
  // custom role in that search ben would be passed over and the group left without an owner.
  ask("anna", "group_open_http_svc.modify_group_member_info", {
    GroupId,
    Member_Account: "ben",
    Role: "Custom",
  });
  await departures.leaveAll("anna");
  const { answer } = ask("ben", "group_open_http_svc.get_group_public_info", {
    GroupIdList: [GroupId],
  });
  expect(answer).toMatchObject({ GroupInfo: [{ Owner_Account: "ben", MemberNum: 1 }] });
});
