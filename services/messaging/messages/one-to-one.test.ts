/*
 * Checks sending and changing messages between two users against a messaging service that is made
 * anew for each test. Requests go in through `say` and `ask`, which hand back the answer and the
 * pushes it caused; what was stored is then read through `historyOf` from either side. Refusals
 * are checked by their code, and the table of refused sends also checks that nothing was pushed
 * and no chat was begun. The tests of changes work on the newest message between anna and ben.
 */
import { AllowType, ErrorCode, type C2cMessageRecord, type PushItem } from "#messaging/protocol";
import { beforeEach, describe, expect, it } from "vitest";
import {
  createTestMessaging,
  textElement,
  textsOf,
  type TestMessaging,
} from "../../testing/test-messaging.ts";

/** Clients would take the group for dismissed. */
const SYSTEM_NOTICE = { MsgType: "KOVGroupSystemNoticeElem", MsgContent: {}, ReportType: 5 };

/** It would stand on Ben's side. */
const MADE_UP_CALL = callLine(4, "ben");

/**
 * Hoisted, so the constant above can already call it. The call's details are JSON within a string,
 * and `inviteID` is fixed, so the lines made here belong to one call and differ only in action and
 * inviter.
 */
function callLine(actionType: number, inviter: string) {
  const Data = JSON.stringify({ businessID: 1, inviteID: "1", actionType, inviter });
  return { MsgType: "KOVCustomElem", MsgContent: { Data } };
}

let messaging: TestMessaging;
beforeEach(() => {
  messaging = createTestMessaging("anna", "ben", "carl");
});

/**
 * Reads the chat as `userId` sees it, oldest message first. At most 20 messages come back, so a
 * test that writes more would not see them all.
 */
function historyOf(userId: string, peerId: string): C2cMessageRecord[] {
  return messaging.ask(userId, "openim.getroammsg", {
    Peer_Account: peerId,
    MaxCnt: 20,
    LastMsgTime: 0,
    MsgKey: "",
  }).answer.MsgList;
}

/**
 * Narrows the union of pushes. Throwing gives a clearer failure than reading a field of undefined
 * when another kind of push arrives.
 */
function recordIn(item: PushItem): C2cMessageRecord {
  if (!("C2cMsgArray" in item)) throw new Error("This push carries no message");
  return item.C2cMsgArray[0];
}

describe("sending", () => {
  it("stores the message as both sides see it, and tells them", () => {
    const { answer, pushes } = messaging.say("anna", "ben", "Hello", {
      MsgSeq: 7,
      MsgRandom: 4_000_000_000,
      CloudCustomData: "data",
      InnerSdkCustomData: "quote",
      SendMsgControl: ["NoUnread"],
      IsNeedReadReceipt: 1,
    });

    // `MsgClientTime` is not among the details above, so it comes from the defaults of `say`. The
    // random number is above 2,147,483,647, the most that a signed 32-bit integer holds, so it
    // would come back changed if it were cut to that size on its way.
    const record = {
      From_Account: "anna",
      To_Account: "ben",
      From_AccountNick: "Nick of anna",
      From_AccountHeadurl: "",
      TinyId: messaging.profiles.briefOf("anna")?.tinyId,
      MsgSeq: 7,
      MsgRandom: 4_000_000_000,
      MsgClientTime: 1_700_000_000,
      MsgTimeStamp: answer.MsgTime,
      MsgVersion: 0,
      MsgBody: [textElement("Hello")],
      CloudCustomData: "data",
      InnerSdkCustomData: "quote",
      SendMsgControl: { NoUnread: 1 },
      IsNeedReadReceipt: 1,
    };
    expect(answer).toMatchObject({ ErrorCode: 0, MsgSeq: 7 });
    // The order matters for the two lines below: the receiver is told first, then the sender's
    // other devices.
    expect(pushes.map(({ to }) => to)).toEqual(["ben", "anna"]);
    expect(recordIn(pushes[0].item)).toMatchObject(record);
    // The sender's own copy names the peer as `From_Account` and is marked by `IsSyncMsg`. Only
    // the push is turned round: the history below names anna as the sender on both sides.
    expect(recordIn(pushes[1].item)).toMatchObject({
      ...record,
      From_Account: "ben",
      To_Account: "anna",
      IsSyncMsg: 1,
    });
    expect(historyOf("anna", "ben")).toMatchObject([record]);
    expect(historyOf("ben", "anna")).toMatchObject([record]);
    expect(historyOf("carl", "anna")).toEqual([]);
  });

  it("takes effect once when it is repeated", () => {
    // Random number and client time, together with chat and receiver, tell whether a message is a
    // repeat. `MsgSeq` plays no part in that.
    const identity = { MsgRandom: 5, MsgClientTime: 1_700_000_005 };
    const first = messaging.say("anna", "ben", "Once", identity);
    const again = messaging.say("anna", "ben", "Once", identity);

    // The time comes from the stored message, not from the moment of the second request.
    expect(again.answer.MsgTime).toBe(first.answer.MsgTime);
    expect(again.pushes).toEqual([]);
    expect(textsOf(historyOf("ben", "anna"))).toEqual(["Once"]);

    // The same numbers from others, or to others, are other messages.
    messaging.say("ben", "anna", "Also five", identity);
    messaging.say("anna", "carl", "For Carl", identity);
    expect(textsOf(historyOf("ben", "anna"))).toEqual(["Once", "Also five"]);
    expect(textsOf(historyOf("carl", "anna"))).toEqual(["For Carl"]);
  });

  it("has arrived when it is repeated, though its receiver has blocked the sender since", () => {
    const identity = { MsgRandom: 6, MsgClientTime: 1_700_000_006 };
    const first = messaging.say("anna", "ben", "Once", identity);
    messaging.ask("ben", "sns.black_list_add", { From_Account: "ben", To_Account: ["anna"] });
    // The block refuses the repeat at first, but then the stored message is found and answered.
    // The whole answer must be equal, including the order within the second.
    expect(messaging.say("anna", "ben", "Once", identity).answer).toEqual(first.answer);
    // A message that is not in the chat yet has nothing to fall back on, so here the refusal
    // stands.
    expect(messaging.say("anna", "ben", "Twice").answer.ErrorCode).toBe(
      ErrorCode.BLOCKED_BY_RECEIVER,
    );
    expect(textsOf(historyOf("ben", "anna"))).toEqual(["Once"]);
  });

  it("delivers what is only for now and leaves no trace of it", () => {
    const { answer, pushes } = messaging.say("anna", "ben", "typing", { MsgLifeTime: 0 });
    expect(answer.ErrorCode).toBe(0);
    // Matching an array also checks its length: ben gets the one push, and anna's other devices
    // get none.
    expect(pushes).toMatchObject([{ to: "ben", item: { C2cMsgArray: [{ MsgLifeTime: 0 }] } }]);
    expect(historyOf("ben", "anna")).toEqual([]);
  });

  it("keeps one copy of a message to oneself", () => {
    const { pushes } = messaging.say("anna", "anna", "Buy milk");
    // Sender and receiver are the same user, so the push to the receiver is left out and the
    // synchronised copy remains.
    expect(pushes).toMatchObject([{ to: "anna", item: { C2cMsgArray: [{ IsSyncMsg: 1 }] } }]);
    expect(textsOf(historyOf("anna", "anna"))).toEqual(["Buy milk"]);
  });

  it("keeps every text as it was written", () => {
    // Holds a null character, half of a surrogate pair, an emoji, quotes that would end an SQL
    // string, a line separator and a backslash. UTF-8 has no form for a lone surrogate, so text
    // that is stored as plain UTF-8 would come back with a replacement character.
    const odd = "\u0000 \ud83d 😀 '); DROP TABLE messages; -- \u2028 \"\\";
    messaging.say("anna", "ben", odd);
    expect(textsOf(historyOf("ben", "anna"))).toEqual([odd]);
  });

  // Each row overrides fields of an otherwise valid message. The long text has 5,000 characters
  // but takes 15,000 bytes in UTF-8, three for each.
  it.each([
    ["somebody else's name", { From_Account: "ben" }, ErrorCode.FOREIGN_ACCOUNT],
    ["an unknown receiver", { To_Account: "nobody" }, ErrorCode.UNKNOWN_USER],
    ["a receiver called __proto__", { To_Account: "__proto__" }, ErrorCode.UNKNOWN_USER],
    ["a receiver that is no text", { To_Account: ["ben"] }, ErrorCode.BAD_REQUEST],
    ["no content", { MsgBody: [] }, ErrorCode.BAD_REQUEST],
    ["content without a type", { MsgBody: [{ MsgContent: {} }] }, ErrorCode.BAD_REQUEST],
    ["what only the service says", { MsgBody: [SYSTEM_NOTICE] }, ErrorCode.BAD_REQUEST],
    ["a number that is text", { MsgRandom: "1" }, ErrorCode.BAD_REQUEST],
    ["more text than a message holds", { MsgBody: [textElement("长".repeat(5000))] }, 8001],
    ["a number beyond all bounds", { MsgClientTime: 1e300 }, ErrorCode.BAD_REQUEST],
  ])("refuses %s", (_case, details, code) => {
    // The cast is needed because some rows break the request's types on purpose.
    const { answer, pushes } = messaging.say("anna", "ben", "Hello", details as object);
    expect(answer.ErrorCode).toBe(code);
    expect(pushes).toEqual([]);
    // A refused message must not begin a chat on the receiver's side. This holds only as long as
    // refusals come before the conversation is created.
    expect(messaging.conversations.findWithPeer("ben", "anna")).toBeUndefined();
  });

  it("refuses a sender whom the receiver has blocked, and nobody else", () => {
    const code = (from: string, to: string) => messaging.say(from, to, "Hello").answer.ErrorCode;
    const benWants = (name: "sns.black_list_add" | "sns.black_list_delete") =>
      messaging.ask("ben", name, { From_Account: "ben", To_Account: ["anna"] });
    expect(code("anna", "ben")).toBe(0);
    benWants("sns.black_list_add");
    expect(code("anna", "ben")).toBe(ErrorCode.BLOCKED_BY_RECEIVER);
    expect(code("carl", "ben")).toBe(0);
    expect(code("ben", "anna")).toBe(0);

    // The block is lifted and a message gets through within the change, then the error undoes
    // both. Whatever is remembered about blocks outside the database has to be undone as well, or
    // the last check would find the sender still allowed.
    const changeMind = () => {
      benWants("sns.black_list_delete");
      expect(code("anna", "ben")).toBe(0);
      throw new Error("on purpose");
    };
    expect(() => messaging.database.change(changeMind)).toThrow("on purpose");
    expect(code("anna", "ben")).toBe(ErrorCode.BLOCKED_BY_RECEIVER);
  });

  it("refuses whoever was deleted as a friend, until they are friends again", () => {
    const code = (from: string, to: string) => messaging.say(from, to, "Hello").answer.ErrorCode;
    // The one who is added first lets anybody add him, so the friendship begins at once and needs
    // no consent.
    const befriend = (From_Account: string, To_Account: string) => {
      const ProfileItem = [
        { tag: "Tag_Profile_IM_AllowType", value: AllowType.ALLOW_TYPE_ALLOW_ANY },
      ];
      messaging.ask(To_Account, "profile.portrait_set", { From_Account: To_Account, ProfileItem });
      const AddFriendItem = [{ To_Account, AddSource: "AddSource_Type_Web" }];
      messaging.ask(From_Account, "sns.friend_add", { From_Account, AddFriendItem });
    };
    // Strangers may write to each other. Only a deletion, not the mere lack of a friendship,
    // closes the way.
    expect(code("ben", "anna")).toBe(0);
    befriend("anna", "ben");
    messaging.ask("anna", "sns.friend_delete", { From_Account: "anna", To_Account: ["ben"] });
    // The deletion works in one direction: ben, who was deleted, can't reach anna, while anna can
    // still write to ben.
    expect(code("ben", "anna")).toBe(ErrorCode.NOT_FRIENDS);
    expect(code("anna", "ben")).toBe(0);
    befriend("ben", "anna");
    expect(code("ben", "anna")).toBe(0);
  });

  it("refuses what can't be delivered: to people who may not talk, and to cancelled accounts", () => {
    const code = (from: string, to: string) => messaging.say(from, to, "Hello").answer.ErrorCode;
    // The three sends succeed first, so the refusals below also show that an earlier success is
    // not relied on later.
    expect([code("anna", "ben"), code("ben", "anna"), code("anna", "carl")]).toEqual([0, 0, 0]);
    // Named once, but it holds in both directions, unlike a block. The chat with carl is not
    // touched.
    messaging.permissions.forbid("anna", "ben");
    expect(code("anna", "ben")).toBe(ErrorCode.MESSAGE_NOT_DELIVERABLE);
    expect(code("ben", "anna")).toBe(ErrorCode.MESSAGE_NOT_DELIVERABLE);
    expect(code("anna", "carl")).toBe(0);

    // A cancelled account is one without a password.
    messaging.database.execute("INSERT INTO accounts (user_id, created_at) VALUES ('carl', 1)");
    expect(code("anna", "carl")).toBe(ErrorCode.MESSAGE_NOT_DELIVERABLE);
  });
});

it("counts a call's line as unread, unless nobody is to see it", () => {
  const MsgBody = [callLine(3, "anna")];
  messaging.say("anna", "ben", "", { MsgBody, SendMsgControl: ["NoUnread"] });
  messaging.say("anna", "ben", "", { MsgBody, SendMsgControl: ["NoUnread", "NoLastMsg"] });
  // `NoUnread` alone is dropped from a call's line, so the first message has no control left.
  // Together with `NoLastMsg` both are kept.
  expect(historyOf("ben", "anna").map(({ SendMsgControl }) => SendMsgControl)).toEqual([
    undefined,
    { NoUnread: 1, NoLastMsg: 1 },
  ]);
});

describe("changing a message", () => {
  // Addresses the newest message by its sequence, random number and time. `From_Account` stays
  // anna even when ben asks, since it names the writer of the message and not whoever changes it.
  // `details` come last so that a row can override any of these.
  function change(userId: string, details: object) {
    const message = historyOf("anna", "ben").at(-1)!;
    return messaging.ask(userId, "openim.modify_c2c_msg", {
      From_Account: "anna",
      To_Account: "ben",
      MsgVersion: 0,
      MsgSeq: message.MsgSeq,
      MsgRandom: message.MsgRandom,
      MsgTime: message.MsgTimeStamp,
      ...details,
    });
  }

  it("lets the sender change all of it, and the other count replies", () => {
    messaging.say("ben", "anna", "Lunch at one?");
    messaging.say("anna", "ben", "Helo");
    const MsgBody = [textElement("Yes, I agree.")];
    const [{ TinyId, MsgClientTime, MsgRandom }] = historyOf("anna", "ben");
    // A quote refers to its message by the writer's tiny id, client time and random number, joined
    // by hyphens. The first message in the history is ben's question.
    const messageID = `${TinyId}-${MsgClientTime}-${MsgRandom}`;
    const messageSender = "Nick of ben";
    const quote = { messageReply: { messageID, messageSender, messageAbstract: "Lunch at one?" } };
    const changed = change("anna", { MsgBody, CloudCustomData: JSON.stringify(quote) });
    expect(changed.answer).toMatchObject({ MsgBody, MsgVersion: 1 });
    expect(changed.pushes.map(({ to }) => to)).toEqual(["anna", "ben"]);

    const messageReplies = { replies: [{ messageAbstract: "Fine", messageID: "1-2-3" }] };
    // Ben sends a changed quote and an extra field along with his count of replies. Only
    // `messageReplies` may be taken over from him.
    const forged = { messageReply: { messageAbstract: "You pay?" }, messageReplies, more: 1 };
    const reply = { MsgVersion: 1, MsgBody, CloudCustomData: JSON.stringify(forged) };
    // Other words from ben are refused. The attempt leaves the version at 1, so the same
    // `MsgVersion` still fits in the next request.
    expect(change("ben", { ...reply, MsgBody: [textElement("No")] }).answer.ErrorCode).toBe(
      ErrorCode.NOT_ALLOWED,
    );
    // Compared as a string, so the order of the keys counts: anna's quote first, then the replies.
    const CloudCustomData = JSON.stringify({ ...quote, messageReplies });
    expect(change("ben", reply).answer).toMatchObject({ MsgBody, MsgVersion: 2, CloudCustomData });
    const changedMessage = historyOf("ben", "anna").at(-1);
    expect(changedMessage).toMatchObject({ MsgBody, MsgVersion: 2, CloudCustomData });
  });

  it("takes effect once when it is repeated", () => {
    messaging.say("anna", "ben", "Helo");
    const MsgBody = [textElement("Hello")];
    const { answer } = change("anna", { MsgBody });
    // The second request still names version 0 although the message is at 1. It passes because the
    // content is what is already there; other content with the same version is a conflict.
    expect(change("anna", { MsgBody }).answer).toEqual(answer);
    const others = [textElement("Hi")];
    expect(change("anna", { MsgBody: others }).answer.ErrorCode).toBe(
      ErrorCode.MODIFICATION_CONFLICT,
    );
  });

  it("refuses new words from somebody who has been blocked since", () => {
    messaging.say("anna", "ben", "Hello");
    messaging.ask("ben", "sns.black_list_add", { From_Account: "ben", To_Account: ["anna"] });
    // A change is held to the same block as a new message, or an old one could be used to go on
    // writing.
    expect(change("anna", { MsgBody: [textElement("Insult")] }).answer.ErrorCode).toBe(
      ErrorCode.BLOCKED_BY_RECEIVER,
    );
  });

  // The message is at version 0, so 3 does not fit. Carl is neither the sender nor the receiver
  // that the request names.
  it.each([
    ["an outdated version", "anna", { MsgVersion: 3 }, ErrorCode.MODIFICATION_CONFLICT],
    ["an unknown message", "anna", { MsgRandom: 99 }, ErrorCode.MESSAGE_NOT_FOUND],
    ["a stranger", "carl", {}, ErrorCode.FOREIGN_ACCOUNT],
  ])("refuses %s", (_case, userId, details, code) => {
    messaging.say("anna", "ben", "Hello");
    expect(change(userId, details).answer.ErrorCode).toBe(code);
  });

  // The blank text serves as a second element, so a call's line must also be noticed when it is
  // not alone in the body.
  const [hello, blank] = [textElement("Hello"), textElement(" ")];
  it.each([
    ["words into a call that nobody has begun", [hello], [MADE_UP_CALL, blank]],
    ["words into a call's line", [hello], [callLine(3, "anna")]],
    ["a call's line into words", [callLine(3, "anna")], [hello]],
    ["an invitation into an answer", [callLine(1, "anna")], [callLine(3, "anna"), blank]],
  ])("doesn't turn %s", (_case, sent, MsgBody) => {
    // The first body has to be accepted, otherwise the refusal below would say nothing about the
    // change.
    expect(messaging.say("anna", "ben", "", { MsgBody: sent }).answer.ErrorCode).toBe(0);
    expect(change("anna", { MsgBody }).answer.ErrorCode).toBe(ErrorCode.NOT_ALLOWED);
  });
});
