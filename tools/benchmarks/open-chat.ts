/**
 * What each message costs the chat engine while ten thousand of them arrive: in the open chat and in others,
 * with the list of conversations that comes with them, and while the user answers now and then.
 */
import { print } from "../quiet-console.ts";

import { QEPChatEngine, QEPStore } from "#chat-engine";
import { FakeChatClient, sampleConversation, sampleMessage } from "#chat-engine/testing";
import { EVENT, type ChatConversation, type ChatMessage } from "#messaging";

const MESSAGE_COUNT = 10_000;
const PART_COUNT = 1_000;
const CONVERSATION_COUNT = 200;
const MESSAGES_PER_ANSWER = 10;
const LARGEST_GROWTH = 2;

const fake = new FakeChatClient();
const engine = QEPChatEngine.getInstance();
const store = QEPStore.getInstance();
const conversations = Array.from({ length: CONVERSATION_COUNT }, (_, index) =>
  sampleConversation({ conversationID: `C2Cpeer${index}` }),
);
const [openChat, ...otherChats] = conversations;
let noticeCount = 0;

fake.answer("sendMessage", (message: ChatMessage) => ({
  message: Object.assign(message, { status: "success", time: now() }),
}));
fake.answer("getConversationList", { conversationList: conversations, isSyncCompleted: true });
await engine.login({ chat: fake.client, SDKAppID: 1600000001, userID: "alice", userSig: "s" });
store.watch("chat", { messageList: () => (noticeCount += 1) });
store.watch("conversation", { conversationList: () => (noticeCount += 1) });

// The first round only warms the program up.
await measure(() => openChat, 0);
const growths = [
  await report("in the open chat", () => openChat, 0),
  await report("in the open chat, with answers", () => openChat, MESSAGES_PER_ANSWER),
  await report("in other chats", (index) => otherChats[index % otherChats.length], 0),
];
if (Math.max(...growths) > LARGEST_GROWTH) {
  console.error("Messages cost more in a long chat than in a short one.");
  process.exitCode = 1;
}
process.exit();

async function report(
  place: string,
  pickChat: (index: number) => ChatConversation,
  messagesPerAnswer: number,
): Promise<number> {
  noticeCount = 0;
  const times = await measure(pickChat, messagesPerAnswer);
  const microseconds = times.map((time) => (time / PART_COUNT) * 1000);
  const [first, last] = [microseconds[0], microseconds.at(-1)!];
  print(
    `${MESSAGE_COUNT} messages ${place}: ${first.toFixed(1)} µs for each of the first thousand,`,
    `${last.toFixed(1)} µs of the last, ${noticeCount} notices`,
  );
  return last / first;
}

async function measure(
  pickChat: (index: number) => ChatConversation,
  messagesPerAnswer: number,
): Promise<number[]> {
  await engine.QEPConversation.switchConversation("");
  await engine.QEPConversation.switchConversation(openChat.conversationID);

  const times: number[] = [];
  for (let start = 0; start < MESSAGE_COUNT; start += PART_COUNT) {
    const startedAt = performance.now();
    for (let index = start; index < start + PART_COUNT; index += 1) {
      receive(pickChat(index), index);
      if (messagesPerAnswer && index % messagesPerAnswer === 0) {
        await engine.QEPChat.sendTextMessage({ payload: { text: "yes" } });
      }
    }
    await new Promise(setImmediate);
    times.push(performance.now() - startedAt);
  }
  return times;
}

function receive(conversation: ChatConversation, index: number): void {
  const { conversationID } = conversation;
  const time = now();
  const payload = { text: `This is message ${index}` };
  conversation.lastMessage = { ...conversation.lastMessage, lastTime: time, payload };
  fake.emit(EVENT.CONVERSATION_LIST_UPDATED, conversations);
  fake.emit(EVENT.MESSAGE_RECEIVED, [sampleMessage({ conversationID, payload, time })]);
}

function now(): number {
  return Math.floor(Date.now() / 1000);
}
