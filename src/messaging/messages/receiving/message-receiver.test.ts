/*
 * Runs the receivers with a message store and the workflows on hand-made pushes, then checks what
 * listeners hear and what is held afterwards. `push` enters at the notification centre, and the
 * tests read `news` right after it without awaiting anything, so they rely on the workflow steps
 * running synchronously. Conversation updates and message events land in the same `news` array,
 * which makes their order part of what is checked. The setup fills the shared `ChatCore`, and the
 * cleanup empties what tests have in common.
 */
import { beforeEach, expect, test, vi } from "vitest";

import { ChatConversation } from "../../conversations/chat-conversation.ts";
import { ChatCore } from "../../core/client-hub.ts";
import { EVENT, InnerEvent, ServerPushCommand } from "../../core/events/event-names.ts";
import { WorkflowManager } from "../../core/workflows/workflow-manager.ts";
import type { C2cMessageRecord, GroupMessageRecord } from "../../protocol/index.ts";
import { UserProfileModule } from "../../users/user-profiles.ts";
import { MessageDataHandler } from "../local-message-lists.ts";
import { MessageAction } from "../message-action.ts";
import { MessageFactory } from "../message-factory.ts";
import { MessageHistory } from "../history/roaming-history.ts";
import { MessageReceiver } from "./message-receiver.ts";

/**
 * Taken once for all tests. The map belongs to the store itself, so a conversation set in it by a
 * test is seen by the receivers, and it has to be cleared afterwards.
 */
const { notificationCenter, appStore } = ChatCore;
const conversations = appStore.conversationStore.getConversationMap();

/** What was told, in this order: changes of conversations, then messages. */
let news: unknown[];
/**
 * Each warning or error becomes one line, so a test can count them and search their text.
 */
let lines: string[];
let messageDataHandler: MessageDataHandler;

beforeEach(() => {
  news = [];
  lines = [];
  const write = (...line: unknown[]) => void lines.push(line.join(" "));
  ChatCore.ssoLog = { isDebugOn: () => false, warn: write, error: write } as never;
  // The user is `me`, so records from that account count as the user's own.
  ChatCore.store.set("login", { isLoggedIn: true, userId: "me", tinyID: "12" });
  ChatCore.user = { userProfile: new UserProfileModule() } as never;
  // The same object goes into `ChatCore.message`, which lets the tests look into the store that
  // the receivers fill.
  messageDataHandler = new MessageDataHandler();
  messageDataHandler.init();
  ChatCore.message = {
    messageFactory: new MessageFactory(),
    messageAction: new MessageAction(),
    messageDataHandler,
    messageHistory: new MessageHistory(),
  } as never;

  const workflows = WorkflowManager.getInstance();
  workflows.init();
  new MessageReceiver().init();
  // Notes an update as conversation and unread count, such as C2Cbob+2. This step does not touch
  // the conversation map, so what tests find there comes from the receivers or from themselves.
  for (const workflow of ["receive-c2c-new-message", "receive-group-new-message"] as const) {
    const step = "create-or-update-conversation-by-receive-new-message";
    workflows.registerWorkflowStep(workflow, step, ({ result }) => {
      for (const { conversationID, unreadCount } of result.conversationUpdateFieldList) {
        news.push(`${conversationID}+${unreadCount}`);
      }
    });
  }
  // One event becomes one array: its name, then the sequences of its messages. Two messages told
  // together therefore differ visibly from two events.
  for (const name of [EVENT.MESSAGE_RECEIVED, EVENT.MESSAGE_MODIFIED]) {
    notificationCenter.subscribeOuterEvent(name, ({ data }) =>
      news.push([name, ...data.map(({ sequence }) => sequence)]),
    );
  }
  // Vitest runs a function returned from `beforeEach` as the cleanup after each test.
  return () => {
    notificationCenter.emitInnerEvent(InnerEvent.DESTROY);
    notificationCenter.rest();
    workflows.destroy();
    conversations.clear();
  };
});

function push(item: object): void {
  const head = { servcmd: ServerPushCommand.SERVER_PUSH_MESSAGE, seq: 1 };
  notificationCenter.emitPush({ head, body: { EventArray: [item], Flag: 0 } });
}

const pushToMe = (...records: object[]) => push({ C2cMsgArray: records });
const pushToGroup = (...records: object[]) => push({ GroupMsgArray: records });

/**
 * One number serves as sequence, random number and both times, so `record(2)` with TinyId 13 is
 * found as 13-2-2. `fields` come last and override the defaults.
 */
function record(number: number, fields: Partial<C2cMessageRecord> = {}): C2cMessageRecord {
  return {
    From_Account: "bob",
    To_Account: "me",
    From_AccountNick: "Bob",
    From_AccountHeadurl: "b.png",
    TinyId: "13",
    MsgSeq: number,
    MsgRandom: number,
    MsgClientTime: number,
    MsgTimeStamp: number,
    MsgBody: [{ MsgType: "KOVTextElem", MsgContent: { Text: `text ${number}` } }],
    ...fields,
  };
}

/**
 * A `GroupInfo` in `fields` replaces the default one as a whole, so group ID and type have to be
 * given again where they matter.
 */
function groupRecord(number: number, fields: Partial<GroupMessageRecord> = {}): object {
  const GroupInfo = { GroupId: "g", GroupType: "Public" };
  return { ...record(number), ToGroupId: "g", ClientSeq: number, GroupInfo, ...fields };
}

test("a push brings the conversation up to date and then tells of its messages together", () => {
  pushToMe(record(1), record(2));
  expect(news).toEqual(["C2Cbob+2", ["onMessageReceived", 1, 2]]);

  news = [];
  // The hidden second record neither raises the unread count nor reaches listeners.
  pushToGroup(groupRecord(1), groupRecord(2, { GroupInfo: { NotVisible: 1 } as never }));
  expect(news).toEqual(["GROUPg+1", ["onMessageReceived", 1]]);
});

test("a message that is known already is told to nobody, one of another with the same number is", () => {
  pushToMe(record(1));
  // Marks 77 as the random number of a message that was sent from here. The copies from `me` that
  // come back with it stay silent, one to one and in the group.
  messageDataHandler.addRandomOfSentMessage(77);
  news = [];
  pushToMe(record(1));
  pushToMe(record(2, { MsgRandom: 77, From_Account: "me", To_Account: "bob" }));
  pushToGroup(groupRecord(3, { MsgRandom: 77, From_Account: "me" }));
  expect(news).toEqual([]);

  // Bob's message has the same random number by chance and must still be told, so the number alone
  // does not decide.
  pushToMe(record(4, { MsgRandom: 77 }));
  expect(news).toEqual(["C2Cbob+1", ["onMessageReceived", 4]]);
});

test("messages for those online now are told and kept nowhere", () => {
  // A lifetime of 0 marks an online-only message one to one, and `OnlineOnlyFlag` does so in a
  // group. Neither leads to a conversation update, so `news` holds events alone.
  pushToMe(record(1, { MsgLifeTime: 0 }));
  pushToGroup(groupRecord(2, { OnlineOnlyFlag: 1 }));
  expect(news).toEqual([
    ["onMessageReceived", 1],
    ["onMessageReceived", 2],
  ]);
  expect(messageDataHandler.getContinuousMessagesByConversation().size).toBe(0);
});

test("a new message that was changed before it came is told as a changed one", () => {
  // Both messages count as unread, but the one with a version goes out in an event of its own,
  // ahead of the received one.
  pushToMe(record(1), record(2, { MsgVersion: 1 }));
  expect(news).toEqual(["C2Cbob+2", ["onMessageModified", 2], ["onMessageReceived", 1]]);
});

test("one that cannot be read does not cost the messages behind it", () => {
  // Three records are broken: two that are null and one whose body holds null. Each costs one log
  // line, and the readable ones behind them still arrive.
  pushToMe(null as never, record(1, { MsgBody: [null as never] }), record(2));
  pushToGroup(null as never, groupRecord(3));
  // Keeps the message events and drops the conversation updates, which are strings.
  expect(news.filter(Array.isArray)).toEqual([
    ["onMessageReceived", 2],
    ["onMessageReceived", 3],
  ]);
  expect(lines).toHaveLength(3);
  // The body texts begin with this word, so finding it would mean that message content had reached
  // the log.
  expect(lines.join()).not.toContain("text");
});

test("new messages wait for the missed ones, up to date, but not for ever", () => {
  vi.useFakeTimers();
  pushToMe(record(1));
  // From here on, with the user logged in, events for new one-to-one messages are held back.
  notificationCenter.emitInnerEvent(InnerEvent.SOCKET_DISCONNECTED);
  pushToMe(record(2));
  pushToMe(record(3, { From_Account: "eve" }));
  // The change arrives while message 2 is still waiting and must reach the held object, so that
  // listeners later get it in its new version.
  push({ C2cMsgModNotifys: [{ ...record(2), MsgVersion: 1 }] });
  expect(messageDataHandler.findMessage("13-2-2")?.version).toBe(1);
  // Just the message events wait. The conversation updates for 2 and 3 have come already and are
  // cleared away here.
  news = [];

  // No synchronisation follows in this test, so the passing of time alone has to release 2 and 3.
  // They come in one event although they belong to two conversations, and message 4 is told at
  // once again.
  vi.advanceTimersByTime(3_000);
  pushToMe(record(4));
  expect(news).toEqual([["onMessageReceived", 2, 3], "C2Cbob+1", ["onMessageReceived", 4]]);
  vi.useRealTimers();
});

test("a live group that is not joined is left alone", () => {
  // The group store holds no group g, so the push ends before the workflow starts.
  pushToGroup(groupRecord(1, { GroupInfo: { GroupId: "g", GroupType: "AVChatRoom" } }));
  expect(news).toEqual([]);
});

test("a new name goes to all messages of its sender and to the conversation", () => {
  // The conversation starts with an older name, so the first message has to correct it even though
  // no earlier message of Bob is held.
  conversations.set("C2Cbob", { userProfile: { userID: "bob", nick: "Rob" } } as never);
  pushToMe(record(1));
  expect(conversations.get("C2Cbob")?.userProfile).toMatchObject({ nick: "Bob" });
  pushToMe(record(2, { From_AccountNick: "Bobby" }));
  // A record without a name takes over Bobby, the latest known one, and does not blank the others.
  pushToMe(record(3, { From_AccountNick: undefined }));
  // The user's own new name reaches messages 4 and 5 but leaves Bob's messages and the
  // conversation's profile alone.
  const own = { From_Account: "me", To_Account: "bob" };
  pushToMe(record(4, { ...own, From_AccountNick: "I" }));
  pushToMe(record(5, { ...own, From_AccountNick: "Me" }));

  const names = messageDataHandler.getLocalMessageList("C2Cbob").map(({ nick }) => nick);
  expect(names).toEqual(["Bobby", "Bobby", "Bobby", "Me", "Me"]);
  expect(conversations.get("C2Cbob")?.userProfile).toMatchObject({ nick: "Bobby" });
});

test("a change reaches the message that is held here, and the last message of the list", () => {
  // Has the time and sequence of the group message that is changed below.
  const lastMessage = { time: 1, sequence: 1 };
  conversations.set("GROUPg", new ChatConversation({ type: "GROUP", lastMessage }));
  // An own message to Bob lies in the conversation C2Cbob just like one from him, so the change
  // below has to find it by its receiver.
  pushToMe(record(1, { From_Account: "me", To_Account: "bob" }));
  pushToGroup(groupRecord(1));
  news = [];

  const change = { ...record(1), MsgVersion: 2 };
  push({ C2cMsgModNotifys: [{ ...change, From_Account: "me", To_Account: "bob" }] });
  // The null in front must not stop the notice behind it.
  push({ GroupMsgModNotifys: [null, { ...change, GroupId: "g" }] });
  // No held message has sequence 9, so this change is told to nobody and `news` stays at two
  // events.
  push({ C2cMsgModNotifys: [{ ...change, MsgSeq: 9 }] });
  expect(news).toEqual([
    ["onMessageModified", 1],
    ["onMessageModified", 1],
  ]);
  expect(conversations.get("GROUPg")?.lastMessage).toMatchObject({ version: 2 });
});
