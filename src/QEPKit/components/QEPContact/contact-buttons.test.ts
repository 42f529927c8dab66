/*
 * Fixes which fields and buttons are listed for people, friend requests, groups and accounts for
 * questions. Each row names only what differs from a relation in which everything is false; the
 * test fills in the rest and compares both lists.
 */
import { expect, test } from "vitest";

import { listButtons } from "./contact-buttons.ts";
import { listFields, type ContactRelation } from "./contact-fields.ts";
import type { ContactRecord } from "./contact-record.ts";

const lin = { kind: "stranger", userID: "lin" } as const;
const group = { kind: "group", groupID: "g" } as const;
const member = { userID: "mia", role: "Member" };
const owner = { userID: "mia", role: "Owner" };

// The columns are the name, the contact, the differences in the relation, the fields and the
// buttons. A blocked friend keeps the same buttons as any friend, because friendship is looked at
// before blocking. The owner of a work group gets quitGroup, since the role alone does not decide
// about dismissing.
test.each<[string, ContactRecord, Partial<ContactRelation>, string[], string[]]>([
  ["a stranger", lin, {}, ["setWords"], ["addFriend"]],
  ["oneself", lin, { isSelf: true }, [], []],
  [
    "a friend",
    lin,
    { isFriend: true, canChat: true },
    ["setRemark", "blackList"],
    ["deleteFriend", "enterC2CConversation"],
  ],
  [
    "a friend whom the app keeps apart",
    lin,
    { isFriend: true },
    ["setRemark", "blackList"],
    ["deleteFriend"],
  ],
  ["a blocked stranger", lin, { isBlocked: true }, ["blackList"], []],
  [
    "a blocked friend",
    lin,
    { isFriend: true, isBlocked: true, canChat: true },
    ["setRemark", "blackList"],
    ["deleteFriend", "enterC2CConversation"],
  ],
  [
    "a request to the user",
    { ...lin, kind: "applicant", type: "Pendency_Type_ComeIn" },
    {},
    ["displayWords"],
    ["refuseFriendApplication", "acceptFriendApplication"],
  ],
  [
    "a request of the user",
    { ...lin, kind: "applicant", type: "Pendency_Type_SendOut" },
    {},
    ["displayWords"],
    [],
  ],
  ["a group", { ...group, type: "Public" }, {}, ["setWords"], ["joinGroup"]],
  ["a live group", { ...group, type: "AVChatRoom" }, {}, [], ["joinAVChatGroup"]],
  [
    "a group that the user is in",
    { ...group, selfInfo: member },
    {},
    [],
    ["quitGroup", "enterGroupConversation"],
  ],
  [
    "a group that the user owns",
    { ...group, selfInfo: owner },
    {},
    [],
    ["dismissGroup", "enterGroupConversation"],
  ],
  [
    "a work group, which nobody can dismiss",
    { ...group, type: "Private", selfInfo: owner },
    {},
    [],
    ["quitGroup", "enterGroupConversation"],
  ],
  [
    "an account for questions",
    { ...lin, kind: "customerService", infoKeyList: [], btnKeyList: ["enterC2CConversation"] },
    {},
    [],
    ["enterC2CConversation"],
  ],
])("%s", (_name, contact, differences, fields, buttons) => {
  // The differences are spread last so that they win over the defaults.
  const relation = {
    isSelf: false,
    isFriend: false,
    isBlocked: false,
    canChat: false,
    ...differences,
  };

  expect(listFields(contact, relation)).toEqual(fields);
  // The order counts too: the button that ends or refuses something comes before the one that goes
  // on.
  expect(listButtons(contact, relation)).toEqual(buttons);
});
