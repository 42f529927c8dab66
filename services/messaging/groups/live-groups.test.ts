/*
 * Runs the commands of live groups directly on the messaging object, without clients or a network,
 * and checks the rules that are hard to reach from outside. Each test builds its own messaging
 * with a few users, lets anna create a group as its owner, and reads answers, error codes and
 * pushes. The first test also builds a second messaging on the same database to see what outlasts
 * a restart.
 */
import { ErrorCode, type PollAnswer } from "#messaging/protocol";
import { expect, it, vi } from "vitest";
import type { Messaging } from "../messaging.ts";
import { isKept } from "../push-kinds.ts";
import {
  createMessagingOn,
  createTestMessaging,
  textElement,
  textsOf,
} from "../../testing/test-messaging.ts";

const JOIN = "group_open_http_svc.apply_join_group";

it("live groups go on when the service is started anew, without those who were sent away", async () => {
  const { ask, database } = createTestMessaging("anna", "ben", "carl");
  const group = { Name: "Concert", Type: "AVChatRoom" } as const;
  const { GroupId } = ask("anna", "group_open_http_svc.create_group", group).answer;
  // These answers date from before the restart; their keys and start numbers are what the two come
  // back with below.
  const [ben, carl] = ["ben", "carl"].map((userId) => ask(userId, JOIN, { GroupId }).answer);
  const ban = { GroupId, Members_Account: ["carl"], Duration: 60 };
  ask("anna", "group_open_http_svc.ban_group_member", ban);

  // The new messaging shares nothing with the old one but the database, where groups and bans are
  // stored.
  const restarted = createMessagingOn(database);
  const heard: PollAnswer[] = [];
  // The answer arrives as two pieces of text that make up one JSON document only when joined.
  const poll = (userId: string, { LongPollingKey = "", StartSeq = 0 }: typeof ben) =>
    restarted.liveGroups.poll(LongPollingKey, StartSeq, { userId, instanceId: 1 }, (start, end) =>
      heard.push(JSON.parse(start + end) as PollAnswer),
    );
  // The old key brings Ben back in. Its answer names the key and the number to go on from, and the
  // second poll waits with these for the message.
  poll("ben", ben);
  await vi.waitFor(() => expect(heard).toHaveLength(1));
  const [{ Key, NextSeq }] = heard;
  poll("ben", { ...ben, LongPollingKey: Key, StartSeq: NextSeq });
  expect(say(restarted, "ben", GroupId)).toBe(ErrorCode.OK);
  await vi.waitFor(() => expect(heard).toHaveLength(2));
  // Tips may come along on the same page, so only the messages are picked out.
  const messages = heard[1].RspMsgList!.filter(({ Event }) => Event === 3);
  expect(textsOf(messages as { MsgBody: unknown }[])).toEqual(["Encore"]);

  // Coming back goes through the same check as joining, so the ban is met here, and the refusal is
  // thrown instead of answered.
  expect(() => poll("carl", carl)).toThrow(
    expect.objectContaining({ code: ErrorCode.NOT_ALLOWED }),
  );
  expect(say(restarted, "carl", GroupId)).toBe(ErrorCode.UNKNOWN_GROUP);
});

it("a listener who is muted stays so when he comes back, and only the owner decides it", async () => {
  const { ask } = createTestMessaging("anna", "ben", "carl");
  const group = { Name: "Concert", Type: "AVChatRoom" } as const;
  const { GroupId } = ask("anna", "group_open_http_svc.create_group", group).answer;
  for (const userId of ["ben", "carl"]) ask(userId, JOIN, { GroupId });
  // Ben is always the one muted; the first argument is who asks for it.
  const mute = (userId: string, ShutUpTime: number) =>
    ask(userId, "group_open_http_svc.modify_group_member_info", {
      GroupId,
      Member_Account: "ben",
      ShutUpTime,
    }).answer.ErrorCode;
  const speak = () =>
    ask("ben", "group_open_http_svc.send_group_msg", sayEncore("ben", GroupId)).answer.ErrorCode;

  expect(mute("carl", 60)).toBe(ErrorCode.NOT_ALLOWED);
  expect(speak()).toBe(ErrorCode.OK);
  expect(mute("anna", 60)).toBe(ErrorCode.OK);
  // The mute belongs to the person in the group and not to the visit, so going out and in again
  // doesn't lift it.
  ask("ben", "group_open_http_svc.quit_group", { GroupId });
  ask("ben", JOIN, { GroupId });
  expect(speak()).toBe(ErrorCode.SENDER_MUTED);
  // A time of 0 ends the mute at once.
  expect(mute("anna", 0)).toBe(ErrorCode.OK);
  expect(speak()).toBe(ErrorCode.OK);
});

it("a visit goes on for as long as one of somebody's devices is connected to it", () => {
  const { ask, commands, logIns } = createTestMessaging("anna", "ben");
  const group = { Name: "Concert", Type: "AVChatRoom" } as const;
  const { GroupId } = ask("anna", "group_open_http_svc.create_group", group).answer;
  const connection = { send: () => {}, close: () => {} };
  // Three log-ins of the same person, each connected and each in the group by itself.
  const [phone, laptop, tablet] = ["phone", "laptop", "tablet"].map((clientId) => {
    const client = { userId: "ben", clientId, platform: 1, expiresAt: 2 ** 40 };
    const { instance } = logIns.create(client, connection);
    logIns.connect(instance, connection);
    commands.run(JOIN, { GroupId }, instance);
    return instance;
  });
  // Counts people and not devices. Anna has created the group but not joined it, so Ben alone
  // makes 1.
  const countVisitors = () =>
    ask("anna", "group_open_http_svc.get_online_member_num", { GroupId }).answer.OnlineMemberNum;

  commands.run("group_open_http_svc.quit_group", { GroupId }, phone);
  expect(countVisitors()).toBe(1);
  // A closed page says no farewell.
  logIns.disconnect(tablet, connection);
  // The laptop is the last device with a connection. The tablet is still in the room but has none,
  // so its visit ends together with the laptop's and the count falls to 0.
  commands.run("group_open_http_svc.quit_group", { GroupId }, laptop);
  expect(countVisitors()).toBe(0);
});

it("takes ten marks for each visitor", () => {
  const { ask } = createTestMessaging("anna", "ben");
  const group = { Name: "Concert", Type: "AVChatRoom" } as const;
  const { GroupId } = ask("anna", "group_open_http_svc.create_group", group).answer;
  ask("ben", JOIN, { GroupId });
  // Type 1 sets marks and type 2 takes them away. The answer lists those for whom it worked.
  const mark = (CommandType: 1 | 2, first: number, count: number) =>
    ask("anna", "group_open_avchatroom_http_svc.modify_user_info", {
      GroupId,
      CommandType,
      MemberList: [
        {
          Member_Account: "ben",
          Marks: Array.from({ length: count }, (_, index) => first + index),
        },
      ],
    }).answer.MemberList;

  const succeeded = [{ Member_Account: "ben" }];
  expect(mark(1, 1000, 10)).toEqual(succeeded);
  // 1005 to 1009 are set already, so the total stays at ten. One more, 1010, would make eleven,
  // and then the whole request fails for Ben.
  expect(mark(1, 1005, 5)).toEqual(succeeded);
  expect(mark(1, 1005, 6)).toEqual([]);
  // Without 1000 there are nine, which makes room for 1010 and leaves 1001 to 1010.
  expect(mark(2, 1000, 1)).toEqual(succeeded);
  expect(mark(1, 1010, 1)).toEqual(succeeded);
  const request = { GroupId, Timestamp: 0 };
  const [ben] = ask("ben", "group_open_avchatroom_http_svc.get_members", request).answer.MemberList;
  expect(ben.Marks).toEqual(Array.from({ length: 10 }, (_, index) => 1001 + index));
});

it("tells only who is there that he is sent away, also when he is back on the line, and keeps him out", () => {
  const { ask } = createTestMessaging("anna", "ben", "carl");
  const group = { Name: "Concert", Type: "AVChatRoom" } as const;
  const { GroupId } = ask("anna", "group_open_http_svc.create_group", group).answer;
  ask("ben", JOIN, { GroupId });
  const ban = { GroupId, Members_Account: ["ben", "carl"], Duration: 60, Description: "Buy!" };
  const { pushes } = ask("anna", "group_open_http_svc.ban_group_member", ban);
  // Carl was not in the group, so no push goes to him, though his ban counts all the same. Ben's
  // is of a kind that is kept for when he is back on the line.
  expect(pushes.map(({ to, item }) => [to, isKept(item)])).toEqual([["ben", true]]);
  expect(ask("carl", JOIN, { GroupId }).answer.ErrorCode).toBe(ErrorCode.NOT_ALLOWED);
});

function say({ commands }: Messaging, userId: string, GroupId: string): number {
  const caller = { userId, instanceId: 1 };
  const request = sayEncore(userId, GroupId);
  return commands.run("group_open_http_svc.send_group_msg", request, caller).answer.ErrorCode;
}

function sayEncore(From_Account: string, GroupId: string) {
  const numbers = { Random: 1, ClientSeq: 1, MsgClientTime: 1_700_000_000 };
  return { From_Account, GroupId, ...numbers, MsgBody: [textElement("Encore")] };
}
