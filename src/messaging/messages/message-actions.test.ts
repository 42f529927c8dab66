/*
 * Exercises what can be done to messages after they exist: deleting, revoking, pinning,
 * translating, turning speech into text, and sending bodies in the service's own form. Each test
 * logs in a fresh account, prepares the server's answers and then compares three things: the
 * result of the call, the recorded requests and the conversation list. Notices from the service
 * are pushed in by hand, and their effects are awaited through events.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { listedPeer, TestAccount } from "../testing/test-account.ts";
import { EVENT, MessageEnhancer, TYPES } from "../index.ts";
import type { ChatMessage } from "./chat-message.ts";

const DELETE = "openim.delete_c2c_msg_ramble";
const DELETE_IN_GROUP = "group_open_http_svc.delete_group_ramble_msg_by_seq";
const REVOKE = "openim.msgwithdraw";

let ann: TestAccount;
const revoked: object[] = [];

beforeEach(async () => {
  ann = await TestAccount.logIn([listedPeer()]);
  ann.client.use(MessageEnhancer);
  // The list is shared by all tests and filled by the listener below, so it is emptied in place
  // before each one.
  revoked.length = 0;
  ann.client.on(EVENT.MESSAGE_REVOKED, ({ data }) => revoked.push(...data));
  // An empty answer counts as success for these three commands. Tests that need a refusal set
  // another answer later.
  for (const command of [DELETE, DELETE_IN_GROUP, REVOKE]) ann.server.answer(command, {});
});

afterEach(() => ann.end());

async function messagesOf(conversationID: string): Promise<ChatMessage[]> {
  return (await ann.client.getMessageList({ conversationID })).data.messageList;
}

/**
 * Answers the whole conversation, not only what has just arrived. The messages come in one after
 * the other, so their order is fixed.
 */
async function receive(count: number, fields: object = {}): Promise<ChatMessage[]> {
  for (let index = 0; index < count; index++) await ann.receive({ ...fields });
  return messagesOf("ToGroupId" in fields ? "GROUPclub" : "C2Cbob");
}

const inClub = { ToGroupId: "club", GroupInfo: { GroupId: "club", GroupType: "Public" } };

test("deletes the first thirty messages of one conversation that the service has", async () => {
  const options = { to: "bob", conversationType: TYPES.CONV_C2C, payload: { text: "hi" } };
  const list = Array.from({ length: 35 }, () =>
    Object.assign(ann.client.createTextMessage(options), { status: "success" as const }),
  );
  const [passing] = list;
  // The service does not have a message that was only meant for those online, so this one is
  // deleted here alone and does not count towards the thirty.
  passing._onlineOnlyFlag = true;
  const { data } = await ann.client.deleteMessage(list);
  // The result is the online-only message and the thirty after it, 31 in all. The last four of the
  // 35 are left as they were.
  expect(data.messageList).toEqual(list.slice(0, 31));
  const keys = list
    .slice(1, 31)
    .map(({ sequence, random, time }) => `${sequence}_${random}_${time}`);
  // The keys begin with the second message, since the first is unknown to the service.
  expect(ann.server.requestsOf(DELETE)[0].body).toEqual({
    From_Account: "ann",
    To_Account: "bob",
    MsgKeyList: keys,
  });
  expect(list.filter(({ isDeleted }) => isDeleted)).toHaveLength(31);

  // With nothing in the list that the service has, no request goes out, and the count stays at
  // one.
  await ann.client.deleteMessage([passing]);
  expect(ann.server.requestsOf(DELETE)).toHaveLength(1);
});

test("deletes nothing of another conversation, and marks nothing that the service keeps", async () => {
  const [fromBob] = await receive(1);
  const [inGroup] = await receive(1, inClub);
  // The first message decides the conversation. It is the one in the group, so the message from
  // bob is left out without an error.
  expect(await ann.client.deleteMessage([inGroup, fromBob])).toEqual({
    code: 0,
    data: { messageList: [inGroup] },
  });
  expect(ann.server.requestsOf(DELETE_IN_GROUP)[0].body).toEqual({
    GroupId: "club",
    Deleter_Account: "ann",
    Seqs: [String(inGroup.sequence)],
  });

  ann.server.answer(DELETE, { ErrorCode: 70110, ErrorInfo: "no" });
  // The mark is set only after the service has agreed, so a refused deletion leaves the message
  // visible.
  await expect(ann.client.deleteMessage([fromBob])).rejects.toMatchObject({ code: 70110 });
  expect(fromBob.isDeleted).toBe(false);
});

test("after a deletion the conversation shows the message before", async () => {
  // Both messages are held by the client, so the one before can be shown without asking the
  // service again.
  const [, second] = await receive(2);
  await ann.client.deleteMessage([second]);
  expect(ann.conversation("C2Cbob").lastMessage.messageForShow).toBe("text 1");
});

test("after a deletion no refused message takes the place of the last one", async () => {
  const [, second] = await receive(2);
  ann.server.answer("openim.sendmsg", { ErrorCode: 20007, ErrorInfo: "blocked" });
  const options = { to: "bob", conversationType: TYPES.CONV_C2C, payload: { text: "refused" } };
  // The refused message is newer than the one deleted below and would be the next candidate for
  // the last message if its failure were not taken into account.
  const refused = ann.client.createTextMessage(options);
  await expect(ann.client.sendMessage(refused)).rejects.toMatchObject({ code: 20007 });
  await ann.client.deleteMessage([second]);
  expect(ann.conversation("C2Cbob").lastMessage.messageForShow).toBe("text 1");
});

test("deletes no message that is on its way, since it arrives", async () => {
  const options = { to: "bob", conversationType: TYPES.CONV_C2C, payload: { text: "hi" } };
  // It has been created but never sent, and unlike in the first test its status is not set to
  // success, so the whole call is rejected.
  const message = ann.client.createTextMessage(options);
  await expect(ann.client.deleteMessage([message])).rejects.toMatchObject({ code: 20026 });
  expect(message.isDeleted).toBe(false);
});

test("takes a message back once, and not when the service refuses", async () => {
  ann.server.answer("openim.sendmsg", { MsgTime: 100, MsgSeq: 1 });
  const options = { to: "bob", conversationType: TYPES.CONV_C2C, payload: { text: "hi" } };
  const message = ann.client.createTextMessage(options);
  await ann.client.sendMessage(message);
  // The request itself succeeds, and the refusal is in the code of the single entry. That code has
  // to become the error, or the message would be marked as revoked.
  ann.server.answer(REVOKE, { RecallRetList: [{ RetCode: 5 }] });
  await expect(ann.client.revokeMessage(message)).rejects.toMatchObject({ code: 5 });
  expect(message.isRevoked).toBe(false);

  // An answer without a `RecallRetList` counts as success.
  ann.server.answer(REVOKE, {});
  await ann.client.revokeMessage(message);
  expect(message).toMatchObject({
    isRevoked: true,
    revoker: "ann",
    revokerInfo: { userID: "ann", nick: "ann's name" },
  });
  // The conversation keeps its own view of the last message, which has to change together with the
  // message.
  expect(ann.conversation("C2Cbob").lastMessage).toMatchObject({
    isRevoked: true,
    revoker: "ann",
  });
  await expect(ann.client.revokeMessage(message)).rejects.toThrow("message has been revoked");
  // Two requests belong to the refused and the accepted attempt. The third call fails before it
  // reaches the service.
  expect(ann.server.requestsOf(REVOKE)).toHaveLength(2);
});

test("shows that the peer has taken a message back, once, with the number of unread ones", async () => {
  const [, second] = await receive(2);
  // The sequence and the random number point to the second message received. `Reason` is empty, so
  // the text is expected from `Revoke_Reason`.
  const entry = {
    From_Account: "bob",
    To_Account: "ann",
    MsgSeq: 2,
    MsgRand: 2,
    RevokerInfo: { Revoker_Account: "bob", Reason: "", Revoke_Reason: "typo" },
  };
  const notice = { WithdrawC2cMsgNotify: { C2cWithdrawInfoArray: [entry] } };
  // The second notice has an empty list and must not raise an event of its own, which is why
  // exactly one is expected.
  await ann.push({
    C2cNotifyMsgArray: [notice, { WithdrawC2cMsgNotify: { C2cWithdrawInfoArray: [] } }],
  });
  await vi.waitFor(() => expect(revoked).toHaveLength(1));
  // The event hands out the same object that the message list holds, not a copy, so screens that
  // show it see the change.
  expect(revoked[0]).toBe(second);
  expect(second).toMatchObject({
    isRevoked: true,
    revokeReason: "typo",
    revokerInfo: { userID: "bob", nick: "bob's name" },
  });
  // Two messages were unread, and the revoked one no longer counts, which leaves one.
  expect(ann.conversation("C2Cbob")).toMatchObject({
    unreadCount: 1,
    lastMessage: { isRevoked: true },
  });
});

test("shows in the list that a message is revoked which was never opened here", async () => {
  // No message list has been fetched in this test, so the client has only the conversation entry
  // to compare with.
  const entry = { From_Account: "bob", To_Account: "ann", MsgSeq: 1, MsgRand: 9 };
  const RevokerInfo = { Revoker_Account: "bob" };
  const C2cWithdrawInfoArray = [{ ...entry, RevokerInfo }];
  await ann.push({ C2cNotifyMsgArray: [{ WithdrawC2cMsgNotify: { C2cWithdrawInfoArray } }] });
  await vi.waitFor(() =>
    expect(revoked).toMatchObject([{ conversationID: "C2Cbob", sequence: 1 }]),
  );
  // Without the message itself the event can give only what the notice says, so there is no ID.
  expect(revoked[0]).not.toHaveProperty("ID");
  expect(ann.conversation("C2Cbob").lastMessage.isRevoked).toBe(true);

  // Here ann is the sender, so the conversation is named after the receiver: C2Ccem and not
  // C2Cann.
  const ofAnn = { ...entry, From_Account: "ann", To_Account: "cem", RevokerInfo };
  await ann.push({
    C2cNotifyMsgArray: [{ WithdrawC2cMsgNotify: { C2cWithdrawInfoArray: [ofAnn] } }],
  });
  await vi.waitFor(() => expect(revoked.at(-1)).toMatchObject({ conversationID: "C2Ccem" }));
});

test("names the revoked message of a group, and who has revoked it", async () => {
  // The three parts form the expected ID in the order TinyId, client time, random number: "7-5-6".
  const identity = { TinyId: "7", MsgClientTime: 5, Random: 6 };
  // Without a topic the conversation is named after the group. With one it is named after the
  // topic, as the second expected entry shows.
  const tip = (groupID: string, TopicId?: string) => ({
    GroupInfo: { GroupId: groupID, TopicId, From_AccountNick: "Owner" },
    RevokerInfo: { Revoker_Account: "bob", Reason: "off topic" },
    MsgBody: { GroupWithdrawInfoArray: [{ ...identity, GroupId: groupID, TopicId, MsgSeq: 3 }] },
  });
  await ann.push({ Event: 5, GroupTips: [tip("club")] });
  await ann.push({ Event: 5, GroupTips: [tip("@HDX#_c", "@HDX#_c@TOPIC#_t")] });
  await vi.waitFor(() => expect(revoked).toHaveLength(2));
  // Both tips give the nick "Owner", but only the topic's event uses it. For the ordinary group
  // the name comes from bob's profile.
  expect(revoked).toMatchObject([
    {
      conversationID: "GROUPclub",
      ID: "7-5-6",
      revokeReason: "off topic",
      revokerInfo: { userID: "bob", nick: "bob's name" },
    },
    { conversationID: "GROUP@HDX#_c@TOPIC#_t", revokerInfo: { userID: "bob", nick: "Owner" } },
  ]);
});

test("lists pinned messages in order with who pinned them, and hears of changes", async () => {
  // This message is already in the client, so only the other pinned one has to be fetched.
  const [held] = await receive(1, inClub);
  ann.server.answer("group_open_http_svc.get_pinned_messages", {
    PinnedMsgList: [
      { MsgSeq: 30, Pinner_Account: "bob" },
      { MsgSeq: held.sequence, Pinner_Account: "cem" },
    ],
  });
  const MsgBody = [{ MsgType: "KOVTextElem", MsgContent: { Text: "old" } }];
  const record = { From_Account: "bob", ...inClub, MsgSeq: 30, MsgRandom: 4, MsgBody };
  ann.server.answer("group_open_http_svc.group_msg_get", { RspMsgList: [record], IsFinished: 1 });
  const { data } = await ann.client.getPinnedGroupMessageList("club");
  expect(ann.server.requestsOf("group_open_http_svc.group_msg_get").at(-1)!.body).toMatchObject({
    ReqMsgSeqList: [30],
    GetType: 3,
  });
  // The service names 30 first, but the result runs by sequence. Who pinned a message is known
  // only from the pinned list, so it is added to held and fetched messages alike.
  expect(data.messageList).toMatchObject([
    { sequence: held.sequence, pinnerInfo: { userID: "cem", nick: "cem's name" } },
    { sequence: 30, pinnerInfo: { userID: "bob", nick: "bob's name" } },
  ]);

  const changes: object[] = [];
  // The payload is renamed because `data` is already taken by the result above.
  ann.client.on(EVENT.PINNED_GROUP_MESSAGE_UPDATED, ({ data: change }) => changes.push(change));
  const body = { MsgOperatorMemberExtraInfo: { UserId: "bob", NickName: "Bob" } };
  const SdkGroupMessageId = {
    SenderTinyId: "7",
    ClientTime: 5,
    Random: 6,
    ServerTime: 8,
    MsgSeq: 3,
  };
  // The first notice brings the whole message, the second only its identity. From that alone come
  // the ID "7-5-6" and the time 8, which is the server's time and not the client's 5.
  for (const news of [
    { OpType: 16, PinnedMsg: record },
    { OpType: 17, SdkGroupMessageId },
  ]) {
    await ann.push({ Event: 6, GroupTips: [{ ToGroupId: "club", MsgBody: { ...body, ...news } }] });
  }
  // The nick "Bob" is the one in the notice; the profile would give "bob's name".
  expect(changes).toMatchObject([
    { groupID: "club", isPinned: true, message: { sequence: 30, pinnerInfo: { nick: "Bob" } } },
    { groupID: "club", isPinned: false, message: { ID: "7-5-6", sequence: 3, time: 8 } },
  ]);
});

test("passes on translations, and why there is none", async () => {
  const TRANSLATE = "im_open_translate.ws_batch_trans_text";
  const options = { sourceTextList: ["漢"], sourceLanguage: "auto", targetLanguage: "zh" };
  ann.server.answer(TRANSLATE, { CmdErrorCode: { ErrorCode: 0 }, TargetText: ["汉"] });
  expect((await ann.client.translateText(options)).data).toEqual({ translatedTextList: ["汉"] });
  // The outer answer is still a success. The code and text inside `CmdErrorCode` are what the
  // caller has to receive as the error.
  ann.server.answer(TRANSLATE, { CmdErrorCode: { ErrorCode: 7, ErrorInfo: "unknown language" } });
  await expect(ann.client.translateText(options)).rejects.toMatchObject({
    code: 7,
    errorMessage: "unknown language",
  });
});

// Each row has the message, the language, the expected format and the expected engine. The format
// is read from the address, and for the outgoing message from `remoteAudioUrl`, since its `url` is
// a blob. No language and the unknown "xx" lead to the same engine. The ending in capitals in the
// last row matches no format.
test.each([
  [{ flow: "in", payload: { url: "http://f/a.m4a" } }, undefined, "m4a", "16k_zh-PY"],
  [{ flow: "in", payload: { url: "http://f/x.mp3/a.wav?k" } }, "en-US", "mp3", "16k_en"],
  [
    { from: "ann", flow: "out", payload: { url: "blob:1", remoteAudioUrl: "http://f/a.ogg-opus" } },
    "xx",
    "ogg-opus",
    "16k_zh-PY",
  ],
  [{ flow: "in", payload: { url: "http://f/a.WAV" } }, undefined, undefined, undefined],
])("turns the voice message %o into text", async (message, language, format, engine) => {
  const SPEECH = "im_open_speech.ws_sentence_recognition";
  ann.server.answer(SPEECH, { CmdErrorCode: { ErrorCode: 0 }, BytesResult: "hello" });
  const answer = ann.client.convertVoiceToText({ message: message as ChatMessage, language });
  // A row without a format has to fail before any request is made, so the count is checked as well
  // as the error.
  if (!format) {
    await expect(answer).rejects.toMatchObject({ code: 2119 });
    expect(ann.server.requestsOf(SPEECH)).toHaveLength(0);
    return;
  }
  expect((await answer).data).toEqual({ result: "hello" });
  expect(ann.server.requestsOf(SPEECH)[0].body).toMatchObject({
    BytesVoiceFormat: format,
    BytesEngServiceType: engine,
  });
});

test("sends what the application has written in the service's own form", async () => {
  const SEND = "group_open_http_svc.send_group_msg";
  ann.server.answer(SEND, { MsgTime: 5, MsgSeq: 1 });
  // Two elements in one body show that the list is passed on whole and in order.
  const MsgBody = ["a", "b"].map((Text) => ({ MsgType: "KOVTextElem", MsgContent: { Text } }));
  const combo = { GroupId: "club", To_Account: ["bob", "cem"], MsgBody };
  await ann.client.callExperimentalAPI("sendComboMessage", combo);
  // The sender is added by the client; everything else goes out as the application wrote it,
  // including the accounts named next to the group.
  expect(ann.server.requestsOf(SEND)[0].body).toMatchObject({ From_Account: "ann", ...combo });
  // Without a `GroupId` the same call goes to the command for single receivers.
  await ann.client.callExperimentalAPI("sendComboMessage", { To_Account: "bob", MsgBody });
  expect(ann.server.requestsOf("openim.sendmsg")[0].body).toMatchObject({
    To_Account: "bob",
    MsgBody,
  });
  // With neither a group nor an account there is nobody to send to, and the call is rejected.
  await expect(ann.client.callExperimentalAPI("sendComboMessage", { MsgBody })).rejects.toThrow();
});
