/*
 * Sends two oversized messages from one client to another and checks that each is refused by
 * itself, while a short text sent at the same moment arrives and the connection stays up.
 */
import { ErrorCode } from "#messaging/protocol";
import { expect, test, vi } from "vitest";

import { enterTogether } from "../testing/test-person.ts";

const [ann, ben] = enterTogether("annika", "benjamin");

function textToBen(text: string) {
  const options = { to: ben.userID, conversationType: "C2C", payload: { text } };
  return ann.client.createTextMessage(options);
}

test("a text or a forward of more than a megabyte fails alone", async () => {
  const lost = vi.fn();
  ann.client.on("netStateChange", lost);
  // 95 texts of 11,500 characters come to 1,092,500, so the forward passes a megabyte only as a
  // whole.
  const forward = ann.client.createMergerMessage({
    to: ben.userID,
    conversationType: "C2C",
    payload: { messageList: Array.from({ length: 95 }, () => textToBen("x".repeat(11_500))) },
  });
  for (const message of [textToBen("x".repeat(1_100_000)), forward]) {
    await Promise.all([
      expect(ann.client.sendMessage(message)).rejects.toMatchObject({
        code: ErrorCode.MESSAGE_TOO_LONG,
      }),
      ann.client.sendMessage(textToBen("Hello")),
    ]);
    expect(message.status).toBe("fail");
  }
  await vi.waitFor(() => expect(ben.received).toHaveLength(2));
  expect(lost).not.toHaveBeenCalled();
});
