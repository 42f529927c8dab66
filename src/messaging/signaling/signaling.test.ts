/*
 * Drives a logged-in test account against a scripted server and checks what invitations send, and
 * what listeners hear as they are answered, cancelled or run out. Raw messages are built by
 * `record` and delivered by `receive`, what listeners hear gathers in `told`, and `sentSignals`
 * reads back what the server was sent. Each test starts with a new account and an empty `told`.
 * Tests about missed calls log out first, script the server's answers and then log in again,
 * because the log-in is what fetches them.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";

import { TestAccount } from "../testing/test-account.ts";
import { EVENT, Friend, Group, QSignaling, Signaling } from "../index.ts";
import type { CustomContent } from "../payloads.ts";

const SEND = "openim.sendmsg";
const SEND_TO_GROUP = "group_open_http_svc.send_group_msg";

let ann: TestAccount;
/** The names of the events with what tells them apart. */
let told: unknown[][];
/**
 * Grows through the whole run and isn't reset between tests, so no two records share a sequence
 * number, random number or client time.
 */
let number = 0;

beforeEach(async () => {
  ann = await TestAccount.logIn();
  ann.client.use(Signaling);
  ann.server.answer(SEND_TO_GROUP, { MsgTime: 5, MsgSeq: 8 });
  ann.server.answer("group_open_http_svc.get_group_self_member_info", {
    GroupInfo: [{ GroupId: "club", Type: "Public", ErrorCode: 0 }],
  });
  told = [];
});

// Real timers come back first, so the account doesn't have to end on a fake clock that nobody
// moves forward.
afterEach(async () => {
  vi.useRealTimers();
  await ann.end();
});

/**
 * One handler serves every event name, so `told` holds all events in the order they came. Tests
 * that want to see what waits for a listener call this late.
 */
function listen(): void {
  for (const name of Object.values(QSignaling)) {
    ann.client.addSignalingListener(name, (event) => {
      // An answer names one `invitee`, such as "bob"; a new invitation or a time-out has a list,
      // such as ["ann"]. A cancel has neither, so its last column is undefined.
      const { inviteID, data, ...more } = event.data as Record<string, unknown>;
      told.push([event.name, inviteID, data, more.invitee ?? more.inviteeList]);
    });
  }
}

/**
 * By default bob calls ann for 30 seconds. Tests replace single fields, above all `actionType`: 1
 * invites, 2 cancels, 3 accepts, 4 rejects and 5 tells of a time-out.
 */
const INVITATION = {
  businessID: 1,
  timeout: 30,
  data: "call",
  inviteID: "i",
  groupID: "",
  actionType: 1,
  inviter: "bob",
  inviteeList: ["ann"],
};

/** A signal as it travels; the sender is whom the service names. */
function record(sender: string, signal: object = {}, fields: object = {}) {
  number += 1;
  // `signal` changes the text inside the message, `fields` further down the envelope around it.
  // That lets a test make the two disagree, as when eve sends a text that names bob as the
  // inviter.
  const Data = JSON.stringify({ ...INVITATION, ...signal });
  return {
    From_Account: sender,
    To_Account: "ann",
    TinyId: `tiny-${sender}`,
    MsgSeq: number,
    MsgRandom: number,
    MsgClientTime: number,
    MsgTimeStamp: Math.floor(Date.now() / 1000),
    MsgBody: [{ MsgType: "KOVCustomElem", MsgContent: { Data } }],
    ...fields,
  };
}

/** In the chat that the signal names. */
function receive(sender: string, signal: Partial<typeof INVITATION> = {}): Promise<void> {
  // The group has to be on the envelope as well as in the text, since the client takes it from the
  // message that brought the signal.
  const { groupID } = signal;
  return ann.receive(record(sender, signal, groupID ? { ToGroupId: groupID } : {}));
}

/**
 * Counts what was asked of the server, in order, so a signal that the server refused is in the
 * list too.
 */
function sentSignals(command = SEND) {
  return ann.server.requestsOf(command).map(({ body }) => {
    const [{ MsgContent }] = body.MsgBody as { MsgContent: { Data: string } }[];
    return JSON.parse(MsgContent.Data) as typeof INVITATION;
  });
}

test("an invitation is a custom message that all clients can read", async () => {
  const { inviteID, data } = await ann.client.invite({
    userID: "bob",
    data: "call excludeFromHistoryMessage",
  });
  // The fixed 4 and the [89ab] are the bits that `createInviteID` forces: a seventh byte of 0xab
  // becomes 0x4b, and a ninth byte of 0xff becomes 0xbf.
  expect(inviteID).toMatch(/^[\da-f]{8}-[\da-f]{4}-4[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/);
  // Compared as text, so the order of the keys counts as well. The timeout of 0 and the empty
  // group are the defaults for options left out.
  expect((data.message.payload as CustomContent).data).toBe(
    `{"businessID":1,"timeout":0,"data":"call excludeFromHistoryMessage","inviteID":"${inviteID}",` +
      '"groupID":"","actionType":1,"inviter":"ann","inviteeList":["bob"]}',
  );
  // The word in the data keeps the message out of the unread number and the last message.
  // Moderation is skipped for signals with or without it.
  expect(ann.server.requestsOf(SEND)[0].body).toMatchObject({
    To_Account: "bob",
    SendMsgControl: ["NoUnread", "NoLastMsg", "NoMsgCheck"],
  });
  expect(ann.client.getSignalingInfo(data.message)).toMatchObject({ inviteID, timeout: 0 });

  // With a group, `userID` doesn't become an invitee: only the list counts, and the message goes
  // to the group.
  const inviteeList = ["bob", "cem"];
  await ann.client.invite({ userID: "club", groupID: "club", inviteeList });
  expect(sentSignals(SEND_TO_GROUP)).toMatchObject([{ groupID: "club", inviteeList }]);
});

test("the application hears how an invitation goes, and can change or withdraw it", async () => {
  listen();
  const options = { userID: "club", groupID: "club", inviteeList: ["bob", "cem", "dora"] };
  const { inviteID } = await ann.client.invite(options);
  const signal = { inviteID, inviter: "ann", groupID: "club" };
  await receive("bob", { ...signal, actionType: 3, inviteeList: ["bob"] });
  await receive("cem", { ...signal, actionType: 4, inviteeList: ["cem"] });
  // The invitation went out without data, so "call" comes from the answers' own text.
  expect(told).toEqual([
    ["qs_invitee_accepted", inviteID, "call", "bob"],
    ["qs_invitee_rejected", inviteID, "call", "cem"],
  ]);

  // A change that the service refuses must fail for the caller too. The same invitation can then
  // be changed once the service agrees.
  ann.server.answer("openim.modify_group_msg", { ErrorCode: 10007 });
  await expect(ann.client.modifyInvitation({ inviteID, data: "x" })).rejects.toThrow();
  ann.server.answer("openim.modify_group_msg", ({ body }) => ({ ...body, MsgVersion: 1 }));
  const { data } = await ann.client.modifyInvitation({ inviteID, data: "video" });
  // Bob and cem have answered, so the changed message names only dora, who is left.
  expect(ann.client.getSignalingInfo(data.message)).toMatchObject({
    data: "video",
    inviteeList: ["dora"],
  });

  await ann.client.cancel({ inviteID });
  // A cancel goes to those who haven't answered. After it the invitation is no longer known, so a
  // second cancel fails with 8010.
  expect(sentSignals(SEND_TO_GROUP).at(-1)).toMatchObject({ actionType: 2, inviteeList: ["dora"] });
  await expect(ann.client.cancel({ inviteID })).rejects.toMatchObject({ code: 8010 });
});

test("an answer counts though it comes before the news that the invitation has arrived", async () => {
  listen();
  // The acceptance is pushed from inside the answer to the send request, so it reaches the client
  // while `invite` is still waiting.
  ann.server.answer(SEND, ({ body }) => {
    const [{ MsgContent }] = body.MsgBody as { MsgContent: { Data: string } }[];
    const { inviteID } = JSON.parse(MsgContent.Data) as typeof INVITATION;
    const acceptance = { inviteID, inviter: "ann", actionType: 3, inviteeList: ["bob"] };
    ann.server.pushItem({ C2cMsgArray: [record("bob", acceptance)] });
    return {};
  });
  const { inviteID } = await ann.client.invite({ userID: "bob" });
  expect(told).toEqual([["qs_invitee_accepted", inviteID, "call", "bob"]]);
});

test("one answer is given at a time, by those who may give it", async () => {
  listen();
  await expect(ann.client.invite({ userID: "ann" })).rejects.toThrow("cannot invite yourself");
  await receive("bob");
  // Ann is invited here, so withdrawing is up to bob. The failed attempt leaves the invitation
  // open for the answers below.
  await expect(ann.client.cancel({ inviteID: "i" })).rejects.toThrow("unmatched inviter:bob");

  // Both start before either has finished. The second is turned away at once rather than queued,
  // and the first goes through.
  const answers = await Promise.allSettled([
    ann.client.reject({ inviteID: "i" }),
    ann.client.accept({ inviteID: "i" }),
  ]);
  expect(answers).toMatchObject([
    { value: { inviteID: "i" } },
    { reason: { errorMessage: "processing other signaling operations" } },
  ]);
  // The rejection has closed the invitation, so a later accept finds nothing to answer.
  await expect(ann.client.accept({ inviteID: "i" })).rejects.toMatchObject({ code: 8010 });
});

describe("nobody speaks for others", () => {
  const toGroup = { groupID: "club", inviteeList: ["ann", "cem"] };
  // In each row the sender isn't entitled to what the text says: eve sends an invitation in bob's
  // name, bob refuses for cem although he is the inviter, and cem reports a time-out for ann as
  // well as for himself.
  test.each([
    ["an invitation", "eve", { inviteID: "new" }],
    ["a cancel", "eve", { actionType: 2, inviter: "eve" }],
    ["an accept", "eve", { actionType: 3, inviteeList: ["cem"] }],
    ["an accept of one who isn't invited", "eve", { actionType: 3, inviteeList: ["eve"] }],
    ["a refusal", "bob", { actionType: 4, inviteeList: ["cem"] }],
    ["a time-out", "cem", { actionType: 5, inviteeList: ["ann", "cem"] }],
  ])("%s", async (_, sender, signal) => {
    listen();
    await receive("bob", toGroup);
    // Drops the ring of the real invitation, so that what remains could only come from the false
    // signal.
    told = [];
    await receive(sender, { ...toGroup, ...signal });
    expect(told).toEqual([]);

    // The false signal mustn't have changed the invitation either: cem can still accept it and bob
    // can still cancel it.
    await receive("cem", { ...toGroup, actionType: 3, inviteeList: ["cem"] });
    await receive("bob", { ...toGroup, actionType: 2 });
    expect(told.map(([name]) => name)).toEqual(["qs_invitee_accepted", "qs_invitation_cancelled"]);
  });
});

test("invitations wait for the first listener, as long as they are open", async () => {
  await receive("bob", { inviteID: "cancelled" });
  await receive("bob", { inviteID: "cancelled", actionType: 2 });
  // A time stamp far in the past has outlived the 30 seconds before anybody listens, so this one
  // is dropped like the cancelled one.
  await ann.receive(record("bob", { inviteID: "old" }, { MsgTimeStamp: 1_700_000_000 }));
  await receive("bob", { inviteID: "open" });
  expect(told).toEqual([]);
  listen();
  expect(told).toEqual([["newInvitationReceived", "open", "call", ["ann"]]]);
});

test("a call waits for the first listener though many before it have run out", async () => {
  for (let number = 0; number < 10; number++) await receive("bob", { inviteID: `old ${number}` });
  const later = Date.now() + 60_000;
  // The clock moves 60 seconds on before the new call is made, so the ten old ones have run out
  // and the new one, stamped with the later time, has not.
  vi.spyOn(Date, "now").mockReturnValue(later);
  await receive("bob", { inviteID: "new" });
  listen();
  expect(told).toEqual([["newInvitationReceived", "new", "call", ["ann"]]]);
});

test("a call rings though the device's clock has been put forward meanwhile", async () => {
  listen();
  // Built before the clock jumps, so by the device's clock the call is 300 seconds old with a
  // timeout of 30. It has to ring all the same.
  const message = record("bob");
  const now = Date.now();
  vi.spyOn(Date, "now").mockImplementation(() => now + 300_000);
  await ann.receive(message);
  expect(told).toEqual([["newInvitationReceived", "i", "call", ["ann"]]]);
});

test("a call that has run out while the line was away doesn't ring", async () => {
  listen();
  ann.server.dropConnections();
  // Waits for the second log-in of the connection, after the one in the set-up, so the message
  // comes over the new line.
  await ann.server.received("im_open_status.wslogin", 2);
  // Sixty seconds old against a timeout of 30: here the age is real, unlike a clock that was put
  // forward.
  const MsgTimeStamp = Math.floor(Date.now() / 1000) - 60;
  await ann.receive(record("bob", {}, { MsgTimeStamp }));
  expect(told).toEqual([]);
});

test("listening ends with the last listener", async () => {
  const name = QSignaling.NEW_INVITATION_RECEIVED;
  const [first, second] = [vi.fn(), vi.fn()];
  ann.client.addSignalingListener(name, first);
  ann.client.addSignalingListener(name, second);
  // Taking one listener away mustn't silence the other one for the same event.
  ann.client.removeSignalingListener(name, first);
  await receive("bob");
  expect([first, second].map(({ mock }) => mock.calls.length)).toEqual([0, 1]);

  ann.client.removeSignalingListener(name, second);
  await receive("bob", { inviteID: "later" });
  expect(second).toHaveBeenCalledTimes(1);
  // With no listener left, a new invitation isn't kept, so it can't be accepted by its ID.
  await expect(ann.client.accept({ inviteID: "later" })).rejects.toMatchObject({ code: 8010 });
});

test("after a log-in the missed calls ring that are still open", async () => {
  listen();
  const now = Math.floor(Date.now() / 1000);
  // Deliberately out of order, with an age on either side of the limit: 5 seconds is open, 31 is
  // over, and 100 is open because a timeout of 0 never ends.
  const MsgList = [
    record("bob", { inviteID: "second" }, { MsgTimeStamp: now }),
    record("cem", { inviteID: "first", inviter: "cem" }, { MsgTimeStamp: now - 5 }),
    record("bob", { inviteID: "expired" }, { MsgTimeStamp: now - 31 }),
    record("bob", { inviteID: "endless", timeout: 0 }, { MsgTimeStamp: now - 100 }),
    record("bob", { inviteID: "answered" }),
    record("ann", { inviteID: "answered", actionType: 4 }),
    // The user's own, which can still be taken back.
    record("ann", { inviteID: "own", inviter: "ann", inviteeList: ["bob"] }),
  ];
  await ann.client.logout();
  ann.server.answer("openim.getmsg", { SyncFlag: 2, Cookie: "1", MsgList });
  await ann.logIn();
  await vi.waitFor(() => expect(told).toHaveLength(4));
  // Rung by the time they were sent, oldest first, not in the order of the list. The answered call
  // is missing because the user's own rejection is in the list.
  expect(told.map(([, inviteID]) => inviteID)).toEqual(["endless", "first", "second", "own"]);
  await expect(ann.client.cancel({ inviteID: "own" })).resolves.toBeDefined();
});

// The last column holds the IDs that should ring. Eve's cancel ends nothing, since the call is
// bob's, and so "i" rings.
test.each([
  ["that its caller has withdrawn meanwhile", "bob", { actionType: 2 }, []],
  ["that another device has answered meanwhile", "ann", { actionType: 3 }, []],
  ["that somebody else calls over", "eve", { actionType: 2, inviter: "eve" }, ["i"]],
])("a page that logs in and then learns of a call %s", async (_, sender, end, ringing) => {
  listen();
  await ann.client.logout();
  const invitation = record("bob", {}, { MsgTimeStamp: Math.floor(Date.now() / 1000) });
  // The news of the end overtakes the list of what was missed, which holds it, too.
  const news = record(sender, end);
  // The news is pushed before the list is returned, so the client learns of the end of a call it
  // doesn't know yet.
  ann.server.answer("openim.getmsg", () => {
    ann.server.pushItem({ C2cMsgArray: [news] });
    return { SyncFlag: 2, Cookie: "1", MsgList: [invitation, news] };
  });
  await ann.logIn();
  await ann.settle();
  expect(told.map(([, inviteID]) => inviteID)).toEqual(ringing);
});

describe("whoever is blocked rings nobody", () => {
  const BLACKLIST = "sns.black_list_get";
  // The caller's name doubles as the invitation's ID, so `told` shows who got through.
  const callFrom = (inviter: string) =>
    receive(inviter, { inviter, inviteID: inviter, groupID: "club", inviteeList: ["ann", "cem"] });

  beforeEach(async () => {
    ann.client.use(Friend);
    listen();
    // Logged out again so that each test can script the blacklist before the log-in that asks for
    // it.
    await ann.client.logout();
  });

  test("from the moment on in which a page logs in, and while he does", async () => {
    let answer = () => {};
    // Holds the blacklist back until `answer` is called, which keeps the client in the time when
    // it can't know who is blocked.
    const asked = new Promise<void>((resolve) => (answer = resolve));
    ann.server.answer(BLACKLIST, async () => {
      await asked;
      return { BlackListItem: [{ To_Account: "bob" }] };
    });
    await ann.logIn();
    await callFrom("bob");
    await callFrom("eve");
    // Until the list is there nobody rings, not even eve, who isn't on it. Afterwards her call is
    // told and bob's is dropped.
    expect(told).toEqual([]);

    answer();
    await vi.waitFor(() =>
      expect(told).toEqual([["newInvitationReceived", "eve", "call", ["ann", "cem"]]]),
    );
    ann.server.answer("sns.black_list_add", { ResultItem: [{ To_Account: "eve" }] });
    await ann.client.addToBlacklist({ userIDList: ["eve"] });
    // Blocking somebody whose call is open ends that call for the application, as if it had been
    // cancelled.
    expect(told.at(-1)).toEqual(["qs_invitation_cancelled", "eve", "call", undefined]);
  });

  test("but calls aren't lost when the service doesn't say who that is", async () => {
    ann.server.answer(BLACKLIST, { ErrorCode: 30001 });
    await ann.logIn();
    await callFrom("eve");
    // The wait may last five seconds instead of the usual one, as the call is held until the
    // client gives up on the list.
    await vi.waitFor(() => expect(told).toHaveLength(1), 5000);
  });
});

test("a call to a group ends with the group", async () => {
  ann.client.use(Group);
  await ann.client.logout();
  const SelfInfo = { Role: "Owner", JoinTime: 7, MsgFlag: "ReceiveAndNotify", MsgSeq: 3 };
  const GroupIdList = [{ GroupId: "club", Type: "Public", Name: "The club", SelfInfo }];
  ann.server.answer("group_open_http_svc.get_joined_group_list", { TotalCount: 1, GroupIdList });
  ann.server.answer("group_open_http_svc.destroy_group", {});
  await ann.logIn();
  await ann.client.getGroupList();
  listen();
  await ann.client.invite({ userID: "club", groupID: "club", inviteeList: ["bob"] });
  await receive("bob", { groupID: "club" });
  // A call outside the group, which has to outlive it: no cancel for it is expected below.
  await receive("bob", { inviteID: "between two" });
  told = [];
  await ann.client.dismissGroup("club");
  // Both the user's own call and bob's are cancelled, before the loss of the group is told. The
  // first has empty data because it was sent without any.
  expect(told).toEqual([
    ["qs_invitation_cancelled", expect.any(String), "", undefined],
    ["qs_invitation_cancelled", "i", "call", undefined],
    ["qs_group_lost", undefined, undefined, undefined],
  ]);
});

describe("when nobody answers in time", () => {
  beforeEach(() => {
    // Only these are faked; other timers and promises go on for real.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
    vi.spyOn(Math, "random").mockReturnValue(0.5);
    listen();
    // Vitest runs a function returned from `beforeEach` after the test, which gives `Math.random`
    // back.
    return () => vi.restoreAllMocks();
  });

  const call = { businessID: "av_call", call_type: 2, call_id: "room" };
  const describeCall = (inviter: string, more: object = {}) =>
    JSON.stringify({ ...call, ...more, data: { cmd: "videoCall", inviter } });
  // Extra text from the caller, which the notice of a time-out must leave out.
  const more = { user_data: "whatever the caller likes" };
  const notice = { actionType: 5, timeout: 0, data: describeCall("bob") };

  test("the inviter tells it after five more seconds", async () => {
    const data = describeCall("ann", more);
    const { inviteID } = await ann.client.invite({ userID: "bob", data, timeout: 30 });
    // The invitation's 30 seconds plus five make 35,000 ms. At 34,900 only the invitation itself
    // has been sent; the next 100 bring the notice.
    await vi.advanceTimersByTimeAsync(34_900);
    expect(sentSignals()).toHaveLength(1);

    await vi.advanceTimersByTimeAsync(100);
    await vi.waitFor(() => expect(told).toHaveLength(1));
    const text = describeCall("ann");
    expect(sentSignals()[1]).toMatchObject({
      ...notice,
      data: text,
      inviteID,
      inviteeList: ["bob"],
    });
    expect(told).toEqual([["qs_invitation_timeout", inviteID, text, ["bob"]]]);
  });

  test("an invitee tells it, and hears it also when the notice can't be sent", async () => {
    ann.server.answer(SEND, { ErrorCode: 20006 });
    // The text claims another inviter than the signal does. The notice names bob, because it is
    // written anew from the signal's inviter.
    await receive("bob", { data: describeCall("somebody else", more) });
    await vi.advanceTimersByTimeAsync(31_100);
    // Two events: the ring and the time-out. The second comes although the server refused the
    // notice.
    await vi.waitFor(() => expect(told).toHaveLength(2));
    expect(sentSignals()).toMatchObject([{ ...notice, inviteID: "i", inviter: "bob" }]);
    expect(told.at(-1)).toEqual(["qs_invitation_timeout", "i", notice.data, ["ann"]]);
    await expect(ann.client.accept({ inviteID: "i" })).rejects.toMatchObject({ code: 8010 });
  });

  test("a crowd that invites together gets few answers", async () => {
    const inviters = Array.from({ length: 30 }, (_, number) => `stranger ${number}`);
    const C2cMsgArray = inviters.map((inviter) => record(inviter, { inviter, inviteID: inviter }));
    await ann.push({ C2cMsgArray });
    await vi.advanceTimersByTimeAsync(31_100);
    // Thirty rings and thirty time-outs are told, yet only 20 notices go out, so the limit is on
    // sending and not on what the application hears.
    await vi.waitFor(() => expect(told).toHaveLength(60));
    expect(sentSignals()).toHaveLength(20);
  });

  test("an invitee without a network leaves it to the inviter", async () => {
    await receive("bob");
    const handleLoss = vi.fn();
    ann.client.on(EVENT.NET_STATE_CHANGE, handleLoss);
    // Refusing comes before dropping, or the client could connect again at once.
    ann.server.refuseConnections(true);
    ann.server.dropConnections();
    await vi.waitFor(() => expect(handleLoss).toHaveBeenCalled());
    await vi.advanceTimersByTimeAsync(31_100);
    await vi.waitFor(() => expect(told).toHaveLength(2));
    ann.server.refuseConnections(false);
    await vi.advanceTimersByTimeAsync(5000);
    await ann.settle();
    // The time-out was told to the application, but no notice is sent late once the network is
    // back.
    expect(sentSignals()).toEqual([]);
  });

  test("nobody tells it who has accepted, or has invited from another device", async () => {
    const signal = { groupID: "club", inviteeList: ["ann", "cem"] };
    await receive("bob", signal);
    await ann.client.accept({ inviteID: "i" });
    // Sent by ann but not from this page, so this page doesn't report its time-out.
    await receive("ann", { inviteID: "own", inviter: "ann", inviteeList: ["bob"] });
    await vi.advanceTimersByTimeAsync(40_000);
    await ann.settle();
    // Forty seconds are past both the invitee's 30 and the inviter's 35, and the acceptance is all
    // that was sent.
    expect([...sentSignals(), ...sentSignals(SEND_TO_GROUP)]).toMatchObject([{ actionType: 3 }]);

    // Ann's acceptance doesn't close the invitation for cem, so bob's notice about him is still
    // heard.
    await receive("bob", { ...signal, ...notice, inviteeList: ["cem"] });
    expect(told.at(-1)).toEqual(["qs_invitation_timeout", "i", notice.data, ["cem"]]);
  });
});
