import type { Database, Statement } from "../../database/database.ts";
import type { Conversation } from "../conversations/conversations.ts";
import { MAX_LOOKED_AT } from "../messages/message-pages.ts";
import { isVisibleTo } from "../messages/stored-messages.ts";
import type { Profiles } from "../users/profiles.ts";
import type { Progress } from "./index-file.ts";
import type { MessageIndex } from "./message-index.ts";
import { searchableTextOf } from "./searchable-text.ts";
import { StoredTexts } from "./stored-texts.ts";
import { chatScope, markOf, senderMark, type Keywords } from "./word-pieces.ts";

/** Stands for the chat until one is looked into: a sign that no keyword has. */
const ANY_CHAT = "@";

/** Nobody reads more, and counting takes longer the more there are. */
const MAX_COUNTED = 1000;

/** Texts that are compared for one answer, and for the number in one of many conversations. */
const MAX_COMPARED = 300;
export const MAX_COMPARED_OF_MANY = 20;

/** What somebody looks for. An empty list leaves out nothing. */
export interface Wanted {
  readonly keywords: Keywords | undefined;
  readonly types: readonly string[];
  readonly senders: readonly string[];
  /** Positions between which it lies. */
  readonly after: number;
  readonly before: number;
}

/** One search, in as many conversations as it needs. */
export interface Search extends Wanted {
  /** What the index is asked for in any chat. Nothing when the keywords are only signs. */
  readonly condition: string | undefined;
  readonly indexed: Progress;
  /** Whether there are messages that the index doesn't know, or not as they are now. */
  readonly hasNew: number;
  readonly hasChanged: number;
  /** How many more texts may be compared. */
  comparisonsLeft: number;
}

interface StoredText {
  readonly position: number;
  readonly sender: string;
  readonly body: string;
  readonly cloudData: string;
}

/**
 * Finds messages that somebody may see. The index may lag behind: a message that it doesn't know as it is now is looked
 * at itself. So a new message is found at once, and a recalled one no longer.
 */
export class MessageFinder {
  private readonly readNews: Statement<{ hasNew: number; hasChanged: number }>;
  private readonly keepVisible: Statement<{ positions: string | null }>;
  private readonly readNew: Statement<StoredText>;
  private readonly readChanged: Statement<StoredText>;
  private readonly texts: StoredTexts;

  constructor(
    database: Database,
    private readonly index: MessageIndex,
    private readonly profiles: Profiles,
  ) {
    this.readNews = database.prepare(
      `SELECT EXISTS (SELECT 1 FROM messages WHERE position > ?) AS hasNew,
         EXISTS (SELECT 1 FROM changed_messages WHERE number > ?) AS hasChanged`,
    );
    // Mostly nothing of what the index finds is hidden, and looking at each would take longer than finding it. No message
    // is read: a small index knows the few that are meant for some members alone.
    this.keepVisible = database.prepare(
      `SELECT CASE WHEN ?3 OR EXISTS (SELECT 1 FROM hidden_messages WHERE user_id = ?2 AND position >= ?5 AND position < ?6)
           OR EXISTS (SELECT 1 FROM messages INDEXED BY messages_for_some
             WHERE visible_to IS NOT NULL AND position >= ?5 AND position < ?6)
         THEN (SELECT json_group_array(value) FROM json_each(?1)
           WHERE NOT EXISTS (SELECT 1 FROM hidden_messages h WHERE h.user_id = ?2 AND h.position = value)
             AND NOT EXISTS (SELECT 1 FROM messages m INDEXED BY messages_for_some
               WHERE m.position = value AND m.visible_to IS NOT NULL AND NOT (${isVisibleTo("?2")}))
             AND NOT EXISTS (SELECT 1 FROM changed_messages c WHERE c.position = value AND c.number > ?4))
         END AS positions`,
    );
    const columns = "m.position, m.sender, m.body, m.cloud_data AS cloudData";
    const rest = `m.chat = ?1 AND m.position > ?2 AND m.position < ?3 AND m.revoked_position IS NULL
      AND ${isVisibleTo("?4")} ORDER BY m.position DESC LIMIT ?5`;
    this.readNew = database.prepare(
      `SELECT ${columns} FROM messages m WHERE m.position >= coalesce((SELECT position FROM messages
         WHERE chat = ?1 AND position > ?2 AND position < ?3 ORDER BY position DESC LIMIT 1 OFFSET ${MAX_LOOKED_AT}), 0)
       AND ${rest}`,
    );
    // "CROSS" has it look up the few that have changed, and not go through the chat.
    this.readChanged = database.prepare(
      `SELECT ${columns} FROM (SELECT DISTINCT position FROM
         (SELECT position FROM changed_messages WHERE number > ?6 ORDER BY number DESC LIMIT ${MAX_COMPARED})
       ) CROSS JOIN messages m USING (position) WHERE ${rest}`,
    );
    this.texts = new StoredTexts(database);
  }

  /** Whatever is looked for within it is found in one state of the index. */
  search<Result>(wanted: Wanted, look: (search: Search) => Result): Result {
    return this.index.readTogether(() => {
      const indexed = this.index.progress;
      const news = this.readNews.get(indexed.upTo, indexed.change)!;
      const condition = this.conditionFor(wanted);
      return look({ ...wanted, ...news, condition, indexed, comparisonsLeft: MAX_COMPARED });
    });
  }

  /** The positions of what the user may see of a conversation, newest first. */
  find(
    search: Search,
    conversation: Conversation,
    before = Number.MAX_SAFE_INTEGER,
    maxCompared = MAX_COMPARED,
  ): number[] {
    const condition = search.condition?.replaceAll(ANY_CHAT, chatScope(conversation.chat));
    if (!condition) return [];

    const after = Math.max(conversation.clearedPosition, search.after);
    const end = Math.min(before, search.before);
    const unindexed = this.findUnindexed(search, conversation, after, end, maxCompared);
    const indexed = this.findIndexed(search, condition, conversation.userId, after, end);
    const found = search.keywords?.needsComparing
      ? this.compare(search, search.keywords, indexed, maxCompared)
      : indexed;
    if (unindexed.length === 0) return found;

    // One that has changed may be older than others.
    return [...unindexed, ...found].sort((one, other) => other - one).slice(0, MAX_COUNTED);
  }

  private conditionFor({ keywords, types, senders }: Wanted): string | undefined {
    const words = keywords?.conditionIn(ANY_CHAT);
    if (keywords && !words) return undefined;

    const marks = [
      types.map((type) => markOf(ANY_CHAT, type)),
      senders.map((userId) => senderMark(ANY_CHAT, this.profiles.senderOf(userId).tinyId)),
    ];
    const conditions = marks
      .filter((names) => names.length > 0)
      .map((names) => `(${names.map((name) => `"${name}"`).join(" OR ")})`);
    return [words ?? [], conditions].flat().join(" AND ");
  }

  /** The newest of them, when there are many. */
  private findUnindexed(
    search: Search,
    { userId, chat }: Conversation,
    after: number,
    before: number,
    maxCompared: number,
  ): number[] {
    const { upTo, change } = search.indexed;
    const limit = Math.min(maxCompared, search.comparisonsLeft);
    const texts: StoredText[] = [];
    if (search.hasNew) {
      texts.push(...this.readNew.all(chat, Math.max(after, upTo), before, userId, limit));
    }
    if (search.hasChanged) {
      const end = Math.min(before, upTo + 1);
      const rest = limit - texts.length;
      texts.push(...this.readChanged.all(chat, after, end, userId, rest, change));
    }
    search.comparisonsLeft -= texts.length;
    return texts.filter((text) => isWanted(text, search)).map(({ position }) => position);
  }

  private findIndexed(
    { indexed, hasChanged }: Search,
    condition: string,
    userId: string,
    after: number,
    before: number,
  ): number[] {
    const found: number[] = [];
    const start = Math.max(after, indexed.after);
    let end = Math.min(before, indexed.upTo + 1);
    let lookedAt = 0;
    let isEnd = false;
    while (!isEnd && found.length < MAX_COUNTED && lookedAt < MAX_LOOKED_AT) {
      const hits = this.index.find(condition, start, end, MAX_COUNTED);
      isEnd = hits.count < MAX_COUNTED;
      lookedAt += hits.count;
      if (hits.count === 0) break;

      const { positions, oldest } = hits;
      const { positions: visible } = this.keepVisible.get(
        positions,
        userId,
        hasChanged,
        indexed.change,
        oldest,
        end,
      )!;
      found.push(...(JSON.parse(visible ?? positions) as number[]));
      end = oldest;
    }
    return found.slice(0, MAX_COUNTED);
  }

  /** Drops those of the newest that have the pieces of the keywords and not the keywords. */
  private compare(
    search: Search,
    keywords: Keywords,
    positions: readonly number[],
    maxCompared: number,
  ): number[] {
    const compared = positions.slice(0, Math.min(maxCompared, search.comparisonsLeft));
    search.comparisonsLeft -= compared.length;
    const same = this.texts
      .read(compared)
      // What the index has taken in is no step of a call.
      .filter(({ body }) => keywords.areIn(searchableTextOf(body, "")?.text ?? ""));
    return [...same.map(({ position }) => position), ...positions.slice(compared.length)];
  }
}

function isWanted(
  { sender, body, cloudData }: StoredText,
  { keywords, types, senders }: Wanted,
): boolean {
  if (senders.length > 0 && !senders.includes(sender)) return false;

  const found = searchableTextOf(body, cloudData);
  if (!found) return false;
  if (types.length > 0 && !found.types.some((type) => types.includes(type))) return false;
  return keywords?.areIn(found.text) ?? true;
}
