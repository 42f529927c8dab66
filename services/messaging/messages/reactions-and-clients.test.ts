/*
 * Runs real clients of three people against one running service and checks what their applications
 * get to see: reactions, read receipts, extensions, forwarded histories and growing texts. The
 * people, their group and the service are shared by all tests, so messages pile up and a test
 * looks for its own by ID or type. Most steps follow one pattern: start listening, let somebody
 * act, then await the news.
 */
import { afterAll, beforeAll, expect, test, vi } from "vitest";

import {
  type ChatMessage,
  enterPerson,
  type EventContents,
  type Person,
} from "../../testing/test-person.ts";
import { TestService } from "../../testing/test-service.ts";

type EventName = keyof EventContents;

let service: TestService;
let ann: Person;
let ben: Person;
let cem: Person;
let groupID: string;

// Ann creates the group, so she is a member beside the two in the list. That makes three members,
// two of whom can read what she writes.
beforeAll(async () => {
  service = await TestService.start();
  ann = await enterPerson(service, "annika");
  ben = await enterPerson(service, "benjamin");
  cem = await enterPerson(service, "cemile");
  const memberList = [ben, cem].map(({ userID }) => ({ userID }));
  const { data } = await ann.client.createGroup({ name: "Team", type: "Public", memberList });
  groupID = data.group.groupID;
}, 30_000);

afterAll(async () => {
  // The clients go first, while the service they are connected to is still running.
  await Promise.all([ann, ben, cem].map(({ client }) => client.destroy()));
  await service.stop();
});

/** Ann writes to Ben or to the group. Answers her message and the copies that the others got. */
async function write(conversationType: "C2C" | "GROUP", text = "Lunch?") {
  // The order matters to callers: copies[0] is Ben's in both kinds of chat, and copies[1] is Cem's
  // in the group.
  const readers = conversationType === "C2C" ? [ben] : [ben, cem];
  const message = ann.client.createTextMessage({
    to: conversationType === "C2C" ? ben.userID : groupID,
    conversationType,
    payload: { text },
    needReadReceipt: true,
    isSupportExtension: true,
  });
  await ann.client.sendMessage(message);
  // The sender and the readers hold different objects for the same message, matched by ID. Waiting
  // for the copies here lets a test act on them at once.
  return { message, copies: await Promise.all(readers.map((reader) => arrived(reader, message))) };
}

function arrived({ received }: Person, { ID }: ChatMessage): Promise<ChatMessage> {
  // The callback is tried again as long as it throws, so the error shows up only if the message is
  // still absent when the time runs out.
  return vi.waitFor(() => {
    const copy = received.find((message) => message.ID === ID);
    if (!copy) throw new Error(`${ID} has not arrived`);
    return copy;
  });
}

/** The next news of a kind that somebody's application is told. */
function next<Name extends EventName>({ client }: Person, name: Name): Promise<unknown> {
  // Listening begins with the call, not with the await, so this has to be called before the action
  // that causes the news. The listener removes itself, and a later event needs a new call.
  return new Promise((resolve) => {
    const listener = (event: { data?: unknown }) => {
      client.off(name, listener as never);
      resolve(event.data);
    };
    client.on(name, listener as never);
  });
}

test.each(["C2C", "GROUP"] as const)("everybody sees reactions (%s)", async (type) => {
  const { message, copies } = await write(type);
  const [copy] = copies;
  // The same reaction looks different to each person: the count is shared, but reactedByMyself
  // depends on who is asking.
  const withReaction = (totalUserCount: number, reactedByMyself: boolean) => ({
    messageID: message.ID,
    reactionList: [{ reactionID: "👍", totalUserCount, reactedByMyself }],
  });

  // Both listeners are set before Ben reacts, as the news could otherwise come before anybody
  // listens for it.
  let news = [next(ann, "onMessageReactionsUpdated"), next(ben, "onMessageReactionsUpdated")];
  await ben.client.addMessageReaction(copy, "👍");
  expect(await news[0]).toMatchObject(withReaction(1, false));
  expect(await news[1]).toMatchObject(withReaction(1, true));

  const { data } = await ann.client.getMessageReactions({ messageList: [message] });
  expect(data.resultList).toMatchObject([withReaction(1, false)]);
  const all = { message, reactionID: "👍" };
  expect(await ann.client.getAllUserListOfMessageReaction(all)).toMatchObject({
    data: { userList: [{ userID: ben.userID }], isCompleted: true },
  });

  news = [next(ann, "onMessageReactionsUpdated")];
  await ben.client.removeMessageReaction(copy, "👍");
  // The last reaction taken back is told with a count of 0 rather than by an empty list, so that
  // applications learn to drop it.
  expect(await news[0]).toMatchObject(withReaction(0, false));
});

test("a sender learns who has read", async () => {
  const toBen = await write("C2C");
  let news = next(ann, "onMessageReadReceiptReceived");
  await ben.client.sendMessageReadReceipt(toBen.copies);
  expect(await news).toMatchObject([{ userID: ben.userID, isPeerRead: true }]);

  const { message, copies } = await write("GROUP");
  news = next(ann, "onMessageReadReceiptReceived");
  // Cem alone confirms. Of the three members Ann is the sender and isn't counted, which leaves one
  // who has read and one who hasn't.
  await cem.client.sendMessageReadReceipt([copies[1]]);
  expect(await news).toMatchObject([{ groupID, readCount: 1, unreadCount: 1 }]);
  // The client has also updated the message object that Ann sent, without her asking for it.
  expect(message.readReceiptInfo).toMatchObject({ readCount: 1, unreadCount: 1 });
  await ann.client.getMessageReadReceiptList([message]);
  // Filter 1 asks for those who have not read yet, here Ben.
  const members = await ann.client.getGroupMessageReadMemberList({ message, filter: 1 });
  expect(members.data.unreadUserIDList).toEqual([ben.userID]);
  // Ben is a member and got the message, but only its sender may learn who has read it.
  await expect(
    ben.client.getGroupMessageReadMemberList({ message: copies[0] }),
  ).rejects.toMatchObject({ code: 70117 });
});

test.each(["C2C", "GROUP"] as const)("all see what is attached to a message (%s)", async (type) => {
  const { message, copies } = await write(type);
  const vote = { key: "pizza", value: "ben" };
  let news = next(ann, "onMessageExtensionsUpdated");
  await ben.client.setMessageExtensions(copies[0], [vote]);
  expect(await news).toEqual({ messageID: message.ID, extensions: [vote] });
  expect((await ann.client.getMessageExtensions(message)).data.extensions).toEqual([vote]);

  news = next(ben, "onMessageExtensionsDeleted");
  // No keys are given, so everything attached is deleted, and the news names the keys that went.
  // Ann may remove what Ben attached.
  await ann.client.deleteMessageExtensions(message);
  expect(await news).toEqual({ messageID: message.ID, keyList: ["pizza"] });
  expect((await ben.client.getMessageExtensions(copies[0])).data.extensions).toEqual([]);
});

test("a long history is forwarded as one message", async () => {
  const messageList: ChatMessage[] = [];
  for (let index = 0; index < 12; index++) {
    // Each text has over 2,000 characters, about 24,000 for all twelve. The number in front keeps
    // them distinct, so a wrong order would be noticed.
    messageList.push((await write("C2C", `${index}: ${"long ".repeat(400)}`)).message);
  }
  const payload = { messageList, title: "Our plans", abstractList: ["…"] };
  const options = { to: cem.userID, conversationType: "C2C", payload };
  const { data } = await ann.client.sendMessage(ann.client.createMergerMessage(options));
  const copy = await arrived(cem, data.message);
  // What arrives at first has the title but an empty list. The messages themselves come only with
  // the download, which fills in the same object.
  expect(copy.payload).toMatchObject({ title: "Our plans", messageList: [] });
  await cem.client.downloadMergerMessage(copy);
  expect(copy.payload).toMatchObject({
    messageList: messageList.map(({ ID, payload: text }) => ({
      ID,
      messageBody: [{ payload: text }],
    })),
  });
});

test("a text grows while it is read", async () => {
  // Hides the outer helper of the same name within this test, and adds the receiver to every
  // operation.
  const write = (operation: string, options: object) =>
    ann.client.callExperimentalAPI(operation, { to: ben.userID, ...options });
  const { StreamMsgID: streamMessageID } = (await write("createStreamMessage", {
    chunks: [{ index: 1, markdown: "Let " }],
  })) as { StreamMsgID: string };
  // Creating the stream only yields its ID. This step sends it as a message, along with the second
  // chunk.
  await write("sendStreamMessage", {
    conversationType: "C2C",
    payload: { streamMessageID, chunks: [{ index: 2, markdown: "me " }] },
  });
  const copy = await vi.waitFor(() => {
    const message = ben.received.find(({ type }) => type === "KOVStreamElem");
    // A failed expectation throws and so leads to another try, also while no such message has
    // arrived and the payload is undefined.
    expect(message?.payload).toMatchObject({ markdown: "Let me ", isStreamEnded: false });
    return message!;
  });

  const end = { index: 3, markdown: "think.", isLast: true };
  await write("appendStreamChunks", { streamMessageID, chunks: [end] });
  const whole = { markdown: "Let me think.", isStreamEnded: true };
  // It is the copy received earlier that grows: no second message is looked for. The chunk marked
  // isLast both adds its text and ends the stream.
  await vi.waitFor(() => expect(copy.payload).toMatchObject(whole));
  const conversationID = `C2C${ann.userID}`;
  const { data } = await ben.client.getMessageListHopping({ conversationID });
  // Reading the conversation afterwards has to give the joined text too, not just the first
  // chunks.
  expect(data.messageList.at(-1)?.payload).toMatchObject(whole);
});
