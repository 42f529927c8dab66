/*
 * Sends and changes messages through the public API, with the real messaging module on top of a
 * fake channel. The channel records each packet in `sent` and replies with whatever `answer`
 * returns: a record for success, undefined for no answer, a rejected promise for a refusal. What
 * the rest of the client would hear is collected in `announced` and `modified`. The client's hub,
 * registry and workflows are shared by all tests, so each test starts by clearing them and making
 * a new module.
 */
import { beforeEach, expect, test, vi } from "vitest";

import { ApiManager } from "../core/api/api-registry.ts";
import { ChatCore } from "../core/client-hub.ts";
import type { ProtocolData } from "../core/packets/packet.ts";
import { WorkflowManager } from "../core/workflows/workflow-manager.ts";
import type { ChatInstance } from "../chat-instance.ts";
import type { GroupProfile } from "../records.ts";
import type { ChatMessage } from "./chat-message.ts";
import type { MessageDataHandler } from "./local-message-lists.ts";
import { MessageModule } from "./message-module.ts";

type Body = Record<string, unknown>;

const sent: { command: string; body: Body }[] = [];
const announced: { lastMessage: unknown }[] = [];
const modified = vi.fn();
/**
 * Called anew for each packet, so a test can replace it between two sends.
 */
let answer: (body: Body) => unknown;
let chat: ChatInstance;
let lists: MessageDataHandler;

beforeEach(() => {
  // Empties both arrays in place. They are constants that the channel and the listener below go on
  // filling.
  sent.length = announced.length = 0;
  modified.mockClear();
  // The sequence 77 should reach a group's message but not a one-to-one message, which keeps its
  // own.
  answer = () => ({ MsgTime: 500, MsgSeq: 77 });
  ChatCore.store.set("login", { isLoggedIn: true, userId: "alice", tinyID: "12" });
  ChatCore.appStore.messageStore.getMessages().clear();
  ChatCore.appStore.groupStore.getGroupMap().clear();
  const log = () => {};
  ChatCore.ssoLog = {
    debug: log,
    info: log,
    warn: log,
    error: log,
    isDebugOn: () => false,
  } as never;
  ChatCore.channel = {
    // Records the packet before asking for the answer, so refused and unanswered packets count in
    // `sent` too.
    sendPacket: async ({ head, body }: ProtocolData<Body>) => {
      sent.push({ command: head.servcmd, body });
      return answer(body);
    },
  } as never;

  const { notificationCenter } = ChatCore;
  // Has to come before the subscriptions below and those of the new module. Listeners left from an
  // earlier test would add each announcement to `announced` a second time.
  notificationCenter.rest();
  notificationCenter.subscribeInnerEvent("new_message", ({ result }) =>
    announced.push(...(result as { conversationUpdateFieldList: [] }).conversationUpdateFieldList),
  );
  notificationCenter.subscribeOuterEvent("onMessageModified", modified);

  const registry = ApiManager.getInstance();
  // The module registers its methods while it is being made, so the registry is emptied first and
  // its map is read last.
  registry.reset();
  WorkflowManager.getInstance().init();
  ChatCore.message = new MessageModule();
  lists = ChatCore.message.messageDataHandler;
  chat = registry.getApiMap();
  // With no way to ask for a group's profile, messages to groups that are not in the store, such
  // as `g1`, go straight out. The test about unknown groups registers a method of its own.
  Object.assign(chat, { getGroupProfile: undefined });
});

/**
 * `more` is spread last, so it can add options or replace the ones given here.
 */
function writeTo(to: string, conversationType = "C2C", more = {}): ChatMessage {
  return chat.createTextMessage({ to, conversationType, payload: { text: "hi" }, ...more });
}

/**
 * A conversation's ID is its type followed by the other side: `C2C` and `bob` make `C2Cbob`.
 */
const listOf = (conversationID: string) => lists.getLocalMessageList(conversationID);

test("a sent message takes the service's time, is kept and announced", async () => {
  const message = writeTo("bob", "C2C", { cloudCustomData: "c", needReadReceipt: true });
  // Noted before sending, to show that the sequence 77 in the answer does not replace the
  // message's own.
  const { sequence, random, clientTime } = message;

  expect(await chat.sendMessage(message)).toEqual({ code: 0, data: { message } });
  expect(message).toMatchObject({ status: "success", time: 500, sequence });
  expect(listOf("C2Cbob")).toEqual([message]);
  expect(announced).toEqual([
    { conversationID: "C2Cbob", type: "C2C", message, lastMessage: message, unreadCount: 0 },
  ]);
  expect(sent).toMatchObject([
    {
      command: "openim.sendmsg",
      body: {
        From_Account: "alice",
        To_Account: "bob",
        MsgBody: [{ MsgType: "KOVTextElem", MsgContent: { Text: "hi" } }],
        CloudCustomData: "c",
        MsgSeq: sequence,
        MsgRandom: random,
        MsgClientTime: clientTime,
        SendMsgControl: [],
        IsNeedReadReceipt: 1,
        OfflinePushInfo: {
          PushFlag: 0,
          ApnsInfo: { InterruptionLevel: "active" },
          AndroidInfo: { VIVOClassification: 1 },
        },
      },
    },
  ]);
  // A lifetime of 0 would make this a message for online users only, so an ordinary one must not
  // carry the field.
  expect(sent[0].body).not.toHaveProperty("MsgLifeTime");
});

test("a group gives its message a sequence; only the first 50 named members receive it", async () => {
  // Keeps the expected warning out of the test's output and records it for the check at the end.
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const receiverList = Array.from({ length: 60 }, (_, index) => `u${index}`);
  const message = writeTo("g1", "GROUP", { receiverList, priority: "High" });

  await chat.sendMessage(message);
  expect(message.sequence).toBe(77);
  expect(sent[0]).toMatchObject({
    command: "group_open_http_svc.send_group_msg",
    body: { GroupId: "g1", MsgPriority: "High", GroupAtInfo: [], OnlineOnlyFlag: 0 },
  });
  expect(sent[0].body.To_Account).toEqual(receiverList.slice(0, 50));
  expect(warn).toHaveBeenCalledWith("ReceiverListLimit");
});

test("a message for online users stays out of the lists of a one-to-one chat, not of a group", async () => {
  const messageControlInfo = { excludedFromUnreadCount: true };
  const options = { onlineUserOnly: true, messageControlInfo };

  await chat.sendMessage(writeTo("bob"), options);
  expect(sent[0].body).toMatchObject({ MsgLifeTime: 0, OfflinePushInfo: { PushFlag: 1 } });
  expect(sent[0].body).not.toHaveProperty("SendMsgControl");
  expect([listOf("C2Cbob"), announced]).toEqual([[], []]);

  // With the same options, the group's message is still kept and announced, and its push stays on,
  // shown by `PushFlag` 0.
  await chat.sendMessage(writeTo("g1", "GROUP"), options);
  expect(sent[1].body).toMatchObject({ OnlineOnlyFlag: 1, OfflinePushInfo: { PushFlag: 0 } });
  expect(sent[1].body).not.toHaveProperty("SendMsgControl");
  expect([listOf("GROUPg1").length, announced.length]).toEqual([1, 1]);
});

test("a message may keep out of counts, of the conversation list, and of the application's hooks", async () => {
  await chat.sendMessage(writeTo("bob"), {
    messageControlInfo: {
      excludedFromUnreadCount: true,
      excludedFromLastMessage: true,
      excludedFromContentModeration: true,
    },
    webhookInfo: { disableCloudMessagePreHook: true, disableCloudMessagePostHook: true },
  });

  expect(sent[0].body).toMatchObject({
    SendMsgControl: ["NoUnread", "NoLastMsg", "NoMsgCheck"],
    ForbidCallbackControl: ["ForbidBeforeSendMsgCallback", "ForbidAfterSendMsgCallback"],
  });
  // The conversation is still announced, but with an empty string in place of its last message.
  expect(announced).toMatchObject([{ lastMessage: "" }]);
});

test("a quoted message travels along", async () => {
  const message = writeTo("bob");
  message.quoteInfo = { msgID: "1-2-3", messageTime: 2, messageSequence: 9 };

  await chat.sendMessage(message);
  expect(JSON.parse(sent[0].body.InnerSdkCustomData as string)).toEqual({
    businessQuote: { messageID: "1-2-3", messageTime: 2, messageSequence: 9 },
  });
});

// Each refusal marks the message as failed, but the code decides what else happens: the first two
// leave it in the list, the last two don't, and only 80001 flags its content as risky.
test.each([
  [{ code: 20003, isKept: true, hasRiskContent: false }],
  [{ code: 80001, isKept: true, hasRiskContent: true }],
  [{ code: 10150, isKept: false, hasRiskContent: false }],
  [{ code: 120001, isKept: false, hasRiskContent: false }],
])("a refused message says why: %o", async ({ code, isKept, hasRiskContent }) => {
  // The channel rejects with `errorCode` and `errorInfo`; the caller must get them as `code` and
  // `errorMessage`, together with the message.
  answer = () => Promise.reject({ errorCode: code, errorInfo: "no" });
  const message = writeTo("bob");

  const error = await chat.sendMessage(message).catch((reason: unknown) => reason);
  expect(error).toMatchObject({ code, errorMessage: "no", data: { message } });
  expect(message).toMatchObject({ status: "fail", hasRiskContent });
  expect(listOf("C2Cbob")).toEqual(isKept ? [message] : []);
  expect(lists.isMessageSentByCurrentInstance(message)).toBe(false);
});

test("a message that is sent again replaces its failed copy", async () => {
  answer = () => Promise.reject({ errorCode: 2801, errorInfo: "NETWORK_TIMEOUT" });
  const message = writeTo("bob");
  await expect(chat.sendMessage(message)).rejects.toThrow("NETWORK_TIMEOUT");

  answer = () => ({ MsgTime: 900, MsgSeq: 1 });
  // Set by hand because the test calls `sendMessage` itself. The failed copy is already in the
  // list, and the new try must leave one entry there, not two.
  message.isResend = true;
  await chat.sendMessage(message);
  expect(listOf("C2Cbob")).toEqual([message]);
  expect(message).toMatchObject({ status: "success", time: 900 });
});

test("only an answer counts as success", async () => {
  // The request then yields null, which the sender has to turn into an error of its own, 2100.
  answer = () => undefined;
  const unanswered = writeTo("bob");
  await expect(chat.sendMessage(unanswered)).rejects.toMatchObject({ code: 2100 });
  expect(unanswered.status).toBe("fail");

  const toSystem = chat.createCustomMessage({
    to: "x",
    conversationType: "@KOV#SYSTEM",
    payload: { data: "1" },
  });
  await expect(chat.sendMessage(toSystem)).rejects.toMatchObject({ code: 2106 });
  // The one packet is that of the unanswered message. The message to the system conversation fails
  // without reaching the channel.
  expect([toSystem.status, sent.length]).toEqual(["fail", 1]);
});

test("a message that fails after its sender has logged out is not left to the next user", async () => {
  // Changes the user while the packet is on its way, so that the failure arrives in the session of
  // somebody else.
  answer = () => {
    ChatCore.store.set("login", { userId: "carol" });
    return Promise.reject({ errorCode: 2800, errorInfo: "" });
  };

  await expect(chat.sendMessage(writeTo("bob"))).rejects.toMatchObject({ code: 2800 });
  expect(listOf("C2Cbob")).toEqual([]);
});

test("what is no message, or has no content, is refused before anything is sent", async () => {
  // An empty payload can be made into a message, and is refused only on sending. Its status stays
  // `unSend`, as the attempt never began.
  const empty = chat.createCustomMessage({ to: "b", conversationType: "C2C", payload: {} });

  await expect(chat.sendMessage({} as ChatMessage)).rejects.toMatchObject({ code: 2105 });
  await expect(chat.sendMessage(empty)).rejects.toThrow("content can not be empty");
  expect([empty.status, sent.length]).toEqual(["unSend", 0]);
});

test("asks whether an unknown group can be written to", async () => {
  const groups = ChatCore.appStore.groupStore.getGroupMap();
  const getGroupProfile = vi.fn(async () => ({ code: 0, data: { group: { type: "AVChatRoom" } } }));
  ApiManager.getInstance().registerApi({
    apiName: "getGroupProfile",
    context: { getGroupProfile },
  });

  await expect(chat.sendMessage(writeTo("live", "GROUP"))).rejects.toMatchObject({ code: 2101 });
  await expect(chat.sendMessage(writeTo("@HDX#_c@TOPIC#_t", "GROUP"))).rejects.toMatchObject({
    code: 2101,
  });
  expect(getGroupProfile.mock.calls).toEqual([[{ groupID: "live" }], [{ groupID: "@HDX#_c" }]]);

  // Once the group is in the store, its profile is no longer requested. A group with topics can't
  // be written to itself, hence 2115, but its topic can, and that message goes out under a command
  // of its own.
  groups.set("@HDX#_c", { isSupportTopic: true } as GroupProfile);
  await expect(chat.sendMessage(writeTo("@HDX#_c", "GROUP"))).rejects.toMatchObject({ code: 2115 });
  await chat.sendMessage(writeTo("@HDX#_c@TOPIC#_t", "GROUP"));
  expect(sent).toMatchObject([{ command: "million_group_open_http_svc.send_group_msg" }]);
});

test("plug-ins bring requests of their own, and prepare some types before the sender gets them", async () => {
  // Passed as the `this` of the plug-in's function, which returns the answer directly, so no
  // packet passes through the channel.
  const context = { answer: { time: 5, sequence: 6, streamMessageID: "s1" } };
  ChatCore.message.messageSender.registerSendProtocol(
    "KOVStreamElem",
    async function (this: typeof context) {
      return this.answer;
    },
    context,
  );
  const message = writeTo("bob");
  message.type = "KOVStreamElem";
  expect((await chat.sendMessage(message)).data).toEqual({ message, streamMessageID: "s1" });

  // Nothing has been registered to prepare images here, so the call throws at once instead of
  // returning a rejected promise. That is why it is wrapped in a function.
  message.type = "KOVImageElem";
  expect(() => chat.sendMessage(message)).toThrow("2905");
  expect(sent).toEqual([]);
});

test("a new name of the sender shows on all messages sent before", async () => {
  const earlier = writeTo("bob", "C2C", { nick: "Alice" });
  await chat.sendMessage(earlier);

  // Sending under the new name is what updates the earlier message; the test never touches that
  // one itself.
  await chat.sendMessage(writeTo("bob", "C2C", { nick: "Lady Alice" }));
  expect(earlier.nick).toBe("Lady Alice");
});

test("a changed message shows its new text everywhere", async () => {
  const message = writeTo("bob");
  await chat.sendMessage(message);

  message.payload = { text: "hello" };
  // Echoes the content that was sent, with the next version. The request itself still names
  // version 0, since the message had not been changed before.
  answer = (body) => ({ MsgBody: body.MsgBody, MsgVersion: 1, CloudCustomData: "" });
  expect(await chat.modifyMessage(message)).toEqual({ code: 0, data: { message } });
  expect(sent[1]).toMatchObject({
    command: "openim.modify_c2c_msg",
    body: { MsgVersion: 0, MsgTime: 500, MsgBody: [{ MsgContent: { Text: "hello" } }] },
  });
  expect(message).toMatchObject({ version: 1, isModified: true, payload: { text: "hello" } });
  expect(modified).toHaveBeenCalledExactlyOnceWith({ name: "onMessageModified", data: [message] });
});

test("a change that is refused, or not answered, is reported", async () => {
  const message = writeTo("g1", "GROUP");
  await chat.sendMessage(message);

  // Without an answer there is no content to apply, so the change is reported as an error and
  // nobody is told of a modified message.
  answer = () => undefined;
  await expect(chat.modifyMessage(message)).rejects.toThrow("has not said");
  expect(modified).not.toHaveBeenCalled();

  // The service's copy carries the same numbers as the local message, which lets it be recognised
  // as the same one. Only its version and text differ.
  const { random, sequence, clientTime, time } = message;
  const present = {
    From_Account: "alice",
    ToGroupId: "g1",
    TinyId: "12",
    MsgRandom: random,
    MsgSeq: sequence,
    MsgClientTime: clientTime,
    MsgTimeStamp: time,
    MsgVersion: 3,
    MsgBody: [{ MsgType: "KOVTextElem", MsgContent: { Text: "theirs" } }],
    GroupInfo: {},
  };
  // Serves two requests in turn: the change, which has no `ReqMsgSeqList`, is refused with 2480,
  // and the request for the message's present state, which names sequences, gets the copy above.
  answer = ({ ReqMsgSeqList }) =>
    ReqMsgSeqList
      ? { RspMsgList: [present], IsFinished: 2 }
      : Promise.reject({ errorCode: 2480, errorInfo: "another version" });
  // This text is lost on purpose: after the refusal the message holds `theirs` and version 3.
  message.payload = { text: "mine" };
  const theirs = { payload: { text: "theirs" }, version: 3 };
  await expect(chat.modifyMessage(message)).rejects.toMatchObject({
    code: 2480,
    data: { message: theirs },
  });
  // The next try changes what is there now.
  expect(message).toMatchObject(theirs);
});

test("a message that the service had already taken goes back to its place when it is sent again", async () => {
  const messages = Array.from({ length: 3 }, () => writeTo("bob"));
  // Sends only the first two messages, which get the times 400 and 900. The third is left for the
  // case below.
  for (const [index, MsgTime] of [400, 900].entries()) {
    answer = () => ({ MsgTime });
    await chat.sendMessage(messages[index]);
  }

  answer = () => ({ MsgTime: 500 });
  // Marks the third message as sent again although the list has no copy of it. Its time, 500, must
  // put it between the other two and not at the end.
  messages[2].isResend = true;
  await chat.sendMessage(messages[2]);
  expect(listOf("C2Cbob").map(({ time }) => time)).toEqual([400, 500, 900]);
});
