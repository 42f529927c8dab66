/**
 * How long messages between two people, a third one's log-ins and the first picture of a call take while somebody else
 * does the worst that a client can, and how much memory the service then needs. All this is timed here, the attacks come
 * from a thread of their own.
 */
import { execFile } from "node:child_process";
import { once } from "node:events";
import { promisify } from "node:util";
import { isMainThread, Worker, workerData } from "node:worker_threads";

import { MutedFlag } from "#media/protocol";

import type { TestClient } from "../../services/testing/test-client.ts";
import {
  KEY_FRAME_START,
  PICTURE_PAYLOAD,
  TestMediaClient,
} from "../../services/testing/test-media-client.ts";
import { LocalService } from "../../tests/service.ts";
import { ATTACK_MS, enter, pause, write, type Scene, type User } from "../attacks/attacker.ts";
import { MESSAGE_ATTACKS } from "../attacks/message-attacks.ts";
import { ROOM_AND_FILE_ATTACKS } from "../attacks/room-and-file-attacks.ts";
import { STRANGER_ATTACKS } from "../attacks/stranger-attacks.ts";

const MESSAGE_INTERVAL_MS = 10;
const LOG_IN_INTERVAL_MS = 500;
const MEMORY_INTERVAL_MS = 200;
const PICTURE_INTERVAL_MS = 20;
/** An attack goes on while its requests wait. */
const LONGEST_ATTACK_MS = 15_000;
/** As on many machines, and not too many to be taken. */
const MAX_OPEN_FILES = 4096;
const WRITER_COUNT = 100;
const STORED_MESSAGES = 500_000;
const OTHER_CHATS = 2000;
const BUSY_GROUP_MESSAGES = 200_000;
const HIDDEN_MESSAGES = 60_000;
const REACTED_MESSAGES = 1000;
const REACTIONS_PER_MESSAGE = 50;

const PASSWORD = "correct horse";
const ATTACKS = { ...MESSAGE_ATTACKS, ...ROOM_AND_FILE_ATTACKS, ...STRANGER_ATTACKS };

async function main(): Promise<void> {
  const service = await LocalService.start({}, MAX_OPEN_FILES);
  const register = (username: string) =>
    service.post<User>("/api/auth/register", { username, nickname: username, password: PASSWORD });
  const [anna, ben, attacker, victim] = await Promise.all(
    ["anna", "benjamin", "attacker", "victim"].map(register),
  );
  await service.pause();
  const stored = await storeMessages(service.dataFolder, attacker, victim);
  await service.resume();

  const port = Number(new URL(service.address).port);
  const scene: Scene = { port, attacker, victim, ...stored };
  // The disk is still busy with what was stored.
  await pause(3000);
  const wanted = process.argv[2] ?? "";
  for (const name of ["does nothing", ...Object.keys(ATTACKS)]) {
    if (!name.includes(wanted)) continue;
    const [sender, receiver] = [await enter(port, anna), await enter(port, ben)];
    const attack = new Worker(new URL(import.meta.url), { workerData: { name, scene } });
    const end = Promise.race([
      Promise.all([once(attack, "exit"), pause(ATTACK_MS)]),
      pause(LONGEST_ATTACK_MS),
    ]);
    const [delays, logIns, memory] = await Promise.all([
      timeMessages(sender, receiver, ben.userID, end),
      timeLogIns(service, ben, end),
      watchMemory(service.processId, end),
    ]);
    const pictures = await timePictures(port, ben);
    await attack.terminate();
    for (const client of [sender, receiver]) client.close();
    console.log(
      `somebody ${name}:\n  delivered in ${showTime(delays, 0.5)} (median), ${showTime(delays, 0.99)} ` +
        `(99th percentile), ${showTime(delays, 1)} (longest); logged in within ${showTime(logIns, 1)}; ` +
        `a call has pictures after ${pictures.toFixed(0)} ms; ` +
        `${memory} MB more memory`,
    );
    await pause(1000);
  }
  await service.stop();
}

function showTime(delays: readonly number[], share: number): string {
  return `${delays[Math.floor((delays.length - 1) * share)].toFixed(1)} ms`;
}

/**
 * Half a million unread messages, some with all the reactions that there can be, and chats in which the attacker finds
 * much to look through. Written into the file of the stopped service: sending so many would take minutes.
 */
async function storeMessages(
  dataFolder: string,
  { userID: attacker }: User,
  { userID: victim }: User,
): Promise<Pick<Scene, "reactedMessageKeys" | "busyGroup" | "secretiveGroup">> {
  const { Accounts } = await import("../../services/accounts/accounts.ts");
  const { openDatabase } = await import("../../services/database/open.ts");
  const { createMessaging } = await import("../../services/messaging/messaging.ts");
  const { timeOf } = await import("../../services/messaging/positions.ts");
  const database = openDatabase(dataFolder);
  const { commands, conversations, positions, profiles } = createMessaging(
    database,
    new Accounts(database),
  );
  const yesterday = positions.newest() - 24 * 60 * 60 * 2 ** 20;
  const lastWeek = yesterday - STORED_MESSAGES;
  let today = yesterday + 12 * 60 * 60 * 2 ** 20;
  const insert = database.prepare(
    `WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ?1)
     INSERT INTO messages (position, chat, sender, receiver, sequence, random, client_time, body, visible_to)
     SELECT ?2 + n, ?3, ?4, ?5, 10 + n, n, n, '[{"MsgType":"KOVTextElem","MsgContent":{"Text":"Hello"}}]', ?6 FROM numbers`,
  );
  const react = database.prepare(
    `WITH RECURSIVE
       messages (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM messages WHERE n < ${REACTED_MESSAGES}),
       reactions (r) AS (SELECT 1 UNION ALL SELECT r + 1 FROM reactions WHERE r < ${REACTIONS_PER_MESSAGE})
     INSERT INTO reactions (message, reaction, added_position, user_id) SELECT ?1 + n, r, r, ?2 FROM messages, reactions`,
  );
  const chosen = [victim, ...Array.from({ length: 49 }, (_, index) => `somebody-else-${index}`)];
  const createGroup = () => {
    const as = { userId: victim, instanceId: 1 };
    const members = { MemberList: [{ Member_Account: attacker }] };
    const { answer } = commands.run(
      "group_open_http_svc.create_group",
      { Type: "Public", Name: "Group", ...members },
      as,
    );
    const { GroupId } = answer as unknown as { GroupId: string };
    const mute = { GroupId, Member_Account: attacker, ShutUpTime: 1_000_000 };
    commands.run("group_open_http_svc.modify_group_member_info", mute, as);
    const conversation = conversations.withGroup(attacker, GroupId);
    // As if he had been there from the beginning.
    conversations.change(conversation, { clearedPosition: 0 });
    return conversation;
  };
  const groups = database.change(() => {
    // First, so that they stand on the first page of a list.
    const [busy, secretive] = [createGroup(), createGroup()];
    for (let index = 0; index < WRITER_COUNT; index++) {
      const writer = `writer-${index}`;
      profiles.create(writer, writer);
      const { chat } = conversations.withPeer(victim, writer);
      const count = STORED_MESSAGES / WRITER_COUNT;
      insert.run(count, yesterday + index * count, chat, writer, victim, null);
    }
    for (let index = 0; index < OTHER_CHATS; index++) {
      const peer = `peer-${index}`;
      profiles.create(peer, peer);
      insert.run(1, today++, conversations.withPeer(attacker, peer).chat, peer, attacker, null);
    }
    const { chat } = conversations.withPeer(attacker, victim);
    insert.run(REACTED_MESSAGES, lastWeek, chat, attacker, victim, null);
    react.run(lastWeek, attacker);

    const now = positions.newest();
    insert.run(HIDDEN_MESSAGES, now, secretive.chat, victim, null, JSON.stringify(chosen));
    insert.run(BUSY_GROUP_MESSAGES, now + HIDDEN_MESSAGES, busy.chat, victim, null, null);
    return { busyGroup: busy.target, secretiveGroup: secretive.target };
  });
  await database.close();
  const reactedMessageKeys = Array.from(
    { length: REACTED_MESSAGES },
    (_, index) => `${index + 11}_${index + 1}_${timeOf(lastWeek + index + 1)}`,
  );
  return { ...groups, reactedMessageKeys };
}

/** Milliseconds from sending to arrival, the shortest first. */
async function timeMessages(
  sender: TestClient,
  receiver: TestClient,
  receiverID: string,
  end: Promise<unknown>,
): Promise<number[]> {
  const delays: number[] = [];
  const sentAt = new Map<string, number>();
  receiver.onPush = (item) => {
    if (!("C2cMsgArray" in item)) return;
    const [element] = item.C2cMsgArray[0].MsgBody;
    delays.push(performance.now() - sentAt.get((element.MsgContent as { Text: string }).Text)!);
  };

  let number = 0;
  await repeatUntil(end, MESSAGE_INTERVAL_MS, () => {
    sentAt.set(String(++number), performance.now());
    void write(sender, receiverID, {}, undefined, String(number));
  });
  while (delays.length < sentAt.size) {
    if (receiver.socket.readyState !== receiver.socket.OPEN) throw new Error("The service ended");
    await pause(MESSAGE_INTERVAL_MS);
  }
  return delays.sort((one, other) => one - other);
}

/** Milliseconds from a password to an open messaging socket, the shortest first. */
async function timeLogIns(
  service: LocalService,
  { userID: username }: User,
  end: Promise<unknown>,
): Promise<number[]> {
  const times: number[] = [];
  await repeatUntil(end, LOG_IN_INTERVAL_MS, async () => {
    const start = performance.now();
    const logIn = () => service.post<User>("/api/auth/login", { username, password: PASSWORD });
    // A busy service may close the socket that is used again.
    const session = await logIn().catch(logIn);
    const client = await enter(Number(new URL(service.address).port), session);
    times.push(performance.now() - start);
    client.close();
  });
  return times.sort((one, other) => one - other);
}

/** Milliseconds from joining a room to the first picture that the others can get, or as long as the longest attack. */
async function timePictures(port: number, user: User): Promise<number> {
  const start = performance.now();
  const client = await TestMediaClient.connect(port, user);
  await client.join("call");
  await client.publish();
  const hasArrived = Promise.race([
    client.publisher(user.userID, MutedFlag.VIDEO),
    pause(LONGEST_ATTACK_MS),
  ]);
  await repeatUntil(hasArrived, PICTURE_INTERVAL_MS, () =>
    client.sendPacket({
      ssrc: 20,
      payloadType: PICTURE_PAYLOAD,
      sequence: 1,
      timestamp: 1,
      payload: Buffer.from([KEY_FRAME_START]),
    }),
  );
  client.close();
  return performance.now() - start;
}

/** How many megabytes a program needs at most, beyond what it has at first. */
async function watchMemory(processId: number, end: Promise<unknown>): Promise<number> {
  const measure = async () => {
    const { stdout } = await promisify(execFile)("ps", ["-o", "rss=", "-p", String(processId)]);
    return Math.round(Number(stdout) / 1024);
  };
  const first = await measure();
  let most = first;
  await repeatUntil(end, MEMORY_INTERVAL_MS, async () => {
    most = Math.max(most, await measure());
  });
  return most - first;
}

async function repeatUntil(
  end: Promise<unknown>,
  intervalMs: number,
  work: () => unknown,
): Promise<void> {
  let hasEnded = false;
  void end.then(() => (hasEnded = true));
  while (!hasEnded) {
    await work();
    await pause(intervalMs);
  }
}

if (isMainThread) {
  await main();
} else {
  const { name, scene } = workerData as { name: string; scene: Scene };
  await ATTACKS[name]?.(scene);
}
