/*
 * Runs the chat engine against a fake client and checks what the message list shows while messages
 * are sent, refused, sent again, quoted, answered and forwarded. The fake records every call and
 * can hold, fail or answer it, so that a test decides when the client replies and looks at the
 * store in between. Engine and store are singletons shared by all tests, and the hook before each
 * test gives them a new client and an empty state with one open chat, C2Cbob.
 */
import { TYPES, type ChatMessage } from "#messaging";
import { beforeEach, describe, expect, test, vi } from "vitest";

import { QEPChatEngine, QEPStore, type MessageModel } from "../index.ts";
import { FakeChatClient, sampleConversation, sampleMessage } from "../testing/index.ts";

const engine = QEPChatEngine.getInstance();
const store = QEPStore.getInstance();
const chat = engine.QEPChat;
let fake: FakeChatClient;

beforeEach(() => {
  vi.spyOn(console, "log").mockReturnValue();
  fake = new FakeChatClient();
  engine.chat = fake.client;
  engine.userID = "alice";
  engine.isInited = true;
  // The reset has to come before the updates, which would otherwise be wiped with the rest of the
  // store.
  engine.resetStore();
  store.update("conversation", "conversationList", [sampleConversation()]);
  store.update("conversation", "currentConversation", store.getConversationModel("C2Cbob"));
  store.update("conversation", "currentConversationID", "C2Cbob");
});

function shownStatuses(): string[] {
  return store.getData("chat", "messageList").map(({ status }) => status);
}

/**
 * Returns the very object that the engine handed to the client, so changing it changes the
 * engine's message as well.
 */
function lastSent(): ChatMessage {
  return fake.callsOf("sendMessage").at(-1)?.[0] as ChatMessage;
}

function customData(message: ChatMessage) {
  return JSON.parse(message.cloudCustomData) as Record<string, Record<string, unknown>>;
}

describe("sending", () => {
  test("shows the message before the client answers, then what became of it", async () => {
    // The held calls are added to this array as they come in, so waiting[0] exists only after the
    // send below.
    const waiting = fake.hold("sendMessage");
    const sent = chat.sendTextMessage({ payload: { text: "hi" } }, { offlinePushInfo: {} });
    // Nothing is awaited before this check: the message has to be listed, and the client called,
    // in the same turn as the send.
    expect(shownStatuses()).toEqual(["unSend"]);
    expect(lastSent()).toMatchObject({ to: "bob", conversationType: "C2C", cloudCustomData: "" });

    waiting[0].resolve({ message: Object.assign(lastSent(), { status: "success" }) });
    await sent;
    expect(shownStatuses()).toEqual(["success"]);
  });

  // The first refusal brings a copy of the message that is already marked as failed. The second is
  // a bare error, so the engine has to set the status without any help from the client.
  test.each([
    [
      "with the message",
      (message: ChatMessage) => ({ data: { message: { ...message, status: "fail" } } }),
    ],
    ["without it", () => new Error("not logged in")],
  ])("a refusal %s marks the message as failed, and it can be sent again", async (_, refuse) => {
    // The refusal is made inside the fake, where the message is known, and is kept here to check
    // that the caller gets the same object and not a wrapped one.
    const refusal = { current: undefined as unknown };
    fake.answer("sendMessage", (message: ChatMessage) => {
      refusal.current = refuse(message);
      throw refusal.current;
    });
    const answer = chat.sendTextMessage({ payload: { text: "hi" } });
    await expect(answer).rejects.toSatisfy((error) => error === refusal.current);
    expect(shownStatuses()).toEqual(["fail"]);

    // With a newer message behind the failed one, the order of the statuses shows that sending
    // again moves the message to the end.
    chat.updateMessageList([sampleMessage()], "push");
    const [failed] = store.getData("chat", "messageList");
    const again = failed.resendMessage();
    expect(shownStatuses()).toEqual(["success", "unSend"]);
    await again;
    expect(shownStatuses()).toEqual(["success", "success"]);
  });

  describe("while nobody is logged in", () => {
    const lostLogin = { code: 2024 };

    beforeEach(() => {
      chat.init();
      fake.setReady(false);
      fake.fail("sendMessage", lostLogin);
    });

    // A text is made and listed at once, so it keeps its place before a message that arrives
    // during the wait. The custom message cannot be made until the log-in is back, so it is listed
    // only then, behind that message.
    test.each([
      ["a text", "before", () => chat.sendTextMessage({ payload: { text: "hi" } })],
      [
        "what cannot even be made",
        "behind",
        () => {
          fake.answer("createCustomMessage", () => {
            throw lostLogin;
          });
          return chat.sendCustomMessage({ payload: { data: "{}" } });
        },
      ],
    ])("%s waits for the renewed log-in, %s later ones", async (_, place, send) => {
      const sent = send();
      const later = sampleMessage({ time: place === "before" ? 9_999_999_999 : 1 });
      // One turn is enough for the refusal to reach the engine, which must not show it as a
      // failure yet.
      await Promise.resolve();
      expect(shownStatuses()).not.toContain("fail");
      chat.updateMessageList([later], "send");

      // Both calls have to work again before the log-in, because the log-in is what sets the
      // waiting message going.
      for (const name of ["sendMessage", "createCustomMessage"] as const) fake.resume(name);
      await engine.login({ chat: fake.client, SDKAppID: 1, userID: "alice", userSig: "" });
      await sent;
      const index = place === "before" ? 1 : 0;
      expect(store.getData("chat", "messageList")[index].ID).toBe(later.ID);
      expect(shownStatuses()).toEqual(["success", "success"]);
    });

    test("it counts as failed when the log-in does not come back", async () => {
      vi.useFakeTimers();
      const sent = chat.sendTextMessage({ payload: { text: "hi" } });
      // The expectation is attached before the clock moves, so that the rejection already has a
      // handler when it occurs.
      const refusal = expect(sent).rejects.toBe(lostLogin);
      // The wait lasts 30 seconds: after 29 the message is still pending, and one second more
      // makes it fail with the first refusal.
      await vi.advanceTimersByTimeAsync(29_000);
      expect(shownStatuses()).toEqual(["unSend"]);
      await vi.advanceTimersByTimeAsync(1000);
      await refusal;
      expect(shownStatuses()).toEqual(["fail"]);
      vi.useRealTimers();
    });

    test("nothing goes out in the name of the next user", async () => {
      const sent = chat.sendTextMessage({ payload: { text: "hi" } });
      await Promise.resolve();
      // Forgetting the user ends the wait at once, with the original refusal, and the message is
      // not sent again.
      engine.forgetUser();
      await expect(sent).rejects.toBe(lostLogin);
      expect(fake.callsOf("resendMessage")).toEqual([]);
    });
  });

  test("a client without the plug-in for it sends a failed message again, too", async () => {
    // This client has no resendMessage, so the engine must fall back on sendMessage and mark the
    // message with isResend.
    const { createTextMessage, isReady, sendMessage } = fake.client;
    engine.chat = { createTextMessage, isReady, sendMessage } as typeof fake.client;
    fake.fail("sendMessage", new Error("offline"));
    await expect(chat.sendTextMessage({ payload: { text: "hi" } })).rejects.toThrow("offline");

    fake.answer("sendMessage", (message: ChatMessage) => ({
      message: Object.assign(message, { status: "success" }),
    }));
    await store.getData("chat", "messageList")[0].resendMessage();
    expect(lastSent()).toMatchObject({ isResend: true });
    expect(shownStatuses()).toEqual(["success"]);
  });

  test("shows an upload in steps that can be seen", async () => {
    fake.hold("sendMessage");
    void chat.sendFileMessage({ payload: { file: {} } });
    // The engine passes its progress callback along when it creates the message; the test calls it
    // in place of a real upload.
    const { onProgress } = fake.callsOf("createFileMessage")[0][0] as {
      onProgress(progress: number): void;
    };
    const steps: number[] = [];
    const note = ([model]: MessageModel[]) => steps.push(model.progress);
    store.watch("chat", { messageList: note });
    for (const progress of [0.05, 0.12, 0.19, 0.31, 1]) onProgress(progress);
    store.unwatch("chat", { messageList: note });
    // 0.05 is too close to 0, and 0.19 is only 0.07 beyond the 0.12 shown last, so neither is
    // shown. 0.12, 0.31 and 1 are each at least 0.12 further on.
    expect(steps).toEqual([0, 0.12, 0.31, 1]);
  });

  test("a picture waits for the one before it in its chat, also for one that fails", async () => {
    const waiting = fake.hold("sendMessage");
    // A promise that has settled wins the race against a timer of 0 ms, so false means that the
    // picture still has to wait. A message without "after" counts as free.
    const isFree = (index: number) =>
      Promise.race([
        Promise.resolve(fake.callsOf("sendMessage")[index][1]?.after).then(() => true),
        new Promise((resolve) => setTimeout(resolve, 0, false)),
      ]);
    const send = (to: string) =>
      chat.sendImageMessage({ to, conversationType: "C2C", payload: { file: {} } });
    // All of these reach the client at once; only their "after" promises hold pictures back. Bob's
    // are numbers 0, 1 and 3, Lin's is 2, and the text that follows is 4.
    const sent = Promise.allSettled(["bob", "bob", "lin", "bob"].map(send));
    void chat.sendTextMessage({ payload: { text: "hi" } });
    const whichAreFree = () => Promise.all([0, 1, 2, 3, 4].map(isFree));

    expect(await whichAreFree()).toEqual([true, false, true, false, true]);
    // The failure frees picture 1, since the wait uses allSettled. Picture 3 waits for 1, the
    // newest before it in the chat, and stays blocked.
    waiting[0].reject(new Error("too large"));
    expect(await whichAreFree()).toEqual([true, true, true, false, true]);
    waiting[1].resolve({ message: fake.callsOf("sendMessage")[1][0] });
    expect(await whichAreFree()).toEqual([true, true, true, true, true]);
    // The last two pictures must be settled as well, or the await below would never end.
    for (const index of [2, 3]) waiting[index].reject(new Error("too large"));
    await sent;
  });

  test("what no plug-in offers fails with the client's code and lists nothing", async () => {
    const { createTextMessage, isReady } = fake.client;
    engine.chat = { createTextMessage, isReady } as typeof fake.client;
    // The failure names the missing method, so a caller can tell which plug-in call was not
    // available.
    const failure = { code: 2905, message: expect.stringContaining("createImageMessage") };
    await expect(chat.sendImageMessage({ payload: { file: {} } })).rejects.toMatchObject(failure);
    await expect(chat.revokeMessage(sampleMessage())).rejects.toMatchObject({ code: 2905 });
    expect(shownStatuses()).toEqual([]);
  });
});

describe("quotes and replies", () => {
  test("a quote describes the quoted message; members that the caller gives win", async () => {
    const picture = sampleMessage({ type: TYPES.MSG_IMAGE, payload: {}, nick: "Bob" });
    chat.quoteMessage(picture);
    // The given sender replaces "Bob" from the quoted message, while the foreign member "own" must
    // survive the merge.
    const given = JSON.stringify({ own: { a: 1 }, messageReply: { messageSender: "Robert" } });
    await chat.sendTextMessage({ payload: { text: "nice" }, cloudCustomData: given });

    expect(customData(lastSent())).toEqual({
      own: { a: 1 },
      messageReply: {
        messageAbstract: "[图片]",
        messageSender: "Robert",
        messageID: picture.ID,
        messageType: 3,
        messageTime: picture.time,
        messageSequence: picture.sequence,
        version: 1,
      },
    });
    expect(store.getData("chat", "quoteMessage")).toEqual({});
  });

  test("a reply joins the thread, which counts it once it is sent", async () => {
    const root = sampleMessage({ cloudCustomData: '{"own":1}' });
    // The message replied to is itself a reply, so the new one must take over its root ID rather
    // than use its own ID as the root.
    const thread = JSON.stringify({ messageReply: { messageRootID: root.ID } });
    const repliedTo = sampleMessage({ cloudCustomData: thread, payload: { text: "first" } });
    fake.answer("findMessage", (id: string) => (id === root.ID ? root : undefined));
    chat.replyMessage(repliedTo);

    fake.fail("sendMessage", new Error("offline"));
    await expect(chat.sendTextMessage({ payload: { text: "second" } })).rejects.toThrow("offline");
    // A failed send leaves the thread's count untouched and keeps the chosen quote, so the next
    // text still goes out as the reply.
    expect(root.cloudCustomData).toBe('{"own":1}');
    expect(store.getData("chat", "quoteMessage").message).toBe(repliedTo);

    fake.answer("sendMessage", (message: ChatMessage) => ({ message }));
    await chat.sendTextMessage({ payload: { text: "second" } });
    expect(customData(lastSent()).messageReply.messageRootID).toBe(root.ID);
    // The root is changed in place and then handed to modifyMessage, hence the comparison with the
    // same object. Its own member stays beside the new list of replies.
    expect(fake.callsOf("modifyMessage")).toEqual([[root]]);
    expect(customData(root)).toEqual({
      own: 1,
      messageReplies: {
        replies: [{ messageAbstract: "first", messageSender: "bob", messageID: repliedTo.ID }],
      },
    });
  });

  // In the first case the root is found but its custom data is no JSON, and writing to it would
  // destroy what another client put there. In the second the lookup finds no message at all.
  test.each([
    ["cannot be read", "not json"],
    ["is not held any more", undefined],
  ])("a thread whose first message %s is left alone", async (_, cloudCustomData) => {
    const root = cloudCustomData === undefined ? undefined : sampleMessage({ cloudCustomData });
    fake.answer("findMessage", root);
    chat.replyMessage(root ?? sampleMessage());
    await chat.sendTextMessage({ payload: { text: "hi" } });
    expect(fake.callsOf("modifyMessage")).toEqual([]);
  });

  test("a quote that is chosen while a text is on its way waits for the next text", async () => {
    const waiting = fake.hold("sendMessage");
    const sent = chat.sendTextMessage({ payload: { text: "hi" } });
    // Chosen after the text went out without it, this quote must outlive the cleanup that follows
    // the successful send.
    const quoted = chat.quoteMessage(sampleMessage());
    waiting[0].resolve({ message: lastSent() });
    await sent;
    expect(store.getData("chat", "quoteMessage").message).toBe(quoted);
  });
});

test("a refused change is taken back though the chat was left, and a conflict is logged", async () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const message = sampleMessage({ payload: { text: "old" } });
  chat.updateMessageList([message], "push");
  fake.fail("modifyMessage", { code: 2480, data: { message: { ID: "theirs" } } });

  const [model] = store.getData("chat", "messageList");
  const change = model.modifyMessage({ payload: { text: "new" } });
  // The list is emptied while the change is under way, so the old payload has to come back through
  // the model itself and not through a lookup in the list.
  store.reset("chat", ["messageList"]);
  await expect(change).rejects.toMatchObject({ code: 2480 });
  expect(message.payload).toEqual({ text: "old" });
  expect(warn).toHaveBeenCalledWith(expect.stringContaining("修改消息发生冲突"), { ID: "theirs" });
});

describe("forwarding", () => {
  const targets = [
    { conversationID: "C2Ceve", type: TYPES.CONV_C2C },
    { conversationID: "GROUPteam", type: TYPES.CONV_GROUP },
  ] as const;

  test("copies each message to each target, with that target's send options", async () => {
    const messages = [sampleMessage(), sampleMessage()];
    const offlinePushInfo = { title: "Alice" };
    // The params go into the created messages. The other members are send options for every
    // target, unless an entry under a target's conversation ID takes their place.
    const options = {
      params: { needReadReceipt: true },
      offlinePushInfo,
      GROUPteam: { onlineUserOnly: true },
    };
    const answers = await chat.sendForwardMessage(targets, messages, options);

    expect(answers).toHaveLength(4);
    const copies = fake.callsOf("createForwardMessage").map(([copy]) => copy);
    expect(copies).toMatchObject([
      { to: "eve", conversationType: "C2C", payload: messages[0], needReadReceipt: true },
      { to: "eve", payload: messages[1] },
      { to: "team", conversationType: "GROUP", payload: messages[0] },
      { to: "team", payload: messages[1] },
    ]);
    // Copies go out target by target, so index 2 is the first one to the team. Its options replace
    // the common ones entirely, which is why no offlinePushInfo is left there.
    const sendOptions = fake.callsOf("sendMessage").map(([, sent]) => sent);
    expect(sendOptions[0]).toMatchObject({ offlinePushInfo });
    expect(sendOptions[2]).toEqual({ onlineUserOnly: true });
  });

  test("merges messages under a title, with one line for each", async () => {
    const messages = [
      sampleMessage({ nick: "Bob", payload: { text: "123456789012345678[QEPEmoji_Smile]0123" } }),
      sampleMessage({ type: TYPES.MSG_IMAGE, payload: {} }),
    ];
    // Without a profile the title falls back on the user ID "alice".
    fake.fail("getUserProfile", new Error("offline"));
    // The fake translation returns the bare key, so the expected texts below are the keys with
    // their values filled in.
    const translate = (key: string) => key.replace("QEPChat.", "");
    vi.spyOn(engine.QEPTranslate, "t").mockImplementation(translate);
    await chat.sendForwardMessage(targets, messages, { needMerge: true });

    expect(fake.callsOf("createMergerMessage")).toHaveLength(2);
    const [{ payload }] = fake.callsOf("createMergerMessage")[0] as [{ payload: object }];
    expect(payload).toMatchObject({
      messageList: messages,
      title: "Bob 和 alice 的聊天记录",
      abstractList: ["Bob: 123456789012345678[QEPEmoji_Smile]0", "bob: [图片]"],
      compatibleText: "请使用2.10.1或以上版本的即时通信客户端查看此消息",
    });
  });
});
