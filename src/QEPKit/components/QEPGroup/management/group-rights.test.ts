/*
 * Compares the complete result of readRights for a group type, a role and a number of listed
 * members, so a right that changes unexpectedly fails a row too.
 */
import { expect, test } from "vitest";

import { readRights, type GroupRights } from "./group-rights.ts";

/**
 * Neither tile is there, so all 5 places show members.
 */
const nothing = {
  canEditProfile: false,
  canManage: false,
  canAdd: false,
  canRemove: false,
  canRemoveListed: false,
  canDismiss: false,
  canTransfer: false,
  shownMemberCount: 5,
};
/**
 * The tiles to add and to remove take two places: 5 - 2 = 3.
 */
const leading = {
  canEditProfile: true,
  canManage: true,
  canAdd: true,
  canRemove: true,
  canRemoveListed: true,
  canDismiss: false,
  canTransfer: false,
  shownMemberCount: 3,
};

// Each row states only how it differs from the two bases. An owner who is the only listed member
// can't transfer the group, and a plain member of a "Private" group has just the tile to add: 5 -
// 1 = 4.
test.each<[string, string, number, GroupRights]>([
  ["Public", "Member", 9, nothing],
  ["Public", "Admin", 9, leading],
  ["Public", "Owner", 9, { ...leading, canDismiss: true, canTransfer: true }],
  ["Public", "Owner", 1, { ...leading, canDismiss: true }],
  ["Private", "Member", 9, { ...nothing, canEditProfile: true, canAdd: true, shownMemberCount: 4 }],
  ["Private", "Owner", 9, { ...leading, canManage: false, canTransfer: true }],
  [
    "AVChatRoom",
    "Admin",
    9,
    { ...leading, canAdd: false, canRemoveListed: false, shownMemberCount: 4 },
  ],
])("in a group of type %s, as %s of %d", (type, role, memberCount, rights) => {
  expect(readRights(type, role, memberCount)).toEqual(rights);
});
