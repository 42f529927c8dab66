/**
 * How many people the service lets hear and see each other, everybody everybody in their room: how long each packet is
 * on its way, how many are lost, how busy the service and these callers are, and how quickly the service still answers
 * somebody who chats. `ROOMS=16,9,9 npm run bench full-room` tries three rooms at once.
 */
import { readFile } from "node:fs/promises";
import { isMainThread, parentPort, Worker, workerData } from "node:worker_threads";

import type { PublishedUsersPush } from "#media/protocol";

import {
  KEY_FRAME_START,
  PICTURE_PART,
  PICTURE_PAYLOAD,
  SOUND_PAYLOAD,
  TestMediaClient,
} from "../../services/testing/test-media-client.ts";
import { TestClient } from "../../services/testing/test-client.ts";
import { LocalService } from "../../tests/service.ts";

/** How many people are in each of the rooms that are there at the same time. */
const CASES = process.env.ROOMS
  ? [process.env.ROOMS.split(",").map(Number)]
  : [[2], [6], [12], [16], [24], [16, 9, 9, 9], [30]];
const THREAD_COUNT = 4;
/** Until everybody gets everything. */
const SETTLE_MS = 4000;
const MEASURE_MS = 6000;
const MESSAGE_INTERVAL_MS = 10;

/** 640 × 480 with 15 frames and 500 kbit a second, beside sound every 20 ms. */
const FRAME_INTERVAL_MS = 1000 / 15;
const SOUND_INTERVAL_MS = 20;
const PACKETS_PER_FRAME = 4;
/**
 * Four of these, 15 times a second, are 4 * 1040 * 8 * 15 = 499,200 bits.
 */
const PICTURE_PACKET_BYTES = 1040;
const SOUND_PACKET_BYTES = 80;
const KEY_FRAME_EVERY = 10;

/** The bit of what somebody publishes. */
const PICTURE_FLAG = 1;

/** Left to themselves, the callers would tidy up so seldom and so long that packets wait for them. */
const CALLER_LIMITS = { maxYoungGenerationSizeMb: 3 };
/** Otherwise packets are lost with whoever is late to read them. */
const CALLER_BUFFER_BYTES = 1024 * 1024;

/** Ticks of a processor's time as Linux counts them. */
const TICKS_PER_SECOND = 100;

interface User {
  readonly userID: string;
  readonly userSig: string;
}

interface Caller extends User {
  readonly room: string;
  readonly roomSize: number;
}

interface Result {
  readonly received: number;
  readonly lost: number;
  readonly withoutPictures: number;
  readonly delays: Float64Array;
}

/**
 * Tries the cases one after another against the same service. For each it starts threads, waits
 * until they are ready, lets them measure and meanwhile measures the chat and the processor time
 * itself, so that all figures are from about the same seconds.
 */
async function main(): Promise<void> {
  const service = await LocalService.start();
  const port = Number(new URL(service.address).port);
  const users: User[] = [];
  // The rooms of one case are there together, so their sizes are added up before the largest case
  // is chosen: 16 + 9 + 9 + 9 = 43. The loop below goes one further, as somebody must chat without
  // being in a room.
  const mostPeople = Math.max(...CASES.map((sizes) => sizes.reduce((sum, size) => sum + size)));
  for (let index = 0; index <= mostPeople; index++) {
    const username = `user-${index}`;
    users.push(
      await service.post("/api/auth/register", {
        username,
        nickname: username,
        password: "correct horse",
      }),
    );
  }
  const [writer, ...others] = users;
  const chat = await TestClient.connect(port);
  await chat.logIn(writer);
  console.log(`Nobody calls: ${describe(await measureChat(chat))} until a request is answered`);

  for (const sizes of CASES) {
    // One iterator for all rooms of a case, so that nobody is in two of them. The next case begins
    // again with the same accounts.
    const free = others.values();
    const callers = sizes.flatMap((roomSize, number) =>
      Array.from({ length: roomSize }, () => {
        // The number keeps rooms of equal size apart, and the sizes keep the rooms of different
        // cases apart.
        const room = `room ${number} of ${sizes.join()}`;
        return { ...free.next().value!, room, roomSize };
      }),
    );
    const threads = startThreads(port, callers);
    await Promise.all(threads.map(nextMessage));

    // Listens before the threads are told to begin. Measuring the chat takes about as long as
    // their work, and a message that comes while nobody listens is gone.
    const results = Promise.all(threads.map((thread) => nextMessage<Result>(thread)));
    for (const thread of threads) thread.postMessage("measure");
    const before = await readBusyTicks(service.processId);
    // Counts all threads of this process, so the callers' share includes the main thread with its
    // chat.
    const ownBefore = process.cpuUsage();
    const answers = await measureChat(chat);
    const { user, system } = process.cpuUsage(ownBefore);
    const after = await readBusyTicks(service.processId);
    print(sizes, await results, answers, {
      service: (after - before) / TICKS_PER_SECOND,
      callers: (user + system) / 1e6,
    });
    // The clients of a case live in its threads and end with them, before the next case starts.
    await Promise.all(threads.map((thread) => thread.terminate()));
  }
  chat.socket.close();
  await service.stop();
}

/**
 * Deals the callers out in turn: of six, the threads get 2, 2, 1 and 1. With fewer callers than
 * threads it starts only as many threads as there are callers, as a thread without people would
 * have no first person to read packets.
 */
function startThreads(port: number, callers: readonly Caller[]): Worker[] {
  return Array.from({ length: Math.min(THREAD_COUNT, callers.length) }, (_, thread) => {
    const own = callers.filter((_caller, index) => index % THREAD_COUNT === thread);
    return new Worker(new URL(import.meta.url), {
      workerData: { port, own },
      resourceLimits: CALLER_LIMITS,
    });
  });
}

/** How long small requests take, in milliseconds. */
async function measureChat(client: TestClient): Promise<Float64Array> {
  const times: number[] = [];
  const end = performance.now() + MEASURE_MS;
  while (performance.now() < end) {
    // One request at a time: the next begins after the answer and a pause, so a slow service gets
    // fewer requests, not a queue of them.
    const start = performance.now();
    await client.ask("heartbeat.alive", {});
    times.push(performance.now() - start);
    await pause(MESSAGE_INTERVAL_MS);
  }
  // A typed array sorts by number without a comparison, whereas a plain array would sort its
  // values as text.
  return Float64Array.from(times).sort();
}

/** Of all threads together. Other systems than Linux give NaN. */
async function readBusyTicks(processId: number): Promise<number> {
  const fields = await readFile(`/proc/${processId}/stat`, "utf8").catch(() => "");
  // The name of the program stands in parentheses and may contain spaces, so counting begins after
  // the last one. From there, user and system time are the fields with index 11 and 12.
  const [, , , , , , , , , , , user, system] = fields.slice(fields.lastIndexOf(")") + 2).split(" ");
  return Number(user) + Number(system);
}

function print(
  sizes: readonly number[],
  results: readonly Result[],
  answers: Float64Array,
  busySeconds: { readonly service: number; readonly callers: number },
): void {
  const sum = (count: (result: Result) => number) =>
    results.reduce((total, result) => total + count(result), 0);
  const seconds = MEASURE_MS / 1000;
  const received = sum((result) => result.received);
  const lost = sum((result) => result.lost);
  const withoutPictures = sum((result) => result.withoutPictures);
  // Each thread hands over its delays in the order of arrival, and percentiles cannot be joined
  // from parts, so everything is put together and sorted here.
  const delays = Float64Array.from(results.flatMap((result) => [...result.delays])).sort();
  // Busy seconds for each second measured: 3 s of processor time within 6 s are 0.50 cores.
  const cores = (busy: number) => (busy / seconds).toFixed(2);
  console.log(
    `${sizes.join(" + ")} people${withoutPictures ? `, ${withoutPictures} with sound alone` : ""}: ` +
      `${Math.round(received / seconds).toLocaleString("en")} packets a second, ` +
      `${((lost / (received + lost)) * 100).toFixed(2)} % lost, on their way for ${describe(delays)}; ` +
      `the service takes ${cores(busySeconds.service)} cores beside ${cores(busySeconds.callers)} of the callers, ` +
      `and answers a request in ${describe(answers)}`,
  );
}

/**
 * Takes sorted values, at least one. Of 200 values, the 99th percentile is the one with index 198.
 */
function describe(sorted: Float64Array): string {
  const at = (share: number) => sorted[Math.floor(sorted.length * share)].toFixed(2);
  return `${at(0.5)} ms (median), ${at(0.99)} ms (99th percentile)`;
}

/**
 * An error in the thread rejects the promise, so that a failed caller ends the benchmark. Whoever
 * calls this must do so before the message can come.
 */
function nextMessage<Message>(thread: Worker): Promise<Message> {
  return new Promise((resolve, reject) => {
    thread.once("message", resolve);
    thread.once("error", reject);
  });
}

/** One thread's part of the people. */
async function runPeople({ port, own }: { port: number; own: Caller[] }) {
  // All at once, since `enter` waits for the whole room. One after another, the first would wait
  // forever for people who have not yet been let in.
  const people = await Promise.all(own.map((caller) => enter(port, caller)));
  const timers = people.flatMap((person) => speak(person));
  await pause(SETTLE_MS);
  parentPort!.postMessage("ready");
  await nextMessage(parentPort as unknown as Worker);

  // One for each person, because `enter` gives everybody the same stream numbers from 1000 on.
  // Shared, the streams of different people would be mixed up.
  const arrivals = people.map(() => new Arrivals());
  const delays: number[] = [];
  for (const [index, person] of people.entries()) {
    // One reads what it gets; of the others only the number counts.
    person.readsPackets = index === 0;
    // Added only now, so that packets from the time of settling are not counted.
    person.udp.on("message", (datagram) => arrivals[index].add(datagram));
  }
  people[0].onPacket = ({ payload }) => {
    // The counterpart of `stamp`: byte 0 is the mark, bytes 1 to 8 are the time of sending.
    // Shorter payloads hold no time to read.
    if (payload.length > 9) delays.push(now() - payload.readDoubleBE(1));
  };
  await pause(MEASURE_MS);
  parentPort!.postMessage({
    received: arrivals.reduce((sum, { received }) => sum + received, 0),
    lost: arrivals.reduce((sum, { lost }) => sum + lost, 0),
    withoutPictures: people.filter((person) => !sendsPictures(person)).length,
    delays: Float64Array.from(delays),
  } satisfies Result);
  timers.forEach(clearInterval);
}

/** The packets that one person gets. Their numbers, which anybody can read, tell how many are lost. */
class Arrivals {
  received = 0;
  private readonly streams = new Map<number, { first: number; highest: number }>();

  get lost(): number {
    const streams = [...this.streams.values()];
    // Numbers from 100 to 109 mean 10 sent packets; if 9 came, 1 is lost. What is missing before
    // the first or after the highest number seen cannot be noticed.
    const sent = streams.reduce((sum, { first, highest }) => sum + highest - first + 1, 0);
    return sent - this.received;
  }

  add(datagram: Buffer): void {
    const [kind, second] = datagram;
    // The same socket also gets other things. Media packets begin with a byte of at least 128, and
    // a second byte from 192 to 223 marks control packets, which have no sequence number to count.
    const isMedia = kind >= 128 && (second < 192 || second > 223);
    if (!isMedia) return;

    this.received += 1;
    const sequence = datagram.readUInt16BE(2);
    const ssrc = datagram.readUInt32BE(8);
    const stream = this.streams.get(ssrc);
    // Packets can overtake each other, so a late one must not lower the highest number.
    if (stream) stream.highest = Math.max(stream.highest, sequence);
    else this.streams.set(ssrc, { first: sequence, highest: sequence });
  }
}

/** As the service has told somebody last. */
function sendsPictures({ pushes, tinyId }: TestMediaClient): boolean {
  // Needs at least one such push to have come. Somebody who is missing in the list counts as
  // sending no pictures.
  const { userList } = pushes.findLast(({ cmd }) => cmd === 23)!.data as PublishedUsersPush;
  const own = userList.find(({ srcTinyId }) => srcTinyId === tinyId);
  return ((own?.flag ?? 0) & PICTURE_FLAG) !== 0;
}

/**
 * Joins and publishes first and subscribes last, because the others' IDs are known only when the
 * whole room is there.
 */
async function enter(port: number, caller: Caller): Promise<TestMediaClient> {
  const client = await TestMediaClient.connect(port, caller);
  client.readsPackets = true;
  client.onPacket = () => {};
  await client.join(caller.room);
  client.udp.setRecvBufferSize(CALLER_BUFFER_BYTES);
  client.reportArrivals();
  await client.publish();
  const { userList } = await waitForAll(client, caller.roomSize);
  const others = userList.filter(({ srcTinyId }) => srcTinyId !== client.tinyId);
  for (const [index, { srcTinyId }] of others.entries()) {
    // Blocks of ten keep the five streams of each person apart: the first has 1000 to 1004, the
    // second 1010 to 1014.
    const first = 1000 + index * 10;
    await client.subscribe(srcTinyId, {
      audioSsrc: first,
      bigVideoSsrc: first + 1,
      bigVideoRtxSsrc: first + 2,
      auxVideoSsrc: first + 3,
      auxVideoRtxSsrc: first + 4,
    });
  }
  return client;
}

/**
 * Asks again every 100 ms until the list has exactly this length, which includes the person
 * asking. There is no time limit.
 */
async function waitForAll(client: TestMediaClient, count: number) {
  for (;;) {
    const answer = await client.ask<{ userList: { srcTinyId: string }[] }>("get_user_list");
    if (answer.data.userList.length === count) return answer.data;
    await pause(100);
  }
}

/**
 * Sound and pictures are two streams with counters of their own, so that a gap in the numbers of
 * one says nothing about the other. The caller has to clear the returned timers.
 */
function speak(client: TestMediaClient): NodeJS.Timeout[] {
  let soundSequence = 0;
  let pictureSequence = 0;
  let frame = 0;
  const sendSound = () => {
    const payload = stamp(Buffer.alloc(SOUND_PACKET_BYTES), 0);
    const sequence = soundSequence++;
    const timestamp = sequence * 960;
    client.sendPacket({ ssrc: 10, payloadType: SOUND_PAYLOAD, sequence, timestamp, payload });
  };
  const sendFrame = () => {
    // Frames 0, 10, 20 and so on are key frames, and of their four packets only the first bears
    // the mark of the start.
    const isKeyFrame = frame++ % KEY_FRAME_EVERY === 0;
    for (let part = 0; part < PACKETS_PER_FRAME; part++) {
      const first = isKeyFrame && part === 0 ? KEY_FRAME_START : PICTURE_PART;
      const payload = stamp(Buffer.alloc(PICTURE_PACKET_BYTES), first);
      const sequence = pictureSequence++;
      // `frame` has gone up once for the whole frame, so its four packets share one timestamp:
      // 6000 for the first frame, 12000 for the second.
      const timestamp = frame * 6000;
      client.sendPacket({ ssrc: 20, payloadType: PICTURE_PAYLOAD, sequence, timestamp, payload });
    }
  };
  return [repeat(sendSound, SOUND_INTERVAL_MS), repeat(sendFrame, FRAME_INTERVAL_MS)];
}

/** Makes up for late timers, so that as much is sent as by browsers. */
function repeat(act: () => void, intervalMs: number): NodeJS.Timeout {
  // A random start keeps the people from all sending at the same moment.
  let next = performance.now() + Math.random() * intervalMs;
  return setInterval(() => {
    // `next` moves on by the interval, not from the present time. If the timer comes 45 ms late
    // with an interval of 20 ms, it acts three times, for 0, 20 and 40 ms, and the rate holds.
    for (; next <= performance.now(); next += intervalMs) act();
  }, 1);
}

/**
 * Writes into the given buffer, which needs at least 9 bytes: one for the mark and eight for the
 * time.
 */
function stamp(payload: Buffer, first: number): Buffer {
  payload[0] = first;
  payload.writeDoubleBE(now(), 1);
  return payload;
}

/** Milliseconds of a clock that all threads share. */
function now(): number {
  // `performance.now()` would not do between threads, as it counts from the start of each thread.
  return Number(process.hrtime.bigint()) / 1e6;
}

function pause(milliseconds: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, milliseconds));
}

// The threads run this same file, so this line decides which part a thread plays.
if (isMainThread) await main();
else await runPeople(workerData as { port: number; own: Caller[] });
