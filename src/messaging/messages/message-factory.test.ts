/*
 * Checks what the message factory fills in by itself: sender, conversation, IDs, sequences and
 * defaults, for messages being written and for received ones. Written messages are made through
 * the registered operations, so the parameter rules apply to them, while received ones come
 * straight from the factory. One factory serves all tests; the registry, the log-in and the
 * profiles that it draws on are set up again before each.
 */
import { beforeEach, expect, test } from "vitest";

import { ApiManager } from "../core/api/api-registry.ts";
import { ChatCore } from "../core/client-hub.ts";
import type { ChatInstance } from "../chat-instance.ts";
import type { GroupProfile, UserProfile } from "../records.ts";
import type { MessageElementClass } from "./elements/message-element.ts";
import { MessageFactory } from "./message-factory.ts";
import { messageRules } from "./parameter-rules.ts";

const factory = new MessageFactory();
let chat: ChatInstance;

beforeEach(() => {
  const registry = ApiManager.getInstance();
  // Has to come first, or it would drop the rules registered next. The map of operations is taken
  // last, once the factory has been initialised.
  registry.reset();
  registry.registerValidateConfig(messageRules);
  factory.init();
  chat = registry.getApiMap();

  const { userStore, groupStore } = ChatCore.appStore;
  // The log-in and the two profiles below supply what the tests expect in from, ID, nick, avatar
  // and nameCard.
  ChatCore.store.set("login", { isLoggedIn: true, userId: "alice", tinyID: "12" });
  userStore.getUserProfileMap().set("alice", { nick: "Alice", avatar: "a.png" } as UserProfile);
  groupStore.getGroupMap().set("g1", { selfInfo: { nameCard: "Captain" } } as GroupProfile);
});

test("a text message is complete before it is sent", () => {
  const message = chat.createTextMessage({
    to: "bob",
    conversationType: "C2C",
    payload: { text: "hi" },
  });

  // Only the receiver, the conversation type and the text were given; the rest is filled in. The
  // ID starts with the sender's tinyID, 12.
  expect(message).toMatchObject({
    ID: `12-${message.clientTime}-${message.random}`,
    conversationID: "C2Cbob",
    from: "alice",
    flow: "out",
    status: "unSend",
    isRead: true,
    nick: "Alice",
    avatar: "a.png",
    type: "KOVTextElem",
    payload: { text: "hi" },
    priority: "Normal",
  });
  // One to one, the message's own client sequence also serves as its sequence.
  expect(message.sequence).toBe(message.clientSequence);
  // In seconds; a precision of -1 allows a difference of less than 5.
  expect(message.clientTime).toBeCloseTo(Date.now() / 1000, -1);

  const next = chat.createTextMessage({ to: "b", conversationType: "C2C", payload: { text: "2" } });
  expect(next.clientSequence).toBe(message.clientSequence + 1);
});

test("whose log-in is being renewed goes on writing", () => {
  const { store } = ChatCore;
  // Lets the factory remember the user, which it falls back on when the store has no log-in.
  factory.handleLogin({ userId: "alice", tinyID: "12" });
  const options = { to: "bob", conversationType: "C2C", payload: { text: "hi" } } as const;
  store.clear("login");
  const whileLoggedOut = chat.createTextMessage(options);
  // A log-in that has begun: the user is known again, the tinyID is not yet.
  store.set("login", { userId: "alice" });
  const whileLoggingIn = chat.createTextMessage(options);
  store.set("login", { userId: "carol" });
  const bySomebodyElse = chat.createTextMessage(options);

  const own = { from: "alice", conversationID: "C2Cbob", flow: "out", senderTinyID: "12" };
  expect([whileLoggedOut, whileLoggingIn]).toMatchObject([own, own]);
  // The remembered tinyID belongs to alice, so it must not end up on a message by carol.
  expect(bySomebodyElse).toMatchObject({ from: "carol", senderTinyID: "" });
});

test("a group message gets the sender's name card and waits for its sequence", () => {
  // The name card given here is expected to lose: the one in the group's profile counts, and for a
  // group that isn't known the result is empty.
  const options = { conversationType: "GROUP", payload: { data: "1" }, nameCard: "Somebody" };

  expect(chat.createCustomMessage({ ...options, to: "g1" })).toMatchObject({
    conversationID: "GROUPg1",
    nameCard: "Captain",
    sequence: 0,
    payload: { data: "1", description: "", extension: "" },
  });
  expect(chat.createCustomMessage({ ...options, to: "unknown" }).nameCard).toBe("");
});

// The last column is a part of the expected error text. A receiver made of spaces counts as none.
test.each([
  ["no text", { to: "bob", conversationType: "C2C", payload: { text: "" } }, "must be a string"],
  ["no receiver", { to: " ", conversationType: "C2C", payload: { text: "a" } }, "to can not be"],
  ["a topic", { to: "t", conversationType: "TOPIC", payload: { text: "a" } }, "is invalid."],
])("refuses a text message with %s", (_, options, reason) => {
  expect(() => chat.createTextMessage(options)).toThrow(reason);
});

test("custom messages need a login, text messages do not", () => {
  ChatCore.store.clear("login");
  const options = { to: "bob", conversationType: "C2C" };

  // Looks for this number within the error's text.
  expect(() => chat.createCustomMessage({ ...options, payload: { data: "1" } })).toThrow("2024");
  expect(chat.createTextMessage({ ...options, payload: { text: "a" } }).status).toBe("unSend");
});

test("received messages belong to the peer, also those that the user sent elsewhere", () => {
  const received = { conversationType: "C2C", flow: "in", clientTime: 100, random: 7 } as const;

  // From somebody else, so the conversation is named after the sender, bob.
  const fromBob = factory.createMessage({ ...received, from: "bob", to: "alice", tinyID: "13" });
  expect(fromBob).toMatchObject({ conversationID: "C2Cbob", flow: "in", isRead: false });
  expect(fromBob).toMatchObject({ ID: "13-100-7", status: "success" });

  // Passed in with flow "in" as well, but the sender is the user who is logged in. It is therefore
  // turned into an outgoing, read message, and the conversation is named after the receiver.
  const fromElsewhere = factory.createMessage({ ...received, from: "alice", to: "bob" });
  expect(fromElsewhere).toMatchObject({ conversationID: "C2Cbob", flow: "out", isRead: true });

  // No tinyID is given, so the ID begins with a number that is fixed for this sender.
  const fromSystem = factory.createMessage({ ...received, from: "@KOV#SYSTEM", to: "g1" });
  expect(fromSystem.ID).toBe("144115198244471703-100-7");
});

test("messages do not share what one of them changes", () => {
  const [changed, other] = [1, 2].map(() =>
    factory.createMessage({ from: "bob", to: "alice", flow: "in", needReadReceipt: true }),
  );
  // Changes a nested object along with plain fields, as defaults held in common would show up in
  // the other message.
  Object.assign(changed, { isRevoked: true, revoker: "bob", readReceiptInfo: { timestamp: 5 } });

  expect(other).toMatchObject({ isRevoked: false, revoker: "", readReceiptInfo: { timestamp: 0 } });
  const fields: string[] = [];
  // This loop also visits inherited enumerable fields, whereas JSON.stringify takes an object's
  // own ones or what toJSON answers. The fields have to show up both ways.
  for (const name in other) fields.push(name);
  expect(fields).toEqual(expect.arrayContaining(["ID", "isRevoked", "payload", "version"]));
  expect(JSON.parse(JSON.stringify(other))).toMatchObject({ ID: other.ID, isRevoked: false });
});

test("element classes are replaced by classes only", () => {
  class LoudText {}
  const known = factory.getElementClass("KOVTextElem");
  // A plain object is ignored without an error, and the class known before stays in place.
  factory.registerElementClass("KOVTextElem", {} as MessageElementClass);
  expect(factory.getElementClass("KOVTextElem")).toBe(known);

  // A type that the factory has not met before can be added in the same way.
  factory.registerElementClass("KOVLoudElem", LoudText as unknown as MessageElementClass);
  expect(factory.getElementClass("KOVLoudElem")).toBe(LoudText);
});
