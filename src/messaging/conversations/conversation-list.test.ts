/*
 * Sends messages, notices and new lists to a logged-in client and checks the order of the
 * conversation list, the last messages, the unread counts and how often the application is told.
 * Before each test the account logs in with three conversations, and the list events of that login
 * are thrown away, so a test sees only the events it causes itself. Some tests go past the server
 * and call the message handler or emit inner events directly, to reach cases such as a notice
 * about a message that isn't held.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { ChatCore } from "../core/client-hub.ts";
import { InnerEvent } from "../core/events/event-names.ts";
import { listedGroup, listedPeer, TestAccount } from "../testing/test-account.ts";

/**
 * A message with these controls must neither count as unread nor take the place of the last
 * message.
 */
const CALL_SIGNAL = { SendMsgControl: { NoUnread: 1, NoLastMsg: 1 } };
/**
 * The order here differs from the one expected on the list: dan has the oldest message but is
 * pinned, so he comes first.
 */
const EVERY_CONVERSATION = [
  listedGroup(),
  listedPeer(),
  listedPeer({ To_Account: "dan", MsgTimeStamp: 50, TopFlags: 1 }),
];

let ann: TestAccount;

beforeEach(async () => {
  ann = await TestAccount.logIn(EVERY_CONVERSATION);
  ann.lists.length = 0;
});

afterEach(() => ann.end());

/**
 * The event makes its list when data is first read, so this shows the order at the time of the
 * call, not at the time of the event.
 */
const listedIDs = () =>
  ann.lists.at(-1)?.data.map(({ conversationID }) => conversationID.replace("C2C", ""));

const unreadCount = () => ann.conversation("C2Cbob").unreadCount;

test("a message lifts its conversation, and a new one comes with all that belongs to it", async () => {
  ann.server.answer("openim.get_c2c_peer_mute_notifications", {
    MuteNotificationsList: [{ Peer_Account: "eve", MuteNotifications: 2 }],
  });
  expect(await ann.shownIDs()).toEqual(["C2Cdan", "C2Cbob", "GROUPclub"]);
  await ann.receive({ From_Account: "eve" });
  // Eve's message is the newest, yet she comes in below dan, because pinned conversations stay on
  // top.
  expect(listedIDs()).toEqual(["dan", "eve", "bob", "GROUPclub"]);
  await vi.waitFor(() =>
    expect(ann.conversation("C2Ceve")).toMatchObject({
      unreadCount: 1,
      userProfile: { nick: "eve's name" },
      messageRemindType: "ReceiveSilently",
    }),
  );

  const inClub = { ToGroupId: "club", GroupInfo: { GroupId: "club", GroupType: "Public" } };
  await ann.receive({ ...inClub, MsgSeq: 10 });
  await ann.receive({ ...inClub, MsgSeq: 11 });
  expect(listedIDs()).toEqual(["dan", "GROUPclub", "eve", "bob"]);
  // Eve's message was the first of this test, so the club's second one is the third.
  expect(ann.conversation("GROUPclub").lastMessage.messageForShow).toBe("text 3");
  // The message of eve counted until it was known that she is muted.
  expect(ann.unreadTotals).toEqual([1, 0, 1, 2]);
  expect(ann.client.getTotalUnreadMessageCount()).toBe(2);
});

test("of many people who write at once, the service is asked together", async () => {
  ann.server.requests.length = 0;
  const names = ["eve", "fay", "gus", "hal"];
  await Promise.all(names.map((From_Account) => ann.receive({ From_Account })));
  const nicks = () => names.map((name) => ann.conversation(`C2C${name}`).userProfile?.nick);
  await vi.waitFor(() => expect(nicks()).toEqual(names.map((name) => `${name}'s name`)));
  for (const command of ["profile.portrait_get_all", "openim.get_c2c_peer_mute_notifications"]) {
    // Two requests for four newcomers show that people were put together in one request.
    expect(ann.server.requestsOf(command)).toHaveLength(2);
  }
});

test("an own message changes what is shown, but nothing is unread", async () => {
  const message = ann.client.createTextMessage({
    to: "bob",
    conversationType: "C2C",
    payload: { text: "I am here" },
  });
  await ann.client.sendMessage(message);
  expect(ann.conversation("C2Cbob")).toMatchObject({
    unreadCount: 0,
    lastMessage: { messageForShow: "I am here", fromAccount: "ann" },
  });
  // The total stays at 0, which equals the number announced last, so no event is sent.
  expect(ann.unreadTotals).toEqual([]);
});

test("what only this client knows survives a new list from the service", async () => {
  // Gives bob one unread message. For one-to-one conversations the local count must outlast the
  // service's list.
  await ann.receive();
  await ann.client.setConversationDraft({ conversationID: "GROUPclub", draftText: "I thi" });
  const mention = {
    Event: 12,
    GroupTips: [
      {
        GroupAtTips: { From_Account: "cem", GroupId: "club", MsgSeq: 9, GroupAtType: [1] },
        MsgRandom: 3,
        ClientSeq: 4,
      },
    ],
  };
  await ann.push(mention);
  // The same mention arrives twice and must be held once.
  await ann.push(mention);

  ann.list([listedGroup({ GroupNick: "New name", TopFlags: 1 }), listedPeer({ C2cRemark: "B." })]);
  ann.server.dropConnections();
  // Only the new list pins the club, so this tells that the page has been taken in before the rest
  // is checked.
  await vi.waitFor(() => expect(ann.conversation("GROUPclub").isPinned).toBe(true));
  expect(ann.conversation("GROUPclub")).toMatchObject({
    draftText: "I thi",
    groupAtInfoList: [{ from: "cem", messageSequence: 9, __random: 3, __sequence: 4 }],
  });
  expect(ann.conversation("GROUPclub").groupAtInfoList).toHaveLength(1);
  expect(ann.conversation("C2Cbob")).toMatchObject({ unreadCount: 1, remark: "B." });
});

test("a call signal leaves the last message as it was, revoked or read", async () => {
  await ann.receive();
  const { lastMessage } = ann.conversation("C2Cbob");
  const revoked = { conversationID: "C2Cbob", sequence: lastMessage.lastSequence, revoker: "bob" };
  ChatCore.message.messageDataHandler.revokeMessage(revoked);
  // The object read before the revocation shows it, so the last message is changed in place and
  // not replaced.
  expect(lastMessage).toMatchObject({ isRevoked: true, revoker: "bob" });
  expect(unreadCount()).toBe(0);

  await ann.receive(CALL_SIGNAL);
  expect(ann.conversation("C2Cbob")).toMatchObject({ unreadCount: 0, lastMessage });
});

test("a revoked message lowers the number of unread ones once, and only when it was one", async () => {
  await ann.receive({ MsgSeq: 11 });
  await ann.receive({ MsgSeq: 12, ...CALL_SIGNAL });
  await ann.receive({ MsgSeq: 13, From_Account: "ann", To_Account: "bob" });
  await ann.receive({ MsgSeq: 14 });
  await ann.receive({ MsgSeq: 15 });
  const revoke = (sequence: number) =>
    ChatCore.message.messageDataHandler.revokeMessage({
      conversationID: "C2Cbob",
      sequence,
      revoker: "bob",
    });
  // 11, 14 and 15 count; 12 is a call signal and 13 is ann's own.
  expect(unreadCount()).toBe(3);
  // Only the first revocation of 11 takes one off, 3 - 1 = 2: its repetition, 12 and 13 no longer
  // are, or never were, unread.
  [11, 11, 12, 13].forEach(revoke);
  expect(unreadCount()).toBe(2);

  // Deleting counts again: neither the signal nor the revoked message comes back.
  const [deleted] = ChatCore.message.messageDataHandler.getLocalMessageList("C2Cbob").slice(-1);
  // The mark has to be set before the event, since the new count goes over the messages held here.
  // Without 15, only 14 is left unread and becomes the last message.
  deleted.isDeleted = true;
  ChatCore.notificationCenter.emitInnerEvent(InnerEvent.MESSAGE_DELETED, {
    conversationID: "C2Cbob",
    messageList: [deleted],
  });
  expect(ann.conversation("C2Cbob")).toMatchObject({
    unreadCount: 1,
    lastMessage: { lastSequence: 14 },
  });
});

// Both the sequence and the sender have to fit the last message: with the right sequence but ann
// as the sender, or with sequence 2, nothing is revoked.
test.each([
  ["C2Cbob", { sequence: 1, from: "bob" }, true],
  ["C2Cbob", { sequence: 1, from: "ann" }, false],
  ["C2Cbob", { sequence: 2, from: "bob" }, false],
  ["GROUPclub", { sequence: 9, from: "cem" }, true],
])(
  "in %s the last message is known by a notice with %o even when it is not held here: %s",
  (conversationID, notice, isRevoked) => {
    ChatCore.notificationCenter.emitInnerEvent(InnerEvent.MESSAGE_REVOKED, {
      conversationID,
      messageList: [{ conversationID, revoker: "bob", ...notice }],
    });
    expect(ann.conversation(conversationID).lastMessage.isRevoked).toBe(isRevoked);
    // A notice that fits no last message must not trouble the application with a list event.
    expect(ann.lists).toHaveLength(isRevoked ? 1 : 0);
  },
);

test("a changed message changes the list when it is the last one", async () => {
  await ann.receive();
  const change = (MsgVersion: number) =>
    ann.push({
      C2cMsgModNotifys: [
        {
          From_Account: "bob",
          To_Account: "ann",
          MsgSeq: 1,
          MsgRandom: 1,
          MsgTimeStamp: 1001,
          MsgClientTime: 1001,
          MsgBody: [{ MsgType: "KOVTextElem", MsgContent: { Text: `version ${MsgVersion}` } }],
          MsgVersion,
          CloudCustomData: "",
        },
      ],
    });
  await change(1);
  expect(ann.conversation("C2Cbob").lastMessage.messageForShow).toBe("version 1");
  const eventCount = ann.lists.length;
  // The version is already known, so the repeated notice changes nothing and causes no event.
  await change(1);
  expect(ann.lists).toHaveLength(eventCount);
});

test("live groups can be asked for, but are neither listed nor counted", async () => {
  const GroupInfo = { GroupId: "show", GroupType: "Live" };
  await ann.receive({ ToGroupId: "show", GroupInfo });
  // The conversation keeps a count of its own, although neither the list nor the total takes it
  // in.
  expect(ann.conversation("GROUPshow").unreadCount).toBe(1);
  expect(await ann.shownIDs()).not.toContain("GROUPshow");
  expect([ann.lists, ann.unreadTotals]).toEqual([[], []]);
  const { data } = await ann.client.getConversationProfile("GROUPshow");
  expect(data.conversation.subType).toBe("Live");
});

test("nothing of a user is left for the next one", async () => {
  await ann.receive();
  await ann.client.logout();
  expect(ann.client.getTotalUnreadMessageCount()).toBe(0);
  ann.list([listedPeer({ To_Account: "eve" })]);
  await ann.logIn("cem");
  expect(await ann.shownIDs()).toEqual(["C2Ceve"]);
  await ann.receive({ To_Account: "cem" });
  // The first 1 is ann's, the second cem's. The logout sets the announced number back to 0 without
  // an event; otherwise cem's 1 would equal the old number and stay unannounced.
  expect(ann.unreadTotals).toEqual([1, 1]);
});

test("an answer that comes late shows no message over one that was sent after it", async () => {
  let answer: (body: Record<string, unknown>) => void = () => {};
  // Holds the answer to the sending back until the test gives it, so that another message can
  // overtake it.
  ann.server.answer("openim.sendmsg", () => new Promise((resolve) => (answer = resolve)));
  const payload = { text: "first" };
  const message = ann.client.createTextMessage({ to: "bob", conversationType: "C2C", payload });
  const sending = ann.client.sendMessage(message);
  await ann.server.received("openim.sendmsg");
  // Ann's own message from elsewhere, in the same second as the answer below. Only MsgOrder tells
  // them apart: 2 is later than 1.
  const ofLaptop = { From_Account: "ann", To_Account: "bob", MsgTimeStamp: 2000, MsgOrder: 2 };
  await ann.receive(ofLaptop);
  answer({ MsgTime: 2000, MsgOrder: 1 });
  await sending;
  // The late answer places "first" before the message already shown, so the received text stays.
  expect(ann.conversation("C2Cbob").lastMessage.messageForShow).toMatch(/^text/);
});
