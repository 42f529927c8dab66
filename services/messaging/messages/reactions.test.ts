/*
 * Sends reaction commands as different users and checks the exact answers and pushes. Each test
 * starts with one message from Anna to Ben and one in a group of Anna, Ben and Carl; Dora belongs
 * to neither. The two helpers react to these messages, which the setup leaves in the shared
 * variables.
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
let MsgSeq: number;
let named: { From_Account: string; To_Account: string; MsgKey: string };

beforeEach(() => {
  messaging = createTestMessaging("anna", "ben", "carl", "dora");
  const { MsgTime } = messaging.say("anna", "ben", "Hi", { MsgSeq: 7, MsgRandom: 9 }).answer;
  // A one-to-one message is named by its sequence number, random number and time, joined by
  // underscores. The time is known only from the answer.
  named = { From_Account: "anna", To_Account: "ben", MsgKey: `7_9_${MsgTime}` };
  GroupId = messaging.ask("anna", "group_open_http_svc.create_group", {
    Name: "Team",
    Type: "Public",
    MemberList: [{ Member_Account: "ben" }, { Member_Account: "carl" }],
  }).answer.GroupId;
  MsgSeq = messaging.ask("anna", "group_open_http_svc.send_group_msg", {
    From_Account: "anna",
    GroupId,
    Random: 1,
    ClientSeq: 1,
    MsgClientTime: 1_700_000_000,
    MsgBody: [textElement("Hello")],
  }).answer.MsgSeq;
});

function react(userId: string, Reaction: string) {
  // The accounts stay those of the message, Anna to Ben, whoever reacts. The one who reacts is the
  // user who asks.
  const request = { ...named, Reaction, Add_Account: [userId] };
  return messaging.ask(userId, "openim_msg_ext_http_svc.reaction_add", request);
}

function reactInGroup(userId: string, Reaction = "👍") {
  const request = { GroupId, MsgSeq, Reaction, Add_Account: [userId] };
  return messaging.ask(userId, "openim_msg_ext_http_svc.group_reaction_add", request);
}

it("tells the own devices whose reaction it is, and then everybody how many there are", () => {
  const C2CMsgInfo = { TinyId: "1", MsgClientTime: 1_700_000_000, MsgRandom: 9 };
  const summary = (Count: number, ...Reaction_Account: string[]) => ({
    MsgReactionNotifyList: [
      { C2CMsgInfo, MsgReactionSummary: [{ Reaction: "👍", Count, Reaction_Account }] },
    ],
  });
  const notice = (OperateType: 1 | 2) => ({
    MsgReactionNotify: { C2CMsgInfo, Reaction: "👍", OperateType },
  });
  // The order is part of the check: Ben's own devices get the notice before the summary that
  // counts him.
  expect(react("ben", "👍").pushes).toEqual([
    { to: "ben", item: notice(1) },
    { to: "anna", item: summary(1, "ben") },
    { to: "ben", item: summary(1, "ben") },
  ]);
  // The same reaction again succeeds but changes nothing, so nobody is told.
  expect(react("ben", "👍")).toMatchObject({ answer: { ErrorCode: 0 }, pushes: [] });

  const removal = { ...named, Reaction: "👍", Del_Account: ["ben"] };
  // With Ben's reaction gone the summary still names the reaction, with a count of 0 and no users.
  expect(messaging.ask("ben", "openim_msg_ext_http_svc.reaction_del", removal).pushes).toEqual([
    { to: "ben", item: notice(2) },
    { to: "anna", item: summary(0) },
    { to: "ben", item: summary(0) },
  ]);
});

it("summarises the reactions of messages, and names all users page by page", () => {
  for (const userId of ["carl", "anna", "ben"]) reactInGroup(userId);
  reactInGroup("ben", "🎉");
  // No message has the number 99, so the answer has no entry for it. Count limits the users named
  // per reaction, not the reactions.
  const request = { GroupId, MsgSeqList: [MsgSeq, 99], Count: 2 };
  const { answer } = messaging.ask(
    "ben",
    "openim_msg_ext_http_svc.group_reaction_multi_stat",
    request,
  );
  // Users come in the order in which they reacted. Ben is third and not named among the first two,
  // yet ReactedByMe is 1 for him and Count is 3.
  expect(answer.Results).toEqual([
    {
      MsgSeq,
      ReactionList: [
        { Reaction: "👍", Count: 3, Reaction_Account: ["carl", "anna"], ReactedByMe: 1 },
        { Reaction: "🎉", Count: 1, Reaction_Account: ["ben"], ReactedByMe: 1 },
      ],
    },
  ]);

  const page = (NextSeq: number) =>
    messaging.ask("anna", "openim_msg_ext_http_svc.group_reaction_iterate", {
      GroupId,
      MsgSeq,
      Reaction: "👍",
      NextSeq,
      Count: 2,
    }).answer;
  const first = page(0);
  expect(first.Reaction_Account).toEqual(["carl", "anna"]);
  // The second page starts after Anna, the last one named on the first. It holds only Ben, and
  // NextSeq 0 says that nothing follows.
  expect(page(first.NextSeq)).toMatchObject({ Reaction_Account: ["ben"], NextSeq: 0 });
});

it("takes reactions only from those who may write there, and only so many kinds", () => {
  const codeOf = ({ answer }: { answer: { ErrorCode: number } }) => answer.ErrorCode;
  expect(codeOf(react("carl", "👍"))).toBe(ErrorCode.FOREIGN_ACCOUNT);
  expect(codeOf(reactInGroup("dora"))).toBe(ErrorCode.UNKNOWN_GROUP);
  // Fifty kinds, r0 to r49, are just allowed; the next one is refused.
  for (let kind = 0; kind < 50; kind++) expect(codeOf(react("ben", `r${kind}`))).toBe(0);
  expect(codeOf(react("ben", "one more"))).toBe(ErrorCode.REACTION_LIMIT);
  // Joining a kind that is there adds no new one. This also shows that the refused reaction left
  // nothing behind, or there would be 51 kinds now.
  expect(codeOf(react("anna", "r49"))).toBe(0);

  messaging.ask("anna", "group_open_http_svc.modify_group_member_info", {
    GroupId,
    Member_Account: "ben",
    ShutUpTime: 600,
  });
  expect(codeOf(reactInGroup("ben"))).toBe(ErrorCode.SENDER_MUTED);
  // Ben blocks Anna, and from then on she can't react in their chat either, though the message is
  // her own.
  messaging.ask("ben", "sns.black_list_add", { From_Account: "ben", To_Account: ["anna"] });
  expect(codeOf(react("anna", "👎"))).toBe(ErrorCode.BLOCKED_BY_RECEIVER);
});
