/*
 * Checks the conversation object by itself, without server or login. The first test covers how
 * unread numbers are added, replaced or held at zero, the second how missing profiles are filled
 * in from the ID.
 */
import { expect, test } from "vitest";

import { ChatCore } from "../core/client-hub.ts";
import { ChatConversation } from "./chat-conversation.ts";

// Each case starts with three unread and is told of two: 5 means added, 2 means taken as the whole
// number, 0 means that this kind of group does not count. A flag works only for its own type, so
// `isUnreadC2CMessage` on a group still adds.
test.each([
  ["C2C", "", "0", {}, 5],
  ["C2C", "", "0", { isUnreadC2CMessage: true }, 2],
  ["GROUP", "Public", "0", { isUnreadC2CMessage: true }, 5],
  ["GROUP", "Public", "0", { isFromGetConversations: true }, 2],
  ["GROUP", "AVChatRoom", "1", { isFromGetConversations: true }, 0],
  ["GROUP", "ChatRoom", "0", {}, 0],
  ["GROUP", "ChatRoom", "1", {}, 5],
] as const)(
  "two unread after three in a %s %s, with meetings set to %s and with %o, are %i",
  (type, subType, doMeetingsCount, options, sum) => {
    const settings = new Map([["support_unread_count_for_meeting", doMeetingsCount]]);
    ChatCore.store.set("cloudConfig", settings);
    const conversation = new ChatConversation({ type, subType, unreadCount: 3 });
    conversation.updateUnreadCount({ nextUnreadCount: 2, ...options });
    // Without a number the call must change nothing, whatever the flags say.
    conversation.updateUnreadCount(options);
    expect(conversation.unreadCount).toBe(sum);
  },
);

test("a bare conversation knows with whom it is", () => {
  expect(new ChatConversation({ conversationID: "C2Cu1", type: "C2C" })).toMatchObject({
    userProfile: { userID: "u1" },
    lastMessage: { lastTime: 0, messageForShow: "", payload: null },
  });
  // The subtype is not given itself and has to come from the group profile.
  const groupProfile = { groupID: "g1", type: "Public", selfInfo: {}, lastMessage: {} };
  const group = { conversationID: "GROUPg1", type: "GROUP" } as const;
  expect(new ChatConversation({ ...group, groupProfile }).subType).toBe("Public");
  expect(new ChatConversation(group)).toMatchObject({
    subType: "",
    groupProfile: { groupID: "g1", type: "", selfInfo: {}, lastMessage: {} },
  });
});
