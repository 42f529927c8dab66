/*
 * Runs the real engine and store against fake messaging clients, with the start of the services
 * replaced, and checks what a login, a second login, a change of user and a log-out leave behind.
 * Engine and store are single instances shared by the tests, so each test first makes the engine
 * forget its user and then gets a new client. One group passes in a client that is ready; another
 * lets the engine create its own and wait for it.
 */
import { EVENT } from "#messaging";
import { beforeEach, describe, expect, test, vi } from "vitest";

import { QEPStore } from "../store/store.ts";
import { FakeChatClient, sampleMessage } from "../testing/index.ts";
import { QEPChatEngine } from "./chat-engine.ts";
import "./mounted-modules.ts";

const create = vi.hoisted(() => vi.fn());
vi.mock("#messaging", async (importOriginal) => ({ ...(await importOriginal()), create }));

const engine = QEPChatEngine.getInstance();
const store = QEPStore.getInstance();
/**
 * In the order in which the engine starts them; the first test compares the whole sequence.
 */
const services = ["QEPChat", "QEPConversation", "QEPUser", "QEPGroup", "QEPFriend"] as const;

let fake: FakeChatClient;
let starts: string[];
let openedConversations: string[];

beforeEach(() => {
  vi.spyOn(console, "log").mockReturnValue();
  // Lets go of the previous test's client and empties the user's part of the store, which would
  // otherwise leak into this test.
  engine.forgetUser();
  fake = new FakeChatClient("alice");
  starts = [];
  openedConversations = [];
  for (const name of services) {
    vi.spyOn(engine[name], "init").mockImplementation(() => void starts.push(name));
  }
  vi.spyOn(engine.QEPUser, "getUserProfile").mockResolvedValue({} as never);
  // Writes the ID to the store and records it, so that a conversation opened by the engine itself
  // would show up in `openedConversations`.
  vi.spyOn(engine.QEPConversation, "switchConversation").mockImplementation(async (id) => {
    openedConversations.push(id);
    store.update("conversation", "currentConversationID", id);
    return {};
  });
});

function logIn(userID = "alice", client: FakeChatClient | undefined = fake) {
  // With a client passed in, the engine neither creates one nor calls its `login`, provided that
  // it is ready.
  return engine.login({ chat: client?.client, SDKAppID: 1, userID, userSig: "signature" });
}

describe("with a client that is ready", () => {
  test("the services start and the login ends at once", async () => {
    expect(await logIn()).toEqual({});
    expect(starts).toEqual([...services]);
    expect(engine.isInited).toBe(true);
    expect(engine.QEPUser.getUserProfile).toHaveBeenCalledOnce();
    expect(fake.callsOf("login")).toEqual([]);
  });

  test("a second login leaves one handler of each service, and one failing handler stops no other", async () => {
    vi.spyOn(console, "error").mockReturnValue();
    const heard: unknown[] = [];
    // The chat service starts before the conversation service, so the handler that throws is added
    // ahead of the one that records.
    vi.mocked(engine.QEPChat.init).mockImplementation(() =>
      engine.eventCenter.addEvent(EVENT.MESSAGE_RECEIVED, () => {
        throw new Error("fault");
      }),
    );
    vi.mocked(engine.QEPConversation.init).mockImplementation(() =>
      engine.eventCenter.addEvent(EVENT.MESSAGE_RECEIVED, (data) => heard.push(data)),
    );
    await logIn();
    await logIn();
    fake.emit(EVENT.MESSAGE_RECEIVED, ["hello"]);
    // Both logins ran the two `init` mocks, yet one message is heard once: the engine removes the
    // old handlers before it starts the services again.
    expect(heard).toEqual([["hello"]]);
  });
});

test("what somebody opens while the log-in is under way stays open", async () => {
  // The "custom" store is among those emptied for a change of user. A first login has no earlier
  // user to forget, so the flag survives.
  store.update("custom", "currentContactSearchingStatus", true);
  await logIn();
  expect(store.getData("custom", "currentContactSearchingStatus")).toBe(true);
});

describe("what the screens show", () => {
  const heard = vi.fn();

  beforeEach(async () => {
    await logIn();
    await engine.QEPConversation.switchConversation("C2Cbob");
    openedConversations = [];
    store.watch("conversation", { currentConversationID: heard });
    // Calls made during the set-up must not count in the tests.
    heard.mockClear();
    // Vitest runs the returned function after each test; the store outlives the test and would
    // keep calling `heard`.
    return () => store.unwatch("conversation", { currentConversationID: heard });
  });

  test("stays as it is when the same user logs in again", async () => {
    const quoted = sampleMessage();
    store.update("chat", "quoteMessage", { message: quoted, type: "quote" });
    store.update("group", "currentGroupID", "team");
    store.update("user", "targetLanguage", "en");
    const member = { userID: "bob" };
    // The login refreshes the open group, which asks for its members again.
    fake.answer("getGroupMemberList", { memberList: [member], offset: 0 });

    await logIn();
    expect(heard).not.toHaveBeenCalled();
    expect(store.getData("conversation", "currentConversationID")).toBe("C2Cbob");
    expect(store.getData("chat", "quoteMessage").message).toBe(quoted);
    expect(store.getData("user", "targetLanguage")).toBe("en");
    // The engine does not wait for that refresh, so the list may arrive after the login has ended.
    await vi.waitFor(() =>
      expect(store.getData("group", "currentGroupMemberList")).toEqual([member]),
    );
  });

  test("is gone as soon as somebody else logs in", async () => {
    await logIn("carol", new FakeChatClient("carol"));
    expect(openedConversations).toEqual([]);
    // One call with an empty ID: the reset tells the watchers, and nothing is opened for the new
    // user.
    expect(heard.mock.calls).toEqual([[""]]);
    // `fake` is still the client of alice. The engine has to unbind from it before it drops the
    // reference, or its events would reach the state of carol.
    fake.emit(EVENT.SDK_NOT_READY);
    expect(fake.listenerCount(EVENT.MESSAGE_RECEIVED)).toBe(0);
  });

  test("is gone after the log-out", async () => {
    await engine.logout();
    // The engine forgets its client before it logs out, so it has to hold on to it for this one
    // call.
    expect(fake.callsOf("logout")).toHaveLength(1);
    expect(heard.mock.calls).toEqual([[""]]);
    expect(engine.isReady()).toBe(false);
    await expect(engine.logout()).rejects.toMatchObject({ code: -100000 });

    await logIn();
    expect(openedConversations).toEqual([]);
  });
});

describe("with a client of its own", () => {
  beforeEach(() => {
    fake = new FakeChatClient("", false);
    create.mockReset().mockReturnValue(fake.client);
  });

  test("the login ends when the client is ready, and a lost client is taken up again", async () => {
    await engine.login({ SDKAppID: 1, userID: "alice", userSig: "signature" });
    // The engine sets its own scene after copying the options, so a scene given by the caller
    // would be overridden.
    expect(create).toHaveBeenCalledWith(expect.objectContaining({ scene: "engine-lite" }));
    expect(fake.callsOf("use")).toHaveLength(1);
    expect(engine.isReady()).toBe(true);

    store.update("conversation", "currentConversationID", "C2Cbob");
    // The client is lost while the user stays the same, so the second login waits for it again but
    // empties nothing.
    fake.setReady(false);
    await engine.login({ SDKAppID: 1, userID: "alice", userSig: "signature" });
    expect(engine.isReady()).toBe(true);
    expect(store.getData("conversation", "currentConversationID")).toBe("C2Cbob");
  });

  test("the login fails when the client is lost before it is ready", async () => {
    // Answers the login without making the client ready, which leaves the engine waiting.
    fake.answer("login", {});
    const login = engine.login({ SDKAppID: 1, userID: "alice", userSig: "signature" });
    // Timers are real here. One turn of the event loop lets the engine store the waiting login,
    // which the lost client then rejects.
    await new Promise((resolve) => setTimeout(resolve));
    fake.emit(EVENT.SDK_NOT_READY);
    await expect(login).rejects.toThrow("sdk not ready");
  });
});
