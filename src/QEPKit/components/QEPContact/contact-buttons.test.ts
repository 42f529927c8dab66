import { expect, test } from "vitest";

import { listButtons } from "./contact-buttons.ts";
import { listFields, type ContactRelation } from "./contact-fields.ts";
import type { ContactRecord } from "./contact-record.ts";

const lin = { userID: "lin" };
const member = { userID: "mia", role: "Member" };
const owner = { userID: "mia", role: "Owner" };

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
    { ...lin, type: "Pendency_Type_ComeIn" },
    {},
    ["displayWords"],
    ["refuseFriendApplication", "acceptFriendApplication"],
  ],
  ["a request of the user", { ...lin, type: "Pendency_Type_SendOut" }, {}, ["displayWords"], []],
  ["a group", { groupID: "g", type: "Public" }, {}, ["setWords"], ["joinGroup"]],
  ["a live group", { groupID: "g", type: "AVChatRoom" }, {}, [], ["joinAVChatGroup"]],
  [
    "a group that the user is in",
    { groupID: "g", selfInfo: member },
    {},
    [],
    ["quitGroup", "enterGroupConversation"],
  ],
  [
    "a group that the user owns",
    { groupID: "g", selfInfo: owner },
    {},
    [],
    ["dismissGroup", "enterGroupConversation"],
  ],
  [
    "an account for questions",
    { ...lin, infoKeyList: [], btnKeyList: ["enterC2CConversation"] },
    {},
    [],
    ["enterC2CConversation"],
  ],
])("%s", (_name, contact, differences, fields, buttons) => {
  const relation = {
    isSelf: false,
    isFriend: false,
    isBlocked: false,
    canChat: false,
    ...differences,
  };

  expect(listFields(contact, relation)).toEqual(fields);
  expect(listButtons(contact, relation)).toEqual(buttons);
});
