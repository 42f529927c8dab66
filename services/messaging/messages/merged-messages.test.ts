/*
 * Saves a merged forward as one user and fetches it as another, to show that the key alone opens
 * it and that a made-up key is refused.
 */
import { ErrorCode, type RelayItem } from "#messaging/protocol";
import { expect, it } from "vitest";
import { createTestMessaging, textElement } from "../../testing/test-messaging.ts";

it("gives the messages of a long forward back untouched, to whoever has the key", () => {
  const messaging = createTestMessaging("anna", "ben");
  // `Extra` is no declared field; it is here to show that unknown fields survive storage.
  const MsgList = [{ From_Account: "carl", MsgBody: [textElement("Hi")], Extra: 1 } as RelayItem];
  const save = () => messaging.ask("anna", "im_long_msg.save_relay_json_msg", { MsgList }).answer;
  const fetch = (JsonMsgKey: string) =>
    messaging.ask("ben", "im_long_msg.get_relay_json_msg", { JsonMsgKey }).answer;
  const { JsonMsgKey } = save();
  expect(fetch(JsonMsgKey)).toMatchObject({ MsgList });
  // Even identical content gets a key of its own each time.
  expect(save().JsonMsgKey).not.toBe(JsonMsgKey);
  expect(fetch("guessed").ErrorCode).toBe(ErrorCode.MESSAGE_NOT_FOUND);
});
