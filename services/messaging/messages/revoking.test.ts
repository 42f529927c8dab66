/*
 * Checks how messages are taken back, between two people and in a group, by sending commands as
 * different users and comparing answers and pushes. Each test starts with new messaging and a new
 * group that Anna creates and so owns, with Ben and Carl as plain members. The helpers write,
 * recall and read the list of conversations. Time limits are tested by moving a fake clock, which
 * is put back after each test.
 */
import { ErrorCode, type CommandRequest } from "#messaging/protocol";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import {
  createTestMessaging,
  textElement,
  type TestMessaging,
} from "../../testing/test-messaging.ts";

let messaging: TestMessaging;
let groupId: string;
/**
 * Raised for every message, so that two messages of the same sender with the same client time are
 * not taken for one that is sent again.
 */
let count = 0;

beforeEach(() => {
  // Dora has an account but is left out of the group below, which makes her the outsider of the
  // tests.
  messaging = createTestMessaging("anna", "ben", "carl", "dora");
  groupId = messaging.ask("anna", "group_open_http_svc.create_group", {
    Name: "Team",
    Type: "Public",
    MemberList: [{ Member_Account: "ben" }, { Member_Account: "carl" }],
  }).answer.GroupId;
});

// Without this the clock that one test has moved would still be ahead in the next.
afterEach(() => vi.useRealTimers());

/** Anna writes to Ben. Answers how the message is named when it is taken back. */
function write(text: string) {
  // The number is the same for each message, so the random number is what tells them apart. The
  // time comes from the answer, because a message is searched for within the second in which the
  // server took it.
  const { answer } = messaging.say("anna", "ben", text, { MsgSeq: 7, MsgRandom: ++count });
  return {
    From_Account: "anna",
    To_Account: "ben",
    MsgSeq: 7,
    MsgRandom: count,
    MsgTimeStamp: answer.MsgTime,
  };
}

/**
 * Answers the number that the group gave the message. The details come last in the request and can
 * replace any default, such as the readers.
 */
function writeToGroup(
  userId: string,
  details: Partial<CommandRequest<"group_open_http_svc.send_group_msg">> = {},
): number {
  return messaging.ask(userId, "group_open_http_svc.send_group_msg", {
    From_Account: userId,
    GroupId: groupId,
    Random: ++count,
    ClientSeq: count,
    MsgClientTime: 1_700_000_000,
    MsgBody: [textElement("Hello")],
    ...details,
  }).answer.MsgSeq;
}

/**
 * `told` has one entry per push, in the order of sending, which is why the tests sort it before
 * they compare.
 */
function recall(userId: string, MsgSeq: number) {
  const request = { GroupId: groupId, MsgSeqList: [{ MsgSeq }] };
  const { answer, pushes } = messaging.ask(userId, "group_open_http_svc.group_msg_recall", request);
  return { code: answer.ErrorCode, pushes, told: pushes.map(({ to }) => to) };
}

function lastMessageOf(userId: string, TimeStamp = 0) {
  const page = { TimeStamp, StartIndex: 0, TopTimeStamp: 0, TopStartIndex: 0 };
  return messaging.ask(userId, "recentcontact.page_get", { From_Account: userId, ...page }).answer;
}

describe("a revoked message between two", () => {
  it("is gone for the other, also when that one was away", () => {
    const named = write("Oops");
    // Taken before the message is revoked, so that the two later questions from this point on show
    // what Ben would have missed.
    const known = lastMessageOf("ben").TimeStamp;
    const { pushes } = messaging.ask("anna", "openim.msgwithdraw", { MsgInfo: named });
    const revoked = {
      From_Account: "anna",
      To_Account: "ben",
      MsgSeq: 7,
      MsgRand: count,
      RevokerInfo: { Revoker_Account: "anna" },
    };
    const item = {
      C2cNotifyMsgArray: [{ WithdrawC2cMsgNotify: { C2cWithdrawInfoArray: [revoked] } }],
    };
    // Anna is told as well, for her other devices.
    expect(pushes).toMatchObject([
      { to: "ben", item },
      { to: "anna", item },
    ]);
    // Taking the same message back again succeeds but tells nobody a second time.
    expect(messaging.ask("anna", "openim.msgwithdraw", { MsgInfo: named })).toMatchObject({
      answer: { ErrorCode: 0 },
      pushes: [],
    });

    const missed = messaging.ask("ben", "openim.getmsg", { Cookie: String(known), SyncFlag: 0 });
    expect(missed.answer).toMatchObject({
      MsgList: [{ EventArray: [item] }],
      C2CPairUnreadCount: [{ From_Account: "anna", UnreadCount: 0 }],
    });
    expect(lastMessageOf("ben", known).SessionItem).toMatchObject([
      { To_Account: "anna", LastMsgFlags: 8, LastMsg: { MsgBody: [{ MsgContent: {} }] } },
    ]);
  });

  it("was written by who revokes it, not long ago", () => {
    const named = write("Mine");
    const ask = (userId: string, MsgInfo = named) =>
      messaging.ask(userId, "openim.msgwithdraw", { MsgInfo }).answer.ErrorCode;
    // Ben names the message truthfully, and is refused because its writer is not him.
    expect(ask("ben")).toBe(ErrorCode.FOREIGN_ACCOUNT);
    // Claiming to be the writer gets Ben past the first check, but no message written by him is
    // found.
    expect(ask("ben", { ...named, From_Account: "ben", To_Account: "anna" })).toBe(
      ErrorCode.MESSAGE_NOT_FOUND,
    );
    // The limit is 2 minutes, or 120 seconds, so 125 seconds later it has safely passed.
    vi.useFakeTimers({ now: Date.now() + 125_000 });
    expect(ask("anna")).toBe(ErrorCode.REVOKE_TOO_LATE);
  });
});

describe("a revoked message of a group", () => {
  it("is taken back by its sender for a while, and by owner and admins at any time", () => {
    // The third message stays untouched until the clock has moved, so that it can be too old by
    // then.
    const [ofAnna, ofBen, old] = ["anna", "ben", "ben"].map((userId) => writeToGroup(userId));
    // Carl is a member without special rights, while to Dora the group itself is unknown.
    expect(recall("carl", ofBen).code).toBe(ErrorCode.NOT_ALLOWED);
    expect(recall("dora", ofBen).code).toBe(ErrorCode.UNKNOWN_GROUP);
    expect(recall("ben", ofAnna).code).toBe(ErrorCode.NOT_ALLOWED);
    const { told, pushes } = recall("ben", ofBen);
    expect(told.toSorted()).toEqual(["anna", "ben", "carl"]);
    expect(pushes[0].item).toMatchObject({
      Event: 5,
      GroupTips: [
        {
          GroupInfo: { From_AccountNick: "Nick of ben" },
          MsgBody: {
            GroupWithdrawInfoArray: [{ MsgSeq: ofBen, RevokerInfo: { Revoker_Account: "ben" } }],
          },
        },
      ],
    });

    const known = lastMessageOf("carl").TimeStamp;
    vi.useFakeTimers({ now: Date.now() + 125_000 });
    // The refusal leaves the message as it was. Anna can then take back the very same one, since
    // the limit does not bind the owner.
    expect(recall("ben", old).code).toBe(ErrorCode.GROUP_REVOKE_TOO_LATE);
    expect(recall("anna", old).code).toBe(0);
    expect(lastMessageOf("carl", known).SessionItem).toMatchObject([{ LastMsgFlags: 2 }]);
  });

  it("is only spoken of among those who could read it", () => {
    // Carl is a member but was not among the readers, so he must not learn that there was such a
    // message.
    const { told } = recall("anna", writeToGroup("anna", { To_Account: ["ben"] }));
    expect(told.toSorted()).toEqual(["anna", "ben"]);

    const MemberList = [{ Member_Account: "dora" }];
    messaging.ask("anna", "group_open_http_svc.add_group_member", { GroupId: groupId, MemberList });
    const tip = 2;
    // Even the owner cannot take back what the system wrote; the answer is the same as for a
    // number that does not exist.
    expect(recall("anna", tip).code).toBe(ErrorCode.MESSAGE_NOT_FOUND);
  });
});

it("keeps what is attached to a revoked message for its sender alone", () => {
  const attached = { CloudCustomData: "quoted words", InnerSdkCustomData: "quote" };
  const { MsgTime } = messaging.say("anna", "ben", "Oops", { MsgSeq: 7, ...attached }).answer;
  recall("anna", writeToGroup("anna", attached));

  // Fetches the newest message of both histories, the one-to-one message first and the group
  // message second.
  const read = (userId: string, peerId: string) => {
    const oneToOne = { Peer_Account: peerId, MaxCnt: 1, LastMsgTime: 0, MsgKey: "" };
    const inGroup = { GroupId: groupId, ReqMsgNumber: 1 };
    return [
      ...messaging.ask(userId, "openim.getroammsg", oneToOne).answer.MsgList,
      ...messaging.ask(userId, "group_open_http_svc.group_msg_get", inGroup).answer.RspMsgList,
    ];
  };
  // `say` was called without a random number of its own, so Anna reads it from her history to be
  // able to name the message.
  const [{ MsgRandom }] = read("anna", "ben");
  const named = { From_Account: "anna", To_Account: "ben", MsgSeq: 7, MsgTimeStamp: MsgTime };
  messaging.ask("anna", "openim.msgwithdraw", { MsgInfo: { ...named, MsgRandom } });

  expect(read("anna", "ben")).toMatchObject([attached, attached]);
  const nothing = { CloudCustomData: "", InnerSdkCustomData: undefined };
  expect(read("ben", "anna")).toMatchObject([nothing, nothing]);
  // The list of conversations shows last messages too, and must not give away what the histories
  // hold back.
  const lastMessages = lastMessageOf("ben").SessionItem.map(({ LastMsg }) => LastMsg);
  expect(lastMessages).toMatchObject([{ CloudCustomData: "" }, { CloudCustomData: "" }]);
});
