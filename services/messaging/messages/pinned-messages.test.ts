/*
 * Pins, unpins and revokes messages of a group and checks both the tips that members get and the
 * list that each of them can fetch. Anna creates the group with ben in it, carl joins within one
 * test, and dora stays outside. `write` gives the sequence by which `pin` and the other requests
 * name a message.
 */
import { ErrorCode } from "#messaging/protocol";
import { beforeEach, expect, it } from "vitest";
import {
  createTestMessaging,
  textElement,
  type TestMessaging,
} from "../../testing/test-messaging.ts";

let messaging: TestMessaging;
let GroupId: string;

beforeEach(() => {
  messaging = createTestMessaging("anna", "ben", "carl", "dora");
  GroupId = messaging.ask("anna", "group_open_http_svc.create_group", {
    Name: "Team",
    Type: "Public",
    MemberList: [{ Member_Account: "ben" }],
  }).answer.GroupId;
});

/**
 * The client time is fixed, so callers pass a different number for each message to keep it from
 * looking like a repeat.
 */
function write(number: number): number {
  return messaging.ask("anna", "group_open_http_svc.send_group_msg", {
    From_Account: "anna",
    GroupId,
    Random: number,
    ClientSeq: number,
    MsgClientTime: 1_700_000_000,
    MsgBody: [textElement("Read this")],
  }).answer.MsgSeq;
}

function pin(userId: string, MsgSeq: number) {
  const request = { GroupId, MsgSeq, Pinner_Account: userId };
  return messaging.ask(userId, "group_open_http_svc.pin_message", request);
}

function pinsFor(userId: string) {
  return messaging.ask(userId, "group_open_http_svc.get_pinned_messages", { GroupId }).answer
    .PinnedMsgList;
}

it("shows all members what one of them has pinned, until somebody takes it down", () => {
  const MsgSeq = write(1);
  const { pushes } = pin("ben", MsgSeq);
  // Sorted, because the order in which members are told is no rule. Ben gets the tip too, though
  // he pinned the message himself.
  expect(pushes.map(({ to }) => to).toSorted()).toEqual(["anna", "ben"]);
  const MsgOperatorMemberExtraInfo = { UserId: "ben", NickName: "Nick of ben" };
  expect(pushes[0].item).toMatchObject({
    Event: 6,
    GroupTips: [
      {
        ToGroupId: GroupId,
        MsgBody: {
          OpType: 16,
          MsgOperatorMemberExtraInfo,
          PinnedMsg: { MsgSeq, MsgBody: [textElement("Read this")] },
        },
      },
    ],
  });
  // Pinning again changes nothing: nobody is told, and ben stays the pinner.
  expect(pin("anna", MsgSeq).pushes).toEqual([]);
  expect(pinsFor("anna")).toEqual([{ MsgSeq, Pinner_Account: "ben" }]);

  const request = { GroupId, MsgSeq, UnPinner_Account: "anna" };
  const unpinned = messaging.ask("anna", "group_open_http_svc.unpin_message", request);
  // `Random` is 1 because the message was made by `write(1)`.
  expect(unpinned.pushes[0].item).toMatchObject({
    GroupTips: [{ MsgBody: { OpType: 17, SdkGroupMessageId: { MsgSeq, Random: 1 } } }],
  });
  expect(pinsFor("anna")).toEqual([]);
});

it("takes down what is revoked, and shows nobody what he can't read", () => {
  const MsgSeq = write(1);
  pin("anna", MsgSeq);
  const newcomers = [{ Member_Account: "carl" }];
  messaging.ask("anna", "group_open_http_svc.add_group_member", { GroupId, MemberList: newcomers });
  // The pin is still there, but carl joined after the message was written and can't read it. Dora
  // is no member and gets no list at all.
  expect(pinsFor("carl")).toEqual([]);
  expect(pinsFor("dora")).toBeUndefined();
  expect(pin("dora", MsgSeq).answer.ErrorCode).toBe(ErrorCode.UNKNOWN_GROUP);

  const recalled = messaging.ask("anna", "group_open_http_svc.group_msg_recall", {
    GroupId,
    MsgSeqList: [{ MsgSeq }],
  });
  // The tip about the lost pin is the last push that the recall causes.
  expect(recalled.pushes.at(-1)!.item).toMatchObject({ GroupTips: [{ MsgBody: { OpType: 17 } }] });
  expect(pinsFor("anna")).toEqual([]);
  expect(pin("anna", MsgSeq).answer.ErrorCode).toBe(ErrorCode.MESSAGE_NOT_FOUND);
});

it("keeps the number of pinned messages within what clients fetch at once", () => {
  const codes = Array.from(
    { length: 101 },
    (_, index) => pin("anna", write(index)).answer.ErrorCode,
  );
  // The 100th pin succeeds and the 101st is refused. That 100 are left shows that the refused one
  // was taken back, since it is inserted before the count.
  expect(codes.slice(-2)).toEqual([0, ErrorCode.TOO_MANY_PINNED_MESSAGES]);
  expect(pinsFor("anna")).toHaveLength(100);
});
