/*
 * Checks who learns that a message was read, and how often they are told. One test follows
 * messages between two users, from the receipt to the mark in the history; the other follows a
 * group message, with its counts and lists of names. Both send first, then confirm as a reader,
 * then ask as the sender.
 */
import { ErrorCode } from "#messaging/protocol";
import { beforeEach, expect, it } from "vitest";
import {
  createTestMessaging,
  textElement,
  type TestMessaging,
} from "../../testing/test-messaging.ts";

let messaging: TestMessaging;
/**
 * Isn't reset between tests. It keeps apart messages that share their sequence number, and here
 * also their client time.
 */
let count = 0;

beforeEach(() => {
  messaging = createTestMessaging("anna", "ben", "carl", "dora");
});

it("tells the sender once that the other has read a message", () => {
  // Answers the message in the form in which a reader confirms it, so the result can go straight
  // into a request.
  const send = (IsNeedReadReceipt: 0 | 1) => {
    const MsgRandom = ++count;
    const { MsgTime } = messaging.say("anna", "ben", "Hi", {
      MsgSeq: 7,
      MsgRandom,
      IsNeedReadReceipt,
    }).answer;
    const accounts = { From_Account: "anna", To_Account: "ben" };
    return { ...accounts, MsgSeq: 7, MsgRandom, MsgTime, MsgClientTime: 1_700_000_000 };
  };
  const wanted = send(1);
  // Both messages are confirmed, but the second was sent without asking for a receipt, so the push
  // below names only the first.
  const request = { Peer_Account: "anna", C2CMsgInfo: [wanted, send(0)] };
  const read = () => messaging.ask("ben", "openim.c2c_msg_read_receipt", request).pushes;
  expect(read()).toEqual([
    {
      to: "anna",
      item: {
        C2cMsgInfo: [{ TinyId: "1", MsgClientTime: 1_700_000_000, MsgRandom: wanted.MsgRandom }],
        PeerReadTime: expect.any(Number),
        Peer_Account: "ben",
      },
    },
  ]);
  // Confirming again changes nothing, and Anna isn't told twice.
  expect(read()).toEqual([]);

  const page = { Peer_Account: "ben", MaxCnt: 10, LastMsgTime: 0, MsgKey: "" };
  const { MsgList } = messaging.ask("anna", "openim.getroammsg", page).answer;
  // In the history too, only the message that wanted a receipt is marked as read.
  expect(MsgList.map(({ IsPeerRead }) => IsPeerRead)).toEqual([1, 0]);
});

it("counts and names the members of a group who have read a message, for its sender alone", () => {
  const { GroupId } = messaging.ask("anna", "group_open_http_svc.create_group", {
    Name: "Team",
    Type: "Public",
    MemberList: [{ Member_Account: "ben" }, { Member_Account: "carl" }],
  }).answer;
  const { MsgSeq } = messaging.ask("anna", "group_open_http_svc.send_group_msg", {
    From_Account: "anna",
    GroupId,
    Random: 1,
    ClientSeq: 1,
    MsgClientTime: 1_700_000_000,
    NeedReadReceipt: 1,
    MsgBody: [textElement("Hello")],
  }).answer;
  const request = { GroupId, MsgSeqList: [{ MsgSeq }] };
  const confirm = (userId: string) =>
    messaging.ask(userId, "group_open_http_svc.group_msg_receipt", request);

  // Anna's own confirmation doesn't count, as she is the sender.
  expect(confirm("anna").pushes).toEqual([]);
  expect(confirm("dora").answer.ErrorCode).toBe(ErrorCode.UNKNOWN_GROUP);
  // Carl has read, Ben hasn't. Anna is left out of both numbers, so they add up to 2 in a group of
  // three.
  expect(confirm("carl").pushes).toMatchObject([
    {
      to: "anna",
      item: { GroupTips: [{ MsgBody: { GroupMsgReceiptList: [{ ReadNum: 1, UnreadNum: 1 }] } }] },
    },
  ]);
  expect(confirm("carl").pushes).toEqual([]);

  const counts = (userId: string) =>
    messaging.ask(userId, "group_open_http_svc.get_group_msg_receipt", request).answer
      .GroupMsgReceiptList;
  expect(counts("anna")).toEqual([{ Code: 0, MsgSeq, ReadNum: 1, UnreadNum: 1 }]);
  // For anyone but the sender the refusal stands in the entry of the message, as if it didn't
  // exist, and not in the answer as a whole.
  expect(counts("ben")).toMatchObject([{ Code: ErrorCode.MESSAGE_NOT_FOUND }]);

  // Filter 0 asks for those who have read, 1 for those who haven't, and the names come in a
  // different list for each.
  const members = (userId: string, Filter: 0 | 1) =>
    messaging.ask(userId, "group_open_http_svc.get_group_msg_receipt_detail", {
      GroupId,
      MsgSeq,
      Filter,
    }).answer;
  expect(members("anna", 0)).toMatchObject({ IsFinish: 1, ReadList: [{ Read_Account: "carl" }] });
  expect(members("anna", 1)).toMatchObject({ UnreadList: [{ Unread_Account: "ben" }] });
  // Here the whole request is refused, even though Ben is a member of the group.
  expect(members("ben", 0).ErrorCode).toBe(ErrorCode.NOT_ALLOWED);
});
