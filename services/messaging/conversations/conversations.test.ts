/*
 * Checks how one-to-one conversations look from each side: paged lists, pins, removal, clearing,
 * unread counts, read receipts and remind types. A test acts as one user through the messaging
 * harness, whose ask gives back the answer together with the pushes that the request caused, and
 * then compares what both users see. Small helpers wrap the requests that recur. The clock stands
 * still unless a test moves it, so times can be compared exactly with START.
 */
import {
  ErrorCode,
  type C2cConversationRecord,
  type ConversationListAnswer,
  type ConversationListRequest,
} from "#messaging/protocol";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import {
  createTestMessaging,
  textElement,
  type TestMessaging,
} from "../../testing/test-messaging.ts";

/**
 * In seconds, as the requests and answers here carry times; the fake clock takes milliseconds,
 * hence the factor of 1000.
 */
const START = 1_800_000_000;

let messaging: TestMessaging;
// The clock is set before the messaging exists, so that nothing in it sees the real date. Date
// alone is faked; timers run as usual.
beforeEach(() => {
  vi.useFakeTimers({ toFake: ["Date"], now: START * 1000 });
  messaging = createTestMessaging("anna", "ben", "carl");
});
afterEach(() => {
  vi.useRealTimers();
});

type Cursors = Omit<ConversationListRequest, "From_Account">;
const BEGINNING: Cursors = { TimeStamp: 0, StartIndex: 0, TopTimeStamp: 0, TopStartIndex: 0 };

/**
 * A previous answer can be passed as the cursors, since it carries the same four fields. They are
 * picked out one by one so that the rest of that answer doesn't end up in the request.
 */
function listOf(userId: string, cursors = BEGINNING): ConversationListAnswer {
  const { TimeStamp, StartIndex, TopTimeStamp, TopStartIndex } = cursors;
  return messaging.ask(userId, "recentcontact.page_get", {
    From_Account: userId,
    TimeStamp,
    StartIndex,
    TopTimeStamp,
    TopStartIndex,
  }).answer;
}

/**
 * The cast holds because no test here puts a group on a list.
 */
function peersOf(userId: string, cursors?: Cursors): string[] {
  return (listOf(userId, cursors).SessionItem as C2cConversationRecord[]).map(
    ({ To_Account }) => To_Account,
  );
}

/**
 * Peers with nothing unread are left out of the counts, so a user who has read everything gets an
 * empty list, not zeros.
 */
function unreadOf(userId: string) {
  return messaging.ask(userId, "openim.getmsg", { Cookie: "", SyncFlag: 0 }).answer
    .C2CPairUnreadCount;
}

function read(userId: string, peerId: string, time: number) {
  return messaging.ask(userId, "openim.msgreaded", {
    C2CMsgReaded: { C2CMsgReadedItem: [{ To_Account: peerId, LastedMsgTime: time }] },
  });
}

function remove(userId: string, peerId: string, ClearRamble: 0 | 1) {
  return messaging.ask(userId, "recentcontact.batch_delete", {
    From_Account: userId,
    ContactItem: [{ Type: 1, To_Account: peerId }],
    ClearRamble,
  });
}

/**
 * 1 pins and 2 takes the pin away.
 */
function pin(userId: string, peerId: string, OperationType: 1 | 2) {
  return messaging.ask(userId, "recentcontact.top", {
    From_Account: userId,
    OperationType,
    RecentContactItem: [{ Type: 1, To_Account: peerId }],
  });
}

describe("the conversation list", () => {
  it("shows both sides the last message that counts as one", () => {
    messaging.say("anna", "ben", "Hello");
    // Sent later but at the same frozen second, so the time stamp can't tell the two apart; the
    // text of LastMsg does.
    messaging.say("anna", "ben", "a call signal", { SendMsgControl: ["NoLastMsg"] });

    const shared = {
      Type: 1,
      LastC2cMsgFrom_Account: "anna",
      MsgTimeStamp: START,
      LastMsg: { MsgBody: [textElement("Hello")] },
      TopFlags: 0,
      MsgRecvOption: 0,
    };
    expect(listOf("anna")).toMatchObject({
      CompleteFlag: 1,
      SessionItem: [{ ...shared, To_Account: "ben", C2cNick: "Nick of ben" }],
    });
    expect(listOf("ben").SessionItem).toMatchObject([{ ...shared, To_Account: "anna" }]);
    expect(listOf("carl").SessionItem).toEqual([]);
  });

  it("comes in pages, and afterwards with what has changed alone", () => {
    const peers = Array.from({ length: 250 }, (_, number) => `peer-${number}`);
    // Peers need a profile first, because a conversation with an unknown user is refused.
    messaging.database.change(() => {
      for (const peer of peers) messaging.profiles.create(peer, peer);
    });
    for (const peer of peers) messaging.say("anna", peer, "Hello");

    const pages = [listOf("anna")];
    // Falls between the first page and the second, so the walk has to pick up a change made while
    // it is under way. The sizes below add up to 251 for 250 peers: this conversation comes twice.
    messaging.say("peer-7", "anna", "Hi");
    while (!pages.at(-1)!.CompleteFlag) pages.push(listOf("anna", pages.at(-1)));
    // The last one brings what changed while the others were fetched.
    expect(pages.map(({ SessionItem }) => SessionItem.length)).toEqual([100, 100, 50, 1]);

    // The cursors of the complete answer stay usable: with no change since then they bring
    // nothing, and after one new message just that conversation.
    expect(peersOf("anna", pages.at(-1))).toEqual([]);
    messaging.say("peer-8", "anna", "Hi");
    expect(peersOf("anna", pages.at(-1))).toEqual(["peer-8"]);
  });

  it("keeps pins and tells the user's other clients", () => {
    messaging.say("anna", "ben", "Hello");
    expect(pin("ben", "anna", 1).pushes).toMatchObject([
      {
        to: "ben",
        item: {
          RecentContactMod: [
            { RecentContactTopItem: { RecentContactList: [{ Type: 1, Peer_Account: "anna" }] } },
          ],
        },
      },
    ]);
    expect(listOf("ben").SessionItem).toMatchObject([{ TopFlags: 1 }]);
    // A pin belongs to one side of the chat, so Anna's list stays as it was, and the single push
    // above went to Ben.
    expect(listOf("anna").SessionItem).toMatchObject([{ TopFlags: 0 }]);
    pin("ben", "anna", 2);
    expect(listOf("ben").SessionItem).toMatchObject([{ TopFlags: 0 }]);
  });

  it("loses a deleted conversation until somebody writes again", () => {
    messaging.say("anna", "ben", "Hello");
    const { answer, pushes } = remove("ben", "anna", 0);
    expect(answer.ResultItem).toEqual([{ Type: 1, To_Account: "anna", ResultCode: 0 }]);
    expect(pushes.map(({ to }) => to)).toEqual(["ben"]);
    // Ben's list and his unread count are both empty, while Anna keeps her side.
    expect([peersOf("ben"), peersOf("anna"), unreadOf("ben")]).toEqual([[], ["ben"], []]);

    messaging.say("anna", "ben", "Hello again");
    expect(peersOf("ben")).toEqual(["anna"]);
    // 1 and not 2: counting starts after the furthest of the read, cleared and removed positions,
    // so the removed message stays out even though the conversation is back.
    expect(unreadOf("ben")).toEqual([{ From_Account: "anna", UnreadCount: 1 }]);

    remove("ben", "anna", 1);
    // The pin brings the conversation back onto the list without a new message, which shows that
    // the old text doesn't return with it.
    pin("ben", "anna", 1);
    expect(listOf("ben").SessionItem).toMatchObject([{ TopFlags: 1 }]);
    expect(listOf("ben").SessionItem[0].LastMsg).toBeUndefined();
  });

  it("keeps a cleared conversation without its text, and tells the user's other clients", () => {
    messaging.say("anna", "ben", "Hello");
    const name = { From_Account: "ben", Type: 1, To_Account: "anna" } as const;
    expect(messaging.ask("ben", "recentcontact.clear_msg", name).pushes).toMatchObject([
      { to: "ben", item: { RecentContactMod: [{ RecentContactDeleteItem: { StaysListed: 1 } }] } },
    ]);

    const [conversation] = listOf("ben").SessionItem;
    // The time stamp outlives the text, so the entry still has a time to show.
    expect(conversation).toMatchObject({ To_Account: "anna", MsgTimeStamp: START });
    expect(conversation.LastMsg).toBeUndefined();
    expect(unreadOf("ben")).toEqual([]);
    // An empty object matches any LastMsg that is there: Anna's copy is not cleared along with
    // Ben's.
    expect(listOf("anna").SessionItem).toMatchObject([{ LastMsg: {} }]);
  });

  it("answers for each deleted conversation whether it went well", () => {
    // An unknown peer gets a result code of its own in the list; the request as a whole is still
    // answered.
    expect(remove("ben", "nobody", 1).answer.ResultItem).toMatchObject([
      { To_Account: "nobody", ResultCode: ErrorCode.UNKNOWN_USER },
    ]);
  });
});

describe("reading", () => {
  it("counts what the peer wrote later, and tells the peer and the reader's other clients", () => {
    messaging.say("anna", "ben", "1");
    // Puts the second text five seconds after the first, so that reading up to START covers one
    // and not the other.
    vi.setSystemTime((START + 5) * 1000);
    messaging.say("anna", "ben", "2");
    messaging.say("ben", "anna", "own");

    const { pushes } = read("ben", "anna", START);
    expect(pushes).toMatchObject([
      {
        to: "anna",
        item: {
          C2cNotifyMsgArray: [
            {
              C2cReadedReceipt: {
                To_Account: "ben",
                UinPairReadArray: [{ LastReadTime: START }],
              },
            },
          ],
        },
      },
      {
        to: "ben",
        item: {
          C2cNotifyMsgArray: [
            {
              ReadC2cMsgNotify: {
                UinPairReadArray: [{ From_Account: "anna", LastReadTime: START }],
              },
            },
          ],
        },
      },
    ]);
    // Of three messages, "1" is read and "own" is Ben's, which doesn't count for himself; "2" is
    // left.
    expect(unreadOf("ben")).toEqual([{ From_Account: "anna", UnreadCount: 1 }]);
    // Carl has no conversation with Anna, which gives 0 in his place; the times follow the order
    // of the names asked for.
    expect(
      messaging.ask("anna", "openim.get_peer_read_time", { To_Account: ["ben", "carl"] }),
    ).toMatchObject({ answer: { ReadTime: [START, 0] } });
    // Reading up to the same point again moves nothing, so nobody is told twice.
    expect(read("ben", "anna", START).pushes).toEqual([]);
  });

  it("can be kept from the peer, then and later", () => {
    messaging.say("anna", "ben", "1");
    const C2CMsgReadedItem = [{ To_Account: "anna", LastedMsgTime: START, Receipt: 0 as const }];
    const { pushes } = messaging.ask("ben", "openim.msgreaded", {
      C2CMsgReaded: { C2CMsgReadedItem },
    });
    expect(pushes.map(({ to }) => to)).toEqual(["ben"]);
    expect(unreadOf("ben")).toEqual([]);
    // An ordinary read up to the same time must not give away afterwards what was kept back. How
    // far Ben has read and how far Anna may know of it are stored as separate positions, and hers
    // still yields 0.
    expect(read("ben", "anna", START).pushes).toEqual([]);
    expect(listOf("anna").SessionItem).toMatchObject([{ C2cPeerReadTime: 0 }]);
  });

  it("leaves what comes after it unread, though the client's clock runs ahead", () => {
    messaging.say("anna", "ben", "1");
    // An hour ahead of the service. Taken at its word, this would also cover the next text, which
    // is sent at START; the read time that Anna sees is therefore START, not START + 3600.
    read("ben", "anna", START + 3600);
    messaging.say("anna", "ben", "2");
    expect(unreadOf("ben")).toEqual([{ From_Account: "anna", UnreadCount: 1 }]);
    expect(listOf("anna").SessionItem).toMatchObject([{ C2cPeerReadTime: START }]);
  });

  it("can be done for all at once", () => {
    messaging.say("anna", "ben", "1");
    messaging.say("carl", "ben", "2");
    // The unknown group fails in its own entry and doesn't keep the one-to-one chats from being
    // marked as read.
    const { answer, pushes } = messaging.ask("ben", "openim.read_all_unread_msg", {
      C2CReadAllMsg: 1,
      GroupReadInfo: [{ GroupId: "unknown", MsgSeq: 1 }],
    });
    expect(answer).toMatchObject({
      C2CReadAllMsg: 1,
      GroupReadInfoArray: [{ GroupId: "unknown", RetCode: ErrorCode.UNKNOWN_GROUP }],
    });
    // Each peer gets a receipt, and Ben's other clients get one push for both chats together.
    expect(pushes.map(({ to }) => to)).toEqual(["anna", "carl", "ben"]);
    expect(unreadOf("ben")).toEqual([]);
  });
});

describe("remind types", () => {
  it("keep messages from a user who does not want to receive them", () => {
    const { answer } = messaging.ask("ben", "openim.set_c2c_peer_mute_notifications", {
      Peer_Account: ["anna", "nobody"],
      Mute_Notifications: 1,
    });
    // Names just the peers that failed; the setting for Anna is kept all the same.
    expect(answer.ErrorList).toEqual([
      { Peer_Account: "nobody", ErrorCode: ErrorCode.UNKNOWN_USER },
    ]);

    // The one push left goes to Anna, the sender. In the other direction both are still told,
    // since muting is Ben's side alone, and the muted conversation stays on his list.
    expect(messaging.say("anna", "ben", "Hello").pushes.map(({ to }) => to)).toEqual(["anna"]);
    expect(messaging.say("ben", "anna", "Hi").pushes.map(({ to }) => to)).toEqual(["anna", "ben"]);
    expect(listOf("ben").SessionItem).toMatchObject([{ To_Account: "anna", MsgRecvOption: 1 }]);
    const asked = { To_Account: "ben", Peer_Account: ["anna", "carl"] };
    const found = messaging.ask("ben", "openim.get_c2c_peer_mute_notifications", asked).answer;
    expect(found.MuteNotificationsList.map((one) => one.MuteNotifications)).toEqual([1, 0]);
  });

  it("let only mentions disturb when a client names none", () => {
    const request = { Peer_Account: ["anna"] };
    // Mute_Notifications is left out here, and 3 is what gets stored for it.
    messaging.ask("ben", "openim.set_c2c_peer_mute_notifications", request);
    const asked = { To_Account: "ben", ...request };
    const { answer } = messaging.ask("ben", "openim.get_c2c_peer_mute_notifications", asked);
    expect(answer.MuteNotificationsList).toMatchObject([{ MuteNotifications: 3 }]);
  });

  it("keep the hours in which nothing may disturb", () => {
    // The start is larger than the end, and the service has to keep and return the two as they
    // are, without swapping or refusing them.
    const quiet = { StartTime: 79_200, EndTime: 25_200, IsRepeated: 1, Level: 2 } as const;
    const { pushes } = messaging.ask("ben", "im_msg_db_logic.ws_set_do_not_disturb", quiet);
    expect(pushes).toEqual([{ to: "ben", item: { Event: 24, ...quiet } }]);
    expect(
      messaging.ask("ben", "im_msg_db_logic.ws_get_do_not_disturb", { To_Account: "ben" }).answer,
    ).toMatchObject(quiet);
  });
});
