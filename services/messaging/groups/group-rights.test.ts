/*
 * Checks who may read and write in a group by sending commands as different users and looking at
 * the codes and pushes that come back. Before each test a fresh service is set up, and the ids of
 * its group and stream are kept in the variables below. The helpers that build requests read those
 * variables when called, so they work only inside a test or after the group is made. Two lists of
 * requests, one for writing and one for everything else that needs membership, are run through
 * answersTo for a stranger, and the first also for a muted member.
 */
import {
  ElementType,
  ErrorCode,
  type CommandName,
  type CommandRequest,
  type StreamBody,
} from "#messaging/protocol";
import { beforeEach, expect, it } from "vitest";
import {
  createTestMessaging,
  textElement,
  type TestMessaging,
} from "../../testing/test-messaging.ts";

const { SENDER_MUTED, UNKNOWN_GROUP } = ErrorCode;
const CLIENT_TIME = 1_700_000_000;

let messaging: TestMessaging;
let GroupId: string;
let StreamMsgID: string;

/** A private group of Anna, Ben and Carl, in which Ben has written two messages. Dora is not in it. */
beforeEach(() => {
  // Dora is known to the service but stays out of the member list, so what she is refused is due
  // to the group and not to her account.
  messaging = createTestMessaging("anna", "ben", "carl", "dora");
  const MemberList = [{ Member_Account: "ben" }, { Member_Account: "carl" }];
  // In a private group ordinary members may change the name. That is why Ben's attempt to rename
  // it while muted fails with SENDER_MUTED and not for lack of rights.
  const group = { Name: "Team", Type: "Private", MemberList } as const;
  ({ GroupId } = messaging.ask("anna", "group_open_http_svc.create_group", group).answer);
  // Checked at once, because the requests below refer to this message as MsgSeq 1 and would fail
  // for the wrong reason without it.
  expect(codeOf("ben", "group_open_http_svc.send_group_msg", message(1))).toBe(0);
  const stream = messaging.ask("ben", "stream_msg.send_group_stream_msg", streamMessage(2));
  ({ StreamMsgID } = stream.answer);
});

function message(Random: number): CommandRequest<"group_open_http_svc.send_group_msg"> {
  // One number serves as both Random and ClientSeq, so each message in a test needs its own: the
  // setup takes 1 and 2, the list of writing requests 3 and 4, and the last test 5.
  const numbers = { Random, ClientSeq: Random, MsgClientTime: CLIENT_TIME };
  // Asks for receipts and extensions, since the lists below request both for this message.
  const details = { NeedReadReceipt: 1, SupportMessageExtension: 1 } as const;
  return { GroupId, ...numbers, ...details, MsgBody: [textElement("Secret")] } as never;
}

function streamMessage(Random: number): CommandRequest<"stream_msg.send_group_stream_msg"> {
  // The first piece of the stream has Index 1, and nextPiece goes on from 2.
  const Chunks = [{ EventType: "data", Index: 1, Markdown: "Sec" }];
  const MsgBody = [{ MsgType: ElementType.MSG_STREAM, MsgContent: { Chunks } }];
  return { ...message(Random), MsgBody } as never;
}

function codeOf<Name extends CommandName>(
  userId: string,
  name: Name,
  request: CommandRequest<Name>,
): number {
  return messaging.ask(userId, name, request).answer.ErrorCode;
}

/** What changes something that others see. */
function writing(): [CommandName, object][] {
  // A function and not a constant, as GroupId is known only once the setup has run. MsgSeq 1 is
  // Ben's text message.
  const named = { GroupId, MsgSeq: 1 };
  const extension = { OperateType: 1, ExtensionList: [{ Key: "a", Value: "b", Seq: 0 }] };
  const attributes = { GroupId, AttrMainSeq: 0, GroupAttr: [{ key: "a", value: "b" }] };
  const counter = { GroupId, Mode: "Set", GroupCounter: [{ Key: "a", Value: 1 }] };
  const change = { ...named, MsgVersion: 0, MsgBody: [textElement("Other")] };
  return [
    ["group_open_http_svc.send_group_msg", message(3)],
    ["stream_msg.send_group_stream_msg", streamMessage(4)],
    ["openim.modify_group_msg", change],
    ["openim_msg_ext_http_svc.group_reaction_add", { ...named, Reaction: "ok" }],
    ["openim_msg_ext_http_svc.group_set_key_values", { ...named, ...extension }],
    ["group_open_http_svc.pin_message", named],
    ["group_open_http_svc.unpin_message", named],
    ["group_open_http_svc.set_group_attr", attributes],
    ["group_open_http_svc.update_group_counter", counter],
    ["group_open_http_svc.modify_group_base_info", { GroupId, Name: "Mine" }],
  ];
}

/** What is for members alone, beside that. */
function takingPart(): [CommandName, object][] {
  const named = { GroupId, MsgSeq: 1 };
  const numbers = { GroupId, MsgSeqList: [{ MsgSeq: 1 }] };
  const member = { GroupId, Member_Account: "ben" };
  const conversation = { Type: 2, ToGroupid: GroupId };
  // Meant for somebody who is refused throughout. For a member, requests such as quit_group could
  // succeed and change what the later ones meet.
  return [
    ["group_open_http_svc.group_msg_get", { GroupId, ReqMsgNumber: 10 }],
    ["group_open_http_svc.group_msg_recall", numbers],
    ["group_open_http_svc.delete_group_ramble_msg_by_seq", { GroupId, Seqs: ["1"] }],
    ["group_open_http_svc.group_msg_receipt", numbers],
    ["group_open_http_svc.get_group_msg_receipt", numbers],
    ["group_open_http_svc.get_group_msg_receipt_detail", { ...named, Filter: 0 }],
    ["group_open_http_svc.msg_read_report", { GroupId, MsgReadedSeq: 1 }],
    ["group_open_http_svc.get_pinned_messages", { GroupId }],
    ["openim_msg_ext_http_svc.group_reaction_del", { ...named, Reaction: "ok" }],
    [
      "openim_msg_ext_http_svc.group_reaction_iterate",
      { ...named, Reaction: "ok", NextSeq: 0, Count: 10 },
    ],
    ["openim_msg_ext_http_svc.group_reaction_multi_stat", { GroupId, MsgSeqList: [1], Count: 1 }],
    ["openim_msg_ext_http_svc.group_get_key_values", named],
    ["group_open_attr_http_svc.get_group_attr", { GroupId, GroupType: 0 }],
    ["group_open_http_svc.get_group_counter", { GroupId }],
    ["group_open_http_svc.get_group_member_info", { GroupId, Limit: 10, Offset: 0 }],
    [
      "group_open_http_svc.get_specified_group_member_info",
      { GroupId, Member_List_Account: ["ben"] },
    ],
    ["group_open_http_svc.get_online_member_num", { GroupId }],
    ["group_open_http_svc.add_group_member", { GroupId, MemberList: [{ Member_Account: "dora" }] }],
    ["group_open_http_svc.delete_group_member", { GroupId, MemberToDel_Account: ["ben"] }],
    ["group_open_http_svc.modify_group_member_info", { ...member, NameCard: "B" }],
    ["group_open_http_svc.change_group_owner", { GroupId, NewOwner_Account: "dora" }],
    ["group_open_http_svc.destroy_group", { GroupId }],
    ["group_open_http_svc.quit_group", { GroupId }],
    ["recentcontact.clear_msg", conversation],
    ["message_search.query", { Count: 10, KeywordList: ["Secret"], GroupID: GroupId }],
  ];
}

function answersTo(userId: string, requests: readonly [CommandName, object][]) {
  // Runs the requests one after the other on the same service. The name stays in each result, so a
  // failed comparison shows which command went wrong, as in a row of name, code and 0 pushes.
  return requests.map(([name, request]) => {
    // The list no longer ties a name to the shape of its request, hence the cast.
    const { answer, pushes } = messaging.ask(userId, name, request as never);
    return [name, answer.ErrorCode, pushes.length];
  });
}

it("strangers read and change nothing", () => {
  const requests = [...writing(), ...takingPart()];
  // Strangers get UNKNOWN_GROUP and not NOT_ALLOWED, even for commands that only an owner may use,
  // and nobody is told of the attempt.
  expect(answersTo("dora", requests)).toEqual(requests.map(([name]) => [name, UNKNOWN_GROUP, 0]));

  // A search without a group isn't refused, so only the count tells the two apart. Ben goes first
  // to show that the message can be found, and that it has outlived Dora's attempts to change,
  // recall and delete it.
  const everywhere = { Count: 10, KeywordList: ["Secret"] };
  expect(messaging.ask("ben", "message_search.query", everywhere).answer.TotalCount).toBe(1);
  expect(messaging.ask("dora", "message_search.query", everywhere).answer.TotalCount).toBe(0);
});

it("muted members write nothing, and read on", () => {
  // Long enough to last until the end of the test.
  const mute = { GroupId, Member_Account: "ben", ShutUpTime: 60 };
  messaging.ask("anna", "group_open_http_svc.modify_group_member_info", mute);
  expect(answersTo("ben", writing())).toEqual(writing().map(([name]) => [name, SENDER_MUTED, 0]));
  // The stream was begun before the mute, and still can't be continued. It stands apart from the
  // list because it needs the id of the stream.
  expect(codeOf("ben", "StreamMsg.AppendStreamHttp", nextPiece(2))).toBe(SENDER_MUTED);
  expect(codeOf("ben", "group_open_http_svc.group_msg_get", { GroupId, ReqMsgNumber: 1 })).toBe(0);
});

it("whoever is removed hears no more, and is heard no more", () => {
  const follow = { From_Account: "ben", To_Account: GroupId, StreamMsgID, AckIndex: 0 };
  // Carl has to follow the stream first, as the next step expects its pieces to reach him.
  expect(codeOf("carl", "StreamMsg.GetStreamHttp", follow)).toBe(0);
  const { pushes } = messaging.ask("ben", "StreamMsg.AppendStreamHttp", nextPiece(2));
  // Ben, who writes the piece, gets no push of it himself.
  expect(pushes.map(({ to, item }) => [to, (item as unknown as StreamBody).StreamID])).toEqual([
    ["carl", StreamMsgID],
  ]);

  const remove = "group_open_http_svc.delete_group_member";
  messaging.ask("anna", remove, { GroupId, MemberToDel_Account: ["carl"] });
  // Carl's following ends with his membership, without him having to stop it.
  expect(messaging.ask("ben", "StreamMsg.AppendStreamHttp", nextPiece(3)).pushes).toEqual([]);
  // Having begun the stream doesn't help Ben once he is out of the group.
  messaging.ask("anna", remove, { GroupId, MemberToDel_Account: ["ben"] });
  expect(codeOf("ben", "StreamMsg.AppendStreamHttp", nextPiece(4))).toBe(UNKNOWN_GROUP);
});

it("a changed message reaches those alone who could read it", () => {
  // Only Ben is addressed, so Carl is a member who never could read this message.
  const forBen = { ...message(5), To_Account: ["ben"] };
  const { MsgSeq } = messaging.ask("anna", "group_open_http_svc.send_group_msg", forBen).answer;
  const change = { GroupId, MsgVersion: 0, MsgSeq, MsgBody: [textElement("Still secret")] };
  const { pushes } = messaging.ask("anna", "openim.modify_group_msg", change);
  // Anna is told of her own change as well. Carl's absence is the point: a push to him would give
  // away the text.
  expect(pushes.map(({ to }) => to)).toEqual(["anna", "ben"]);
});

function nextPiece(Index: number): CommandRequest<"StreamMsg.AppendStreamHttp"> {
  // Together with the first piece, "Sec", this makes "Secret".
  const Chunks = [{ EventType: "data", Index, Markdown: "ret" }];
  return { From_Account: "ben", To_Account: GroupId, StreamMsgID, Chunks };
}
