/*
 * Three clients talk to one started service, and the tests check what each of them is told or
 * shown after another has sent, revoked, deleted, pinned or modified a message. Service and
 * clients are started once and shared, so conversations and `received` lists keep growing and the
 * order of the tests matters. Pushes arrive some time after the call that caused them, which is
 * why expectations about the other side are wrapped in `vi.waitFor`. One client connects through a
 * line that can be cut, to compare being told at once with catching up later.
 */
import { ErrorCode } from "#messaging/protocol";
import { afterAll, beforeAll, expect, test, vi } from "vitest";

import { TestLine } from "../../testing/test-line.ts";
import { enterPerson, type Person } from "../../testing/test-person.ts";
import { TestService } from "../../testing/test-service.ts";

/**
 * Serves as the conversation type and also as the start of a conversation ID: `C2C + ann.userID`
 * is the chat with Ann as her peer sees it.
 */
const C2C = "C2C";
const GROUP = "GROUP";
const payload = { text: "Hello" };

let service: TestService;
let line: TestLine;
let ann: Person;
/** Ben's connection can be cut. */
let ben: Person;
let eve: Person;

beforeAll(async () => {
  service = await TestService.start();
  // The line leads to the port of the running service, and Ben's client below connects to the port
  // of the line, so these steps can't change places.
  line = await TestLine.open(service.port);
  ann = await enterPerson(service, "annika");
  ben = await enterPerson(service, "benjamin", line.port);
  eve = await enterPerson(service, "evelyn");
});

afterAll(async () => {
  // The clients go first, while the line and the service that they are connected to still exist.
  await Promise.all([ann, ben, eve].map(({ client }) => client.destroy()));
  line.close();
  await service.stop();
});

async function write(from: Person, to: string, conversationType: string, text = "Hello") {
  const options = { to, conversationType, payload: { text } };
  const { data } = await from.client.sendMessage(from.client.createTextMessage(options));
  // The message from the answer, which later calls such as `revokeMessage` take as it is.
  return data.message;
}

async function historyOf({ client }: Person, conversationID: string) {
  await vi.waitFor(() => expect(client.isReady()).toBe(true));
  return (await client.getMessageList({ conversationID })).data.messageList;
}

/** The messages with which others' clients have heard of revocations. */
function hearRevoked({ client }: Person): { ID?: string; revoker?: string }[] {
  // Returned while still empty and filled by the listener later. Call this before the revocation
  // that is to be heard, as earlier ones are not collected.
  const heard: { ID?: string; revoker?: string }[] = [];
  client.on("onMessageRevoked", ({ data }) => void heard.push(...data));
  return heard;
}

async function conversationOf({ client }: Person, conversationID: string) {
  return (await client.getConversationProfile(conversationID)).data.conversation;
}

test("stickers, places, quotes and forwards arrive as they were sent", async () => {
  const { client } = ann;
  const to = { to: ben.userID, conversationType: C2C };
  const text = client.createTextMessage({ ...to, payload });
  const place = { description: "Home", longitude: 10.5, latitude: 48.4 };
  for (const message of [
    text,
    client.createFaceMessage({ ...to, payload: { index: 3, data: "smile" } }),
    client.createLocationMessage({ ...to, payload: place }),
    client.createQuoteMessage(client.createTextMessage({ ...to, payload: { text: "!" } }), text),
    client.createForwardMessage({ ...to, payload: text }),
  ]) {
    // Sent one after the other, so that they arrive in the order in which they are expected below.
    await client.sendMessage(message);
  }
  // Exactly 5 holds only while nothing was sent to Ben before, so this test has to stay the first
  // that writes to him.
  await vi.waitFor(() => expect(ben.received).toHaveLength(5));
  expect(ben.received).toMatchObject([
    { type: "KOVTextElem", payload },
    { type: "KOVFaceElem", payload: { index: 3, data: "smile" } },
    { type: "KOVLocationElem", payload: place },
    { quoteInfo: { msgID: text.ID } },
    { type: "KOVTextElem", payload },
  ]);
});

test("a text that was written piece by piece is whole when it is forwarded", async () => {
  const chunks = [
    { index: 1, markdown: "Hello " },
    { index: 2, markdown: "Eve", isLast: true },
  ];
  // The indexes give the order of the pieces: "Hello " and "Eve" become "Hello Eve", and `isLast`
  // on the second ends the stream.
  const answer = { to: ben.userID, conversationType: C2C, payload: { chunks } };
  await ann.client.callExperimentalAPI("sendStreamMessage", answer);
  const whole = { markdown: "Hello Eve", isStreamEnded: true };
  await vi.waitFor(() => expect(ben.received.at(-1)?.payload).toMatchObject(whole));

  const original = ben.received.at(-1)!;
  // The payload of a forward is the whole message that Ben received, not that message's own
  // payload.
  const forward = { to: eve.userID, conversationType: C2C, payload: original };
  await ben.client.sendMessage(ben.client.createForwardMessage(forward));
  await vi.waitFor(() => expect(eve.received.at(-1)?.payload).toMatchObject(whole));
});

test("a message that is taken back is gone for the other, there or away", async () => {
  const heard = hearRevoked(ben);
  const first = await write(ann, ben.userID, C2C);
  await ann.client.revokeMessage(first);
  await vi.waitFor(() => expect(heard).toMatchObject([{ ID: first.ID, revoker: ann.userID }]));

  const second = await write(ann, ben.userID, C2C);
  // Ben has to hold the second message before his unread messages are counted and the line is cut.
  // Otherwise the count below would not include it and could not go down by 1.
  await vi.waitFor(() => expect(ben.received.at(-1)!.ID).toBe(second.ID));
  const { unreadCount } = await conversationOf(ben, C2C + ann.userID);
  line.cut();
  await ann.client.revokeMessage(second);
  line.mend();
  // The client needs time to connect again, hence more than the default wait, and a limit for the
  // whole test that is longer still.
  await vi.waitFor(() => expect(heard).toHaveLength(2), 15_000);
  // Compared with the count before, because earlier tests have left unread messages in this chat.
  expect(await conversationOf(ben, C2C + ann.userID)).toMatchObject({
    unreadCount: unreadCount - 1,
    lastMessage: { isRevoked: true, revoker: ann.userID },
  });

  // Eve is neither sender nor receiver of this message.
  await expect(eve.client.revokeMessage(first)).rejects.toThrow();
}, 20_000);

test("a deleted message is gone for one and stays for the other", async () => {
  await write(ann, eve.userID, C2C, "stays");
  const message = await write(ann, eve.userID, C2C, "goes");
  await ann.client.deleteMessage([message]);
  // With "goes" deleted, the message before it becomes the last one for Ann.
  expect((await conversationOf(ann, C2C + eve.userID)).lastMessage.messageForShow).toBe("stays");
  const texts = (await historyOf(eve, C2C + ann.userID)).map(({ payload }) => payload);
  expect(texts).toEqual([{ text: "stays" }, { text: "goes" }]);
});

test("members pin messages, and the owner takes one back", async () => {
  const memberList = [{ userID: ben.userID }, { userID: eve.userID }];
  const options = { name: "Choir", type: "Public", memberList };
  const { groupID } = (await ann.client.createGroup(options)).data.group;
  const pins: object[] = [];
  eve.client.on("onPinnedGroupMessageUpdated", ({ data }) => void pins.push(data));
  const heard = hearRevoked(eve);

  const mention = ben.client.createTextAtMessage({
    to: groupID,
    conversationType: GROUP,
    payload: { text: "Sing!", atUserList: [eve.userID] },
  });
  const { message } = (await ben.client.sendMessage(mention)).data;
  // Also makes sure that the last message Eve holds is this one, which she tries to revoke below.
  await vi.waitFor(() => expect(eve.received.at(-1)?.atUserList).toEqual([eve.userID]));

  await ben.client.pinGroupMessage({ groupID, message, isPinned: true });
  await vi.waitFor(() => expect(pins).toMatchObject([{ groupID, isPinned: true }]));
  const pinned = async () => (await ann.client.getPinnedGroupMessageList(groupID)).data.messageList;
  expect(await pinned()).toMatchObject([
    { payload: { text: "Sing!" }, pinnerInfo: { userID: ben.userID, nick: "benjamin" } },
  ]);

  // Ann did not write this message. She revokes it as the one who created the group, with the copy
  // from the pinned list, while Eve as a plain member is refused.
  const [held] = await pinned();
  await expect(eve.client.revokeMessage(eve.received.at(-1)!)).rejects.toMatchObject({
    code: ErrorCode.NOT_ALLOWED,
  });
  await ann.client.revokeMessage(held);
  await vi.waitFor(() => expect(heard).toMatchObject([{ ID: message.ID, revoker: ann.userID }]));
  // Revoking also unpins: a second event arrives after the one for pinning, and the list is empty.
  await vi.waitFor(() => expect(pins).toHaveLength(2));
  expect(await pinned()).toEqual([]);
});

test("what only those online were sent leads nobody to the stored message before it", async () => {
  const options = { name: "Office", type: "Public", memberList: [{ userID: ben.userID }] };
  const { groupID } = (await ann.client.createGroup(options)).data.group;
  const conversationID = GROUP + groupID;
  const stored = await write(ben, groupID, GROUP, "Important");
  await vi.waitFor(() => expect(ann.received.at(-1)!.ID).toBe(stored.ID));
  const whisper = async () => {
    const text = { to: groupID, conversationType: GROUP, payload: { text: "Psst" } };
    const message = ann.client.createTextMessage(text);
    await ann.client.sendMessage(message, { onlineUserOnly: true });
    return message;
  };
  const sent = await whisper();
  await vi.waitFor(() => expect(ben.received.at(-1)!.ID).toBe(sent.ID));

  const received = ben.received.at(-1)!;
  // Both the sender's own copy and the one that Ben received are tried, each with the client that
  // holds it.
  for (const [{ client }, message] of [[ann, sent] as const, [ben, received] as const]) {
    for (const request of [
      () => client.revokeMessage(message),
      () => client.modifyMessage(message),
      () => client.pinGroupMessage({ groupID, message, isPinned: true }),
      () => client.addMessageReaction(message, "like"),
    ]) {
      await expect(request()).rejects.toMatchObject({ code: ErrorCode.MESSAGE_NOT_FOUND });
    }
    await client.deleteMessage([message]);
    const { data } = await client.getMessageListHopping({ conversationID, direction: 0 });
    // The stored message is still the newest in the history, neither revoked nor modified, so none
    // of the requests has hit it instead.
    expect(data.messageList.at(-1)).toMatchObject({ ID: stored.ID, isRevoked: false, version: 0 });
  }

  await whisper();
  const heard = hearRevoked(ann);
  await ben.client.revokeMessage(stored);
  await vi.waitFor(() => expect(heard).toHaveLength(1));
  const { lastMessage } = await conversationOf(ann, conversationID);
  // Revoking the older message must not replace the newer one that Ann's client shows as the last.
  expect(lastMessage).toMatchObject({ messageForShow: "Psst", isRevoked: false });
});

test("a mention goes with its message, there or away", async () => {
  const options = { name: "Band", type: "Public", memberList: [{ userID: ben.userID }] };
  const { groupID } = (await ann.client.createGroup(options)).data.group;
  const mentions = async () =>
    (await conversationOf(ben, GROUP + groupID)).groupAtInfoList.map(({ from }) => from);
  for (const isAway of [false, true]) {
    const mention = ann.client.createTextAtMessage({
      to: groupID,
      conversationType: GROUP,
      payload: { text: "Play!", atUserList: [ben.userID] },
    });
    const { message } = (await ann.client.sendMessage(mention)).data;
    // The mention has to be there before the line is cut, or the empty list below would prove
    // nothing. In the second round the single entry also shows that the first round left none
    // behind.
    await vi.waitFor(async () => expect(await mentions()).toEqual([ann.userID]));

    if (isAway) line.cut();
    await ann.client.revokeMessage(message);
    line.mend();
    await vi.waitFor(async () => expect(await mentions()).toEqual([]), 15_000);
  }
}, 20_000);

test("what can't be translated is refused with a text for people", async () => {
  const options = { sourceTextList: ["漢語"], sourceLanguage: "auto", targetLanguage: "zh" };
  // Traditional characters are turned into simplified ones, while the same text is refused for
  // English.
  expect((await ann.client.translateText(options)).data.translatedTextList).toEqual(["汉语"]);
  await expect(
    ann.client.translateText({ ...options, targetLanguage: "en" }),
  ).rejects.toMatchObject({ code: ErrorCode.TRANSLATION_UNAVAILABLE });
});
