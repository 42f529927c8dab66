/*
 * Runs the extension commands on a one-to-one message from anna to ben, and follows the sequence
 * numbers through setting, conflicts, deleting and clearing. Each test calls `start` for a
 * messaging of its own, so counting begins at 1 every time.
 */
import { ErrorCode } from "#messaging/protocol";
import { expect, it } from "vitest";
import { createTestMessaging } from "../../testing/test-messaging.ts";

function start(SupportMessageExtension = 1) {
  const messaging = createTestMessaging("anna", "ben", "carl");
  const details = { MsgSeq: 7, MsgRandom: 9, SupportMessageExtension };
  const { MsgTime } = messaging.say("anna", "ben", "Lunch?", details).answer;
  // The key repeats the sequence 7 and the random 9 from `details`, followed by the time that the
  // server answered with.
  const named = { From_Account: "anna", To_Account: "ben", MsgKey: `7_9_${MsgTime}` };
  return {
    change: (userId: string, OperateType: 1 | 2 | 3, ...list: [string, string, number][]) =>
      messaging.ask(userId, "openim_msg_ext_http_svc.set_key_values", {
        ...named,
        OperateType,
        ExtensionList: list.map(([Key, Value, Seq]) => ({ Key, Value, Seq })),
      }),
    read: (StartSeq?: number) =>
      messaging.ask("ben", "openim_msg_ext_http_svc.get_key_values", { ...named, StartSeq }).answer,
  };
}

it("lets both attach values to a message, and nobody overwrite what he has not seen", () => {
  const { change, read } = start();
  // Neither key exists yet, so Seq 0 causes no conflict; the two take the numbers 1 and 2 in list
  // order.
  const { answer, pushes } = change("ben", 1, ["yes", "ben", 0], ["no", "", 0]);
  const first = { Key: "yes", Value: "ben", Seq: 1 };
  const second = { Key: "no", Value: "", Seq: 2 };
  expect(answer).toMatchObject({ Seq: 2, ExtensionList: [{ ErrorCode: 0, Extension: first }, {}] });
  // The one who made the change is told as well.
  expect(pushes.map(({ to }) => to)).toEqual(["anna", "ben"]);
  expect(pushes[0].item).toEqual({
    MsgExtensionNotify: {
      MsgOptType: 1,
      TinyId: "1",
      MsgLastSeq: 2,
      ExtensionC2cMsgInfo: { MsgClientTime: 1_700_000_000, MsgRandom: 9 },
      SetKVInfo: [{ MsgKeyValue: [first, second] }],
    },
  });

  // Anna still names Seq 0 while the stored value has 1, so she gets ben's value back and nobody
  // is pushed anything.
  const conflict = change("anna", 1, ["yes", "anna", 0]);
  expect(conflict).toMatchObject({
    answer: { ExtensionList: [{ ErrorCode: ErrorCode.EXTENSION_CHANGED, Extension: first }] },
    pushes: [],
  });
  // Now she names Seq 1 and succeeds. The refused attempt used up no number, so this value gets 3,
  // and reading from 3 leaves out "no" with its 2.
  change("anna", 1, ["yes", "ben, anna", 1]);
  expect(read(3).ExtensionList).toEqual([{ Key: "yes", Value: "ben, anna", Seq: 3 }]);
});

it("tells what was deleted, and counts on when all is cleared", () => {
  const { change, read } = start();
  change("ben", 1, ["a", "1", 0], ["b", "2", 0]);
  // The deletion takes a number of its own, 3, after 1 for "a" and 2 for "b".
  expect(change("ben", 2, ["a", "", 1]).pushes[0].item).toMatchObject({
    MsgExtensionNotify: { MsgOptType: 2, DeleteKVInfo: [{ MsgKeyValue: [{ Key: "a", Seq: 3 }] }] },
  });
  // The list is ordered by sequence, so the deleted "a" with 3 now follows "b" with 2, and its
  // empty value tells readers that it is gone.
  expect(read()).toMatchObject({
    LatestSeq: 3,
    ClearSeq: 0,
    ExtensionList: [{ Key: "b" }, { Key: "a", Value: "" }],
  });

  expect(change("anna", 3).pushes[0].item).toMatchObject({
    MsgExtensionNotify: { MsgOptType: 3, ClearKVInfo: [{ ClearMsgSeq: 4 }] },
  });
  expect(read()).toMatchObject({ LatestSeq: 4, ClearSeq: 4, ExtensionList: [] });
  // Clearing took 4, and the count isn't reset with it.
  expect(change("anna", 1, ["a", "3", 0]).answer.Seq).toBe(5);
});

it("keeps strangers out, and messages that were not sent for this", () => {
  const codeOf = (userId: string, support?: number) =>
    start(support).change(userId, 1, ["a", "1", 0]).answer.ErrorCode;
  expect(codeOf("carl")).toBe(ErrorCode.FOREIGN_ACCOUNT);
  expect(codeOf("ben", 0)).toBe(ErrorCode.NOT_ALLOWED);

  const { change } = start();
  const keys = (count: number, prefix: string) =>
    Array.from({ length: count }, (_, index): [string, string, number] => [
      `${prefix}${index}`,
      "x",
      0,
    ]);
  // Exactly 300 keys are still accepted; the limit strikes at the next new one.
  expect(change("ben", 1, ...keys(300, "a")).answer.ErrorCode).toBe(0);
  expect(change("ben", 1, ...keys(1, "b")).answer.ErrorCode).toBe(ErrorCode.TOO_MANY_EXTENSIONS);
});
