/**
 * How fast the messaging client takes in one-to-one messages, frame by frame, with parsing, conversation list
 * and events, and how much memory it keeps for each. The frames are handed to the client's socket, so that no
 * network is measured.
 */
import { print } from "../quiet-console.ts";

import { Conversation, create, EVENT } from "#messaging";
import { ScriptedServer } from "#messaging/testing";

interface Round {
  readonly name: string;
  readonly messageCount: number;
  readonly peerCount: number;
}

/** The first one also shows what it costs that none of the program has run before. */
const ROUNDS: readonly Round[] = [
  { name: "just started, 50 conversations", messageCount: 5_000, peerCount: 50 },
  { name: "50 conversations", messageCount: 20_000, peerCount: 50 },
  { name: "a single conversation", messageCount: 20_000, peerCount: 1 },
];
const PART_COUNT = 1_000;

const sockets: WebSocket[] = [];
globalThis.WebSocket = class extends WebSocket {
  constructor(address: string | URL) {
    super(address);
    sockets.push(this);
  }
};

const server = await ScriptedServer.start();
const client = create({ SDKAppID: 1600000001, proxyServer: server.address })!;
client.use(Conversation);
client.setLogLevel(4);

let receivedCount = 0;
let unreadCount = 0;
client.on(EVENT.MESSAGE_RECEIVED, ({ data }) => (receivedCount += data.length));
client.on(EVENT.CONVERSATION_LIST_UPDATED, ({ data }) => {
  unreadCount = data.reduce((sum, conversation) => sum + conversation.unreadCount, 0);
});

for (const round of ROUNDS) {
  const userID = `reader of ${round.name}`;
  await client.login({ userID, userSig: "signature" });
  while (!client.isReady()) await new Promise(setImmediate);
  await measure(userID, round);
  await client.logout();
  growHeap();
}
process.exit();

/**
 * Memory that the program uses for the first time comes slowly. That belongs to the start, and would otherwise count for
 * whichever later round happens to need more.
 */
function growHeap(): void {
  Array.from({ length: 300_000 }, () => ({}));
}

async function measure(userID: string, { name, messageCount, peerCount }: Round): Promise<void> {
  const frames = Array.from({ length: messageCount }, (_, index) =>
    frameOf(userID, `peer${index % peerCount}`, index),
  );
  const socket = sockets.at(-1)!;
  const partTimes: number[] = [];
  receivedCount = 0;
  const memoryBefore = usedMemory();

  for (let start = 0; start < messageCount; start += PART_COUNT) {
    const startedAt = performance.now();
    for (const data of frames.slice(start, start + PART_COUNT)) {
      socket.onmessage?.({ data } as MessageEvent);
    }
    partTimes.push(performance.now() - startedAt);
  }

  const total = partTimes.reduce((sum, time) => sum + time);
  const bytes = (usedMemory() - memoryBefore) / messageCount;
  if (receivedCount !== messageCount || unreadCount !== messageCount) {
    throw new Error(`${receivedCount} messages were told and ${unreadCount} are unread`);
  }
  print(
    `${name}: ${perSecond(messageCount, total)} messages a second`,
    `(first thousand ${perSecond(PART_COUNT, partTimes[0])}, last ${perSecond(PART_COUNT, partTimes.at(-1)!)}),`,
    `${Math.round(bytes)} bytes kept for each`,
  );
}

function frameOf(userID: string, peerID: string, index: number): ArrayBuffer {
  const seconds = 1_700_000_000 + Math.floor(index / 10);
  const message = {
    From_Account: peerID,
    To_Account: userID,
    TinyId: "144115200000000002",
    MsgSeq: index + 1,
    MsgRandom: 10_000_000 + index,
    MsgClientTime: seconds,
    MsgTimeStamp: seconds,
    MsgBody: [{ MsgType: "KOVTextElem", MsgContent: { Text: `This is message ${index}` } }],
    From_AccountNick: `Name of ${peerID}`,
    From_AccountHeadurl: "",
    CloudCustomData: "",
    MsgVersion: 0,
  };
  const frame = {
    head: { servcmd: "im_open_push.msg_push", seq: index },
    body: { NeedAck: 0, SessionData: "", Flag: 0, EventArray: [{ C2cMsgArray: [message] }] },
  };
  return new TextEncoder().encode(JSON.stringify(frame)).buffer;
}

function usedMemory(): number {
  globalThis.gc!();
  return process.memoryUsage().heapUsed;
}

function perSecond(count: number, milliseconds: number): string {
  return Math.round((count / milliseconds) * 1000).toLocaleString("en");
}
