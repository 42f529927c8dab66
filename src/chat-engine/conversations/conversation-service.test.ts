/*
 * Drives the conversation service through a fake chat client and checks what lands in the store
 * and what the client is asked. Engine, store and service are singletons shared by the tests, so
 * before each one the user is forgotten and logged in anew with a fresh fake. Events go through
 * the service into the store, and read reports come back out as `setMessageRead` calls. Time is
 * faked: list updates and read reports can wait for a frame, so a test has to move the clock
 * before it compares them.
 */
import { EVENT, TYPES, type ChatConversation } from "#messaging";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";

import { QEPChatEngine, QEPConversationService, QEPStore } from "../index.ts";
import { FakeChatClient, sampleConversation, sampleMessage } from "../testing/index.ts";

const engine = QEPChatEngine.getInstance();
const store = QEPStore.getInstance();
const service = QEPConversationService.getInstance();

const bob = sampleConversation();
const carol = conversation("C2Ccarol");
const team = conversation("GROUPteam", { type: TYPES.CONV_GROUP });
const notices = conversation("@KOV#SYSTEM", { type: TYPES.CONV_SYSTEM });

let fake: FakeChatClient;

beforeEach(async () => {
  vi.useFakeTimers();
  for (const level of ["log", "warn"] as const) vi.spyOn(console, level).mockReturnValue();
  engine.forgetUser();
  fake = new FakeChatClient("alice");
  // Has to be set before the login, which loads the list from these answers.
  fake.answer("getConversationList", {
    conversationList: [bob, notices, team, carol],
    isSyncCompleted: true,
  });
  fake.answer("getTotalUnreadMessageCount", 7);
  await engine.login({ chat: fake.client, SDKAppID: 1, userID: "alice", userSig: "signature" });
  // The service starts loading the list without awaiting it; moving the clock by 0 lets the
  // promises under way finish.
  await vi.advanceTimersByTimeAsync(0);
});

/** Until then, reports of what has been read wait. */
function nextFrame(): Promise<unknown> {
  return vi.advanceTimersByTimeAsync(100);
}

// The service outlives each test, so what still waits for a frame is run out here and not in the
// next test.
afterEach(nextFrame);

function conversation(conversationID: string, fields: Partial<ChatConversation> = {}) {
  return sampleConversation({ conversationID, ...fields });
}

function listedIDs(): string[] {
  return store.getData("conversation", "conversationList").map((model) => model.conversationID);
}

function openID(): string {
  return store.getData("conversation", "currentConversationID");
}

function readIDs(): string[] {
  return fake.callsOf("setMessageRead").map(([{ conversationID }]) => conversationID);
}

describe("the list", () => {
  test("is there after the log-in, without the service's own notices", () => {
    expect(listedIDs()).toEqual(["C2Cbob", "GROUPteam", "C2Ccarol"]);
    expect(store.getData("conversation", "totalUnreadCount")).toBe(7);
  });

  test("shows a single change at once, and many of them once per frame", async () => {
    let reads = 0;
    // `data` is a getter that counts its reads, because the client makes the list only when it is
    // read.
    const announce = (...list: ChatConversation[]) => {
      const event = {
        get data() {
          reads++;
          return list;
        },
      };
      engine.eventCenter.dispatch(EVENT.CONVERSATION_LIST_UPDATED, event);
    };

    announce(carol, bob);
    expect(listedIDs()).toEqual(["C2Ccarol", "C2Cbob"]);

    // The update before ran at once. These 1000 and the one for `team` wait, and only the last is
    // read: the count is 1 until the frame ends, then 2.
    for (let count = 0; count < 1000; count++) announce(bob, carol);
    announce(team);
    expect(reads).toBe(1);
    await nextFrame();
    expect(reads).toBe(2);
    expect(listedIDs()).toEqual(["GROUPteam"]);
  });

  test("takes nothing more in for a user who has left", async () => {
    fake.emit(EVENT.CONVERSATION_LIST_UPDATED, [bob]);
    fake.emit(EVENT.CONVERSATION_LIST_UPDATED, [bob, carol]);
    engine.forgetUser();
    await nextFrame();
    expect(listedIDs()).toEqual([]);
  });

  test("shows a draft, and loses it with an empty text", async () => {
    fake.answer("setConversationDraft", ({ draftText }: { draftText: string }) => ({
      conversation: conversation("C2Cbob", { draftText }),
    }));
    const draft = () => service.findConversation("C2Cbob")?.draftText;

    const draftInfo = { abstract: "hel" };
    await service.setConversationDraft({ conversationID: "C2Cbob", draftInfo });
    expect(draft()).toBe('{"abstract":"hel"}');

    // A new login brings a list without drafts.
    await service.setConversationDraft({ conversationID: "C2Cbob", draftText: "hello" });
    // The kept drafts are compared with the new list, and "hello" is sent to the client again
    // because the listed model lacks it. Nobody awaits that, hence the clock step.
    service.onConversationListUpdated([conversation("C2Cbob")]);
    await vi.advanceTimersByTimeAsync(0);
    expect(draft()).toBe("hello");

    await service.setConversationDraft({ conversationID: "C2Cbob" });
    expect(draft()).toBe("");
  });
});

describe("opening a conversation", () => {
  test("marks the one before and the new one as read and starts with no messages", async () => {
    await service.switchConversation("C2Cbob");
    await nextFrame();
    store.update("chat", "messageList", [sampleMessage()]);
    const opened = await service.switchConversation("GROUPteam");

    expect(opened).toBe(store.getConversationModel("GROUPteam"));
    expect(store.getData("conversation", "currentConversation")).toBe(opened);
    expect(store.getData("chat", "messageList")).toEqual([]);
    await nextFrame();
    // `C2Cbob` is reported on opening and again on leaving, before the current ID changes; then
    // the group is reported.
    expect(readIDs()).toEqual(["C2Cbob", "C2Cbob", "GROUPteam"]);

    expect(await service.switchConversation("")).toEqual({});
    expect(openID()).toBe("");
    expect(store.getData("conversation", "currentConversation")).toBeNull();
  });

  test("asks the service for one that is not on the list", async () => {
    const dave = conversation("C2Cdave");
    fake.answer("getConversationProfile", { conversation: dave });
    expect(await service.switchConversation("C2Cdave")).toMatchObject({ _conversation: dave });
    expect(openID()).toBe("C2Cdave");
    expect(listedIDs()).not.toContain("C2Cdave");
  });

  test("only the latest call takes effect", async () => {
    const answers = fake.hold("getConversationProfile");
    const first = service.switchConversation("C2Cdave");
    await service.switchConversation("C2Cbob");
    // The first call gets its answer after the second has finished. It still returns a model, but
    // is no longer the latest and leaves the store alone.
    answers[0].resolve({ conversation: conversation("C2Cdave") });
    await first;
    expect(openID()).toBe("C2Cbob");
  });

  test("has no effect any more when the user has left meanwhile", async () => {
    const answers = fake.hold("getConversationProfile");
    const opening = service.switchConversation("C2Cdave");
    engine.forgetUser();
    answers[0].resolve({ conversation: conversation("C2Cdave") });
    await opening;
    expect(openID()).toBe("");
  });

  test.each([
    ["@KOV#SYSTEM", -100001],
    ["C2Cnobody", -100003],
  ])("%s is refused and leaves the open one alone", async (conversationID, code) => {
    // Matters for the second row only: the system ID fails the prefix check before anything is
    // asked, and `C2Cbob`, being listed, needs no profile.
    fake.fail("getConversationProfile", new Error("unknown"));
    await service.switchConversation("C2Cbob");
    await expect(service.switchConversation(conversationID)).rejects.toMatchObject({ code });
    expect(openID()).toBe("C2Cbob");
  });

  test("once more answers so and marks it as read again", async () => {
    await service.switchConversation("C2Cbob");
    await nextFrame();
    expect(await service.switchConversation("C2Cbob")).toMatchObject({ code: -100002 });
    await nextFrame();
    expect(fake.callsOf("setMessageRead")).toHaveLength(2);
  });
});

test("what the client finds unread in the open conversation is read, unless the view stands elsewhere", async () => {
  await service.switchConversation("C2Cbob");
  await nextFrame();
  const reports = () => fake.callsOf("setMessageRead").length;
  const before = reports();
  fake.hold("getMessageListHopping");
  // A new model with unread messages for the open conversation leads to a report. With `before` at
  // 1 from the opening, the count goes to 2, stays there while a message source is set, and
  // reaches 3 once it is cleared.
  fake.emit(EVENT.CONVERSATION_LIST_UPDATED, [conversation("C2Cbob", { unreadCount: 2 }), carol]);
  await nextFrame();
  expect(reports()).toBe(before + 1);

  store.update("chat", "messageSource", sampleMessage({ conversationID: "C2Cbob" }));
  fake.emit(EVENT.CONVERSATION_LIST_UPDATED, [conversation("C2Cbob", { unreadCount: 3 }), carol]);
  await nextFrame();
  expect(reports()).toBe(before + 1);
  store.update("chat", "messageSource", undefined);
  await nextFrame();
  expect(reports()).toBe(before + 2);
});

test.each([true, false])("the peer learns what was read: %s", async (isShared) => {
  engine.QEPUser.switchMessageReadStatus(isShared);
  await service.switchConversation("C2Cbob");
  await nextFrame();
  await service.clearHistoryMessage("C2Cbob");
  const options = { conversationID: "C2Cbob", isPeerTold: isShared };
  expect(fake.callsOf("setMessageRead")).toEqual([[options], [options]]);
});

test("what comes while nobody looks stays unread until the user is back", async () => {
  await service.switchConversation("C2Cbob");
  await nextFrame();
  // From here on the open chat does not count as seen, so the unread count of 1 brings no report;
  // the single one below is from the opening.
  service.handleEndInView(false);
  fake.emit(EVENT.MESSAGE_RECEIVED, [sampleMessage()]);
  fake.emit(EVENT.CONVERSATION_LIST_UPDATED, [conversation("C2Cbob", { unreadCount: 1 })]);
  await nextFrame();
  expect(readIDs()).toEqual(["C2Cbob"]);

  // Seen turns from false to true, which sends the report held back before. It also puts the
  // shared service back for later tests, since `init` does not set this flag.
  service.handleEndInView(true);
  await nextFrame();
  expect(readIDs()).toEqual(["C2Cbob", "C2Cbob"]);
});

test("a deleted conversation is closed, also as the first of several", async () => {
  await service.switchConversation("C2Cbob");
  // Only the first ID is compared with the open one, so `C2Cbob` stays open as the second here and
  // is closed when named first below.
  await service.deleteConversation({ conversationIDList: ["C2Ccarol", "C2Cbob"] });
  expect(openID()).toBe("C2Cbob");

  await service.deleteConversation({ conversationIDList: ["C2Cbob", "C2Ccarol"] });
  expect(openID()).toBe("");
});

test("clearing the history empties the open chat only when it is the one that was named", async () => {
  await service.switchConversation("C2Cbob");
  store.update("chat", "messageList", [sampleMessage()]);

  await service.clearHistoryMessage("C2Ccarol");
  expect(store.getData("chat", "messageList")).toHaveLength(1);
  await service.clearHistoryMessage("C2Cbob");
  expect(store.getData("chat", "messageList")).toHaveLength(0);
  expect(store.getData("chat", "isCompleted")).toBe(true);
});

describe("a group that the user has lost", () => {
  const mark = () => store.getConversationModel("GROUPteam")?.operationType;
  // All notices go out in one event, as a single batch; `to` names the group without the prefix of
  // its conversation ID.
  const receive = (...operationTypes: number[]) =>
    fake.emit(
      EVENT.MESSAGE_RECEIVED,
      operationTypes.map((operationType) =>
        sampleMessage({ type: TYPES.MSG_GRP_SYS_NOTICE, to: "team", payload: { operationType } }),
      ),
    );

  test("keeps its mark until the user is back", async () => {
    await service.switchConversation("GROUPteam");
    receive(4);
    expect(mark()).toBe(4);
    expect(store.getData("conversation", "currentConversation")).toMatchObject({
      operationType: 4,
    });

    // This list comes without the mark, which has to survive it.
    fake.emit(EVENT.CONVERSATION_LIST_UPDATED, [team, bob]);
    expect(mark()).toBe(4);
    receive(2);
    expect(mark()).toBe(0);
  });

  test("is usable when the same batch brings the user back", () => {
    // Within the batch the later 7 outweighs the 4, so the mark ends at 0.
    receive(4, 7);
    expect(mark()).toBe(0);
  });
});
