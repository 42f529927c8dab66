/*
 * Sends group commands as different users and compares the answers, the pushes and what can be
 * read afterwards. Each test gets a new service and a group written straight into its database, so
 * the first message has number 1. The helpers fill in whole requests, and a test overrides only
 * the fields that it is about.
 */
import {
  ConversationKind,
  ErrorCode,
  type CommandRequest,
  type GroupHistoryRequest,
} from "#messaging/protocol";
import { beforeEach, describe, expect, it } from "vitest";
import {
  createTestMessaging,
  textElement,
  textsOf,
  type TestMessaging,
} from "../../testing/test-messaging.ts";

let messaging: TestMessaging;
/**
 * Runs on through all tests. Each message that doesn't bring its own Random gets a new one and
 * isn't taken for a repetition.
 */
let count = 0;

/** A group of Anna, its owner, Ben and Carl. Dora is not in it. */
beforeEach(() => {
  messaging = createTestMessaging("anna", "ben", "carl", "dora");
  const { database, conversations } = messaging;
  database.change(() => {
    const chat = conversations.createChat();
    database
      .prepare(
        "INSERT INTO groups (group_id, chat, type, name) VALUES ('team', ?, 'Private', 'Team')",
      )
      .run(chat);
    for (const userId of ["anna", "ben", "carl"]) {
      database
        .prepare("INSERT INTO group_members (group_id, user_id, role) VALUES ('team', ?, ?)")
        .run(userId, userId === "anna" ? "Owner" : "Member");
      // A member needs both the row above and a conversation that is tied to the group's chat.
      conversations.join(userId, ConversationKind.GROUP, "team", chat);
    }
  });
});

function say(
  userId: string,
  text: string,
  details: Partial<CommandRequest<"group_open_http_svc.send_group_msg">> = {},
) {
  // Random is raised first and ClientSeq then reads the same value, so both are equal. The test of
  // mentions relies on this when it names a notice by count. Details come last and override these
  // values.
  return messaging.ask(userId, "group_open_http_svc.send_group_msg", {
    From_Account: userId,
    GroupId: "team",
    Random: ++count,
    ClientSeq: count,
    MsgClientTime: 1_700_000_000,
    MsgBody: [textElement(text)],
    ...details,
  });
}

function history(userId: string, request: Partial<GroupHistoryRequest> = {}) {
  const { answer } = messaging.ask(userId, "group_open_http_svc.group_msg_get", {
    GroupId: "team",
    ReqMsgNumber: 3,
    ...request,
  });
  // A refusal is handed on as it is. Otherwise the texts are joined in the order of the answer,
  // newest first.
  return answer.ErrorCode ? answer : { ...answer, texts: textsOf(answer.RspMsgList).join("") };
}

function conversationOf(userId: string) {
  const page = { TimeStamp: 0, StartIndex: 0, TopTimeStamp: 0, TopStartIndex: 0 };
  return messaging.ask(userId, "recentcontact.page_get", { From_Account: userId, ...page }).answer
    .SessionItem[0];
}

describe("group messages", () => {
  it("reach every member, numbered 1, 2, 3 without reuse", () => {
    const first = say("anna", "Hello", { MsgPriority: "High" });
    expect(first.answer).toMatchObject({ ErrorCode: 0, MsgSeq: 1 });
    expect(first.pushes.map(({ to }) => to)).toEqual(["ben", "carl", "anna"]);
    expect(first.pushes[0].item).toMatchObject({
      GroupMsgArray: [
        {
          From_Account: "anna",
          ToGroupId: "team",
          MsgSeq: 1,
          MsgPriority: 1,
          MsgBody: [textElement("Hello")],
          GroupInfo: { GroupId: "team", GroupType: "Private", From_AccountNick: "Nick of anna" },
        },
      ],
    });

    const identity = { Random: 77, MsgClientTime: 1_700_000_001 };
    expect(say("ben", "Hi", identity).answer.MsgSeq).toBe(2);
    // The same Random and client time mark a repetition. It gets the number of the first message
    // again and reaches nobody a second time.
    expect(say("ben", "Hi", identity)).toMatchObject({ answer: { MsgSeq: 2 }, pushes: [] });
    // A message for those online takes no number. The answer repeats the last one, 2, and Carl's
    // next message gets 3.
    expect(say("ben", "typing", { OnlineOnlyFlag: 1 }).answer.MsgSeq).toBe(2);
    expect(say("carl", "Hey").answer.MsgSeq).toBe(3);
    expect(history("carl")).toMatchObject({ texts: "HeyHiHello", IsFinished: 2, NextReqMsgSeq: 0 });
  });

  it("come in pages, by number, and without those that were meant for others", () => {
    // The fourth message is for Ben alone but takes a number in the group like the others.
    for (const text of "123456") say("anna", text, text === "4" ? { To_Account: ["ben"] } : {});
    // Three messages from the newest down are 6, 5 and 4, so the next page starts at 3. IsFinished
    // is 1 while older ones remain and 2 when the start is reached.
    expect(history("ben")).toMatchObject({ texts: "654", NextReqMsgSeq: 3, IsFinished: 1 });
    // The message that Carl may not see takes no place on his page. He gets 6, 5 and 3, and is
    // told that 4 is left out.
    expect(history("carl")).toMatchObject({ texts: "653", InvisibleMsgSeq: [4] });
    expect(history("ben", { ReqMsgSeq: 3 })).toMatchObject({ texts: "321", IsFinished: 2 });
    // A start beyond the last number begins with the newest message.
    expect(history("ben", { ReqMsgSeq: 99 })).toMatchObject({ texts: "654" });
    // Of the numbers asked for, 4 isn't meant for Carl and 99 doesn't exist, which leaves 5 and 2.
    expect(history("carl", { ReqMsgSeqList: [2, 4, 5, 99] })).toMatchObject({ texts: "52" });
  });

  it("count as unread until they are read", () => {
    say("anna", "1");
    say("anna", "2", { SendMsgControl: ["NoUnread"] });
    say("anna", "3");
    // The second message isn't counted as unread but still takes a number. That gives two unread
    // messages, and 4 as the next number.
    expect(conversationOf("ben")).toMatchObject({
      Type: 2,
      ToAccount: "team",
      UnreadMsgCount: 2,
      GroupNextMsgSeq: 4,
      LastMsg: { MsgBody: [textElement("3")] },
    });

    const report = { GroupId: "team", MsgReadedSeq: 2 };
    const { pushes } = messaging.ask("ben", "group_open_http_svc.msg_read_report", report);
    expect(pushes).toMatchObject([
      {
        to: "ben",
        item: {
          Event: 5,
          GroupTips: [
            { MsgBody: { GroupReadInfoArray: [{ GroupId: "team", LastReadMsgSeq: 2 }] } },
          ],
        },
      },
    ]);
    // Reading up to 2 leaves only the third message.
    expect(conversationOf("ben")).toMatchObject({ UnreadMsgCount: 1 });
    say("ben", "4");
    // One's own message doesn't count as unread. Carl, who has read nothing, has 1, 3 and 4 open.
    expect(conversationOf("ben")).toMatchObject({ UnreadMsgCount: 1 });
    expect(conversationOf("carl")).toMatchObject({ UnreadMsgCount: 3 });
  });

  it("tell the mentioned in pushes of their own, until they have seen it or it is taken back", () => {
    const { pushes } = say("anna", "@Ben @all", {
      GroupAtInfo: [{ GroupAtAllFlag: 0, GroupAt_Account: "ben" }, { GroupAtAllFlag: 1 }],
    });
    const mentions = pushes.filter(({ item }) => "Event" in item);
    // Type 1 stands for being named and type 2 for a mention of everybody. Ben gets both in one
    // push, Carl only the second, and Anna, who wrote it, none.
    expect(mentions).toMatchObject([
      { to: "ben", item: { Event: 12, GroupTips: [{ GroupAtTips: { GroupAtType: [1, 2] } }] } },
      { to: "carl", item: { Event: 12, GroupTips: [{ GroupAtTips: { GroupAtType: [2] } }] } },
    ]);

    const open = () =>
      messaging.ask("ben", "openim.getmsg", { Cookie: "", SyncFlag: 0 }).answer.EventArray;
    expect(open()).toMatchObject([
      { Event: 12, GroupTips: [{ MsgBody: { MsgSeq: 1 }, ClientSeq: count }] },
    ]);
    // Ben confirms the notice by its own numbers, which equal count here, and not by the message's
    // number in the group.
    const notice = { GroupId: "team", MsgSeq: count, MsgRandom: count };
    messaging.ask("ben", "openim.deletemsg", { DelMsgList: [notice] });
    expect(open()).toEqual([]);

    const { MsgSeq } = say("anna", "@all", { GroupAtInfo: [{ GroupAtAllFlag: 1 }] }).answer;
    expect(open()).toHaveLength(1);
    const request = { GroupId: "team", MsgSeqList: [{ MsgSeq }] };
    // Ben hasn't confirmed this second notice. It goes away because the message is taken back.
    messaging.ask("anna", "group_open_http_svc.group_msg_recall", request);
    expect(open()).toEqual([]);
  });

  it("can be changed by their sender", () => {
    say("anna", "Helo");
    const change = { GroupId: "team", MsgVersion: 0, MsgSeq: 1, MsgBody: [textElement("Hello")] };
    const { answer, pushes } = messaging.ask("anna", "openim.modify_group_msg", change);
    expect(answer).toMatchObject({ MsgVersion: 1 });
    expect(pushes.map(({ to }) => to)).toEqual(["anna", "ben", "carl"]);
    // The text is replaced in place. A second message would show up here as well.
    expect(history("ben")).toMatchObject({ texts: "Hello" });
  });

  it("respect what a member wants to be reminded of", () => {
    const flag = { GroupId: "team", Member_Account: "ben", MsgFlag: "DoNotReceive" } as const;
    const { pushes } = messaging.ask("ben", "group_open_http_svc.modify_group_member_info", flag);
    expect(pushes).toMatchObject([
      { to: "ben", item: { GroupTips: [{ MsgBody: { ReportType: 20, MsgFlag: flag.MsgFlag } }] } },
    ]);
    // Ben gets no push any more, while the others are served as before.
    expect(say("anna", "Hello").pushes.map(({ to }) => to)).toEqual(["carl", "anna"]);
    expect(
      messaging.ask("ben", "group_open_http_svc.get_group_self_member_info", {
        GroupIdList: ["team"],
      }).answer.GroupInfo,
    ).toMatchObject([{ GroupId: "team", MemberList: [{ MsgFlag: "DoNotReceive" }] }]);
  });

  it("are refused from the muted, and hidden from strangers", () => {
    messaging.database.prepare("UPDATE groups SET is_muted = 1").run();
    expect(say("ben", "Hello").answer.ErrorCode).toBe(ErrorCode.SENDER_MUTED);
    // The owner can still write in a muted group.
    expect(say("anna", "Hello").answer.ErrorCode).toBe(0);

    // A stranger gets the same code as for a group that doesn't exist, so the answer doesn't
    // reveal the group.
    expect(say("dora", "Hello").answer.ErrorCode).toBe(ErrorCode.UNKNOWN_GROUP);
    expect(history("dora")).toMatchObject({ ErrorCode: ErrorCode.UNKNOWN_GROUP });
  });

  it.each([
    ["muted", "UPDATE groups SET is_muted = 1", ErrorCode.SENDER_MUTED],
    ["taken out", "", ErrorCode.UNKNOWN_GROUP],
  ])("have arrived when they are repeated by somebody who was %s since", (_case, sql, code) => {
    // Both attempts share these values, which is how the second is recognised as the same message.
    const identity = { Random: 78, MsgClientTime: 1_700_000_002 };
    const first = say("ben", "Once", identity);
    if (sql) {
      // A case with a statement changes the group directly. The empty one stands for Ben's removal
      // by Anna's command.
      messaging.database.execute(sql);
    } else {
      const removal = { GroupId: "team", MemberToDel_Account: ["ben"] };
      messaging.ask("anna", "group_open_http_svc.delete_group_member", removal);
    }
    // The repetition has to be recognised before Ben's right to write is checked. Otherwise a
    // client that missed the first answer would take a delivered message for a failed one.
    expect(say("ben", "Once", identity).answer).toEqual(first.answer);
    expect(say("ben", "Twice").answer.ErrorCode).toBe(code);
  });
});
