/*
 * Answers searches for messages in two ways. With a group or a peer it lists the hits of that one
 * conversation page by page; without either it walks through the conversations of whoever asks,
 * newest first, and counts the hits in each. Both ways leave the matching to the finder, which
 * gives positions, and read messages only for the hits that are shown. A walk that takes too long
 * hands back unfinished work with the page so far, and goes on from its cursor in a later turn.
 */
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
import { command, Unfinished, type Topic } from "../commands.ts";
import {
  CONVERSATION_COLUMNS,
  type Conversation,
  type Conversations,
} from "../conversations/conversations.ts";
import type { Groups } from "../groups/groups.ts";
import { groupRecord, oneToOneRecord } from "../messages/message-records.ts";
import { MESSAGE_COLUMNS, type StoredMessage } from "../messages/stored-messages.ts";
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
import { MAX_COMPARED_OF_MANY, type MessageFinder, type Wanted } from "./message-finder.ts";
import { Keywords } from "./word-pieces.ts";

/** Of all conversations on a page together. */
const MAX_COUNTED_ON_PAGE = 5000;

/** Then others have their turn, and the search goes on afterwards. */
const MAX_TURN_MS = 10;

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
type Page = SearchMessagesAnswer;
type Found = Page["ConversationMsgs"][number];

/**
 * Serves as an answer and as the start of a walk through all conversations, so it must not be
 * changed in place. That is why searchAll copies the list before adding to it.
 */
const EMPTY_PAGE: Page = { TotalCount: 0, ConversationMsgs: [] };

/** Finds messages in the conversations of whoever asks, and nowhere else. */
export class MessageSearch implements Topic {
  /**
   * A group goes before a peer when a request names both. If no conversation comes back, searchOne
   * answers with an empty page.
   */
  readonly commands = [
    command("message_search.query", FIELDS, (request, { userId }) => {
      const { conversations } = this.services;
      const { PeerAccount: peer, GroupID: groupId } = request;
      if (groupId) return this.searchOne(request, conversations.withGroup(userId, groupId));
      if (peer) return this.searchOne(request, conversations.findWithPeer(userId, peer));
      return this.searchAll(request, userId);
    }),
  ];

  /**
   * Takes the user, the last position that counts for the order, and the position to stay below.
   * Conversations without messages have NULL as their newest and fail both comparisons; those
   * cleared up to their newest message drop out too. A group stays in only while the user is a
   * member.
   */
  private readonly readConversations: Statement<Conversation & { newest: number }>;
  private readonly readMessage: Statement<StoredMessage>;

  constructor(
    private readonly services: {
      readonly database: Database;
      readonly positions: Positions;
      readonly profiles: Profiles;
      readonly groups: Groups;
      readonly conversations: Conversations;
      readonly finder: MessageFinder;
    },
  ) {
    const { database } = services;
    // The newest message before the first page was made gives an order that holds for the following ones.
    this.readConversations = database.prepare(
      `SELECT * FROM (
         SELECT ${CONVERSATION_COLUMNS}, (SELECT max(position) FROM messages WHERE chat = c.chat AND position <= ?2) AS newest
         FROM conversations c WHERE c.user_id = ?1 AND (c.kind = ${ConversationKind.C2C} OR EXISTS (
           SELECT 1 FROM group_members g WHERE g.group_id = c.target AND g.user_id = ?1)))
       WHERE newest < ?3 AND newest > clearedPosition ORDER BY newest DESC`,
    );
    this.readMessage = database.prepare(
      `SELECT ${MESSAGE_COLUMNS} FROM messages m WHERE position = ?`,
    );
  }

  /** A page of messages, newest first. */
  private searchOne(request: Request, conversation?: Conversation): Page {
    const { finder } = this.services;
    if (!conversation) return EMPTY_PAGE;

    const pageSize = pageSizeOf(request);
    const find = (before?: number) =>
      finder.search(wantedBy(request), (search) => finder.find(search, conversation, before));
    // Searched without the cursor, so that each page gives the total of the whole conversation.
    // Only later pages need a second search.
    const all = find();
    // A missing cursor becomes NaN and an empty one 0; both mean the first page.
    const before = Number(request.Cursor);
    const rest = before ? find(before) : all;
    // One hit more than fits tells whether another page follows. Of 5 hits with a Count of 2,
    // three are taken and two shown, and the position of the second becomes the cursor.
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
  private searchAll(
    request: Request,
    userId: string,
    { TotalCount: countBefore, ConversationMsgs: foundBefore }: Page = EMPTY_PAGE,
  ): Page | Unfinished<Page> {
    const { positions, finder } = this.services;
    const end = performance.now() + MAX_TURN_MS;
    // The cursor holds two positions: "900-850" keeps the order as of position 900 and goes on
    // with conversations whose newest message lies below 850.
    const [upTo = positions.newest(), before = Number.MAX_SAFE_INTEGER] = request.Cursor
      ? request.Cursor.split("-").map(Number)
      : [];
    const pageSize = pageSizeOf(request);
    const found = [...foundBefore];
    let counted = countBefore;
    // These two values stand if the loop runs out of conversations: nothing follows, and the page
    // is complete.
    let cursor = "";
    let isPageEnd = true;
    finder.search(wantedBy(request), (search) => {
      for (const conversation of this.readConversations.all(userId, upTo, before)) {
        const hits = finder.find(search, conversation, undefined, MAX_COMPARED_OF_MANY);
        if (hits.length > 0) {
          found.push(this.describe(conversation, hits.length, hits.length === 1 ? hits : []));
          counted += hits.length;
        }
        // Checked after the hits are added, so the last conversation may carry the count past its
        // limit, but is not split between pages.
        const isFull = found.length >= pageSize || counted >= MAX_COUNTED_ON_PAGE;
        if (!isFull && performance.now() < end) continue;

        cursor = `${upTo}-${conversation.newest}`;
        isPageEnd = isFull;
        break;
      }
    });
    const page = { TotalCount: counted, Cursor: cursor, ConversationMsgs: found };
    // The page goes along into the next turn, so hits of several turns fill one page and the
    // limits hold for their sum.
    return isPageEnd
      ? page
      : new Unfinished(() => this.searchAll({ ...request, Cursor: cursor }, userId, page));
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

  /**
   * An arrow function in a field, because describe passes it to map without its object.
   */
  private readonly recordOneToOne = (message: StoredMessage): C2cMessageRecord =>
    oneToOneRecord(message, this.services.profiles.senderOf(message.sender));

  private recordInGroup(
    message: StoredMessage,
    groupId: string,
    userId: string,
  ): GroupMessageRecord {
    const { profiles, groups } = this.services;
    const nameCard = groups.memberOf(groupId, message.sender)?.nameCard ?? "";
    const sender = { ...profiles.senderOf(message.sender), nameCard };
    return groupRecord(message, sender, groups.find(groupId)!, userId);
  }
}

/**
 * Both bounds lie just outside the wanted time. An EndTime of 99 gives the first position of
 * second 100, so messages from the whole of second 99 still count; a StartTime of 50 gives the
 * position just ahead of second 50.
 */
function wantedBy(request: Request): Wanted {
  const { KeywordList: texts = [], MsgTypeList: types = [], StartTime, EndTime } = request;
  const isEveryKind = types.length === 0 || types.length === SEARCHED_TYPES.length;
  const hasKeywords = texts.length > 0;
  return {
    keywords: hasKeywords ? new Keywords(texts, request.MatchType === "and") : undefined,
    // Without keywords every message of the kinds is meant.
    types: isEveryKind ? (hasKeywords ? [] : SEARCHED_TYPES) : types,
    senders: request.SendUserIDList ?? [],
    after: firstPositionAt(StartTime ?? 0) - 1,
    before: EndTime === undefined ? Number.MAX_SAFE_INTEGER : firstPositionAt(EndTime + 1),
  };
}
