/*
 * Checks the search through contacts by comparing the IDs found, so that both the choice and the
 * order count. The friends and groups are built once and only read; the last test feeds people
 * taken from chats into the same search.
 */
import type { ConversationModel } from "#chat-engine";
import { expect, test } from "vitest";

import { getContactID, toContacts } from "../../QEPContact/contact-record.ts";
import { findContacts, listStrangers } from "./find-contacts.ts";

const people = toContacts("friend", [
  { userID: "u1", remark: "", profile: { nick: "Marie-Zoë" } },
  { userID: "u2", remark: "Aunt Zoe", profile: { nick: "张三" } },
  { userID: "u3", remark: "", profile: { nick: "Zoë" } },
  { userID: "zora", remark: "" },
]);
const groups = toContacts("group", [{ groupID: "g1", name: "Zoo" }, { groupID: "zo2" }]);

// "zo" begins the nick of u3 and the ID zora, so these precede u1 and u2, which merely contain it.
// " ZOË " is trimmed and loses its accent; "zoe" is not in "zora". Blank input finds nobody.
test.each([
  ["zo", ["u3", "zora", "u1", "u2"]],
  [" ZOË ", ["u3", "u1", "u2"]],
  ["张", ["u2"]],
  ["zoes", []],
  [" ", []],
])("%j finds the friends %j", (typed, found) => {
  expect(findContacts(people, typed).map(getContactID)).toEqual(found);
});

test("groups are found by name or ID", () => {
  expect(findContacts(groups, "zo").map(getContactID)).toEqual(["g1", "zo2"]);
});

test("whoever has a chat and is no friend is found by the name of the chat", () => {
  // u3 is among the friends and drops out though its chat has the same name, which leaves u9.
  const chats = ["u3", "u9"].map((userID) => ({
    conversationID: `C2C${userID}`,
    userProfile: { userID },
    getShowName: () => "Zoë",
  })) as unknown as ConversationModel[];
  expect(findContacts(listStrangers(chats, people), "zoe").map(getContactID)).toEqual(["u9"]);
});
