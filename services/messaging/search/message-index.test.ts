/*
 * Tries the index, its upkeep and the finder together, through messaging requests on a database in
 * a temporary folder. The timers are faked, so the index stays behind until `letIndexFollow`
 * commits the changes and moves the clock on. One test harms the index file while the database is
 * closed, the other changes messages that the index has already taken in.
 */
import { mkdtemp, open, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { openDatabase } from "../../database/open.ts";
import { SideConnection } from "../../database/side-connection.ts";
import {
  createMessagingOn,
  textElement,
  textsOf,
  type TestMessaging,
} from "../../testing/test-messaging.ts";

/** More than a search looks at without the index. */
const MANY = 400;

let folder: string;
let messaging: TestMessaging;

beforeEach(async () => {
  vi.useFakeTimers();
  vi.spyOn(console, "error").mockImplementation(() => {});
  folder = await mkdtemp(join(tmpdir(), "zorvik-"));
  messaging = createMessagingOn(openDatabase(folder), "anna", "ben");
});
afterEach(async () => {
  await messaging.database.close();
  vi.useRealTimers();
  await rm(folder, { recursive: true });
});

const indexFile = () => join(folder, "zorvik-search.sqlite");

/**
 * The index reads through a connection of its own, which sees only what is committed. Two seconds
 * have room for a retry after 1000 ms and for several checks 200 ms apart.
 */
function letIndexFollow(): void {
  messaging.database.commitChanges();
  vi.advanceTimersByTime(2000);
}

function find(keyword: string): string[] {
  const request = { Count: 100, PeerAccount: "ben", KeywordList: [keyword] };
  const { answer } = messaging.ask("anna", "message_search.query", request);
  return answer.ConversationMsgs.flatMap(({ MsgList }) => textsOf(MsgList));
}

function changeIndex(sql: string): void {
  const index = new SideConnection(indexFile(), { isReadOnly: false });
  index.execute(sql);
  index.close();
}

// The last harm moves `up_to` one past the newest message, to a position that no message has.
it.each<[string, () => unknown]>([
  ["is as it was", () => {}],
  ["is lost", () => rm(indexFile())],
  ["is no index", () => writeFile(indexFile(), "no index".repeat(1000))],
  [
    "is damaged inside",
    async () => {
      const file = await open(indexFile(), "r+");
      const { size } = await file.stat();
      // Leaves the first 12,288 bytes, so the header still looks like a database, and overwrites
      // the rest.
      await file.write(Buffer.alloc(size - 3 * 4096, "x"), 0, null, 3 * 4096);
      await file.close();
    },
  ],
  ["is half made", () => changeIndex("DROP TABLE progress")],
  ["comes from another version", () => changeIndex("PRAGMA user_version = 1000")],
  ["belongs to other messages", () => changeIndex("UPDATE progress SET up_to = up_to + 1")],
])("finds old messages after a restart when the index %s", async (_state, harm) => {
  messaging.say("anna", "ben", "first");
  for (let count = 1; count < MANY; count++) messaging.say("anna", "ben", "later");
  // Without the index at most the 300 newest texts are compared, and "first" is the 400th.
  expect(find("first")).toEqual([]);
  letIndexFollow();
  expect(find("first")).toEqual(["first"]);

  await messaging.database.close();
  await harm();
  messaging = createMessagingOn(openDatabase(folder));
  letIndexFollow();
  // Some damage shows only when a search reads the file. That read has the index made anew during
  // the next wait, so this answer doesn't count.
  find("first");
  letIndexFollow();
  expect(find("first")).toEqual(["first"]);
});

it("finds messages as they are now, however far the index is behind", () => {
  const named = (MsgSeq: number) => ({ MsgSeq, MsgRandom: MsgSeq });
  const [recalled, changed, deleted] = [1, 2, 3].map(
    (number) => messaging.say("anna", "ben", `early ${number}`, named(number)).answer.MsgTime,
  );
  letIndexFollow();
  expect(find("early")).toEqual(["early 3", "early 2", "early 1"]);

  const between = { From_Account: "anna", To_Account: "ben" };
  messaging.ask("anna", "openim.msgwithdraw", {
    MsgInfo: { ...between, ...named(1), MsgTimeStamp: recalled },
  });
  messaging.ask("anna", "openim.modify_c2c_msg", {
    ...between,
    ...named(2),
    MsgVersion: 0,
    MsgTime: changed,
    MsgType: "KOVTextElem",
    MsgBody: [textElement("late 2")],
    CloudCustomData: "",
  });
  messaging.ask("anna", "openim.delete_c2c_msg_ramble", {
    ...between,
    MsgKeyList: [`3_3_${deleted}`],
  });
  messaging.say("anna", "ben", "late 4");
  // At first the index still knows the three early texts and no "late 4". The answers must be the
  // same before and after it catches up.
  for (const _ of ["behind", "up to date"]) {
    expect([find("early"), find("late")]).toEqual([[], ["late 4", "late 2"]]);
    letIndexFollow();
  }

  messaging.ask("anna", "recentcontact.clear_msg", {
    From_Account: "anna",
    Type: 1,
    To_Account: "ben",
  });
  // The index still holds both late texts and got no time to follow.
  expect(find("late")).toEqual([]);
});
