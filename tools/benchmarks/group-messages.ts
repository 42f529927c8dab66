/**
 * How fast messages reach everybody in a large group: in an ordinary one, whose members are told of each, and in a live
 * one, whose listeners fetch them. The clients run in threads of their own and check that nothing is lost or doubled.
 */
import { readFile } from "node:fs/promises";
import { isMainThread, parentPort, Worker, workerData } from "node:worker_threads";
import { chunk, range } from "es-toolkit";

import { TestClient } from "../../services/testing/test-client.ts";
import { LocalService } from "../../tests/service.ts";

const MEMBER_COUNT = 1000;
const MESSAGES_PER_SECOND = 100;
const SECONDS = 10;
/**
 * Has to divide the connected clients of a scene evenly, 200 / 5 = 40 and 1000 / 5 = 200, since
 * `runClients` reckons its share of the messages with exactly this many threads.
 */
const THREAD_COUNT = 5;
const INVITED_AT_ONCE = 300;
const SILENCE_MS = 1000;
/** Linux counts the time of processors in these. */
const PROCESSOR_TICK_MS = 10;

interface Scene {
  readonly name: string;
  readonly groupType: "Public" | "AVChatRoom";
  readonly connectedCount: number;
}

const SCENES: readonly Scene[] = [
  {
    name: "A group of 1,000 members, 200 of them connected",
    groupType: "Public",
    connectedCount: 200,
  },
  {
    name: "A live group with 1,000 listeners",
    groupType: "AVChatRoom",
    connectedCount: MEMBER_COUNT,
  },
];

interface User {
  readonly userID: string;
  readonly userSig: string;
}

interface ThreadData {
  readonly port: number;
  readonly groupId: string;
  readonly isLive: boolean;
  readonly users: readonly User[];
}

interface Heard {
  count: number;
  /** Until the last client of the thread had it. */
  longestDelay: number;
}

/**
 * By the text of the message. It holds the time of sending and the sender, which tells messages
 * apart across clients and threads.
 */
type HeardMessages = Map<string, Heard>;

/**
 * Uses a service of its own for each scene. The service is paused whenever this process opens its
 * files: first to create the group, at the end to count what was stored.
 */
async function measure({ name, groupType, connectedCount }: Scene): Promise<void> {
  const service = await LocalService.start();
  await service.pause();
  const { groupId, users } = await createGroup(service.dataFolder, groupType);
  await service.resume();

  const port = Number(new URL(service.address).port);
  const connected = chunk(users.slice(0, connectedCount), connectedCount / THREAD_COUNT);
  const threads = connected.map((own) => {
    const data: ThreadData = { port, groupId, isLive: groupType === "AVChatRoom", users: own };
    return new Worker(new URL(import.meta.url), { workerData: data });
  });
  // Waits until the clients are logged in and listening, so that this work is not in the processor
  // time measured below.
  await Promise.all(threads.map(nextMessage));

  const ticksBefore = await readProcessorTicks(service.processId);
  // Listens before anybody is told to begin, so that no result can be missed.
  const results = Promise.all(threads.map((thread) => nextMessage<HeardMessages>(thread)));
  for (const thread of threads) thread.postMessage("begin");
  const heard = mergeHeard(await results);
  // Read after the threads have waited for silence, so that the service's work on the last
  // messages is included.
  const ticks = (await readProcessorTicks(service.processId)) - ticksBefore;
  await Promise.all(threads.map((thread) => thread.terminate()));
  await service.pause();

  const sentCount = MESSAGES_PER_SECOND * SECONDS;
  const delays = [...heard.values()].map(({ longestDelay }) => longestDelay).sort((a, b) => a - b);
  const arrived = [...heard.values()].reduce((sum, { count }) => sum + count, 0);
  // 1,000 messages are sent. In the live group the sender fetches its own as well, which makes
  // 1,000 * 1,000; in the ordinary one only the other 199 are expected to be told, which makes
  // 199,000. More doubled than lost messages would give a negative loss.
  const expected = sentCount * (groupType === "AVChatRoom" ? connectedCount : connectedCount - 1);
  const delayAt = (share: number) => delays[Math.floor(delays.length * share)].toFixed(1);
  console.log(
    `${name}, ${MESSAGES_PER_SECOND} messages a second: the last client has one after ${delayAt(0.5)} ms ` +
      `(median), ${delayAt(0.99)} ms (99th percentile), ${expected - arrived} of ` +
      `${expected.toLocaleString("en")} lost, ${await countStored(service.dataFolder, groupId)} stored for ` +
      `${sentCount} sent, ${((ticks * PROCESSOR_TICK_MS) / sentCount).toFixed(1)} ms of a processor for each`,
  );
  await service.stop();
}

/** In the files of the stopped service: registering a thousand people would take minutes. */
async function createGroup(dataFolder: string, Type: Scene["groupType"]) {
  // Imported here and not at the top, because the threads run this file too and need none of it.
  const { readSignatureKey, UserSignatures } =
    await import("../../services/accounts/user-signature.ts");
  // Made with the key from the service's own folder, so that the clients can log in to the service
  // later without having registered.
  const signatures = new UserSignatures(await readSignatureKey(dataFolder), 60 * 60 * 1000);
  const { database, messaging } = await openMessaging(dataFolder);
  const users = range(MEMBER_COUNT).map((number) => {
    const userID = `member-${number}`;
    return { userID, userSig: signatures.create(userID) };
  });
  const addAccount = database.prepare(
    "INSERT INTO accounts (user_id, password_hash, created_at) VALUES (?, 'none', 0)",
  );
  // One change for all accounts instead of a thousand small ones.
  database.change(() => {
    for (const { userID } of users) {
      addAccount.run(userID);
      messaging.profiles.create(userID, userID);
    }
  });

  const [owner, ...others] = users;
  // Runs a command as the owner directly in this process, without a connection.
  const run = (command: string, request: object) =>
    messaging.commands.run(command, request, { userId: owner.userID, instanceId: 0 }).answer;
  const created = run("group_open_http_svc.create_group", { Name: "All", Type });
  const { GroupId: groupId } = created as unknown as { GroupId: string };
  // The listeners of a live group join by themselves in `listenToLiveGroup`, so only the ordinary
  // group is filled here.
  if (Type === "Public") {
    // The 999 others make four requests: three with 300 people and one with 99.
    for (const some of chunk(others, INVITED_AT_ONCE)) {
      const MemberList = some.map(({ userID }) => ({ Member_Account: userID }));
      run("group_open_http_svc.add_group_member", { GroupId: groupId, MemberList });
    }
  }
  // Has to be done before the caller resumes the service, which works with the same files.
  await database.close();
  return { groupId, users };
}

async function openMessaging(dataFolder: string) {
  const { Accounts } = await import("../../services/accounts/accounts.ts");
  const { openDatabase } = await import("../../services/database/open.ts");
  const { createMessaging } = await import("../../services/messaging/messaging.ts");
  const database = openDatabase(dataFolder);
  return { database, messaging: createMessaging(database, new Accounts(database)) };
}

async function countStored(dataFolder: string, groupId: string): Promise<number> {
  const { database } = await openMessaging(dataFolder);
  const { count } = database
    .prepare<{ count: number }>(
      `SELECT count(*) AS count FROM messages JOIN groups USING (chat)
       WHERE group_id = ? AND sender LIKE 'member-%'`,
    )
    .get(groupId)!;
  await database.close();
  return count;
}

function mergeHeard(parts: readonly HeardMessages[]): HeardMessages {
  const all: HeardMessages = new Map();
  for (const [text, { count, longestDelay }] of parts.flatMap((part) => [...part])) {
    // The counts of the threads add up, but the delay is that of the slowest thread: 40 clients
    // after 12 ms and 40 after 15 ms become 80 after 15 ms.
    const known = all.get(text) ?? { count: 0, longestDelay: 0 };
    all.set(text, {
      count: known.count + count,
      longestDelay: Math.max(known.longestDelay, longestDelay),
    });
  }
  return all;
}

/** What all threads of a program have worked so far. On a busy machine it says more than the delays. */
async function readProcessorTicks(processId: number): Promise<number> {
  const status = await readFile(`/proc/${processId}/stat`, "utf8");
  // The program's name, in parentheses, may itself contain spaces, so the fields are counted from
  // behind it. Index 11 is the user time and 12 the system time.
  const fields = status.slice(status.lastIndexOf(")") + 2).split(" ");
  return Number(fields[11]) + Number(fields[12]);
}

function nextMessage<Message>(thread: Worker): Promise<Message> {
  return new Promise((resolve, reject) => {
    thread.once("message", resolve);
    thread.once("error", reject);
  });
}

/** One thread's part of the clients. */
async function runClients({ port, groupId, isLive, users }: ThreadData): Promise<void> {
  // Shared by all clients of this thread, so a count here is the number of them that had the
  // message.
  const heard: HeardMessages = new Map();
  const clients = await Promise.all(
    users.map(async (user) => {
      const client = await TestClient.connect(port);
      const { ErrorCode } = await client.logIn(user);
      if (ErrorCode !== 0) throw new Error(`${user.userID} could not log in: ${ErrorCode}`);

      if (isLive) await listenToLiveGroup(client, groupId, heard);
      else {
        client.onPush = (item) => {
          if ("GroupMsgArray" in item) note(item.GroupMsgArray[0], heard);
        };
      }
      return { client, userID: user.userID };
    }),
  );

  parentPort!.once("message", async () => {
    // Each thread sends a fifth of the messages: one every 1000 * 5 / 100 = 50 ms, which makes 200
    // in 10 seconds.
    const interval = (1000 * THREAD_COUNT) / MESSAGES_PER_SECOND;
    // A random start within the interval keeps the threads from sending in step.
    const start = performance.now() + Math.random() * interval;
    for (let number = 0; number < (SECONDS * 1000) / interval; number++) {
      // Reckoned from the start and not from the last message, so that delays of the timer do not
      // add up. When it is already late, the pause is next to nothing.
      await pause(start + number * interval - performance.now());
      const { client, userID } = clients[number % clients.length];
      // Not awaited, as a slow answer would otherwise hold up the next message and hide the load.
      // A refusal is then an unhandled rejection, which ends the thread and reaches the main
      // thread through `nextMessage`.
      void send(client, userID, groupId, number);
    }
    await quiet(heard);
    parentPort!.postMessage(heard);
  });
  // Comes last: by now the clients are logged in and the listener for the start is in place.
  parentPort!.postMessage("ready");
}

/**
 * The text begins with the time of sending, which `note` reads again, and the user ID after it
 * keeps apart messages of the same moment.
 */
async function send(client: TestClient, userID: string, GroupId: string, number: number) {
  const { ErrorCode } = await client.ask("group_open_http_svc.send_group_msg", {
    From_Account: userID,
    GroupId,
    Random: Math.floor(Math.random() * 2 ** 32),
    ClientSeq: number,
    MsgClientTime: Math.floor(Date.now() / 1000),
    MsgBody: [{ MsgType: "KOVTextElem", MsgContent: { Text: `${now()} ${userID}` } }],
  });
  if (ErrorCode !== 0) throw new Error(`A message was refused: ${ErrorCode}`);
}

async function listenToLiveGroup(client: TestClient, GroupId: string, heard: HeardMessages) {
  const joined = await client.ask("group_open_http_svc.apply_join_group", { GroupId });
  const { LongPollingKey: Key = "", StartSeq = 0 } = joined;
  // Each request starts where the last answer ended, so that nothing is skipped or fetched twice.
  // The delay of a message therefore includes the way back of the request before it.
  const poll = async (from: number): Promise<void> => {
    const request = { Key, StartSeq: from, HoldTime: 90 };
    const answer = await client.ask("group_open_long_polling_http_svc.get_msg", request);
    if (answer.ErrorCode !== 0) throw new Error(`A listener was refused: ${answer.ErrorCode}`);
    // Other events in the list are not messages and would spoil the count.
    for (const item of answer.RspMsgList ?? []) if (item.Event === 3) note(item, heard);
    return poll(answer.NextSeq);
  };
  // Not awaited, as it goes on until the thread is terminated.
  void poll(StartSeq);
}

function note({ MsgBody }: { readonly MsgBody: unknown }, heard: HeardMessages): void {
  const [element] = MsgBody as { MsgContent: { Text: string } }[];
  const { Text } = element.MsgContent;
  // `parseFloat` stops at the space: "5000.25 member-7" gives 5000.25.
  const delay = now() - Number.parseFloat(Text);
  const known = heard.get(Text);
  if (!known) heard.set(Text, { count: 1, longestDelay: delay });
  else {
    known.count++;
    // No comparison needed: the time of sending is the same for all clients, so whoever is later
    // has the longer delay.
    known.longestDelay = delay;
  }
}

/** Resolves when nothing has arrived for a while. */
async function quiet(heard: HeardMessages): Promise<void> {
  const count = () => [...heard.values()].reduce((total, message) => total + message.count, 0);
  // No count can be -1, so at least one pause takes place even if nothing has arrived yet. What
  // comes after a full second of silence is counted as lost.
  let before = -1;
  while (count() !== before) {
    before = count();
    await pause(SILENCE_MS);
  }
}

/** Milliseconds of a clock that all threads share. */
function now(): number {
  return Number(process.hrtime.bigint()) / 1e6;
}

function pause(milliseconds: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, milliseconds));
}

// One scene after another, so that they do not take processor time from each other.
if (isMainThread) for (const scene of SCENES) await measure(scene);
else await runClients(workerData as ThreadData);
