/*
 * Tests the chat service through the real engine and store, with a fake client in place of the
 * service. Events go in through fake.emit, and answer, fail and hold decide how the client's
 * requests end; the results are read from the store. Engine and store are shared by all tests, so
 * the first beforeEach puts them back and opens "C2Cbob" before each one. Requests that a store
 * change sets off are not returned to the test, which therefore waits with settle before it looks.
 */
import { EVENT, TYPES, type ChatMessage } from "#messaging";
import { beforeEach, describe, expect, test, vi } from "vitest";

import { QEPChatEngine, QEPStore } from "../index.ts";
import {
  FakeChatClient,
  sampleConversation,
  sampleMessage,
  sampleProfile,
} from "../testing/index.ts";

/**
 * One engine and one store serve the whole file. Whatever a test leaves in them has to be undone
 * in beforeEach or by the test itself.
 */
const engine = QEPChatEngine.getInstance();
const store = QEPStore.getInstance();
const chat = engine.QEPChat;
let fake: FakeChatClient;

// The order matters: the fake client and the user are in place before the events are bound, the
// handlers of the previous test are removed first so that they do not run a second time, and a
// conversation is opened only after chat.init.
beforeEach(async () => {
  vi.spyOn(console, "log").mockReturnValue();
  store.reset("application");
  fake = new FakeChatClient();
  engine.chat = fake.client;
  engine.userID = "alice";
  engine.isInited = true;
  engine.resetStore();
  engine.eventCenter.removeEvents();
  engine.eventCenter.bindIMEvents();
  chat.init();
  await open("C2Cbob");
});

/**
 * Opens a conversation as the screens would, with the type taken from the beginning of its ID, and
 * returns when the requests that could be answered at once are done.
 */
async function open(conversationID: string): Promise<void> {
  const type = conversationID.startsWith("GROUP") ? TYPES.CONV_GROUP : TYPES.CONV_C2C;
  // Emptied first, so that opening the conversation that is already open counts as a change and
  // loads it again. Several tests open "C2Cbob" a second time to get the page they have just
  // prepared.
  store.update("conversation", "currentConversationID", "");
  store.update("conversation", "currentConversationID", conversationID);
  store.update("conversation", "conversationList", [sampleConversation({ conversationID, type })]);
  const model = store.getConversationModel(conversationID);
  store.update("conversation", "currentConversation", model);
  await settle();
}

/**
 * A timer runs after the promise callbacks that are already due, including those they queue in
 * turn. Requests that are held stay open.
 */
function settle(): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve));
}

function shownIDs(): string[] {
  return store.getData("chat", "messageList").map(({ ID }) => ID);
}

/**
 * A page without a next ID is the last one: page([a]) is completed, page([a], "next") is not.
 */
function page(messageList: ChatMessage[], nextReqMessageID = "") {
  return { messageList, nextReqMessageID, isCompleted: !nextReqMessageID };
}

/**
 * The fields come last, so a test can override anything, the sequence included.
 */
function inGroup(ID: string, sequence: number, fields: Partial<ChatMessage> = {}): ChatMessage {
  const conversation = { conversationID: "GROUPteam", conversationType: TYPES.CONV_GROUP } as const;
  return sampleMessage({ ID, sequence, ...conversation, ...fields });
}

describe("the list of the open conversation", () => {
  test("takes in its own messages, in order and once each, and all go out as news", async () => {
    const [early, late, elsewhere] = [
      sampleMessage({ time: 10 }),
      sampleMessage({ time: 20 }),
      sampleMessage({ conversationID: "C2Ceve" }),
    ];
    // The later message comes first and is sent twice, so both the order and the single entry have
    // to be the work of the service.
    fake.emit(EVENT.MESSAGE_RECEIVED, [late, elsewhere]);
    fake.emit(EVENT.MESSAGE_RECEIVED, [early]);
    fake.emit(EVENT.MESSAGE_RECEIVED, [late]);

    expect(shownIDs()).toEqual([early.ID, late.ID]);
    // Holds the last batch alone, even though that message was listed before.
    expect(store.getData("chat", "newMessageList")).toEqual([late]);
    // The report of reading may follow later, so it is waited for. Comparing the arrays also fixes
    // the number of calls at one.
    await vi.waitFor(() =>
      expect(fake.callsOf("setMessageRead")).toMatchObject([[{ conversationID: "C2Cbob" }]]),
    );
  });

  test("keeps a group's unsent messages in place while the others go by sequence", async () => {
    await open("GROUPteam");
    chat.updateMessageList([inGroup("a", 5)], "push");
    chat.updateMessageList([inGroup("b", 0, { status: "unSend" })], "send");
    // Before this the list is a, b. The unsent b keeps the second place, and c (3) and a (5) share
    // the others by sequence, which gives c, b, a.
    fake.emit(EVENT.MESSAGE_RECEIVED, [inGroup("c", 3)]);
    expect(shownIDs()).toEqual(["c", "b", "a"]);

    // Sent behind "d", though it stands before it: the next message puts that right.
    fake.emit(EVENT.MESSAGE_RECEIVED, [inGroup("d", 6)]);
    // The edit gives b its sequence 7 but does not move it. Only with e (8) are all sorted: 3, 5,
    // 6, 7, 8.
    chat.updateMessageList([inGroup("b", 7)], "edit");
    expect(shownIDs()).toEqual(["c", "b", "a", "d"]);
    fake.emit(EVENT.MESSAGE_RECEIVED, [inGroup("e", 8)]);
    expect(shownIDs()).toEqual(["c", "a", "d", "b", "e"]);
  });

  test("shows what has changed, and nothing that it does not hold", () => {
    const message = sampleMessage();
    fake.emit(EVENT.MESSAGE_RECEIVED, [message]);
    // The second message is not in the list; it must not get in by being revoked.
    fake.emit(EVENT.MESSAGE_REVOKED, [{ ...message, isRevoked: true }, sampleMessage()]);
    fake.emit(EVENT.MESSAGE_REACTIONS_UPDATED, {
      messageID: message.ID,
      reactionList: [{ reactionID: "like", totalUserCount: 1 }],
    });
    // Raises "like" from 1 to 2 and adds "ok". Though "ok" comes first here, "like" stays in front
    // in the result.
    chat.updateMessageReactionList([
      {
        messageID: message.ID,
        reactionList: [
          { reactionID: "ok", totalUserCount: 1, partialUserList: [], reactedByMyself: true },
          { reactionID: "like", totalUserCount: 2, partialUserList: [], reactedByMyself: true },
        ],
      },
    ]);

    const [model, ...others] = store.getData("chat", "messageList");
    expect(others).toEqual([]);
    expect(model.isRevoked).toBe(true);
    expect(model.reactionList.map((it) => [it.reactionID, it.totalUserCount])).toEqual([
      ["like", 2],
      ["ok", 1],
    ]);
  });

  test("shows names that others give a sender, whoever the sender calls himself", () => {
    // "constructor" is a property that plain objects inherit, so looking up a name by that user ID
    // must not find it and lose "Eve".
    const [before, after, other] = [
      sampleMessage({ nick: "Bob" }),
      sampleMessage({ nick: "Bob" }),
      sampleMessage({ from: "constructor", nick: "Eve" }),
    ];
    fake.emit(EVENT.MESSAGE_RECEIVED, [before]);
    // Comes between the two messages of Bob, to show that the given name applies to listed
    // messages as well as to later ones.
    chat.updateMessageInfo({ bob: { nick: "Bobby" } });
    fake.emit(EVENT.MESSAGE_RECEIVED, [after, other]);

    const nicks = store.getData("chat", "messageList").map(({ nick }) => nick);
    expect(nicks).toEqual(["Bobby", "Bobby", "Eve"]);
  });

  test("shows the new name of a sender beside what was written under the old one", () => {
    // Each name comes in an event of its own, so the second one has to reach back to a message
    // that is already listed.
    for (const nick of ["Bob", "Robert"]) {
      fake.emit(EVENT.MESSAGE_RECEIVED, [sampleMessage({ nick })]);
    }
    const nicks = store.getData("chat", "messageList").map(({ nick }) => nick);
    expect(nicks).toEqual(["Robert", "Robert"]);
  });

  // Each row gives the sender of the record, the caller, further call details and what the message
  // should look like afterwards. In the first row bob sends and alice called, so the message
  // changes to alice's side with her avatar. In the third the call is marked as consumed, and the
  // message stays with bob although alice called.
  test.each([
    [
      "the own call that the peer ended",
      "bob",
      "alice",
      {},
      { from: "alice", flow: "out", avatar: "me.png" },
    ],
    [
      "the peer's call that the user declined",
      "alice",
      "bob",
      {},
      { from: "bob", flow: "in", avatar: "" },
    ],
    [
      "a record put on its side already",
      "bob",
      "alice",
      { consumed: true },
      { from: "bob", flow: "in" },
    ],
  ])("%s stands on the side of the caller", (_, from, inviter, details, expected) => {
    store.update("user", "userProfile", sampleProfile("alice", { avatar: "me.png" }));
    const to = from === "bob" ? "alice" : "bob";
    const call = { businessID: "av_call", data: { cmd: "audioCall", inviter, ...details } };
    // The call is a JSON string inside another JSON string. The outer inviter is the sender of the
    // record and the inner one the caller; the rows where they differ show that the inner one
    // counts.
    const data = JSON.stringify({ businessID: 1, inviter: from, data: JSON.stringify(call) });
    const record = { type: TYPES.MSG_CUSTOM, payload: { data }, from, to } as const;
    const flow = from === "alice" ? "out" : "in";
    // With both marks the message is left out of the list, so one of the two emitted messages
    // remains.
    const hidden = { _isExcludedFromUnreadCount: true, _isExcludedFromLastMessage: true };
    fake.emit(EVENT.MESSAGE_RECEIVED, [
      sampleMessage({ ...record, ...hidden }),
      sampleMessage({ ...record, flow }),
    ]);

    const list = store.getData("chat", "messageList");
    expect(list).toHaveLength(1);
    expect(list[0]).toMatchObject(expected);
  });
});

describe("pages", () => {
  test("come in front of the list without what is there, until none is left", async () => {
    const [oldest, older, newest] = [sampleMessage(), sampleMessage(), sampleMessage()];
    fake.answer("getMessageList", page([older, newest], "next"));
    await open("C2Cbob");
    // Overlaps the first page by one message, which must not appear twice, and has no next ID, so
    // it ends the history.
    fake.answer("getMessageList", page([oldest, older]));
    await chat.getMessageList();

    expect(shownIDs()).toEqual([oldest.ID, older.ID, newest.ID]);
    expect(fake.callsOf("getMessageList").at(-1)).toEqual([
      { conversationID: "C2Cbob", nextReqMessageID: "next" },
    ]);
    // Once the history is complete, a further call answers so without asking the client.
    const asked = fake.callsOf("getMessageList").length;
    expect((await chat.getMessageList()).data.isCompleted).toBe(true);
    expect(fake.callsOf("getMessageList")).toHaveLength(asked);
  });

  test("of a conversation that was left do not touch the next one", async () => {
    const waiting = fake.hold("getMessageList");
    await open("C2Cshort");
    await open("C2Clong");
    // The answers come in the wrong order. The late empty page of the first conversation would
    // otherwise mark the open one as complete and wipe its next ID.
    waiting[1].resolve(page([sampleMessage({ conversationID: "C2Clong" })], "next"));
    await settle();
    waiting[0].resolve(page([]));
    await settle();

    expect(shownIDs()).toHaveLength(1);
    expect(store.getData("chat", "isCompleted")).toBe(false);
    expect(store.getData("chat", "nextReqMessageID")).toBe("next");
  });

  test("of a conversation that is opened again hold what is still on its way", async () => {
    const waiting = fake.hold("sendMessage");
    // Not awaited, as the answer is held; the message is in the list before it has been sent.
    const sent = chat.sendTextMessage({ payload: { text: "hi" } });
    const [message] = store.getData("chat", "messageList");
    await open("C2Ceve");
    expect(shownIDs()).toEqual([]);

    const old = sampleMessage({ time: 1 });
    fake.answer("getMessageList", page([old]));
    await open("C2Cbob");
    expect(shownIDs()).toEqual([old.ID, message.ID]);

    // Marks the message object that the model already holds and gives it back, as the answer to
    // the sending. The entry in the reopened list has to show the new status.
    waiting[0].resolve({ message: Object.assign(message.getMessage(), { status: "success" }) });
    await sent;
    expect(store.getData("chat", "messageList")[1].status).toBe("success");
  });

  test("that fail show no other conversation's messages, and are fetched when the network is back", async () => {
    vi.spyOn(console, "warn").mockReturnValue();
    const shown = vi.fn();
    fake.emit(EVENT.MESSAGE_RECEIVED, [sampleMessage()]);
    // Watching shows what screens are told: the list is emptied although the page of the new
    // conversation never came.
    store.watch("chat", { messageList: shown });
    fake.fail("getMessageList", new Error("NETWORK_TIMEOUT"));
    await open("C2Ceve");
    expect(shown).toHaveBeenLastCalledWith([]);

    fake.answer("getMessageList", page([sampleMessage({ conversationID: "C2Ceve" })]));
    store.update("user", "netStateChange", TYPES.NET_STATE_CONNECTED);
    await settle();
    expect(shownIDs()).toHaveLength(1);
    // The store outlives the test, and so would this watcher.
    store.unwatch("chat", { messageList: shown });
  });

  test("are refused while the client is not ready", async () => {
    fake.setReady(false);
    await expect(chat.getMessageList()).rejects.toEqual({
      code: -100004,
      message: "Chat SDK is not ready.",
    });
  });
});

describe("after a renewed log-in", () => {
  // The times 1 to 3 and 10 to 11 leave no doubt about the order, with a gap in which messages
  // were missed.
  const shown = Array.from({ length: 3 }, (_, index) => sampleMessage({ time: index + 1 }));
  const missed = Array.from({ length: 2 }, (_, index) => sampleMessage({ time: index + 10 }));

  // Runs after the outer beforeEach, so the conversation is opened again, now with a page to load
  // and more in front of it.
  beforeEach(async () => {
    fake.answer("getMessageList", page(shown, "in front"));
    await open("C2Cbob");
  });

  test("the chat goes on with what was missed, and further up from where it began", async () => {
    const models = [...store.getData("chat", "messageList")];
    // The newest page holds only the last missed message. The next one reaches shown[2], which is
    // known already, and so closes the gap.
    fake.answer("getMessageList", ({ nextReqMessageID }: { nextReqMessageID: string }) =>
      nextReqMessageID ? page([shown[2], missed[0]], "gap") : page([missed[1]], "next"),
    );
    chat.init();
    await chat.catchUp();
    expect(shownIDs()).toEqual([...shown, ...missed].map(({ ID }) => ID));
    expect(store.getData("chat", "messageList").slice(0, 3)).toEqual(models);

    const oldest = sampleMessage({ time: 0 });
    fake.answer("getMessageListHopping", { messageList: [oldest], isCompleted: true });
    await chat.getMessageList();
    // Older messages are now asked for by the time of the first shown one.
    expect(fake.callsOf("getMessageListHopping").at(-1)).toMatchObject([{ time: shown[0].time }]);
    expect(shownIDs()[0]).toBe(oldest.ID);
  });

  test("it begins anew when too much was missed", async () => {
    // Each request makes 20 new messages, so no page ever meets the known ones. After five pages,
    // 100 messages, the old list is given up.
    fake.answer("getMessageList", () =>
      page(
        Array.from({ length: 20 }, () => sampleMessage()),
        "next",
      ),
    );
    await chat.catchUp();
    expect(shownIDs()).toHaveLength(100);
    expect(shownIDs()).not.toContain(shown[0].ID);
  });

  test("without an answer it is asked again as soon as there is a connection", async () => {
    vi.spyOn(console, "warn").mockReturnValue();
    fake.fail("getMessageList", new Error("offline"));
    await chat.catchUp();
    expect(shownIDs()).toHaveLength(3);

    // The three messages that stayed and the one missed make four; shown[2] is in the page again
    // but counts once.
    fake.answer("getMessageList", page([shown[2], missed[0]], "next"));
    store.update("user", "netStateChange", TYPES.NET_STATE_CONNECTED);
    await settle();
    expect(shownIDs()).toHaveLength(4);
  });
});

describe("a jump", () => {
  const target = sampleMessage({ ID: "target", time: 50, sequence: 5 });

  test("waits for the first page, shows the target's surroundings and ends with the newest page", async () => {
    const [older, newer, newest] = [
      sampleMessage({ time: 40 }),
      sampleMessage({ time: 60 }),
      sampleMessage({ time: 99 }),
    ];
    // Holds three requests in turn: for "C2Ceve", for "C2Cbob", and the one that follows the end
    // of the jump.
    const waiting = fake.hold("getMessageList");
    await open("C2Ceve");
    await open("C2Cbob");
    store.update("chat", "messageSource", target);
    expect(fake.callsOf("getMessageListHopping")).toEqual([]);

    // Direction 1 asks for newer messages and gives the target with them; without a direction the
    // older ones come.
    fake.answer("getMessageListHopping", ({ direction }: { direction?: number }) =>
      direction === 1
        ? { messageList: [target, newer], isCompleted: false, nextMessageTime: 61 }
        : { messageList: [older], isCompleted: true, nextMessageTime: "" },
    );
    waiting[1].resolve(page([newest], "next"));
    await settle();
    expect(shownIDs()).toEqual([target.ID, newer.ID]);

    // Must not be listed: between newer (60) and this one (100) lie messages that have not been
    // loaded.
    fake.emit(EVENT.MESSAGE_RECEIVED, [sampleMessage({ time: 100 })]);
    await chat.getMessageList();
    expect(shownIDs()).toEqual([older.ID, target.ID, newer.ID]);
    expect(fake.callsOf("getMessageListHopping").at(-1)).toEqual([
      { conversationID: "C2Cbob", sequence: 5, time: 50 },
    ]);

    // Taking the source away ends the jump, and the surroundings give way to the newest page.
    store.update("chat", "messageSource", undefined);
    waiting[2].resolve(page([newest], "next"));
    await settle();
    expect(shownIDs()).toEqual([newest.ID]);
  });

  test("goes on to the newest message, and then the chat does, with what came in the meantime", async () => {
    // The hops lead from the target at 50 over 60 to 90. The message at 95 arrives while there is
    // still a gap, the one at 99 after it is closed.
    const [newer, newest, missed, live] = [60, 90, 95, 99].map((time) => sampleMessage({ time }));
    fake.answer("getMessageListHopping", ({ time }: { time: number }) =>
      time === 50
        ? { messageList: [target, newer], isCompleted: false, nextMessageTime: 90 }
        : { messageList: [newest], isCompleted: true, nextMessageTime: "" },
    );
    store.update("chat", "messageSource", target);
    await settle();
    expect(store.getData("chat", "hasNewer")).toBe(true);
    fake.emit(EVENT.MESSAGE_RECEIVED, [missed]);
    expect(shownIDs()).toEqual([target.ID, newer.ID]);

    // Starts with the newest message that the hops reached, so the page joins on and brings the
    // one at 95 that was held back.
    fake.answer("getMessageList", page([newest, missed], "next"));
    await chat.getNewerMessages();
    await settle();
    fake.emit(EVENT.MESSAGE_RECEIVED, [live]);
    expect(shownIDs()).toEqual([target, newer, newest, missed, live].map(({ ID }) => ID));
    expect(store.getData("chat", "hasNewer")).toBe(false);
    expect(store.getData("chat", "messageSource")).toBeUndefined();
  });

  test("mixes in no newest page when a screen asks for more before the target is there", async () => {
    const older = sampleMessage({ time: 40 });
    const waiting = fake.hold("getMessageListHopping");
    store.update("chat", "messageSource", target);
    const more = chat.getMessageList();
    // The first held request is for the target, the second for what is older. They are answered in
    // reverse, and the list still has to come out in order of time.
    waiting[1].resolve({ messageList: [older], isCompleted: false, nextMessageTime: 40 });
    waiting[0].resolve({ messageList: [target], isCompleted: false, nextMessageTime: 51 });
    await more;
    await settle();
    expect(shownIDs()).toEqual([older.ID, target.ID]);

    void chat.getMessageList();
    // Goes on from 40, the time that the older page gave, and no longer from the target's
    // sequence.
    expect(fake.callsOf("getMessageListHopping").at(-1)).toEqual([
      { conversationID: "C2Cbob", time: 40 },
    ]);
  });

  test("to a listed message, or to another conversation's, loads nothing, and the chat goes on", async () => {
    fake.emit(EVENT.MESSAGE_RECEIVED, [target]);
    store.update("chat", "messageSource", target);
    // The copy belongs to "C2Ceve" while "C2Cbob" is open, so there is nothing to load for it
    // here.
    store.update("chat", "messageSource", { ...target, ID: "else", conversationID: "C2Ceve" });
    await settle();
    expect(fake.callsOf("getMessageListHopping")).toEqual([]);

    fake.emit(EVENT.MESSAGE_RECEIVED, [sampleMessage({ time: 60 })]);
    expect(shownIDs()).toHaveLength(2);
  });

  test("that fails leads back to the newest messages", async () => {
    vi.spyOn(console, "warn").mockReturnValue();
    const newest = sampleMessage();
    fake.answer("getMessageList", page([newest]));
    fake.fail("getMessageListHopping", new Error("NETWORK_TIMEOUT"));
    store.update("chat", "messageSource", target);
    await settle();
    expect(shownIDs()).toEqual([newest.ID]);
    // The failed target is dropped, so that the chat takes in new messages as before.
    expect(store.getData("chat", "messageSource")).toBeUndefined();
  });
});

test("messages that were on their way when the history was cleared stay away", async () => {
  fake.answer("getMessageList", page([sampleMessage()], "next"));
  await open("C2Cbob");
  const waiting = fake.hold("getMessageList");
  const older = chat.getMessageList();
  await engine.QEPConversation.clearHistoryMessage("C2Cbob");
  // Answers a request from before the clearing. Its messages are gone from the history, so the
  // page is thrown away.
  waiting[0].resolve(page([sampleMessage()]));
  await older;
  expect(shownIDs()).toEqual([]);
  expect(store.getData("chat", "isCompleted")).toBe(true);
});

test("an open chat that another device has cleared shows what the service still has", async () => {
  fake.emit(EVENT.MESSAGE_RECEIVED, [sampleMessage()]);
  const later = sampleMessage();
  fake.answer("getMessageList", page([later]));
  // Clearing another conversation must not load this one again. The prepared page appears only
  // when the client is asked anew, so its message shows whether that has happened.
  fake.emit(EVENT.HISTORY_CLEARED, ["C2Ceve"]);
  expect(shownIDs()).not.toContain(later.ID);
  fake.emit(EVENT.HISTORY_CLEARED, ["C2Cbob"]);
  await settle();
  expect(shownIDs()).toEqual([later.ID]);
});

test("a message that was taken back is not quoted", async () => {
  const message = sampleMessage();
  chat.quoteMessage(message);
  // Revoking some other message leaves the quote alone; only the quoted one empties it.
  fake.emit(EVENT.MESSAGE_REVOKED, [sampleMessage()]);
  expect(store.getData("chat", "quoteMessage").message).toBe(message);
  fake.emit(EVENT.MESSAGE_REVOKED, [message]);
  expect(store.getData("chat", "quoteMessage")).toEqual({});
});

test("clearing the history of another conversation leaves the open one as it is", async () => {
  fake.emit(EVENT.MESSAGE_RECEIVED, [sampleMessage()]);
  await chat.clearHistoryMessage("C2Ceve");
  expect(shownIDs()).toHaveLength(1);

  await chat.clearHistoryMessage("C2Cbob");
  expect(shownIDs()).toEqual([]);
  // After this call older pages may still be asked for, whereas clearing through QEPConversation
  // above leaves the list complete.
  expect(store.getData("chat", "isCompleted")).toBe(false);
});
