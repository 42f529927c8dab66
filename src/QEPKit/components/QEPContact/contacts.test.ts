/*
 * Checks who counts as a friend and how contacts are named and described. The friendship cases
 * fake the answer of the friend service; the display case needs only plain records.
 */
import { expect, test, vi } from "vitest";

import { QEPFriendService } from "#chat-engine";

import { getContactBasicInfo, getContactInfoName, getContactName } from "./contact-display.ts";
import type { ContactRecord } from "./contact-record.ts";
import { isFriend } from "./friendship.ts";

// The third column is the relation that the service reports, or undefined when it lists nobody.
// The group bears the ID "lin" on purpose: even a two-way relation under that ID must not make it
// a friend. The entry of the friend list counts although the service reports nothing.
test.each<[string, ContactRecord, string | undefined, boolean]>([
  ["a group", { kind: "group", groupID: "lin" }, "Relation_Type_BothWay", false],
  ["an entry of the friend list", { kind: "friend", userID: "lin" }, undefined, true],
  [
    "friends in both directions",
    { kind: "stranger", userID: "lin" },
    "Relation_Type_BothWay",
    true,
  ],
  [
    "somebody whom only the user has added",
    { kind: "stranger", userID: "lin" },
    "Relation_Type_A_With_B",
    false,
  ],
  ["somebody unknown to the service", { kind: "stranger", userID: "lin" }, undefined, false],
])("%s", async (_name, contact, relation, expected) => {
  const successUserIDList = relation ? [{ userID: "lin", code: 0 as const, relation }] : [];
  vi.spyOn(QEPFriendService.getInstance(), "checkFriend").mockResolvedValue({
    code: 0,
    data: { successUserIDList, failureUserIDList: [] },
  });

  expect(await isFriend(contact)).toBe(expected);
});

test("a friend is listed under the remark and described under the own name", () => {
  const profile = { nick: "Lin", selfSignature: "on the road" };
  const friend = { kind: "friend", userID: "lin", remark: "Lin from work", profile } as const;

  // The same record gives two names: the remark wins in lists, while the details use the nick from
  // the profile.
  expect([getContactName(friend), getContactInfoName(friend)]).toEqual(["Lin from work", "Lin"]);
  expect(getContactBasicInfo(friend)).toEqual([
    { label: "ID", data: "lin" },
    { label: "个性签名", data: "on the road" },
  ]);
  const applicant = { kind: "applicant", userID: "zoe", type: "Pendency_Type_ComeIn" } as const;
  // Only the ID line remains: an applicant has a type too, but the line for it is kept for groups.
  expect(getContactBasicInfo(applicant)).toHaveLength(1);
});
