/*
 * Runs getCallKitMessage from a raw message payload to the finished record. The table plays
 * signals of a call between anna, who is the local user, and ben, and swaps the inviter to show
 * that the two sides read different texts. The second test feeds payloads that hold no call and
 * must give an empty object.
 */
import { expect, test } from "vitest";

import { CallStore } from "../store/call-store.ts";
import { createUserInfo } from "../store/call-user-info.ts";
import { getCallKitMessage } from "./call-record.ts";

/**
 * The mark is there but empty, so a check for a truthy value would miss it.
 */
const busy = { line_busy: "" };
/**
 * 3725 seconds are 1 × 3600 + 2 × 60 + 5, hence 01:02:05.
 */
const ended = { call_end: 3725 };

test.each([
  [1, "anna", "videoCall", {}, "Video call"],
  [1, "anna", "hangup", ended, "Duration：01:02:05"],
  [1, "anna", "unknown", {}, ""],
  [2, "anna", "audioCall", {}, "Call Cancel"],
  [2, "ben", "audioCall", {}, "Other Side Cancel"],
  [3, "ben", "audioCall", {}, "Answered"],
  [3, "ben", "switchToAudio", {}, "Switch audio call"],
  [4, "anna", "audioCall", busy, "Other Side Line Busy"],
  [4, "ben", "audioCall", busy, "Line Busy"],
  [4, "anna", "audioCall", {}, "Other Side Decline"],
  [5, "ben", "audioCall", {}, "No answer"],
  [6, "ben", "audioCall", {}, ""],
])("action %i of a call by %s with %s %j reads %j", (actionType, inviter, cmd, more, text) => {
  const localUserInfo = createUserInfo("anna");
  CallStore.getInstance().updateStore({ localUserInfo, language: "en" });
  const data = JSON.stringify({
    businessID: "av_call",
    call_type: 2,
    data: { cmd, inviter },
    ...more,
  });
  const signaling = { businessID: 1, actionType, inviteeList: ["ben"], data };

  expect(getCallKitMessage({ payload: { data: JSON.stringify(signaling) } })).toEqual({
    messageCardContent: text,
    callMediaType: 2,
    inviteeList: ["ben"],
  });
});

test.each([null, {}, { data: "hello" }, { data: `{"businessID":2}` }])(
  "a message with %j is no record of a call",
  (payload) => {
    expect(getCallKitMessage({ payload })).toEqual({});
  },
);
