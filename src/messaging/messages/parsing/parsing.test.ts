/*
 * Tests the parsers together with the message factory and the message class: records are parsed,
 * built into messages and compared by their visible fields. The helpers overlay small changes on
 * two base records, so each case states only what differs. Further tests cover the way back to the
 * wire form, the filtering of messages, the summary of a batch and the notices of changes. They
 * all share the ChatCore singletons, which are set up anew before each test.
 */
import { beforeEach, expect, test } from "vitest";

import { ChatCore } from "../../core/client-hub.ts";
import type { C2cMessageRecord, GroupMessageRecord, MessageElement } from "../../protocol/index.ts";
import type { ConversationUpdateEntry } from "../../records.ts";
import type { ChatMessage } from "../chat-message.ts";
import { MessageFactory } from "../message-factory.ts";
import { messageHelper } from "../message-helper.ts";

/**
 * Collects what the code logs as errors. It is emptied in place before each test, because the
 * logger stub closes over this very array.
 */
const errors: string[] = [];

// Logs in as "me", the receiver in the base record, and installs a new factory, so element classes
// registered by one test do not reach the next. Debug output is discarded.
beforeEach(() => {
  errors.length = 0;
  ChatCore.store.set("login", { isLoggedIn: true, userId: "me", tinyID: "12" });
  ChatCore.message = { messageFactory: new MessageFactory() } as never;
  ChatCore.ssoLog = {
    debug: () => {},
    error: (method: string, text: string) => errors.push(`${method} ${text}`),
  } as never;
});

const text = (content: string): MessageElement => ({
  MsgType: "KOVTextElem",
  MsgContent: { Text: content },
});
/**
 * The new factory has no class for this type, so it serves as the element of unknown type.
 */
const picture = {
  MsgType: "KOVImageElem",
  MsgContent: { UUID: "u1", ImageInfoArray: [{ Size: 3 }] },
};

const oneToOneRecord: C2cMessageRecord = {
  From_Account: "bob",
  To_Account: "me",
  From_AccountNick: "Bob",
  From_AccountHeadurl: "b.png",
  TinyId: "13",
  MsgSeq: 5,
  MsgRandom: 7,
  MsgClientTime: 100,
  MsgTimeStamp: 101,
  MsgBody: [text("hi")],
};
/**
 * Takes over the one-to-one fields and adds the group's own; the cast lets the extra fields stay.
 */
const groupRecord = {
  ...oneToOneRecord,
  ToGroupId: "g1",
  ClientSeq: 9,
  GroupInfo: {
    GroupId: "g1",
    GroupType: "Public",
    From_AccountNick: "Bob",
    MsgFrom_AccountExtraInfo: { NameCard: "Captain" },
  },
} as GroupMessageRecord;

function receive(changes: Partial<C2cMessageRecord> = {}): ChatMessage {
  return build(messageHelper.parseServerPushMessage({ ...oneToOneRecord, ...changes }));
}

function receiveInGroup(changes: Partial<GroupMessageRecord> = {}): ChatMessage {
  return build(messageHelper.parseServerGroupMessage({ ...groupRecord, ...changes }));
}

/**
 * Follows the two steps of receiving: create the message from the options, then give it the
 * elements.
 */
function build(options: ReturnType<typeof messageHelper.parseServerPushMessage>): ChatMessage {
  const message = ChatCore.message.messageFactory.createMessage(options);
  // The parser returns null for a record without a body, and then there is nothing to set.
  if (options.elements) message.setElement(options.elements);
  return message;
}

// The ID joins TinyId 13, MsgClientTime 100 and MsgRandom 7. The conversation is named after the
// other person, "bob".
test("reads one-to-one messages", () => {
  expect(receive()).toMatchObject({
    ID: "13-100-7",
    conversationID: "C2Cbob",
    flow: "in",
    nick: "Bob",
    avatar: "b.png",
    time: 101,
    sequence: 5,
    type: "KOVTextElem",
    payload: { text: "hi" },
    _onlineOnlyFlag: false,
  });
});

// Each row holds a name, the changes to the base record and the fields expected. In the first one
// the accounts are swapped by the parser, and the built message has the flow "out" although the
// parser says "in".
test.each<[string, Partial<C2cMessageRecord>, object]>([
  [
    "the copy of an own message",
    { From_Account: "bob", To_Account: "me", IsSyncMsg: 1 },
    { from: "me", to: "bob", conversationID: "C2Cbob", flow: "out", isRead: true },
  ],
  ["an online-only message", { MsgLifeTime: 0 }, { _onlineOnlyFlag: true, messageLifeTime: 0 }],
  [
    "exclusions",
    { SendMsgControl: { NoUnread: 1 } },
    { _isExcludedFromUnreadCount: true, _isExcludedFromLastMessage: false },
  ],
  ["a changed message", { MsgVersion: 3 }, { version: 3, isModified: true }],
  [
    "a revoked message",
    { MsgFlagBits: 8, RevokerInfo: { Revoker_Account: "bob", Reason: "typo" } },
    { isRevoked: true, revoker: "bob", revokerInfo: { userID: "bob", reason: "typo" } },
  ],
  ["risky content", { MsgCheckResult: 2 }, { hasRiskContent: true }],
  ["harmless content", { MsgCheckResult: 1 }, { hasRiskContent: false }],
  [
    "a read receipt",
    { IsNeedReadReceipt: 1, IsPeerRead: 1 },
    { needReadReceipt: true, readReceiptInfo: { isPeerRead: true, timestamp: 0 } },
  ],
  [
    "a quote",
    { InnerSdkCustomData: '{"businessQuote":{"messageID":"1-2-3","messageTime":2}}' },
    { quoteInfo: { msgID: "1-2-3", messageTime: 2 } },
  ],
  ["data without a quote", { InnerSdkCustomData: "{}" }, { quoteInfo: undefined }],
  ["data that is no JSON", { InnerSdkCustomData: "{" }, { quoteInfo: undefined }],
  ["numbers as texts", { MsgSeq: "5", MsgRandom: "x" } as object, { sequence: 5 }],
  [
    "a text that is none",
    { MsgBody: [{ MsgType: "KOVTextElem", MsgContent: null }] },
    { payload: { text: "" } },
  ],
])("reads %s", (_, changes, expected) => {
  expect(receive(changes)).toMatchObject(expected);
});

// The rows on topics show both outcomes: "t1" becomes the target, while an empty topic ID falls
// back to "g1". Priority 7 has no name and becomes "Normal".
test.each<[string, object, object]>([
  [
    "the sender's name in the group",
    {},
    { conversationID: "GROUPg1", nick: "Bob", nameCard: "Captain", conversationSubType: "Public" },
  ],
  ["the priority", { MsgPriority: 1 }, { priority: "High", clientSequence: 9, sequence: 5 }],
  ["an unknown priority", { MsgPriority: 7 }, { priority: "Normal" }],
  [
    "mentions",
    { GroupAtInfo: [{ GroupAtAllFlag: 0, GroupAt_Account: "u1" }, { GroupAtAllFlag: 1 }] },
    { atUserList: ["u1", "@ALL"] },
  ],
  ["a topic", { GroupInfo: { MillionGroupFlag: 2, TopicId: "t1" } }, { to: "t1" }],
  ["a topic without ID", { GroupInfo: { MillionGroupFlag: 2, TopicId: "" } }, { to: "g1" }],
  ["the place of a revoked message", { IsPlaceMsg: 2 }, { isRevoked: true }],
])("reads %s of a group message", (_, changes, expected) => {
  expect(receiveInGroup(changes)).toMatchObject(expected);
});

test("sends elements of unknown type back as they came", () => {
  const message = receive({ MsgBody: [text("look"), picture] });

  expect(message.getElements()).toEqual([
    expect.objectContaining({ content: { text: "look" } }),
    null,
  ]);
  // The picture is null among the elements, yet it comes back whole, because the list keeps the
  // received body and fills the gap from the same index.
  expect(message.transformElementsToServerFormat()).toEqual([text("look"), picture]);
});

test.each(["KOVGroupTipElem", "KOVGroupSystemNoticeElem"])(
  "nobody sends a %s, which only the service writes",
  (MsgType) => {
    const { messageFactory } = ChatCore.message;
    // With a class registered for the type, a missing class cannot be what empties the message:
    // the element is dropped because a system type is not accepted inside a list.
    messageFactory.registerElementClass(MsgType, messageFactory.getElementClass("KOVCustomElem")!);
    const notice = { MsgType, MsgContent: {}, OpType: 5, ReportType: 5 } as never;
    expect(receiveInGroup({ MsgBody: [notice] })).toMatchObject({ type: "", payload: {} });
  },
);

test("custom content goes back as it came", () => {
  const custom = { MsgType: "KOVCustomElem", MsgContent: { Data: "1", Desc: "2", Ext: "3" } };

  expect(receive({ MsgBody: [custom] }).transformElementsToServerFormat()).toEqual([custom]);
});

// Of three messages, the one with an empty body and the one that only marks a place are left out.
// Just the empty body is logged as an error.
test("keeps the messages that have something to show", () => {
  const shown = receiveInGroup();
  const messages = [receiveInGroup({ MsgBody: [] }), shown, receiveInGroup({ IsPlaceMsg: 1 })];

  expect(messageHelper.filterValidMessages(messages)).toEqual([shown]);
  expect(errors).toEqual(["emptyMessageBody from:bob to:g1 sequence:5"]);
});

// Adds messages one by one to the same map, which holds one entry for each conversation.
test("sums up what a batch changes in a conversation", () => {
  const updates = new Map<string, ConversationUpdateEntry>();
  const add = (message: ChatMessage) =>
    messageHelper.updateConversationFields({ conversationUpdateFields: updates, message });

  add(receive());
  add(receive({ MsgBody: [text("newest")] }));
  // The own copy becomes the last message but is not counted as unread, so the count stays at 2
  // from the two received before it.
  add(receive({ IsSyncMsg: 1 }));
  expect([...updates.values()]).toMatchObject([
    { conversationID: "C2Cbob", type: "C2C", unreadCount: 2, lastMessage: { fromAccount: "me" } },
  ]);

  // Messages with both exclusions leave the count and the last message of "bob" alone. For "carol"
  // they still create an entry, with a count of 0 and an empty last message.
  const signal = { SendMsgControl: { NoUnread: 1, NoLastMsg: 1 } } as const;
  add(receive(signal));
  add(receive({ ...signal, From_Account: "carol" }));
  expect([...updates.values()]).toMatchObject([
    { unreadCount: 2, lastMessage: { fromAccount: "me" } },
    { conversationID: "C2Ccarol", unreadCount: 0, lastMessage: "" },
  ]);
});

// One notice serves both parsers, since it carries a receiving account as well as a group ID; each
// parser takes its own target.
test("reads notices of changed messages", () => {
  const notice = { ...oneToOneRecord, MsgVersion: 2, CloudCustomData: "c", GroupId: "g1" };
  const change = { from: "bob", time: 101, random: 7, sequence: 5, messageVersion: 2 };

  expect(messageHelper.parseServerPushC2CModifyMessage(notice)).toMatchObject({
    ...change,
    to: "me",
  });
  expect(messageHelper.parseServerPushGroupModifyMessage(notice)).toMatchObject({
    ...change,
    groupID: "g1",
    elements: [{ content: { text: "hi" } }],
  });
});
