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
const services = ["QEPChat", "QEPConversation", "QEPUser", "QEPGroup", "QEPFriend"] as const;

let fake: FakeChatClient;
let starts: string[];
let openedConversations: string[];

beforeEach(() => {
  vi.spyOn(console, "log").mockReturnValue();
  engine.forgetUser();
  fake = new FakeChatClient("alice");
  starts = [];
  openedConversations = [];
  for (const name of services) {
    vi.spyOn(engine[name], "init").mockImplementation(() => void starts.push(name));
  }
  vi.spyOn(engine.QEPUser, "getUserProfile").mockResolvedValue({} as never);
  vi.spyOn(engine.QEPConversation, "switchConversation").mockImplementation(async (id) => {
    openedConversations.push(id);
    store.update("conversation", "currentConversationID", id);
    return {};
  });
});

function logIn(userID = "alice", client: FakeChatClient | undefined = fake) {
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
    expect(heard).toEqual([["hello"]]);
  });
});

describe("what the screens show", () => {
  const heard = vi.fn();

  beforeEach(async () => {
    await logIn();
    await engine.QEPConversation.switchConversation("C2Cbob");
    openedConversations = [];
    store.watch("conversation", { currentConversationID: heard });
    heard.mockClear();
    return () => store.unwatch("conversation", { currentConversationID: heard });
  });

  test("stays when the same user logs in again, and the open chat goes on", async () => {
    await logIn();
    expect(openedConversations).toEqual(["C2Cbob"]);
    expect(heard.mock.calls).toEqual([["C2Cbob"]]);
  });

  test("keeps the messages that the same user could not send", async () => {
    const failed = sampleMessage({ status: "fail" });
    engine.QEPChat.updateMessageList([sampleMessage(), failed], "send");

    await logIn();
    await vi.waitFor(() => {
      const listed = store.getData("chat", "messageList");
      expect(listed.map(({ ID }) => ID)).toEqual([failed.ID]);
    });
  });

  test("asks the service again about messages that were under way", async () => {
    const underWay = sampleMessage({ status: "unSend", time: 1 });
    const later = sampleMessage({ time: 2 });
    fake.fail("sendMessage", { code: 3005 });
    await expect(engine.QEPChat.sendMessage(underWay)).rejects.toMatchObject({ code: 3005 });

    await logIn();
    engine.QEPChat.updateMessageList([later], "send");
    await vi.waitFor(() => {
      const listed = store.getData("chat", "messageList");
      expect(listed.map(({ ID, status }) => [ID, status])).toEqual([
        [underWay.ID, "success"],
        [later.ID, "success"],
      ]);
    });
    expect(fake.callsOf("resendMessage")).toHaveLength(1);
  });

  test("is gone as soon as somebody else logs in", async () => {
    await logIn("carol", new FakeChatClient("carol"));
    expect(openedConversations).toEqual([]);
    expect(heard.mock.calls).toEqual([[""]]);
    fake.emit(EVENT.SDK_NOT_READY);
    expect(fake.listenerCount(EVENT.MESSAGE_RECEIVED)).toBe(0);
  });

  test("is gone after the log-out", async () => {
    await engine.logout();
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
    expect(create).toHaveBeenCalledWith(expect.objectContaining({ scene: "engine-lite" }));
    expect(fake.callsOf("use")).toHaveLength(1);
    expect(engine.isReady()).toBe(true);

    store.update("conversation", "currentConversationID", "C2Cbob");
    fake.setReady(false);
    expect(store.getData("conversation", "currentConversationID")).toBe("");
    await engine.login({ SDKAppID: 1, userID: "alice", userSig: "signature" });
    expect(openedConversations).toEqual(["C2Cbob"]);
  });

  test("the login fails when the client is lost before it is ready", async () => {
    fake.answer("login", {});
    const login = engine.login({ SDKAppID: 1, userID: "alice", userSig: "signature" });
    await new Promise((resolve) => setTimeout(resolve));
    fake.emit(EVENT.SDK_NOT_READY);
    await expect(login).rejects.toThrow("sdk not ready");
  });
});
