/*
 * Checks that deleting takes messages away from one user only. The tests write messages, delete
 * some as one user and compare the histories and conversation lists that the service then gives.
 * Each test starts with a new service, so nothing carries over.
 */
import { beforeEach, expect, it } from "vitest";
import {
  createTestMessaging,
  textElement,
  textsOf,
  type TestMessaging,
} from "../../testing/test-messaging.ts";

let messaging: TestMessaging;

beforeEach(() => {
  messaging = createTestMessaging("anna", "ben");
});

function conversationsOf(userId: string) {
  const page = { TimeStamp: 0, StartIndex: 0, TopTimeStamp: 0, TopStartIndex: 0 };
  return messaging.ask(userId, "recentcontact.page_get", { From_Account: userId, ...page }).answer
    .SessionItem;
}

function lastTextOf(userId: string): string {
  return textsOf(conversationsOf(userId).map(({ LastMsg }) => LastMsg as never))[0];
}

it("takes messages between two away from one of them, and with them the last message", () => {
  messaging.say("ben", "anna", "one");
  // Fixed numbers make the key known beforehand: sequence, random number and time, joined by
  // underscores. Only the time has to come from the answer.
  const details = { MsgSeq: 50, MsgRandom: 51 };
  const { MsgTime } = messaging.say("ben", "anna", "two", details).answer;
  const request = { From_Account: "anna", To_Account: "ben", MsgKeyList: [`50_51_${MsgTime}`] };
  expect(messaging.ask("anna", "openim.delete_c2c_msg_ramble", request)).toMatchObject({
    answer: { ErrorCode: 0 },
    pushes: [
      { to: "anna", item: { RecentContactMod: [{ DeletedMessages: [{ MsgRandom: 51 }] }] } },
    ],
  });

  const history = (userId: string, Peer_Account: string) => {
    const page = { MaxCnt: 9, LastMsgTime: 0, MsgKey: "" };
    return textsOf(
      messaging.ask(userId, "openim.getroammsg", { Peer_Account, ...page }).answer.MsgList,
    );
  };
  expect(history("anna", "ben")).toEqual(["one"]);
  expect(history("ben", "anna")).toEqual(["one", "two"]);
  // Anna's list falls back to the message before, while Ben's still ends with the deleted one.
  expect([lastTextOf("anna"), lastTextOf("ben")]).toEqual(["one", "two"]);

  // The time is missing from this key. It is refused as malformed, unlike a proper key whose
  // message can't be found.
  const malformed = { ...request, MsgKeyList: ["50_51"] };
  expect(
    messaging.ask("anna", "openim.delete_c2c_msg_ramble", malformed).answer.ErrorCode,
  ).not.toBe(0);
});

it("keeps the conversation on the list when its only message is gone", () => {
  const { MsgTime } = messaging.say("ben", "anna", "one", { MsgSeq: 50, MsgRandom: 51 }).answer;
  const request = { From_Account: "anna", To_Account: "ben", MsgKeyList: [`50_51_${MsgTime}`] };
  messaging.ask("anna", "openim.delete_c2c_msg_ramble", request);
  expect(conversationsOf("anna")).toMatchObject([{ To_Account: "ben", LastMsg: undefined }]);
});

it("leaves a gap in one member's history of a group", () => {
  const { GroupId } = messaging.ask("anna", "group_open_http_svc.create_group", {
    Name: "Team",
    Type: "Private",
    MemberList: [{ Member_Account: "ben" }],
  }).answer;
  // The numbers are taken from the answers, so the test doesn't depend on where the group starts
  // to count.
  const sequences = ["one", "two", "three"].map((text, index) => {
    const fields = { GroupId, Random: index, ClientSeq: index, MsgClientTime: 1 };
    const request = { From_Account: "anna", ...fields, MsgBody: [textElement(text)] };
    return messaging.ask("anna", "group_open_http_svc.send_group_msg", request).answer.MsgSeq;
  });
  messaging.ask("ben", "group_open_http_svc.delete_group_ramble_msg_by_seq", {
    GroupId,
    Deleter_Account: "ben",
    Seqs: [String(sequences[1])],
  });

  const history = (userId: string) =>
    messaging.ask(userId, "group_open_http_svc.group_msg_get", { GroupId, ReqMsgNumber: 2 }).answer;
  // Both ask for two messages. The deleted one takes no place on Ben's page, which reaches back to
  // "one" and names the gap separately. Anna's page ends at "two".
  expect(textsOf(history("ben").RspMsgList)).toEqual(["three", "one"]);
  expect(history("ben").InvisibleMsgSeq).toEqual([sequences[1]]);
  expect(textsOf(history("anna").RspMsgList)).toEqual(["three", "two"]);
});
