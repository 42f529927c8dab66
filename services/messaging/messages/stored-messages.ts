import { ConversationKind, type Flag } from "#messaging/protocol";
import type { Database, SqlValue, Statement } from "../../database/database.ts";
import type { Positions } from "../positions.ts";
import { MAX_LOOKED_AT, readPage, type MessagePage } from "./message-pages.ts";

/** A message as it is stored. One-to-one and group messages are two kinds of one thing. */
export interface StoredMessage {
  readonly position: number;
  readonly chat: number;
  readonly sender: string;
  /** Nobody in groups. */
  readonly receiver: string | null;
  /** One-to-one: the sender's own number. Groups: 1, 2, 3 … without reuse. */
  readonly sequence: number;
  readonly random: number;
  readonly clientTime: number;
  readonly clientSequence: number | null;
  /** JSON list of elements. */
  readonly body: string;
  readonly cloudData: string;
  readonly quoteData: string;
  readonly version: number;
  readonly countsAsUnread: Flag;
  readonly countsAsLast: Flag;
  readonly needsReceipt: Flag;
  readonly supportsExtension: Flag;
  /** Seconds. */
  readonly receiptAt: number | null;
  readonly revokedPosition: number | null;
  readonly revoker: string | null;
  readonly revokeReason: string | null;
  readonly priority: number | null;
  /** JSON lists. */
  readonly mentions: string | null;
  readonly visibleTo: string | null;
}

/** Readers get hundreds of messages at once. */
const MAX_STREAM_BYTES = 10 * 1024;

type Place = Pick<StoredMessage, "position" | "sequence">;

interface Page extends MessagePage<StoredMessage> {
  /** Where the next page begins when so much was looked at that this one ends before it is full. */
  readonly end?: Place;
}

/** Somebody who can see a message. */
interface MessageReader {
  readonly userId: string;
  /** Whether the message is still one of the reader's unread ones. */
  readonly isUnread: Flag;
}

/** Who reads a chat, and from where on. */
interface Reader {
  readonly userId: string;
  readonly chat: number;
  /** The reader sees nothing up to here. */
  readonly clearedPosition: number;
}

const COLUMNS = {
  position: "position",
  chat: "chat",
  sender: "sender",
  receiver: "receiver",
  sequence: "sequence",
  random: "random",
  clientTime: "client_time",
  clientSequence: "client_sequence",
  body: "body",
  cloudData: "cloud_data",
  quoteData: "quote_data",
  version: "version",
  countsAsUnread: "counts_as_unread",
  countsAsLast: "counts_as_last",
  needsReceipt: "needs_receipt",
  supportsExtension: "supports_extension",
  receiptAt: "receipt_at",
  revokedPosition: "revoked_position",
  revoker: "revoker",
  revokeReason: "revoke_reason",
  priority: "priority",
  mentions: "mentions",
  visibleTo: "visible_to",
} as const satisfies Record<keyof StoredMessage, string>;

const FIELDS = Object.keys(COLUMNS) as (keyof StoredMessage)[];

/** Columns of the messages "m" for a select. */
export const MESSAGE_COLUMNS = FIELDS.map((field) => `m.${COLUMNS[field]} AS ${field}`).join(", ");

/** Condition on the messages "m": neither deleted by this user alone nor meant for others. */
export function isVisibleTo(user: string): string {
  return `NOT EXISTS (SELECT 1 FROM hidden_messages h WHERE h.user_id = ${user} AND h.position = m.position)
    AND (m.visible_to IS NULL OR m.sender = ${user}
      OR EXISTS (SELECT 1 FROM json_each(m.visible_to) WHERE value = ${user}))`;
}

/** Owns the messages of all chats. */
export class StoredMessages {
  private readonly insert: Statement;
  private readonly update: Statement;
  private readonly updateReceipt: Statement;
  private readonly updateStream: Statement;
  private readonly updateRevoked: Statement;
  private readonly insertHidden: Statement;
  private readonly readSame: Statement<StoredMessage>;
  private readonly readKnownByPeer: Statement<StoredMessage>;
  private readonly readOlder: Statement<StoredMessage>;
  private readonly readNewer: Statement<StoredMessage>;
  private readonly readBySequences: Statement<StoredMessage>;
  private readonly readOlderEnd: Statement<Place>;
  private readonly readNewerEnd: Statement<Place>;
  private readonly readNewest: Statement<Place>;
  private readonly readUpToSequence: Statement<Place>;
  private readonly readReaders: Statement<MessageReader>;
  private readonly readReceiver: Statement<MessageReader>;

  constructor(
    database: Database,
    private readonly positions: Positions,
  ) {
    this.insert = database.prepare(
      `INSERT INTO messages (${Object.values(COLUMNS).join(", ")}) VALUES (${FIELDS.map(() => "?").join(", ")})
       ON CONFLICT (client_time, random, chat, sender) DO NOTHING`,
    );
    this.update = database.prepare(
      "UPDATE messages SET body = ?, cloud_data = ?, version = ? WHERE position = ?",
    );
    this.updateReceipt = database.prepare(
      "UPDATE messages SET receipt_at = ? WHERE position = ? AND receipt_at IS NULL",
    );
    this.updateStream = database.prepare(
      "UPDATE messages SET body = json_set(body, '$[0].MsgContent.Markdown', ?) WHERE position = ?",
    );
    this.updateRevoked = database.prepare(
      "UPDATE messages SET revoked_position = ?, revoker = ? WHERE position = ?",
    );
    this.insertHidden = database.prepare(
      "INSERT OR IGNORE INTO hidden_messages (user_id, position) VALUES (?, ?)",
    );

    const select = `SELECT ${MESSAGE_COLUMNS} FROM messages m`;
    this.readSame = database.prepare(
      `${select} WHERE client_time = ? AND random = ? AND chat = ? AND sender = ?`,
    );
    this.readKnownByPeer = database.prepare(
      `${select} WHERE chat = ? AND position >= ? AND position < ? AND sequence = ? AND random = ?`,
    );
    const read = `${select} WHERE m.chat = ?1 AND ${isVisibleTo("?2")}`;
    this.readOlder = database.prepare(
      `${read} AND m.position > ?3 AND m.position < ?4 ORDER BY m.position DESC LIMIT ?5`,
    );
    this.readNewer = database.prepare(
      `${read} AND m.position > ?3 AND m.position < ?4 ORDER BY m.position LIMIT ?5`,
    );
    const readEnd = (order: "ASC" | "DESC") =>
      `SELECT position, sequence FROM messages WHERE chat = ? AND position > ? AND position < ?
       ORDER BY position ${order} LIMIT 1 OFFSET ${MAX_LOOKED_AT - 1}`;
    this.readOlderEnd = database.prepare(readEnd("DESC"));
    this.readNewerEnd = database.prepare(readEnd("ASC"));
    this.readBySequences = database.prepare(
      `${read} AND m.position > ?3 AND m.receiver IS NULL AND m.sequence IN (SELECT value FROM json_each(?4))
       ORDER BY m.sequence DESC`,
    );
    this.readNewest = database.prepare(
      "SELECT position, sequence FROM messages WHERE chat = ? AND position < ? ORDER BY position DESC LIMIT 1",
    );
    this.readUpToSequence = database.prepare(
      `SELECT position, sequence FROM messages WHERE chat = ? AND receiver IS NULL AND sequence <= ?
       ORDER BY sequence DESC LIMIT 1`,
    );
    const isUnread = `m.position > max(c.read_position, c.cleared_position, c.removed_position)
      AND m.sender <> c.user_id AND m.counts_as_unread AS isUnread`;
    this.readReaders = database.prepare(
      `SELECT c.user_id AS userId, ${isUnread} FROM group_members g
       JOIN conversations c ON c.user_id = g.user_id AND c.kind = ${ConversationKind.GROUP} AND c.target = g.group_id
       JOIN messages m ON m.position = ?
       WHERE g.group_id = ? AND m.position > c.cleared_position AND ${isVisibleTo("g.user_id")}`,
    );
    this.readReceiver = database.prepare(
      `SELECT c.user_id AS userId, ${isUnread} FROM messages m
       JOIN conversations c ON c.user_id = m.receiver AND c.kind = ${ConversationKind.C2C} AND c.target = m.sender
       WHERE m.position = ? AND ${isVisibleTo("c.user_id")}`,
    );
  }

  /** Answers false when the message is here already. Call it within a change. */
  add(message: StoredMessage): boolean {
    return this.insert.run(...valuesOf(message)).changes === 1;
  }

  /** The message that was sent before with the same identity. */
  findSame({
    clientTime,
    random,
    chat,
    sender,
  }: Pick<StoredMessage, "clientTime" | "random" | "chat" | "sender">): StoredMessage | undefined {
    return this.readSame.get(clientTime, random, chat, sender);
  }

  /** Finds a one-to-one message by what both sides know of it. */
  findOneToOne(
    chat: number,
    { sequence, random, from, to }: { sequence: number; random: number; from: number; to: number },
  ): StoredMessage | undefined {
    return this.readKnownByPeer.get(chat, from, to, sequence, random);
  }

  modify({ position }: StoredMessage, body: string, cloudData: string, version: number): void {
    this.update.run(body, cloudData, version, position);
  }

  /** Notes when the receiver of a one-to-one message has read it. Answers false when that was known. */
  confirmRead({ position }: StoredMessage, seconds: number): boolean {
    return this.updateReceipt.run(seconds, position).changes === 1;
  }

  /** Gives a message the text that was written piece by piece. What is too long for a message stays beside it. */
  completeStream(position: number, markdown: string): void {
    if (Buffer.byteLength(markdown) <= MAX_STREAM_BYTES) this.updateStream.run(markdown, position);
  }

  /** The message stays for its sender; all others see that it was there. Call it and the next within a change. */
  revoke(message: StoredMessage, revoker: string): StoredMessage {
    const revokedPosition = this.positions.next();
    this.updateRevoked.run(revokedPosition, revoker, message.position);
    return { ...message, revokedPosition, revoker };
  }

  /** Takes the message away from one user alone. */
  hide({ position }: StoredMessage, userId: string): void {
    this.insertHidden.run(userId, position);
  }

  /** The members of a group who can see one of its messages. */
  readersOf(message: StoredMessage, groupId: string): string[] {
    return this.readersWithStateOf(message, groupId).map(({ userId }) => userId);
  }

  readersWithStateOf({ position }: StoredMessage, groupId: string): MessageReader[] {
    return this.readReaders.all(position, groupId);
  }

  /** Whether the receiver of a one-to-one message has still to read it. */
  isUnread({ position }: StoredMessage): boolean {
    return this.readReceiver.get(position)?.isUnread === 1;
  }

  /** What a reader sees before a position, newest first. */
  older({ userId, chat, clearedPosition }: Reader, before: number, maxCount: number): Page {
    const end = this.readOlderEnd.get(chat, clearedPosition, before);
    const after = end ? end.position - 1 : clearedPosition;
    const page = readPage(
      this.readOlder.iterate(chat, userId, after, before, maxCount + 1),
      maxCount,
    );
    return page.hasMore || !end ? page : { ...page, hasMore: true, end };
  }

  /** What a reader sees after a position, oldest first. */
  newer({ userId, chat, clearedPosition }: Reader, after: number, maxCount: number): Page {
    const start = Math.max(after, clearedPosition);
    const end = this.readNewerEnd.get(chat, start, Number.MAX_SAFE_INTEGER);
    const before = end ? end.position + 1 : Number.MAX_SAFE_INTEGER;
    const page = readPage(
      this.readNewer.iterate(chat, userId, start, before, maxCount + 1),
      maxCount,
    );
    return page.hasMore || !end ? page : { ...page, hasMore: true, end };
  }

  /** Group messages of these numbers, newest first. */
  numbered(reader: Reader, sequences: readonly number[]): Page {
    const { userId, chat, clearedPosition } = reader;
    const numbers = JSON.stringify(sequences);
    const rows = this.readBySequences.iterate(chat, userId, clearedPosition, numbers);
    return readPage(rows, sequences.length);
  }

  /** Position and number of a chat's newest message before a position, zeros when there is none. */
  newestOf(chat: number, before = Number.MAX_SAFE_INTEGER): Place {
    return this.readNewest.get(chat, before) ?? { position: 0, sequence: 0 };
  }

  /** The same of a group's newest message up to a number. */
  newestUpToSequence(chat: number, sequence: number): Place {
    return this.readUpToSequence.get(chat, sequence) ?? { position: 0, sequence: 0 };
  }
}

/** In the order of `COLUMNS`, and written out: every message passes here, and finding each by its name takes longer. */
function valuesOf(message: StoredMessage): SqlValue[] {
  return [
    message.position,
    message.chat,
    message.sender,
    message.receiver,
    message.sequence,
    message.random,
    message.clientTime,
    message.clientSequence,
    message.body,
    message.cloudData,
    message.quoteData,
    message.version,
    message.countsAsUnread,
    message.countsAsLast,
    message.needsReceipt,
    message.supportsExtension,
    message.receiptAt,
    message.revokedPosition,
    message.revoker,
    message.revokeReason,
    message.priority,
    message.mentions,
    message.visibleTo,
  ];
}
