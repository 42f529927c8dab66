/*
 * Checks when `readAnsweredCalls` reports a conversation as read, by spying on `setMessageRead`.
 * Every row builds one last message with call signalling and tries it three times: in a chat of
 * two, there again but revoked, and in a group. The spy is cleared between the tries, so each is
 * judged alone.
 */
import { QEPChatEngine } from "#chat-engine";
import { sampleLastMessage } from "#chat-engine/testing";
import { expect, test, vi } from "vitest";

import { readAnsweredCalls } from "./answered-calls.ts";

const engine = QEPChatEngine.getInstance();

const [INVITE, CANCEL, ACCEPT, REJECT] = [1, 2, 3, 4];

test.each([
  ["an accepted call", 1, "anna", ACCEPT, "audioCall", true],
  ["an accepted call after a message", 2, "anna", ACCEPT, "audioCall", false],
  ["a declined call", 1, "anna", REJECT, "audioCall", true],
  ["the other's record of the call", 1, "ben", INVITE, "hangup", true],
  ["the own record after a message in the call", 1, "anna", INVITE, "hangup", false],
  ["a call that rings", 1, "ben", INVITE, "videoCall", false],
  ["a missed call", 2, "ben", CANCEL, "videoCall", false],
])("%s is taken as read or not", (_, unreadCount, from, actionType, cmd, isRead) => {
  // Makes "anna" the user, so her rows are own messages and those of "ben" are the other's.
  vi.spyOn(engine, "getMyUserID").mockReturnValue("anna");
  const data = JSON.stringify({
    businessID: 1,
    actionType,
    data: JSON.stringify({ businessID: "av_call", data: { cmd } }),
  });
  const lastMessage = sampleLastMessage({
    fromAccount: from,
    type: engine.TYPES.MSG_CUSTOM,
    payload: { data },
  });
  const setMessageRead = vi.spyOn(engine.QEPConversation, "setMessageRead");
  setMessageRead.mockReset().mockResolvedValue({ code: 0, data: {} });
  const { CONV_C2C, CONV_GROUP } = engine.TYPES;
  const conversation = { conversationID: "chat", unreadCount, lastMessage };
  // Nobody hears of what a page does by itself.
  const report = ["chat", { isByItself: true }];
  // Nothing is awaited: `setMessageRead` is called before the first pause, so the spy has the call
  // on return.
  readAnsweredCalls([{ ...conversation, type: CONV_C2C }]);
  expect(setMessageRead.mock.calls).toEqual(isRead ? [report] : []);

  setMessageRead.mockClear();
  // What is unread then was written before it.
  const revoked = { ...lastMessage, isRevoked: true };
  readAnsweredCalls([{ ...conversation, type: CONV_C2C, lastMessage: revoked }]);
  expect(setMessageRead).not.toHaveBeenCalled();

  setMessageRead.mockClear();
  readAnsweredCalls([{ ...conversation, type: CONV_GROUP }]);
  // In a group only own messages count, so ben's "hangup" record, read in a chat of two, stays
  // unread here.
  expect(setMessageRead.mock.calls).toEqual(isRead && from === "anna" ? [report] : []);
});
