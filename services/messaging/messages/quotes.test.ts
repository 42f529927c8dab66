/*
 * Plays out short chats through a test messaging setup and looks at the custom data that arrives
 * with each answer. What a client claims about a quoted message is set against what was really
 * said, and data beside the quote has to survive. Every test starts with a new setup for three
 * users.
 */
import { beforeEach, expect, it } from "vitest";
import { createTestMessaging, type TestMessaging } from "../../testing/test-messaging.ts";

let messaging: TestMessaging;
let count = 0;
beforeEach(() => {
  messaging = createTestMessaging("anna", "ben", "carl");
});

/** Answers the message's ID, and what it quotes as it arrives. */
function say(from: string, to: string, text: string, messageReply?: object) {
  const details = messageReply && { CloudCustomData: JSON.stringify({ messageReply, own: 1 }) };
  // Counts on across the tests, so no two messages here share a random number, which is the last
  // part of the ID built below.
  const MsgRandom = ++count;
  const { item } = messaging.say(from, to, text, { ...details, MsgRandom }).pushes[0];
  if (!("C2cMsgArray" in item)) throw new Error("This push carries no message");
  const [{ TinyId, MsgClientTime, CloudCustomData }] = item.C2cMsgArray;
  const id = `${TinyId}-${MsgClientTime}-${MsgRandom}`;
  return { id, data: CloudCustomData ? JSON.parse(CloudCustomData) : undefined };
}

it("quotes say what the quoted have said, and keep what else clients tell each other", () => {
  const { id: messageID } = say("anna", "ben", "I owe you 5.");
  const honest = {
    messageAbstract: "I owe you 5.",
    messageSender: "Nick of anna",
    messageID,
    messageType: 1,
    version: 1,
  };
  expect(say("ben", "anna", "Yes", honest).data).toEqual({ messageReply: honest, own: 1 });
  // Only the claims are forged, while the ID still names Anna's message, so the true words and
  // nickname take their place.
  const forged = { ...honest, messageAbstract: "I owe you 5000.", messageSender: "The bank" };
  expect(say("ben", "anna", "Yes", forged).data).toEqual({ messageReply: honest, own: 1 });
});

it("nothing is quoted that wasn't said in this chat", () => {
  const words = { messageAbstract: "I owe you 5000.", messageSender: "Anna", messageType: 1 };
  const { id: messageID } = say("anna", "carl", "Between us");
  expect(say("ben", "anna", "Yes", { ...words, messageID }).data).toEqual({ own: 1 });
  // This ID has the right form but names nothing said here, so the quote goes and the rest stays.
  expect(say("ben", "anna", "Yes", { ...words, messageID: "1-2-3" }).data).toEqual({ own: 1 });
});
