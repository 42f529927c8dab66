/*
 * Checks which call signals get through although their receiver has blocked the sender, and which
 * are refused although nobody is blocked. Before each test Anna blocks Ben and then calls him, so
 * what Ben may send depends on the signals already stored in their chat. The helpers build one
 * signal and send it under a fresh random number, and the tests compare the resulting error codes
 * in order.
 */
import { type CallCommand, ElementType, ErrorCode, writeCall } from "#messaging/protocol";
import { beforeEach, expect, it, vi } from "vitest";
import {
  createTestMessaging,
  textElement,
  type TestMessaging,
} from "../../testing/test-messaging.ts";

const { BLOCKED_BY_RECEIVER, OK } = ErrorCode;

let messaging: TestMessaging;
let count = 0;

/** Anna, who wants to read nothing of Ben, calls him. */
beforeEach(() => {
  messaging = createTestMessaging("anna", "ben");
  messaging.ask("anna", "sns.black_list_add", { From_Account: "anna", To_Account: ["ben"] });
  expect(send("anna", "ben", signal(1))).toBe(OK);
  // Vitest runs a function returned from beforeEach after the test, which restores the clock even
  // if the test fails.
  return () => void vi.useRealTimers();
});

/**
 * By default this is about Anna's invitation "first" to Ben. The details are spread last and can
 * replace any of its fields, the call data included.
 */
function signal(actionType: number, details: object = {}, command: CallCommand = "audioCall") {
  const inviteeList = ["ben"];
  const data = writeCall({ callId: "call", command });
  const signalingData = { inviteID: "first", inviter: "anna", inviteeList, timeout: 30, data };
  const Data = JSON.stringify({ ...signalingData, actionType, ...details });
  return { MsgType: ElementType.MSG_CUSTOM, MsgContent: { Data } };
}

function send(from: string, to: string, ...MsgBody: object[]): number {
  // A new random number makes a new message; a test that lowers the count first sends the same one
  // again.
  const details = { MsgBody: MsgBody as never, MsgRandom: ++count };
  return messaging.say(from, to, "", details).answer.ErrorCode;
}

it("lets whoever is blocked by the caller answer once, and then tell that the call is over", () => {
  const hangUp = signal(1, { inviteID: "second", inviter: "ben", inviteeList: ["anna"] }, "hangup");
  // Ben has not accepted yet and so takes no part in the call.
  expect(send("ben", "anna", hangUp)).toBe(BLOCKED_BY_RECEIVER);
  expect(send("ben", "anna", signal(3))).toBe(OK);
  // The next send reuses the random number of the acceptance. As a repetition it passes, while the
  // different answer after it is a second one and is blocked.
  count--;
  expect(send("ben", "anna", signal(3))).toBe(OK);
  expect(send("ben", "anna", signal(4))).toBe(BLOCKED_BY_RECEIVER);
  expect(send("ben", "anna", hangUp)).toBe(OK);
  expect(send("ben", "anna", hangUp)).toBe(BLOCKED_BY_RECEIVER);
});

it("lets whoever takes part switch between voice and video until the call is over, also the caller", () => {
  const say = (from: string, to: string, command: CallCommand) =>
    send(from, to, signal(1, { inviteID: command, inviter: from, inviteeList: [to] }, command));
  expect(say("ben", "anna", "switchToVideo")).toBe(BLOCKED_BY_RECEIVER);
  expect(send("ben", "anna", signal(3))).toBe(OK);
  // Now both have blocked each other, so the caller's lines depend on the exception too.
  messaging.ask("ben", "sns.black_list_add", { From_Account: "ben", To_Account: ["anna"] });
  for (const [from, to] of [
    ["ben", "anna"],
    ["anna", "ben"],
  ]) {
    expect(say(from, to, "switchToVideo")).toBe(OK);
    expect(say(from, to, "switchToAudio")).toBe(OK);
    expect(say(from, to, "hangup")).toBe(OK);
    // Hanging up ends the right to switch for the one who did it. Anna can still switch after Ben
    // has hung up.
    expect(say(from, to, "switchToVideo")).toBe(BLOCKED_BY_RECEIVER);
  }
});

// In the first case the signal names Anna as inviter but comes from Ben; in the second Ben accepts
// an invitation of his own. Neither makes him a participant.
it.each([
  ["an invitation that he has sent in her name", { inviteID: "made up" }],
  ["his own invitation", { inviteID: "second", inviter: "ben", inviteeList: ["anna", "ben"] }],
])("doesn't count who has accepted %s as somebody in a call", (_, details) => {
  // The block is lifted for a while so that Ben's invitation and acceptance are stored at all.
  const { answer } = messaging.ask("anna", "sns.black_list_delete", {
    From_Account: "anna",
    To_Account: ["ben"],
  });
  expect(answer.ErrorCode).toBe(OK);
  const data = writeCall({ callId: "other", command: "audioCall" });
  expect(send("ben", "anna", signal(1, { ...details, data }))).toBe(OK);
  expect(send("ben", "anna", signal(3, { ...details, data }))).toBe(OK);
  messaging.ask("anna", "sns.black_list_add", { From_Account: "anna", To_Account: ["ben"] });

  const hangUp = writeCall({ callId: "other", command: "hangup" });
  const goodbye = { inviteID: "third", inviter: "ben", inviteeList: ["anna"], data: hangUp };
  expect(send("ben", "anna", signal(1, goodbye))).toBe(BLOCKED_BY_RECEIVER);
});

// The ID "irs" is part of "first", so a search by text alone would find Anna's invitation; the IDs
// have to be equal.
it.each([
  ["a text", [textElement("Hello")]],
  ["an answer with a text", [signal(3), textElement("Hello")]],
  ["a call", [signal(1, { inviteID: "second", inviter: "ben", inviteeList: ["anna"] })]],
  ["an answer to nothing", [signal(3, { inviteID: "irs" })]],
  ["an answer for somebody else", [signal(3, { inviteeList: ["anna"] })]],
  ["a cancel of another's call", [signal(2)]],
])("doesn't let %s through", (_, body) => {
  expect(send("ben", "anna", ...body)).toBe(BLOCKED_BY_RECEIVER);
});

it("takes no answer long after the call", () => {
  // The invitation runs for 30 seconds and gets 30 more of patience, so 120 seconds later it is
  // closed.
  vi.useFakeTimers({ now: Date.now() + 120_000 });
  expect(send("ben", "anna", signal(3))).toBe(BLOCKED_BY_RECEIVER);
});

it("takes no line of a call from whom its caller has never called", () => {
  const inviteeList = ["anna"];
  const hangUp = writeCall({ callId: "call", command: "hangup", starter: "ben" });
  // Both lines present Ben as the one who began the call, the first as inviter, the second as
  // starter in the call data.
  const lines = [
    signal(4, { inviter: "ben", inviteeList }),
    signal(1, { inviteID: "second", inviter: "anna", inviteeList: ["ben"], data: hangUp }),
  ];
  // The first element is what screens show.
  const sendLines = () => lines.map((line) => send("anna", "ben", line, textElement(" ")));
  const unblocked = { From_Account: "anna", To_Account: ["ben"] };
  // Without the block, a refusal can come from the made-up call alone, hence the other error code.
  messaging.ask("anna", "sns.black_list_delete", unblocked);
  expect(sendLines()).toEqual([ErrorCode.NOT_ALLOWED, ErrorCode.NOT_ALLOWED]);

  // Once Ben has really called, the same two lines are accepted.
  expect(send("ben", "anna", signal(1, { inviter: "ben", inviteeList }))).toBe(OK);
  expect(sendLines()).toEqual([OK, OK]);
});
