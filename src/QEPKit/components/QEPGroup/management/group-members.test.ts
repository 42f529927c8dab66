/*
 * Checks whom offerMembers lists for each action, and how leadersFirst orders members. One set of
 * four members and two friends serves all rows; only the action and the user's own ID and role
 * change.
 */
import { expect, test } from "vitest";

import type { GroupMemberProfile } from "#chat-engine";

import { leadersFirst, offerMembers, type MemberAction } from "./group-members.ts";

/**
 * In seconds, as groupMembers multiplies muteUntil by 1000 before comparing. With an hour to
 * spare, zoe counts as muted.
 */
const IN_AN_HOUR_S = Date.now() / 1000 + 3600;

function member(userID: string, role: string, muteUntil = 0): GroupMemberProfile {
  return { userID, role, muteUntil } as GroupMemberProfile;
}

const members = [
  member("owner", "Owner"),
  member("admin", "Admin"),
  member("lin", "Member"),
  member("zoe", "Member", IN_AN_HOUR_S),
];
const friends = [{ userID: "lin" }, { userID: "chen" }];

// For "addMute", the owner starts from everybody else and an administrator from plain members;
// zoe, already muted, then drops out of both.
test.each<[MemberAction, string, string, string[]]>([
  ["add", "owner", "Owner", ["chen"]],
  ["remove", "admin", "Admin", ["owner", "lin", "zoe"]],
  ["addAdmin", "owner", "Owner", ["lin", "zoe"]],
  ["removeAdmin", "owner", "Owner", ["admin"]],
  ["changeOwner", "owner", "Owner", ["admin", "lin", "zoe"]],
  ["addMute", "owner", "Owner", ["admin", "lin"]],
  ["addMute", "admin", "Admin", ["lin"]],
  ["removeMute", "owner", "Owner", ["zoe"]],
])("%s: %s, who is %s, chooses from %j", (action, userID, role, expected) => {
  const self = { userID, role };
  const { list } = offerMembers(action, { members, memberCount: 4, self, friends });

  expect(list.map((candidate) => candidate.userID)).toEqual(expected);
});

test("who leads the group is listed first", () => {
  // Reversed, the input is zoe, lin, admin, owner. Equal ranks keep their input order, so zoe
  // stays before lin.
  const listed = leadersFirst(members.toReversed()).map(({ userID }) => userID);
  expect(listed).toEqual(["owner", "admin", "zoe", "lin"]);
});
