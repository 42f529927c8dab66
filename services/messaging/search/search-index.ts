import { ProfileTag } from "#messaging/protocol";
import type { Database, Statement } from "../../database/database.ts";
import { NameIndex } from "./name-index.ts";
import { searchableTextOf } from "./searchable-text.ts";
import { markOf, piecesOf } from "./word-pieces.ts";

const CHECK_INTERVAL_MS = 1000;

/** So much is done at once, in about a millisecond. Then whoever sends messages has the service for themselves. */
const MESSAGES_AT_ONCE = 20;
const PAUSE_MS = 8;
/** How much of the index is put in order each time; about twice as much as is written. */
const MERGED_PAGES = 10;

/** Of a row "u" of the users and a row "g" of the groups. */
export const SEARCHED_USER_TEXT = `u.user_id || ' ' || coalesce((SELECT value FROM profile_fields f
  WHERE f.user_id = u.user_id AND tag = '${ProfileTag.NICK}'), '')`;
export const SEARCHED_GROUP_TEXT = "g.group_id || ' ' || g.name";

interface ChangedMessage {
  readonly position: number;
  readonly chat: number | null;
  readonly body: string;
  readonly cloudData: string;
  readonly isRevoked: number;
}

/**
 * Keeps the index that searches go through. Sending doesn't wait for it: the database notes what is new or changed, and
 * this follows a moment later, also after a crash.
 */
export class SearchIndex {
  private readonly readMessages: Statement<ChangedMessage>;
  private readonly writeMessage: Statement;
  private readonly removeMessage: Statement;
  private readonly forgetMessages: Statement;
  private readonly merge: Statement;
  /** Each search goes through all parts of the index. They are merged further while nobody sends anything. */
  private hasPartsToMerge = true;
  private readonly users: NameIndex;
  private readonly groups: NameIndex;

  constructor(private readonly database: Database) {
    this.readMessages = database.prepare(
      `SELECT u.position, m.chat, m.body, m.cloud_data AS cloudData, m.revoked_position IS NOT NULL AS isRevoked
       FROM unindexed_messages u LEFT JOIN messages m USING (position)
       WHERE u.position > 0 ORDER BY u.position LIMIT ${MESSAGES_AT_ONCE}`,
    );
    this.writeMessage = database.prepare(
      "INSERT OR REPLACE INTO message_words (rowid, pieces) VALUES (?, ?)",
    );
    this.removeMessage = database.prepare("DELETE FROM message_words WHERE rowid = ?");
    this.forgetMessages = database.prepare("DELETE FROM unindexed_messages WHERE position <= ?");
    this.merge = database.prepare(
      `INSERT INTO message_words (message_words, rank) VALUES ('merge', ${MERGED_PAGES})`,
    );
    this.users = new NameIndex(database, {
      words: "user_words",
      changes: "unindexed_users",
      key: "tiny_id",
      table: "users u",
      text: SEARCHED_USER_TEXT,
    });
    this.groups = new NameIndex(database, {
      words: "group_words",
      changes: "unindexed_groups",
      key: "chat",
      table: "groups g",
      text: SEARCHED_GROUP_TEXT,
    });
    this.plan(CHECK_INTERVAL_MS);
  }

  /** Takes in what is waiting; behind a long line of messages the newest are found later. Call it within a change. */
  catchUp(): void {
    this.indexMessages();
    this.users.update();
    this.groups.update();
  }

  private plan(delay: number): void {
    setTimeout(() => this.work(), delay).unref();
  }

  private work(): void {
    if (!this.database.isOpen) return;

    let hasMore = false;
    try {
      if (this.readMessages.get()) hasMore = this.database.change(() => this.indexMessages());
      else if (this.hasPartsToMerge) hasMore = this.database.change(() => this.mergeParts());
    } catch (error) {
      console.error("The newest messages can't be searched yet:", error);
    }
    this.plan(hasMore ? PAUSE_MS : CHECK_INTERVAL_MS);
  }

  /** Answers whether there may be more. */
  private indexMessages(): boolean {
    const messages = this.readMessages.all();
    const last = messages.at(-1);
    if (!last) return false;

    for (const message of messages) {
      const pieces = messagePieces(message);
      if (pieces) this.writeMessage.run(message.position, pieces);
      else this.removeMessage.run(message.position);
    }
    this.forgetMessages.run(last.position);
    this.mergeParts();
    return messages.length === MESSAGES_AT_ONCE;
  }

  /** Answers whether there may be more. */
  private mergeParts(): boolean {
    const before = this.database.writtenRows;
    this.merge.run();
    // The statement itself counts as one row.
    this.hasPartsToMerge = this.database.writtenRows - before > 1;
    return this.hasPartsToMerge;
  }
}

function messagePieces({ chat, body, cloudData, isRevoked }: ChangedMessage): string | undefined {
  const found = chat === null || isRevoked ? undefined : searchableTextOf(body, cloudData);
  if (!found) return undefined;

  const scope = chatScope(chat!);
  const marks = found.types.map((type) => markOf(scope, type));
  return [...marks, piecesOf(scope, found.text)].join(" ");
}

export function chatScope(chat: number): string {
  return chat.toString(36);
}
