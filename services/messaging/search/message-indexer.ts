import type { Statement } from "../../database/database.ts";
import type { SideConnection } from "../../database/side-connection.ts";
import { READ_PROGRESS, UnusableIndex, type Progress } from "./index-file.ts";
import { searchableTextOf } from "./searchable-text.ts";
import { chatScope, markOf, piecesOf, senderMark } from "./word-pieces.ts";

/** The more there are, the less time each takes. */
const MESSAGES_AT_ONCE = 1000;

/** How much of the index is put in order at once. */
const MERGED_PAGES = 256;

interface Message {
  readonly position: number;
  readonly chat: number;
  readonly body: string;
  readonly cloudData: string;
  readonly isRevoked: number;
  readonly senderNumber: number | null;
}

/**
 * Takes stored messages into the index, step by step: those that are new or changed, and of an index that is made anew
 * the newest first.
 */
export class MessageIndexer {
  private readonly readNewer: Statement<Message>;
  private readonly readOlder: Statement<Message>;
  private readonly readChanged: Statement<Message & { change: number }>;
  private readonly readNewest: Statement<Progress>;
  private readonly readProgress: Statement<Progress>;
  private readonly writeProgress: Statement;
  private readonly add: Statement;
  private readonly remove: Statement;
  private readonly merge: Statement;
  private readonly beginWholeMerge: Statement;
  private readonly countWritten: Statement<{ count: number }>;
  private hasPartsToMerge = true;

  constructor(
    messages: SideConnection,
    private readonly index: SideConnection,
  ) {
    const columns = `m.position, m.chat, m.body, m.cloud_data AS cloudData,
      m.revoked_position IS NOT NULL AS isRevoked, u.tiny_id AS senderNumber`;
    const select = `SELECT ${columns} FROM messages m LEFT JOIN users u ON u.user_id = m.sender`;
    this.readNewer = messages.prepare(
      `${select} WHERE m.position > ? ORDER BY m.position LIMIT ${MESSAGES_AT_ONCE}`,
    );
    this.readOlder = messages.prepare(
      `${select} WHERE m.position <= ? ORDER BY m.position DESC LIMIT ${MESSAGES_AT_ONCE}`,
    );
    this.readChanged = messages.prepare(
      `SELECT c.number AS change, ${columns}
       FROM changed_messages c JOIN messages m USING (position) LEFT JOIN users u ON u.user_id = m.sender
       WHERE c.number > ? ORDER BY c.number LIMIT ${MESSAGES_AT_ONCE}`,
    );
    this.readNewest = messages.prepare(
      `SELECT position AS after, position AS upTo, (SELECT coalesce(max(number), 0) FROM changed_messages) AS change
       FROM (SELECT coalesce(max(position), 0) AS position FROM messages)`,
    );
    this.readProgress = index.prepare(READ_PROGRESS);
    this.writeProgress = index.prepare("INSERT OR REPLACE INTO progress VALUES (1, ?, ?, ?)");
    this.add = index.prepare("INSERT INTO words (rowid, pieces) VALUES (?, ?)");
    this.remove = index.prepare("DELETE FROM words WHERE rowid = ?");
    const merge = (pages: number) =>
      index.prepare(`INSERT INTO words (words, rank) VALUES ('merge', ${pages})`);
    this.merge = merge(MERGED_PAGES);
    // A number below zero makes one part of all, in this and the following steps.
    this.beginWholeMerge = merge(-MERGED_PAGES);
    this.countWritten = index.prepare("SELECT total_changes() AS count");
    this.refuseForeignIndex(messages);
  }

  /** Does all of a step or, when it throws, nothing of it. Answers whether there may be more to do. */
  work(): boolean {
    const known = this.readProgress.get();
    const { after, upTo, change } = known ?? readMessages(() => this.readNewest.get()!);
    // The changes come first: whatever changes in between is read again with the next ones.
    const changed = readMessages(() => this.readChanged.all(change));
    const newer = readMessages(() => this.readNewer.all(upTo));
    const older = after > 0 ? readMessages(() => this.readOlder.all(after)).reverse() : [];
    if (known && changed.length + newer.length + older.length === 0 && after === 0) {
      return this.hasPartsToMerge && this.mergeParts();
    }

    this.index.change(() => {
      for (const message of changed) {
        if (message.position <= after || message.position > upTo) continue;
        this.remove.run(message.position);
        this.takeIn(message);
      }
      for (const message of [...older, ...newer]) this.takeIn(message);
      this.writeProgress.run(
        older.length === MESSAGES_AT_ONCE ? older[0].position - 1 : 0,
        newer.at(-1)?.position ?? upTo,
        changed.at(-1)?.change ?? change,
      );
    });
    this.hasPartsToMerge = true;
    if (after > 0 && older.length < MESSAGES_AT_ONCE) this.beginWholeMerge.run();

    const hasMore = [changed, newer, older].some(({ length }) => length === MESSAGES_AT_ONCE);
    // There may never be a moment in which nothing is new.
    if (!hasMore) this.mergeParts();
    return hasMore;
  }

  private takeIn({ position, chat, body, cloudData, isRevoked, senderNumber }: Message): void {
    const found = isRevoked ? undefined : searchableTextOf(body, cloudData);
    if (!found) return;

    const scope = chatScope(chat);
    const marks = found.types.map((type) => markOf(scope, type));
    if (senderNumber !== null) marks.push(senderMark(scope, senderNumber));
    this.add.run(position, [...marks, piecesOf(scope, found.text)].join(" "));
  }

  /** Each search goes through all parts of the index. Answers whether there may be more to merge. */
  private mergeParts(): boolean {
    const { count: before } = this.countWritten.get()!;
    this.merge.run();
    // The statement itself counts as one row.
    this.hasPartsToMerge = this.countWritten.get()!.count - before > 1;
    return this.hasPartsToMerge;
  }

  /** Somebody may have put a copy of the database in its place, or a power cut has taken what was stored last. */
  private refuseForeignIndex(messages: SideConnection): void {
    const known = this.readProgress.get();
    if (!known) return;

    const isFamiliar = messages.prepare(
      `SELECT 1 WHERE (?1 = 0 OR EXISTS (SELECT 1 FROM messages WHERE position = ?1))
         AND (?2 = 0 OR EXISTS (SELECT 1 FROM changed_messages WHERE number = ?2))`,
    );
    if (!isFamiliar.get(known.upTo, known.change)) {
      throw new UnusableIndex("It knows messages that are not here");
    }
  }
}

/** What goes wrong here is no fault of the index. */
function readMessages<Result>(read: () => Result): Result {
  try {
    return read();
  } catch (cause) {
    throw new Error("The messages can't be read", { cause });
  }
}
