/*
 * Checks which news is kept for a client until it is back: what gives way to newer news, what
 * stays in order, and when it is too much. Before each test Anna's laptop logs in with a socket
 * that records its frames. The tests then send items to Anna, and either let the laptop come back
 * and compare what it receives, or look at the log-in, the database or the news since a position.
 */
import type { PushItem } from "#messaging/protocol";
import { beforeEach, expect, it } from "vitest";
import type { Connection, Instance } from "./log-ins.ts";
import { createTestMessaging, textElement, type TestMessaging } from "../testing/test-messaging.ts";

let messaging: TestMessaging;
let laptop: Instance;
let received: string[];
const socket: Connection = {
  // Looks up `received` at each call, so frames go to the new array after it has been replaced.
  send: (frame) => void received.push(frame.asText()),
  close: () => {},
};

beforeEach(() => {
  messaging = createTestMessaging("anna", "ben", "carl");
  const client = { userId: "anna", clientId: "laptop", platform: 1, expiresAt: 4_000_000_000 };
  laptop = messaging.logIns.create(client, socket).instance;
  received = [];
});

function send(item: PushItem): void {
  messaging.pushes.send([{ userId: "anna", item }]);
}

/** What the laptop gets when it is back. */
function comeBack(): string[] {
  // Emptied first, so that only frames sent from here on count.
  received = [];
  messaging.logIns.connect(laptop, socket);
  messaging.pushes.findKept(laptop)();
  return received;
}

/** Ben writes a message and changes it again and again, each time with as much as may be attached. */
function writeAndChange(times: number): void {
  const { answer } = messaging.say("ben", "anna", "Hello", { MsgSeq: 7, MsgRandom: 7 });
  for (let version = 0; version < times; version++) {
    const { pushes } = messaging.ask("ben", "openim.modify_c2c_msg", {
      From_Account: "ben",
      To_Account: "anna",
      MsgSeq: 7,
      MsgRandom: 7,
      MsgTime: answer.MsgTime,
      MsgVersion: version,
      MsgBody: [textElement(`Version ${version}`)],
      CloudCustomData: "x".repeat(60_000),
    });
    // `ask` hands back the pushes that a request causes, and those for Anna are passed on from
    // here.
    for (const { to, item } of pushes) if (to === "anna") send(item);
  }
}

it("keeps only the newest change of a message", () => {
  // The changes come to 18 million characters, more than twice the 8,388,608 that even a connected
  // client may leave unconfirmed. The log-in survives only because each change removes the one
  // before it.
  writeAndChange(300);
  const frames = comeBack();
  expect(frames).toHaveLength(1);
  expect(frames[0]).toMatch("Version 299");
  expect(messaging.logIns.hasExpired(laptop)).toBe(false);
});

it("keeps what changes different things, in its order, and stores once what many get", () => {
  const changeOf = (userId: string, tag: string): PushItem => ({
    ProfileDataMod: [
      { Profile_Account: userId, PushType: 1, ProfileList: [{ Tag: tag, ValueBytes: "x" }] },
    ],
  });
  // The second "ben nick" removes the first and takes a later position, so it comes last and not
  // first.
  for (const [userId, tag] of ["ben nick", "carl nick", "ben avatar", "ben nick"].map((text) =>
    text.split(" "),
  )) {
    send(changeOf(userId, tag));
  }
  expect(
    comeBack().map((frame) => /"Profile_Account":"(\w+)".*"Tag":"(\w+)"/.exec(frame)!.slice(1)),
  ).toEqual([
    ["carl", "nick"],
    ["ben", "avatar"],
    ["ben", "nick"],
  ]);

  const client = { userId: "ben", clientId: "phone", platform: 1, expiresAt: 4_000_000_000 };
  messaging.logIns.create(client, socket);
  const item = changeOf("dora", "nick");
  messaging.pushes.send(["anna", "ben"].map((userId) => ({ userId, item })));
  const count = messaging.database.prepare<{ count: number }>(
    "SELECT count(*) AS count FROM kept_items",
  );
  // Three items are left from before, and the one about Dora is stored once although two clients
  // wait for it. Without the laptop only that one remains, since Ben's phone still needs it.
  expect(count.get()).toEqual({ count: 4 });
  messaging.logIns.end(laptop);
  expect(count.get()).toEqual({ count: 1 });
});

it("tells a client that asks once more what its user has changed elsewhere since, and nothing else", () => {
  const rename = (userId: string): PushItem => ({
    ProfileDataMod: [
      { Profile_Account: userId, PushType: 1, ProfileList: [{ Tag: "nick", ValueBytes: "x" }] },
    ],
  });
  const befriend = (userId: string, friend: string): PushItem => ({
    FriendListMod: [{ From_Account: userId, FriendAdd_Account: [friend] }],
  });
  send(befriend("anna", "ben"));
  const answered = messaging.positions.newest();
  send(befriend("anna", "carl"));
  // The name "anna2" begins with "anna". As kept news is looked up by how its subject begins, a
  // search for the bare name would find this one too.
  for (const userId of ["ben", "anna2"]) send(rename(userId));
  // Concerns Anna, but it is Carl's list that changes, so it is not her own news.
  send(befriend("carl", "anna"));
  send(rename("anna"));

  const news = messaging.pushes.ownNewsSince(answered, laptop).map((frame) => frame.asText());
  expect(news).toEqual([
    expect.stringContaining('"FriendAdd_Account":["carl"]'),
    expect.stringContaining('"Profile_Account":"anna"'),
  ]);
});

it("keeps only the last time that somebody came into a group, and the last that he was taken out", () => {
  const group = { Name: "Team", Type: "Private" } as const;
  const { GroupId } = messaging.ask("ben", "group_open_http_svc.create_group", group).answer;
  const add = { GroupId, MemberList: [{ Member_Account: "anna" }] };
  const remove = { GroupId, MemberToDel_Account: ["anna"] };
  // In three rounds each kind replaces only its own earlier news, so the two from the last round
  // remain. If both shared one subject, a single one would be left.
  for (let count = 0; count < 3; count++) {
    for (const { pushes } of [
      messaging.ask("ben", "group_open_http_svc.add_group_member", add),
      messaging.ask("ben", "group_open_http_svc.delete_group_member", remove),
    ]) {
      for (const { to, item } of pushes) if (to === "anna") send(item);
    }
  }
  const kept = [7, 4].map((type) => expect.stringContaining(`"ReportType":${type}`) as string);
  expect(comeBack()).toEqual(kept);
});

it("lets a client that would miss too much log in anew", () => {
  const note = (text: string): PushItem => ({
    FriendListMod: [
      {
        From_Account: "anna",
        FriendUpInfo: [{ Friend_Account: "ben", SNS: [{ BytesTag: "note", BytesValue: text }] }],
      },
    ],
  });
  send(note("short"));
  expect(messaging.logIns.hasExpired(laptop)).toBe(false);
  // These 20 notes make 1.2 million characters, above the 1,048,576 for a client that is away,
  // though far below the eightfold share of a connected one. They have to add up for that: if each
  // replaced the last, only some 60,000 would stay.
  for (let count = 0; count < 20; count++) send(note(`${count}`.padEnd(60_000)));
  expect(messaging.logIns.hasExpired(laptop)).toBe(true);
});
