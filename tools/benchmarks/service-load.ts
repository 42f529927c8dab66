/**
 * How fast the local service delivers one-to-one messages between many connected clients, with every message on disk
 * before it is answered. The clients run in threads of their own and check that nothing is lost, doubled or reordered.
 */
import { open } from "node:fs/promises";
import { join } from "node:path";
import { isMainThread, parentPort, Worker, workerData } from "node:worker_threads";
import { limitAsync, range } from "es-toolkit";

import { TestClient } from "../../services/testing/test-client.ts";
import { LocalService } from "../../tests/service.ts";

/**
 * Each thread gets 200 / 5 = 40 clients, and with 5 peers each there are 1,000 pairs of sender and
 * receiver.
 */
const CLIENT_COUNT = 200;
/** The service takes no more from one address. */
const REGISTRATIONS_AT_ONCE = 20;
const THREAD_COUNT = 5;
const PEERS_PER_CLIENT = 5;

/** How the clients send: each keeps some messages under way, and may pause before the next one. */
interface Load {
  readonly name: string;
  /**
   * Messages that one client may have sent without an answer yet.
   */
  readonly underWay: number;
  readonly pauseMs: number;
  readonly seconds: number;
}

/**
 * 200 clients with one message every 100 ms make 2,000 a second. The real rate stays a little
 * lower, as the wait for each answer adds to the pause.
 */
const LOADS: readonly Load[] = [
  { name: "2,000 messages a second", underWay: 1, pauseMs: 100, seconds: 5 },
  { name: "as many as it takes", underWay: 8, pauseMs: 0, seconds: 5 },
];

/** What the database holds already, in one-to-one chats of the same users. */
const STORED_MESSAGE_COUNTS = [20_000, 2_000_000];

interface User {
  readonly userID: string;
  readonly userSig: string;
}

interface Result {
  readonly sent: number;
  readonly received: number;
  readonly doubled: number;
  readonly reordered: number;
  /**
   * Milliseconds from sending to arrival, one entry for each message received.
   */
  readonly delays: Float64Array;
}

async function main(): Promise<void> {
  for (const storedCount of STORED_MESSAGE_COUNTS) {
    const service = await LocalService.start();
    const users = await registerUsers(service);
    // The service must let go of its database before storeMessages writes to it, and resumes only
    // once that is closed again.
    await service.pause();
    await storeMessages(service.dataFolder, users, storedCount);
    await service.resume();

    console.log(`\n${CLIENT_COUNT} clients, ${storedCount.toLocaleString("en")} stored messages`);
    const threads = startThreads(Number(new URL(service.address).port), users);
    // Each thread says "ready" once its clients are logged in, so no load starts while a receiver
    // is still missing.
    await Promise.all(threads.map(nextMessage));
    for (const load of LOADS) {
      // Not awaited here, so that the disk is measured while the clients write. The same promise
      // tells measureDisk when to stop.
      const results = measure(threads, load);
      const diskDelay = await measureDisk(service.dataFolder, results);
      print(load, await results);
      console.log(`  (one bare write took the disk ${diskDelay.toFixed(2)} ms meanwhile)`);
    }

    await Promise.all(threads.map((thread) => thread.terminate()));
    await service.stop();
  }
}

function registerUsers(service: LocalService): Promise<User[]> {
  const register = (index: number) =>
    service.post<User>("/api/auth/register", {
      username: `user-${index}`,
      nickname: `User ${index}`,
      password: "correct horse",
    });
  // Starts a registration only when fewer than 20 are running. The answers keep the order of the
  // indexes, whichever comes first.
  return Promise.all(range(CLIENT_COUNT).map(limitAsync(register, REGISTRATIONS_AT_ONCE)));
}

/** Writes them into the file of the stopped service: sending so many would take minutes. */
async function storeMessages(dataFolder: string, users: readonly User[], count: number) {
  // These load only when the main thread gets here. The client threads run this same module but
  // never call this function.
  const { Accounts } = await import("../../services/accounts/accounts.ts");
  const { openDatabase } = await import("../../services/database/open.ts");
  const { createMessaging } = await import("../../services/messaging/messaging.ts");
  const database = openDatabase(dataFolder);
  const { conversations, positions } = createMessaging(database, new Accounts(database));

  const all = users.map(({ userID }) => userID);
  const chats = database.change(() =>
    all.flatMap((userID) =>
      peersOf(userID, all).map((peer) => ({
        chat: conversations.withPeer(userID, peer).chat,
        sender: userID,
        receiver: peer,
      })),
    ),
  );
  // The stored messages take the positions from here + 1 to here + count. The distance of 86,400 ×
  // 2 ** 20, about 90 billion, far exceeds 2,000,000, so all of them stay below the newest
  // position.
  const yesterday = positions.newest() - 24 * 60 * 60 * 2 ** 20;
  // Counts n from 1 to count and deals the messages out in turn: json_each gives the chats the
  // keys 0 to 999, and n % 1000 picks one, so 20,000 messages put 20 on each. One statement does
  // it all, without a round trip for each row.
  database
    .prepare(
      `WITH RECURSIVE
         numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ${count}),
         chats AS MATERIALIZED (SELECT key, value FROM json_each(?))
       INSERT INTO messages (position, chat, sender, receiver, sequence, random, client_time, body)
       SELECT ${yesterday} + n, value ->> 'chat', value ->> 'sender', value ->> 'receiver', n, n, n,
         '[{"MsgType":"KOVTextElem","MsgContent":{"Text":"An older message"}}]'
       FROM numbers JOIN chats ON key = n % ${chats.length}`,
    )
    .run(JSON.stringify(chats));
  await database.close();
}

function startThreads(port: number, users: readonly User[]): Worker[] {
  const all = users.map(({ userID }) => userID);
  return Array.from({ length: THREAD_COUNT }, (_, thread) => {
    // Deals the users out like cards: thread 0 gets users 0, 5, 10 and so on. As the peers of a
    // client are the next five users, four of them live in other threads.
    const own = users.filter((_user, index) => index % THREAD_COUNT === thread);
    // The thread runs this module again and takes the other branch at its end. It needs all user
    // IDs, not just its own, to find the peers.
    return new Worker(new URL(import.meta.url), { workerData: { port, users: own, all } });
  });
}

async function measure(threads: readonly Worker[], load: Load): Promise<Result[]> {
  // Listens before the load is posted, as a result that comes while nobody listens would be lost.
  const results = Promise.all(threads.map((thread) => nextMessage<Result>(thread)));
  for (const thread of threads) thread.postMessage(load);
  return results;
}

/** The median of what every message has to wait for at least. On a busy machine it explains the other figures. */
async function measureDisk(folder: string, end: Promise<unknown>): Promise<number> {
  let hasEnded = false;
  void end.finally(() => (hasEnded = true));
  const delays: number[] = [];
  const file = await open(join(folder, "bare-writes"), "w");
  while (!hasEnded) {
    const start = performance.now();
    await file.write("x");
    // Waits until the data has reached the disk, since a write alone may end in the system's
    // cache.
    await file.datasync();
    delays.push(performance.now() - start);
    // Keeps the probe below 100 writes a second, so that it takes little of the disk from the
    // service.
    await pause(10);
  }
  await file.close();
  // Sorts by value, as the default order would compare numbers as text. Of five delays this takes
  // index 2, of four the upper middle one.
  return delays.sort((one, other) => one - other)[delays.length >> 1];
}

/**
 * Takes one message only, so it has to be called before each one expected. An error thrown in the
 * thread rejects it and so ends the benchmark.
 */
function nextMessage<Message>(thread: Worker): Promise<Message> {
  return new Promise((resolve, reject) => {
    thread.once("message", resolve);
    thread.once("error", reject);
  });
}

function print({ name, seconds }: Load, results: readonly Result[]): void {
  const sum = (field: "sent" | "received" | "doubled" | "reordered") =>
    results.reduce((total, result) => total + result[field], 0);
  const delays = Float64Array.from(results.flatMap((result) => [...result.delays])).sort();
  // The share must stay below 1 to keep the index in range: of 10,000 sorted delays, 0.99 takes
  // index 9,900.
  const delayAt = (share: number) => delays[Math.floor(delays.length * share)].toFixed(2);

  console.log(
    `${name}: ${Math.round(sum("sent") / seconds).toLocaleString("en")} messages a second, ` +
      `delivered in ${delayAt(0.5)} ms (median), ${delayAt(0.99)} ms (99th percentile), ` +
      `${sum("sent") - sum("received")} lost, ${sum("doubled")} doubled, ${sum("reordered")} out of order`,
  );
}

/** One thread's part of the clients. */
async function runClients({ port, users, all }: { port: number; users: User[]; all: string[] }) {
  const clients = await Promise.all(
    users.map(async (user) => {
      const client = await TestClient.connect(port);
      const { ErrorCode } = await client.logIn(user);
      if (ErrorCode !== 0) throw new Error(`${user.userID} could not log in: ${ErrorCode}`);
      return new Writer(client, user.userID, peersOf(user.userID, all));
    }),
  );

  parentPort!.on("message", async (load: Load) => {
    // Each thread counts the seconds from the moment the load reaches it.
    const end = performance.now() + load.seconds * 1000;
    await Promise.all(clients.map((client) => client.write(load, end)));
    // Messages from other threads may still be on their way when the own clients have finished,
    // and would otherwise count as lost.
    await quiet(clients);
    parentPort!.postMessage(resultOf(clients));
  });
  // Sent only after the listener above is in place, because the main thread answers with the first
  // load.
  parentPort!.postMessage("ready");
}

function peersOf(userID: string, all: readonly string[]): string[] {
  const own = all.indexOf(userID);
  // Wraps around at the end: the user at index 198 of 200 writes to 199, 0, 1, 2 and 3. There must
  // be more users than peers, or somebody would write to themselves.
  return Array.from({ length: PEERS_PER_CLIENT }, (_, n) => all[(own + 1 + n) % all.length]);
}

/** Resolves when nothing has arrived for a while. */
async function quiet(clients: readonly Writer[]): Promise<void> {
  const count = () => clients.reduce((total, client) => total + client.delays.length, 0);
  // No count equals -1, so at least one second passes before the first comparison.
  let before = -1;
  while (count() !== before) {
    before = count();
    await new Promise((resolve) => setTimeout(resolve, 1000));
  }
}

function resultOf(clients: readonly Writer[]): Result {
  const results = clients.map((client) => client.takeResult());
  const sum = (field: "sent" | "doubled" | "reordered") =>
    results.reduce((total, result) => total + result[field], 0);
  const delays = Float64Array.from(results.flatMap((result) => result.delays));
  return {
    sent: sum("sent"),
    received: delays.length,
    doubled: sum("doubled"),
    reordered: sum("reordered"),
    delays,
  };
}

/** A client that writes numbered messages to its peers and checks the numbers of those it gets. */
class Writer {
  delays: number[] = [];
  private sent = 0;
  private doubled = 0;
  private reordered = 0;
  /**
   * The number last given to a message for each peer. Like lastNumbers it outlives takeResult,
   * since the numbering runs on from one load to the next.
   */
  private readonly nextNumbers = new Map<string, number>();
  /**
   * The number that came last from each sender.
   */
  private readonly lastNumbers = new Map<string, number>();
  private count = 0;

  constructor(
    private readonly client: TestClient,
    private readonly userID: string,
    private readonly peers: readonly string[],
  ) {
    client.onPush = (item) => {
      if ("C2cMsgArray" in item) this.receive(item.C2cMsgArray[0]);
    };
  }

  async write({ underWay, pauseMs }: Load, end: number): Promise<void> {
    // Runs so many independent loops, each waiting for its answer before it goes on. With 8 of
    // them, 200 clients have up to 1,600 messages under way.
    await Promise.all(
      Array.from({ length: underWay }, async () => {
        // Spreads the clients evenly over the pause.
        if (pauseMs) await pause(Math.random() * pauseMs);
        while (performance.now() < end) {
          await this.send();
          if (pauseMs) await pause(pauseMs);
        }
      }),
    );
  }

  takeResult() {
    const { sent, doubled, reordered, delays } = this;
    this.delays = [];
    this.sent = this.doubled = this.reordered = 0;
    return { sent, doubled, reordered, delays };
  }

  private async send(): Promise<void> {
    // Takes the peers in turn. Peer and numbers are settled before the first await, so loops that
    // run side by side never use the same number twice.
    const peer = this.peers[this.count % this.peers.length];
    const number = (this.nextNumbers.get(peer) ?? 0) + 1;
    this.nextNumbers.set(peer, number);
    // The text carries the number and the time of sending, such as "12 5031.25", which receive
    // takes apart again.
    const answer = await this.client.ask("openim.sendmsg", {
      From_Account: this.userID,
      To_Account: peer,
      MsgSeq: ++this.count,
      MsgRandom: Math.floor(Math.random() * 2 ** 32),
      MsgClientTime: Math.floor(Date.now() / 1000),
      MsgBody: [{ MsgType: "KOVTextElem", MsgContent: { Text: `${number} ${now()}` } }],
    });
    // Nobody catches this in the thread, so it surfaces as the thread's error event and rejects
    // nextMessage.
    if (answer.ErrorCode !== 0) throw new Error(`A message was refused: ${answer.ErrorCode}`);
    this.sent++;
  }

  private receive({ From_Account: sender, MsgBody: [element], IsSyncMsg }: ReceivedMessage): void {
    if (IsSyncMsg) return;

    const [number, sentAt] = (element.MsgContent as { Text: string }).Text.split(" ").map(Number);
    const last = this.lastNumbers.get(sender) ?? 0;
    // After 4, another 4 is doubled and a 6 is out of order. As 6 then becomes the last number, a
    // 7 after it is fine again, so a gap counts once.
    if (number === last) this.doubled++;
    else if (number !== last + 1) this.reordered++;
    this.lastNumbers.set(sender, number);
    this.delays.push(now() - sentAt);
  }
}

type ReceivedMessage = Extract<
  Parameters<TestClient["onPush"]>[0],
  { C2cMsgArray: unknown }
>["C2cMsgArray"][0];

/** Milliseconds of a clock that all threads share. */
function now(): number {
  // Sender and receiver often sit in different threads, so their times must come from one clock.
  // It counts nanoseconds: 5,031,250,000 become 5031.25.
  return Number(process.hrtime.bigint()) / 1e6;
}

function pause(milliseconds: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, milliseconds));
}

if (isMainThread) await main();
else await runClients(workerData as { port: number; users: User[]; all: string[] });
