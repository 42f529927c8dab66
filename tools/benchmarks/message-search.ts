/**
 * How long a search takes among 2,000,000 stored messages, in all conversations and in the largest one, and how soon a
 * lost index is back. The service answers in this process, without a network.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { range } from "es-toolkit";

import { Accounts } from "../../services/accounts/accounts.ts";
import type { Database } from "../../services/database/database.ts";
import { openDatabase } from "../../services/database/open.ts";
import { SideConnection } from "../../services/database/side-connection.ts";
import { createMessaging, type Messaging } from "../../services/messaging/messaging.ts";
import {
  indexPathOf,
  READ_PROGRESS,
  type Progress,
} from "../../services/messaging/search/index-file.ts";

const MESSAGE_COUNT = 2_000_000;
const USER_COUNT = 100;
const CONVERSATIONS_PER_USER = 50;
const TEXT_COUNT = 50_000;
/** A change becomes slow when it is large. */
const STORED_AT_ONCE = 100;
const WRITTEN_AT_ONCE = 20_000;
/**
 * Odd, so that index 101 >> 1 = 50 is exactly the middle of the sorted times.
 */
const SEARCH_COUNT = 101;

const SEARCHER = "user-0";
const COMMON_WORDS = ["今天", "meeting", "appointments", "人工智能研究"];
const RARE_WORDS = ["羽毛球", "Reykjavik", "internationalization", "中华人民共和国万岁"];
/** One of the common words is in every 20th message, one of the rare ones in every 10,000th. */
const COMMON_WORD_INTERVAL = 20;
const RARE_WORD_INTERVAL = 10_000;

let seed = 1;
/** The same texts every time. */
function random(limit: number): number {
  // The product stays below 2 ** 53, so it is exact. Each call moves the one seed on, so an added,
  // removed or reordered call changes all texts after it.
  seed = (seed * 48_271) % 2_147_483_647;
  return seed % limit;
}

/** Most words are among the first few. */
function pick<Item>(items: readonly Item[]): Item {
  // The exponent runs from 0 to 0.999. With 8,000 items, 0 gives index 0 and 0.5 gives floor(89.4)
  // - 1 = 88, so about half of all picks fall on the first 89. The last few items are out of
  // reach: 0.999 gives 7927.
  return items[Math.floor(items.length ** (random(1000) / 1000)) - 1];
}

const CHINESE_WORDS = range(8000).map(() =>
  String.fromCodePoint(0x4e00 + random(3000), 0x4e00 + random(3000)),
);
/**
 * Up to six characters in base 36, with the digits replaced so that only letters remain.
 */
const ENGLISH_WORDS = range(5000).map(() =>
  random(36 ** 6)
    .toString(36)
    .replaceAll(/\d/g, "e"),
);

function writeText(): string {
  // About one text in four is English. The Chinese words are joined without spaces, as they are
  // usually written, so a search has to find them inside a longer run.
  const isEnglish = random(4) === 0;
  const words = range(2 + random(10)).map(() => pick(isEnglish ? ENGLISH_WORDS : CHINESE_WORDS));
  return words.join(isEnglish ? " " : "");
}

/**
 * Takes a number from 0 to 9,999. Zero adds a rare word, which gives about 200 among 2,000,000
 * messages, or 50 for each of the four. The other 499 multiples of 20 add a common word, about
 * 100,000 in all.
 */
function searchedWord(number: number): string {
  if (number === 0) return ` ${RARE_WORDS[random(RARE_WORDS.length)]}`;
  return number % COMMON_WORD_INTERVAL === 0 ? ` ${COMMON_WORDS[random(COMMON_WORDS.length)]}` : "";
}

/** One message in ten is in a conversation of the person who will search. */
async function storeMessages(
  database: Database,
  { conversations, positions, profiles }: Messaging,
): Promise<void> {
  const users = range(USER_COUNT).map((number) => `user-${number}`);
  const chats = database.change(() => {
    for (const user of users) profiles.create(user, user);
    return users.flatMap((sender, number) =>
      range(1, CONVERSATIONS_PER_USER / 2 + 1).map((distance) => {
        const receiver = users[(number + distance) % USER_COUNT];
        return { sender, receiver, chat: conversations.withPeer(sender, receiver).chat };
      }),
    );
  });
  const ownChats = chats.filter((chat) => [chat.sender, chat.receiver].includes(SEARCHER));
  const texts = range(TEXT_COUNT).map(writeText);
  const insert = database.prepare(
    `INSERT INTO messages (position, chat, sender, receiver, sequence, random, client_time, body)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
  );
  for (let start = 0; start < MESSAGE_COUNT; start += STORED_AT_ONCE) {
    database.change(() => {
      for (let number = start; number < start + STORED_AT_ONCE; number++) {
        const isOwn = number % 10 === 0;
        // The own conversations are picked unevenly, so that one of them is clearly the largest:
        // the first gets about 18 % of the searcher's messages.
        const { chat, sender, receiver } = isOwn ? pick(ownChats) : chats[random(chats.length)];
        const Text = texts[random(TEXT_COUNT)] + searchedWord(random(RARE_WORD_INTERVAL));
        const elements = [{ MsgType: "KOVTextElem", MsgContent: { Text } }];
        const body = JSON.stringify(elements);
        insert.run(positions.next(), chat, sender, receiver, number, number, number, body);
      }
    });
    // Waits once in 200 changes, so that at most 20,000 messages are stored between two waits.
    if (start % WRITTEN_AT_ONCE === 0) await database.saved();
  }
}

/** Waits until the index, which a thread of its own makes, knows all messages. */
async function awaitIndex(database: Database): Promise<void> {
  const start = performance.now();
  const newest = database.prepare<{ position: number }>(
    "SELECT max(position) AS position FROM messages",
  );
  const { position } = newest.get()!;
  let progress: Progress | undefined;
  // Without any progress read yet the condition holds, so the loop runs at least once. Both values
  // have to fit: nothing left in `after`, and `upTo` at the newest message.
  while (progress?.after !== 0 || progress.upTo !== position) {
    // Pauses before the first look, as the index file was deleted and has to be made again before
    // it can be opened. The time found is thus accurate to about a second.
    await new Promise((resolve) => setTimeout(resolve, 1000));
    const index = new SideConnection(indexPathOf(database.path), { isReadOnly: true });
    progress = index.prepare<Progress>(READ_PROGRESS).get();
    index.close();
  }
  const seconds = () => ((performance.now() - start) / 1000).toFixed(0);
  console.log(`A lost index is complete again after ${seconds()} s`);
  await awaitRest(database);
  console.log(`and in order after ${seconds()} s`);
}

/** What is found is the same before, but takes longer. The index is in order when nobody writes it any more. */
async function awaitRest(database: Database): Promise<void> {
  const index = new SideConnection(indexPathOf(database.path), { isReadOnly: true });
  // SQLite changes this number when another connection has written. It can be compared only within
  // one connection, so this one stays open for the whole loop.
  const readVersion = index.prepare<{ data_version: number }>("PRAGMA data_version");
  // Ends when the number is the same before and after a pause of one second.
  for (let version = 0; readVersion.get()!.data_version !== version;) {
    version = readVersion.get()!.data_version;
    await new Promise((resolve) => setTimeout(resolve, 1000));
  }
  index.close();
}

function search({ commands }: Messaging, word: string, request: object): void {
  const caller = { userId: SEARCHER, instanceId: 1 };
  const times: number[] = [];
  let found = 0;
  for (let count = 0; count < SEARCH_COUNT; count++) {
    const start = performance.now();
    // `request` narrows the search: empty for all conversations, with `PeerAccount` for a single
    // one. `Count` limits the messages in the answer, while the number printed is the total.
    const body = { Count: 100, KeywordList: [word], ...request };
    const { answer } = commands.run("message_search.query", body, caller);
    times.push(performance.now() - start);
    found = (answer as unknown as { TotalCount: number }).TotalCount;
  }
  times.sort((one, other) => one - other);
  console.log(
    `  ${word}: ${times[SEARCH_COUNT >> 1].toFixed(2)} ms (median), ` +
      `${times.at(-1)!.toFixed(2)} ms (longest), ${found.toLocaleString("en")} found`,
  );
}

const folder = await mkdtemp(join(tmpdir(), "zorvik-"));
const first = openDatabase(folder);
await storeMessages(first, createMessaging(first, new Accounts(first)));
await first.close();
// Possible only after closing. The messages stay, so the service opened next has to make the index
// from them.
await rm(indexPathOf(first.path));
console.log(`${MESSAGE_COUNT.toLocaleString("en")} stored messages`);

const database = openDatabase(folder);
const messaging = createMessaging(database, new Accounts(database));
await awaitIndex(database);

/**
 * Sorted by the number of messages, so the first row is the searcher's largest conversation.
 */
const { target } = database
  .prepare<{ target: string }>(
    `SELECT target FROM conversations c WHERE user_id = ?
     ORDER BY (SELECT count(*) FROM messages WHERE chat = c.chat) DESC`,
  )
  .get(SEARCHER)!;
for (const [name, request] of [
  [`In all ${CONVERSATIONS_PER_USER} conversations`, {}],
  ["In the largest one", { PeerAccount: target }],
] as const) {
  console.log(`${name}:`);
  for (const word of [...COMMON_WORDS, ...RARE_WORDS]) search(messaging, word, request);
}
await database.close();
// Only after closing, as the database has its files in this folder.
await rm(folder, { recursive: true });
