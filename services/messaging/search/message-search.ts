import {
  ConversationKind,
  MAX_KEYWORDS,
  SEARCHED_TYPES,
  type C2cMessageRecord,
  type CommandRequest,
  type GroupMessageRecord,
  type SearchMessagesAnswer,
} from "#messaging/protocol";
import type { Database, Statement } from "../../database/database.ts";
import { command, type Topic } from "../commands.ts";
import {
  CONVERSATION_COLUMNS,
  type Conversation,
  type Conversations,
} from "../conversations/conversations.ts";
import type { Groups } from "../groups/groups.ts";
import { groupRecord, oneToOneRecord } from "../messages/message-records.ts";
import { isVisibleTo, MESSAGE_COLUMNS, type StoredMessage } from "../messages/stored-messages.ts";
import { firstPositionAt, type Positions } from "../positions.ts";
import {
  isId,
  isListOf,
  isOneOf,
  isOptional,
  isShortText,
  isText,
  isWholeNumber,
} from "../../requests/request-checks.ts";
import type { Profiles } from "../users/profiles.ts";
import { pageSizeOf } from "./name-search.ts";
import { chatScope, type SearchIndex } from "./search-index.ts";
import { searchableTextOf } from "./searchable-text.ts";
import { Keywords, markOf } from "./word-pieces.ts";

/** Nobody reads more, and counting takes longer the more there are. */
const MAX_COUNTED = 1000;
/** Of all conversations on a page together. */
const MAX_COUNTED_ON_PAGE = 5000;

/** Texts that are compared for one answer, and for the number in one of many conversations. */
const MAX_COMPARED = 300;
const MAX_COMPARED_OF_MANY = 20;

const FIELDS = {
  Count: isWholeNumber,
  KeywordList: isOptional(isListOf(isShortText, MAX_KEYWORDS)),
  MatchType: isOptional(isOneOf("or", "and")),
  SendUserIDList: isOptional(isListOf(isId, MAX_KEYWORDS)),
  MsgTypeList: isOptional(isListOf(isOneOf(...SEARCHED_TYPES), SEARCHED_TYPES.length)),
  StartTime: isOptional(isWholeNumber),
  EndTime: isOptional(isWholeNumber),
  Cursor: isOptional(isText),
  PeerAccount: isOptional(isId),
  GroupID: isOptional(isId),
};
type Request = Pick<CommandRequest<"message_search.query">, keyof typeof FIELDS>;
type Found = SearchMessagesAnswer["ConversationMsgs"][number];

interface Search {
  readonly request: Request;
  readonly keywords: Keywords;
  /** How many more texts may be compared. */
  comparisonsLeft: number;
}

/** Finds messages in the conversations of whoever asks, and nowhere else. */
export class MessageSearch implements Topic {
  readonly commands = [
    command("message_search.query", FIELDS, (request, { userId }) => {
      this.index.catchUp();
      const { PeerAccount: peer, GroupID: groupId } = request;
      if (groupId) return this.searchOne(request, this.conversations.withGroup(userId, groupId));
      if (peer) return this.searchOne(request, this.conversations.findWithPeer(userId, peer));
      return this.searchAll(request, userId);
    }),
  ];

  private readonly readConversations: Statement<Conversation & { newest: number }>;
  private readonly readPositions: Statement<{ positions: string }>;
  private readonly readMessage: Statement<StoredMessage>;
  private readonly readBody: Statement<{ body: string }>;

  constructor(
    database: Database,
    private readonly positions: Positions,
    private readonly profiles: Profiles,
    private readonly groups: Groups,
    private readonly conversations: Conversations,
    private readonly index: SearchIndex,
  ) {
    // The newest message before the first page was made gives an order that holds for the following ones.
    this.readConversations = database.prepare(
      `SELECT * FROM (
         SELECT ${CONVERSATION_COLUMNS}, (SELECT max(position) FROM messages WHERE chat = c.chat AND position <= ?2) AS newest
         FROM conversations c WHERE c.user_id = ?1 AND (c.kind = ${ConversationKind.C2C} OR EXISTS (
           SELECT 1 FROM group_members g WHERE g.group_id = c.target AND g.user_id = ?1)))
       WHERE newest < ?3 AND newest > clearedPosition ORDER BY newest DESC`,
    );
    // Counting reads no message: a small index knows the few that are meant for some members alone.
    // One text takes less time than a thousand rows.
    this.readPositions = database.prepare(
      `SELECT json_group_array(position) AS positions FROM (SELECT w.rowid AS position FROM message_words w
       WHERE message_words MATCH ?1 AND w.rowid > ?2 AND w.rowid < ?3
         AND NOT EXISTS (SELECT 1 FROM hidden_messages h WHERE h.user_id = ?4 AND h.position = w.rowid)
         AND NOT EXISTS (SELECT 1 FROM messages m INDEXED BY messages_for_some
           WHERE m.position = w.rowid AND m.visible_to IS NOT NULL AND NOT (${isVisibleTo("?4")}))
         AND (?5 IS NULL OR (SELECT sender FROM messages WHERE position = w.rowid)
           IN (SELECT value FROM json_each(?5)))
       ORDER BY w.rowid DESC LIMIT ?6)`,
    );
    this.readMessage = database.prepare(
      `SELECT ${MESSAGE_COLUMNS} FROM messages m WHERE position = ?`,
    );
    this.readBody = database.prepare("SELECT body FROM messages WHERE position = ?");
  }

  /** A page of messages, newest first. */
  private searchOne(request: Request, conversation?: Conversation): SearchMessagesAnswer {
    if (!conversation) return { TotalCount: 0, ConversationMsgs: [] };

    const pageSize = pageSizeOf(request);
    const all = this.find(searchFor(request), conversation);
    const before = Number(request.Cursor);
    const rest = before ? this.find(searchFor(request), conversation, before) : all;
    const page = rest.slice(0, pageSize + 1);
    const shown = page.slice(0, pageSize);
    const hasMore = page.length > pageSize;
    return {
      TotalCount: all.length,
      Cursor: hasMore ? String(shown.at(-1)) : "",
      ConversationMsgs: shown.length > 0 ? [this.describe(conversation, all.length, shown)] : [],
    };
  }

  /** How much there is in each conversation; a single message is shown at once. */
  private searchAll(request: Request, userId: string): SearchMessagesAnswer {
    const [upTo = this.positions.newest(), before = Number.MAX_SAFE_INTEGER] = request.Cursor
      ? request.Cursor.split("-").map(Number)
      : [];
    const pageSize = pageSizeOf(request);
    const search = searchFor(request);
    const found: Found[] = [];
    let counted = 0;
    let cursor = "";
    for (const conversation of this.readConversations.all(userId, upTo, before)) {
      const hits = this.find(search, conversation, undefined, MAX_COMPARED_OF_MANY);
      if (hits.length === 0) continue;

      found.push(this.describe(conversation, hits.length, hits.length === 1 ? hits : []));
      counted += hits.length;
      if (found.length < pageSize && counted < MAX_COUNTED_ON_PAGE) continue;

      cursor = `${upTo}-${conversation.newest}`;
      break;
    }
    return { TotalCount: counted, Cursor: cursor, ConversationMsgs: found };
  }

  /** The positions of what the user may see, newest first. */
  private find(
    search: Search,
    { userId, chat, clearedPosition }: Conversation,
    before = Number.MAX_SAFE_INTEGER,
    maxCompared = MAX_COMPARED,
  ): number[] {
    const condition = chatCondition(search, chatScope(chat));
    if (!condition) return [];

    const { StartTime: start = 0, EndTime: end, SendUserIDList: senders } = search.request;
    const from = Math.max(clearedPosition, firstPositionAt(start) - 1);
    const to = end === undefined ? before : Math.min(before, firstPositionAt(end + 1));
    const sendersText = senders?.length ? JSON.stringify(senders) : null;
    const found = this.readPositions.get(condition, from, to, userId, sendersText, MAX_COUNTED)!;
    const positions = JSON.parse(found.positions) as number[];
    if (!search.keywords.needsComparing) return positions;

    const compared = positions.slice(0, Math.min(maxCompared, search.comparisonsLeft));
    search.comparisonsLeft -= compared.length;
    const same = compared.filter((position) => this.hasKeywords(position, search.keywords));
    return [...same, ...positions.slice(compared.length)];
  }

  private hasKeywords(position: number, keywords: Keywords): boolean {
    const { body } = this.readBody.get(position)!;
    // What the index has taken in is no step of a call.
    return keywords.areIn(searchableTextOf(body, "")?.text ?? "");
  }

  private describe(
    { userId, kind, target }: Conversation,
    count: number,
    shown: readonly number[],
  ): Found {
    const messages = shown.map((position) => this.readMessage.get(position)!);
    return kind === ConversationKind.GROUP
      ? {
          Count: count,
          GroupID: target,
          MsgList: messages.map((message) => this.recordInGroup(message, target, userId)),
        }
      : { Count: count, UserID: target, MsgList: messages.map(this.recordOneToOne) };
  }

  private readonly recordOneToOne = (message: StoredMessage): C2cMessageRecord =>
    oneToOneRecord(message, this.profiles.senderOf(message.sender));

  private recordInGroup(
    message: StoredMessage,
    groupId: string,
    userId: string,
  ): GroupMessageRecord {
    const nameCard = this.groups.memberOf(groupId, message.sender)?.nameCard ?? "";
    const sender = { ...this.profiles.senderOf(message.sender), nameCard };
    return groupRecord(message, sender, this.groups.find(groupId)!, userId);
  }
}

function searchFor(request: Request): Search {
  const keywords = new Keywords(request.KeywordList ?? [], request.MatchType === "and");
  return { request, keywords, comparisonsLeft: MAX_COMPARED };
}

/** Without keywords every message of the kinds is meant. Nothing when the keywords are only signs. */
function chatCondition({ request, keywords }: Search, scope: string): string | undefined {
  const { KeywordList, MsgTypeList: types = [] } = request;
  const isEveryKind = types.length === 0 || types.length === SEARCHED_TYPES.length;
  const kinds = (isEveryKind ? SEARCHED_TYPES : types).map((type) => `"${markOf(scope, type)}"`);
  const ofKind = `(${kinds.join(" OR ")})`;
  if (!KeywordList?.length) return ofKind;

  const words = keywords.conditionIn(scope);
  return words && !isEveryKind ? `${words} AND ${ofKind}` : words;
}
