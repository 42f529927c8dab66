/**
 * How long messages between two people take while somebody else does the worst that a client can: the messages are sent
 * and timed here, the attacks come from a thread of their own.
 */
import { once } from "node:events";
import { isMainThread, Worker, workerData } from "node:worker_threads";

import { SIGNAL_PATH } from "#media/protocol";
import { WebSocket } from "ws";
import { TestClient } from "../../services/testing/test-client.ts";
import { LocalService } from "../../tests/service.ts";

const ATTACK_MS = 5000;
const MESSAGE_INTERVAL_MS = 10;
const WRITER_COUNT = 100;
const STORED_MESSAGES = 500_000;

interface User {
  readonly userID: string;
  readonly userSig: string;
}

interface Scene {
  readonly port: number;
  readonly attacker: User;
  readonly victim: User;
  readonly writers: readonly string[];
}

const LONG_TEXT = "x".repeat(60_000);

const ATTACKS: Record<string, (scene: Scene) => Promise<void>> = {
  "asks a thousand times for the same friend": async ({ port, attacker, victim }) => {
    const client = await enter(port, attacker);
    await repeat(client, 20, "sns.friend_check", {
      To_Account: Array.from({ length: 1000 }, () => victim.userID),
    });
  },

  "asks for a thousand people at once": async ({ port, attacker }) => {
    const client = await enter(port, attacker);
    await repeat(client, 20, "sns.friend_get_specified", {
      To_Account: Array.from({ length: 1000 }, (_, number) => `nobody-${number}`),
    });
  },

  "asks for pages of long messages on 40 sockets and reads none": async (scene) => {
    const { port, attacker, victim } = scene;
    const first = await enter(port, attacker);
    for (let count = 0; count < 30; count++) {
      await write(first, victim.userID, { CloudCustomData: noise(), InnerSdkCustomData: noise() });
    }
    for (let count = 0; count < 40; count++) {
      const client = await TestClient.connect(port);
      Object.assign(client.identity, first.identity);
      client.socket.pause();
      for (let page = 0; page < 100; page++) {
        client.send("openim.getroammsg", {
          Peer_Account: victim.userID,
          MaxCnt: 100,
          LastMsgTime: 0,
          MsgKey: "",
        });
      }
    }
  },

  "sends long messages without a pause": async ({ port, attacker, victim }) => {
    const client = await enter(port, attacker);
    const end = performance.now() + ATTACK_MS;
    const flood = async () => {
      while (performance.now() < end) {
        await write(client, victim.userID, { CloudCustomData: LONG_TEXT });
      }
    };
    await Promise.all(Array.from({ length: 20 }, flood));
  },

  "changes a message without a pause": async ({ port, attacker, victim }) => {
    const client = await enter(port, attacker);
    const { MsgTime } = await write(client, victim.userID, {}, 1);
    const end = performance.now() + ATTACK_MS;
    for (let version = 0; performance.now() < end; version++) {
      await client.ask("openim.modify_c2c_msg", {
        From_Account: attacker.userID,
        To_Account: victim.userID,
        MsgSeq: 1,
        MsgRandom: 1,
        MsgTime,
        MsgVersion: version,
        CloudCustomData: LONG_TEXT,
      } as never);
    }
  },

  "asks a person a thousand times to be friends": async ({ port, attacker, victim }) => {
    const client = await enter(port, attacker);
    await repeat(client, 5, "sns.friend_add", {
      AddFriendItem: Array.from({ length: 1000 }, (_, number) => ({
        To_Account: victim.userID,
        AddWording: String(number),
      })),
    });
  },

  "fills 20 media sockets with long reports": async ({ port }) => {
    const lists = Array.from({ length: 20_000 }, () => [{}]);
    const frame = JSON.stringify({ cmd: "quality_report", seq: 1, data: lists });
    const end = performance.now() + ATTACK_MS;
    const flood = async () => {
      const socket = new WebSocket(`ws://127.0.0.1:${port}${SIGNAL_PATH}`);
      await once(socket, "open");
      while (performance.now() < end) {
        if (socket.bufferedAmount === 0) socket.send(frame);
        await pause(1);
      }
    };
    await Promise.all(Array.from({ length: 20 }, flood));
  },

  "logs in again and again with half a million unread messages": async ({ port, victim }) => {
    const end = performance.now() + ATTACK_MS;
    while (performance.now() < end) {
      const client = await enter(port, victim);
      await client.ask("openim.getmsg", { Cookie: "", SyncFlag: 0 });
      client.close();
    }
  },
};

async function main(): Promise<void> {
  const service = await LocalService.start();
  const register = (name: string) =>
    service.post<User>("/api/auth/register", {
      username: name,
      nickname: name,
      password: "correct horse",
    });
  const [anna, ben, attacker, victim] = await Promise.all(
    ["anna", "benjamin", "attacker", "victim"].map(register),
  );
  await service.pause();
  const writers = Array.from({ length: WRITER_COUNT }, (_, number) => `writer-${number}`);
  await storeUnread(service.dataFolder, victim.userID, writers);
  await service.resume();

  const port = Number(new URL(service.address).port);
  const [sender, receiver] = [await enter(port, anna), await enter(port, ben)];
  // The disk is still busy with what was stored.
  await pause(3000);
  const wanted = process.argv[2] ?? "";
  for (const name of ["does nothing", ...Object.keys(ATTACKS)]) {
    if (!name.includes(wanted)) continue;
    const attack = new Worker(new URL(import.meta.url), {
      workerData: { name, scene: { port, attacker, victim, writers } },
    });
    const delays = await timeMessages(sender, receiver, ben.userID);
    await attack.terminate();
    const delayAt = (share: number) => delays[Math.floor((delays.length - 1) * share)].toFixed(1);
    console.log(
      `somebody ${name}: delivered in ${delayAt(0.5)} ms (median), ${delayAt(0.99)} ms (99th percentile), ` +
        `${delayAt(1)} ms (longest)`,
    );
  }
  for (const client of [sender, receiver]) client.close();
  await service.stop();
}

/** Writes them into the file of the stopped service: sending so many would take minutes. */
async function storeUnread(dataFolder: string, userId: string, writers: readonly string[]) {
  const { Accounts } = await import("../../services/accounts/accounts.ts");
  const { openDatabase } = await import("../../services/database/open.ts");
  const { createMessaging } = await import("../../services/messaging/messaging.ts");
  const database = openDatabase(dataFolder);
  const { conversations, positions, profiles } = createMessaging(database, new Accounts(database));
  const yesterday = positions.newest() - 24 * 60 * 60 * 2 ** 20;
  const insert = database.prepare(
    `WITH RECURSIVE numbers (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM numbers WHERE n < ?1)
     INSERT INTO messages (position, chat, sender, receiver, sequence, random, client_time, body)
     SELECT ?2 + n, ?3, ?4, ?5, n, n, n, '[{"MsgType":"KOVTextElem","MsgContent":{"Text":"Hello"}}]' FROM numbers`,
  );
  database.change(() => {
    for (const [index, writer] of writers.entries()) {
      profiles.create(writer, writer);
      const { chat } = conversations.withPeer(userId, writer);
      const count = STORED_MESSAGES / writers.length;
      insert.run(count, yesterday + index * count, chat, writer, userId);
    }
  });
  await database.close();
}

/** Milliseconds from sending to arrival, the shortest first. */
async function timeMessages(sender: TestClient, receiver: TestClient, receiverID: string) {
  const delays: number[] = [];
  const sentAt = new Map<string, number>();
  receiver.onPush = (item) => {
    if (!("C2cMsgArray" in item)) return;
    const [element] = item.C2cMsgArray[0].MsgBody;
    delays.push(performance.now() - sentAt.get((element.MsgContent as { Text: string }).Text)!);
  };

  const end = performance.now() + ATTACK_MS;
  for (let number = 0; performance.now() < end; number++) {
    sentAt.set(String(number), performance.now());
    void write(sender, receiverID, {}, undefined, String(number));
    await pause(MESSAGE_INTERVAL_MS);
  }
  while (delays.length < sentAt.size) await pause(MESSAGE_INTERVAL_MS);
  return delays.sort((one, other) => one - other);
}

async function enter(port: number, user: User): Promise<TestClient> {
  const client = await TestClient.connect(port);
  const { ErrorCode } = await client.logIn(user);
  if (ErrorCode !== 0) throw new Error(`${user.userID} could not log in: ${ErrorCode}`);
  return client;
}

let count = Date.now() % 1_000_000_000;
function write(client: TestClient, to: string, details: object, number = ++count, text = "Hello") {
  return client.ask("openim.sendmsg", {
    To_Account: to,
    MsgSeq: number,
    MsgRandom: number,
    MsgClientTime: Math.floor(Date.now() / 1000),
    MsgBody: [{ MsgType: "KOVTextElem", MsgContent: { Text: text } }],
    ...details,
  } as never);
}

/** Keeps some requests under way all the time. */
async function repeat(client: TestClient, underWay: number, command: string, body: object) {
  const end = performance.now() + ATTACK_MS;
  const ask = async () => {
    while (performance.now() < end) await client.ask(command as never, body as never);
  };
  await Promise.all(Array.from({ length: underWay }, ask));
}

/** Text that doesn't get shorter when it is compressed. */
function noise(): string {
  return Array.from({ length: 5000 }, () => Math.random().toString(36).slice(2))
    .join("")
    .slice(0, 50_000);
}

function pause(milliseconds: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, milliseconds));
}

if (isMainThread) {
  await main();
} else {
  const { name, scene } = workerData as { name: string; scene: Scene };
  await ATTACKS[name]?.(scene);
}
