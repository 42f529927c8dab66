/*
 * Asks for missed messages as a client does and checks which come back, in which pages and with
 * which unread counts. The cookie decides what is covered: without a valid one the client counts
 * as newly logged in, with one it goes on from the position in it. Sending a page's cookie back is
 * what confirms the page, so the helper that fetches up to the end also marks messages as
 * delivered. Each test starts with its own service and moves the clock by hand where the last
 * minute matters.
 */
import type { OfflineMessagesAnswer, OfflineMessagesRequest, PushItem } from "#messaging/protocol";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { createTestMessaging, textsOf, type TestMessaging } from "../../testing/test-messaging.ts";

let messaging: TestMessaging;
beforeEach(() => {
  // Only the date is faked, so that tests can step past the last minute without waiting. Timers
  // keep running as usual.
  vi.useFakeTimers({ toFake: ["Date"] });
  messaging = createTestMessaging("anna", "ben", "carl");
  // Vitest calls the returned function after each test.
  return () => vi.useRealTimers();
});

/** Asks page by page as the client does. */
function fetchAll(userId: string, cookie = "") {
  const pages: OfflineMessagesAnswer[] = [];
  // Flag 0 opens the fetch, 1 asks for the next page, and 2 in an answer says that there is none.
  for (let flag: 0 | 1 | 2 = 0; flag !== 2;) {
    const request: OfflineMessagesRequest = { Cookie: cookie, SyncFlag: flag };
    const page: OfflineMessagesAnswer = messaging.ask(userId, "openim.getmsg", request).answer;
    pages.push(page);
    cookie = page.Cookie;
    flag = page.SyncFlag;
  }
  // The list mixes two kinds of records: messages have a `MsgBody`, revocations an `EventArray`.
  const records = pages.flatMap(({ MsgList = [] }) => MsgList);
  return {
    cookie,
    pages,
    texts: textsOf(records.filter((record) => "MsgBody" in record)),
    events: records.flatMap((record): PushItem[] =>
      "EventArray" in record ? record.EventArray : [],
    ),
    unread: Object.fromEntries(
      (pages[0].C2CPairUnreadCount ?? []).map((count) => [count.From_Account, count.UnreadCount]),
    ),
  };
}

function storeUnread(senders: readonly string[], count: number): void {
  const { conversations, database } = messaging;
  // The position is made of chat and number, such as 7000003 for message 3 in chat 7, so positions
  // of different chats don't collide while `count` stays below 1000000.
  const insert = database.prepare(
    `WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ?1)
     INSERT INTO messages (position, chat, sender, receiver, sequence, random, client_time, body)
     SELECT ?2 * 1000000 + n, ?2, ?3, 'anna', n, n, n, '[{"MsgType":"KOVTextElem","MsgContent":{}}]' FROM numbers`,
  );
  database.change(() => {
    for (const sender of senders) {
      insert.run(count, conversations.withPeer("anna", sender).chat, sender);
    }
  });
}

describe("offline messages", () => {
  it("are at log-in what reached none of the user's clients, in the order of arrival", () => {
    messaging.say("ben", "anna", "1");
    messaging.say("anna", "ben", "own");
    messaging.say("carl", "anna", "2");
    messaging.say("ben", "anna", "3", { SendMsgControl: ["NoUnread"] });
    // Past the 60 seconds within which a log-in gets everything again. Otherwise "own" would be in
    // the first result and the second would not be empty.
    vi.setSystemTime(Date.now() + 61_000);

    // Ben has two messages here but counts 1, because "3" was sent without counting as unread.
    expect(fetchAll("anna")).toMatchObject({ texts: ["1", "2", "3"], unread: { ben: 1, carl: 1 } });
    // The client showed the cookie, so it has them.
    expect(fetchAll("anna")).toMatchObject({ texts: [], unread: { ben: 1, carl: 1 } });
  });

  it("are at log-in also those of the last minute, whoever has sent or got them", () => {
    messaging.say("ben", "anna", "old");
    fetchAll("anna");
    vi.setSystemTime(Date.now() + 61_000);
    messaging.say("ben", "anna", "call");
    messaging.say("anna", "ben", "no");
    // Both fetches give the same, since what is younger than a minute is repeated although it was
    // delivered, own messages included. "old" is 61 seconds old and stays away.
    expect(fetchAll("anna").texts).toEqual(["call", "no"]);
    expect(fetchAll("anna").texts).toEqual(["call", "no"]);
  });

  it("come again when the answer got lost", () => {
    messaging.say("ben", "anna", "1");
    // The cookie of this answer is not sent back, so the message in it does not count as
    // delivered.
    messaging.ask("anna", "openim.getmsg", { Cookie: "", SyncFlag: 0 });
    expect(fetchAll("anna").texts).toEqual(["1"]);
  });

  it("come though a client has confirmed a position that nothing has yet", () => {
    fetchAll("anna");
    // A page's cookie with flag 0 begins a new fetch: it starts from 1 or later and ends at the
    // newest position, whatever end the cookie names.
    fetchAll("anna", "1-9007199254740990");
    messaging.deliveries.handleConfirmed({ userId: "anna", instanceId: 1 }, 9007199254740990);
    messaging.say("ben", "anna", "1");
    // A log-in starts at the delivered position or a minute ago, whichever is earlier, so a
    // message sent just now is included.
    expect(fetchAll("anna").texts).toEqual(["1"]);
  });

  it("count the unread ones of many chats as far as lists show them", () => {
    const senders = Array.from({ length: 12 }, (_, number) => `sender-${number}`);
    messaging = createTestMessaging("anna", ...senders);
    storeUnread(senders, 500);
    const firstPage = messaging.ask("anna", "openim.getmsg", { Cookie: "", SyncFlag: 0 }).answer;
    const counts = firstPage.C2CPairUnreadCount!.map(({ UnreadCount }) => UnreadCount);
    // Of 12 chats with 500 unread messages each, 4 are counted in full and 8 only up to 100.
    expect(counts.filter((count) => count === 500)).toHaveLength(4);
    expect(counts.filter((count) => count === 100)).toHaveLength(8);
  });

  it("are after a lost connection everything since then, own messages too", () => {
    messaging.say("ben", "anna", "before");
    const { cookie } = fetchAll("anna");
    messaging.say("ben", "anna", "1");
    messaging.say("anna", "carl", "own");
    // The time lies far in the future, so everything from Ben counts as read.
    messaging.ask("anna", "openim.msgreaded", {
      C2CMsgReaded: { C2CMsgReadedItem: [{ To_Account: "ben", LastedMsgTime: 4_000_000_000 }] },
    });

    // Ben is listed with 0 because his chat has changed since the cookie. At a log-in, chats
    // without unread messages are left out.
    expect(fetchAll("anna", cookie)).toMatchObject({ texts: ["1", "own"], unread: { ben: 0 } });
  });

  it("are after a lost connection no messages that the client has confirmed", () => {
    const { cookie } = fetchAll("anna");
    messaging.say("ben", "anna", "pushed");
    const anna = { userId: "anna", instanceId: 1 };
    messaging.deliveries.handleConfirmed(anna, messaging.positions.newest());
    messaging.deliveries.handleLogIn(anna);
    messaging.say("ben", "anna", "missed");
    // The later of cookie and confirmed position is the start, which skips "pushed". It still
    // counts as unread, for confirming is not reading.
    expect(fetchAll("anna", cookie)).toMatchObject({ texts: ["missed"], unread: { ben: 2 } });
  });

  it("come in pages that end although new messages keep arriving", () => {
    for (let number = 0; number < 450; number++) messaging.say("ben", "anna", String(number));
    const { texts, pages } = fetchAll("anna");
    expect(texts).toEqual(Array.from({ length: 450 }, (_, number) => String(number)));
    // Pages of 200, 200 and 50 messages, then an empty one that ends the fetch.
    expect(pages.length).toBe(4);
    expect(pages[0].C2CPairUnreadCount).toEqual([{ From_Account: "ben", UnreadCount: 450 }]);

    vi.setSystemTime(Date.now() + 61_000);
    messaging.say("ben", "anna", "new");
    const first = messaging.ask("anna", "openim.getmsg", { Cookie: "", SyncFlag: 0 }).answer;
    messaging.say("ben", "anna", "pushed");
    // The end was fixed in the first cookie, so "pushed" lies behind it and the fetch is over.
    const second = messaging.ask("anna", "openim.getmsg", { Cookie: first.Cookie, SyncFlag: 1 });
    expect(second.answer).toMatchObject({ SyncFlag: 2, MsgList: [] });
  });

  it("go on from an interrupted page up to now, and are counted again", () => {
    for (let number = 0; number < 201; number++) messaging.say("ben", "anna", String(number));
    const { answer } = messaging.ask("anna", "openim.getmsg", { Cookie: "", SyncFlag: 0 });
    messaging.say("carl", "anna", "new");
    // The first page held "0" to "199". Starting again with its cookie goes on at "200", but up to
    // the newest position and with fresh counts.
    expect(fetchAll("anna", answer.Cookie)).toMatchObject({
      texts: ["200", "new"],
      unread: { ben: 201, carl: 1 },
    });
  });

  it("tell of messages that were revoked meanwhile, without their text", () => {
    messaging.say("ben", "anna", "secret");
    const { cookie } = fetchAll("anna");
    // Taken after the fetch, so the revocation lies behind the cookie although the message itself
    // lies before it.
    const position = messaging.positions.next();
    messaging.database
      .prepare("UPDATE messages SET revoked_position = ?, revoker = 'ben', revoke_reason = ''")
      .run(position);

    const { events, texts, unread } = fetchAll("anna", cookie);
    expect(events).toMatchObject([
      {
        C2cNotifyMsgArray: [
          {
            WithdrawC2cMsgNotify: {
              C2cWithdrawInfoArray: [
                { From_Account: "ben", RevokerInfo: { Revoker_Account: "ben" } },
              ],
            },
          },
        ],
      },
    ]);
    expect(texts).toEqual([]);
    expect(unread).toEqual({});
    // The history still has a record for the revoked message.
    const history = { Peer_Account: "ben", MaxCnt: 1, LastMsgTime: 0, MsgKey: "" };
    const { MsgList } = messaging.ask("anna", "openim.getroammsg", history).answer;
    expect(MsgList).toMatchObject([{ MsgFlagBits: 8, MsgBody: [{ MsgContent: {} }] }]);
  });

  // None fits the form of a cookie: digits are missing on one side of the dash, letters are in it,
  // or the number has more than 16 digits. Each is answered like a log-in.
  it.each(["nonsense", "1-", "-5", "1e99", "9".repeat(50)])(
    "take the cookie %j for none",
    (cookie) => {
      messaging.say("ben", "anna", "1");
      expect(fetchAll("anna", cookie).texts).toEqual(["1"]);
    },
  );
});
