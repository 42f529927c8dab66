/*
 * Answers a user's list of conversations page by page and takes conversations off it. One prepared
 * query finds for each conversation the message it stands by. Both answerPage and recordsOfOne
 * read it through listed, which fills in NO_MESSAGE where there is none, and pass the rows to
 * recordsOf, which builds the one-to-one and group records. For a removal, remove notes the newest
 * position on the conversation, and the query then looks for a last message after it. Positions
 * are the common measure here: for the order of messages, for what changed since the client last
 * asked, and for what was removed or cleared.
 */
import {
  ConversationKind,
  MAX_DELETED_CONVERSATIONS,
  PushEvent,
  RevokedLastMessageFlag,
  SYSTEM_ACCOUNT,
  type C2cConversationRecord,
  type CommandRequest,
  type ConversationListAnswer,
  type DeleteConversationsAnswer,
  type Flag,
  type GroupConversationRecord,
  type GroupTipBody,
  type LastGroupTipRecord,
  type LastMessageRecord,
  type MessageElement,
} from "#messaging/protocol";
import type { Database, Statement } from "../../database/database.ts";
import type { Call } from "../call.ts";
import { command, type Topic } from "../commands.ts";
import type { Groups } from "../groups/groups.ts";
import { asSeenBy, revokerOf } from "../messages/message-records.ts";
import { MAX_LOOKED_AT, readPage } from "../messages/message-pages.ts";
import {
  isVisibleTo,
  MESSAGE_COLUMNS,
  type StoredMessage,
  type StoredMessages,
} from "../messages/stored-messages.ts";
import type { FriendLists } from "../friends/friend-lists.ts";
import type { Profiles } from "../users/profiles.ts";
import { timeOf, type Positions } from "../positions.ts";
import { Refusal } from "../../requests/refusal.ts";
import {
  isFlag,
  isId,
  isListOf,
  isOptional,
  isRecordOf,
  isWholeNumber,
} from "../../requests/request-checks.ts";
import {
  clearedPush,
  CONVERSATION_COLUMNS,
  isConversationKind,
  type Conversation,
  type Conversations,
} from "./conversations.ts";

const PAGE_SIZE = 100;

/** A conversation with its last message. When the user sees none, it stands where one is that he doesn't see. */
interface ListedConversation extends Conversation, StoredMessage {
  /**
   * 1 when the message merely holds the conversation's place, for example one that the user
   * deleted for himself. The records then leave its text out.
   */
  readonly isHidden: Flag;
  /** How many newer messages were looked at before. */
  readonly skipped: number;
}

/**
 * The LEFT JOIN yields null columns for a conversation without a message. The null position tells
 * the two row types apart, so the compiler makes listed handle both.
 */
type NeverWritten = Conversation & { readonly position: null };

/** In place of the last message where nobody has ever written. */
const NO_MESSAGE = {
  position: 0,
  sender: "",
  sequence: 0,
  body: "",
  cloudData: "",
  quoteData: "",
  isHidden: 1,
  skipped: 0,
} as const satisfies Partial<ListedConversation>;

/**
 * The keys serve twice: they check the request at run time, and PageRequest takes its fields from
 * them. A field added here thereby reaches answerPage with its type.
 */
const PAGE_FIELDS = {
  TimeStamp: isWholeNumber,
  StartIndex: isWholeNumber,
  TopTimeStamp: isWholeNumber,
};
type PageRequest = Pick<CommandRequest<"recentcontact.page_get">, keyof typeof PAGE_FIELDS>;

/**
 * Both IDs are optional whatever Type says, so this check doesn't settle which conversation is
 * meant. That happens for each item in remove, where a refusal concerns that item alone.
 */
const DELETE_FIELDS = {
  ContactItem: isListOf(
    isRecordOf({
      Type: isConversationKind,
      To_Account: isOptional(isId),
      ToGroupid: isOptional(isId),
    }),
    MAX_DELETED_CONVERSATIONS,
  ),
  ClearRamble: isOptional(isFlag),
};
type DeleteRequest = Pick<CommandRequest<"recentcontact.batch_delete">, keyof typeof DELETE_FIELDS>;

/** Answers each user's list of conversations, and takes conversations off it. */
export class ConversationList implements Topic {
  /**
   * These arrow functions are created before the constructor body has prepared the query. That
   * works because they touch `this` when a command comes in, not earlier.
   */
  readonly commands = [
    command("recentcontact.page_get", PAGE_FIELDS, (request, { userId }) =>
      this.answerPage(request, userId),
    ),
    command("recentcontact.batch_delete", DELETE_FIELDS, (request, call) =>
      this.remove(request, call),
    ),
  ];

  /**
   * Takes the user, the chat after which the page starts, and the position up to which the client
   * knows the list, in this order.
   */
  private readonly readListed: Statement<ListedConversation | NeverWritten>;

  constructor(
    private readonly services: {
      readonly database: Database;
      readonly positions: Positions;
      readonly profiles: Profiles;
      readonly friendLists: FriendLists;
      readonly groups: Groups;
      readonly conversations: Conversations;
      readonly messages: StoredMessages;
    },
  ) {
    const { database } = services;
    const isVisible = isVisibleTo("c.user_id");
    // A message the user deleted for himself. It may still hold the conversation's place in the
    // list, but without its text.
    const isDeleted =
      "EXISTS (SELECT 1 FROM hidden_messages h WHERE h.user_id = c.user_id AND h.position = m.position)";
    // Read one by one in the inner order, and only until one fits.
    const lastWhere = (condition: string) =>
      `(SELECT position FROM (
         SELECT m.position, m.counts_as_last AND ${condition} AS fits
         FROM messages m WHERE m.chat = c.chat AND m.position > c.removed_position
         ORDER BY m.position DESC LIMIT ${MAX_LOOKED_AT}) WHERE fits LIMIT 1)`;
    // The last resort where neither search found anything: the oldest message within the looked-at
    // stretch. It is NULL when the chat has fewer than MAX_LOOKED_AT messages; otherwise `skipped`
    // comes out as MAX_LOOKED_AT - 1.
    const lastLookedAt = `(SELECT position FROM messages WHERE chat = c.chat
      ORDER BY position DESC LIMIT 1 OFFSET ${MAX_LOOKED_AT - 1})`;
    // A call's signals stand in no list, but whoever was away while it began has to hear of it.
    const newest = "(SELECT max(position) FROM messages WHERE chat = c.chat)";
    // A recall changes an old message and leaves the newest position as it was. Without this the
    // list of a client that is otherwise up to date would keep the recalled text.
    const lastRevoked =
      "(SELECT max(revoked_position) FROM messages WHERE chat = c.chat AND revoked_position IS NOT NULL)";
    // The join prefers the newest message that the user sees. If there is none, a conversation
    // that was not removed (removed_position 0) falls back to a deleted message, then to the last
    // one looked at. Removed at 900, it gets NULL instead and drops out until a message such as
    // 901 arrives, unless it is a pinned one-to-one chat. The inner coalesces matter because a
    // single NULL would make the whole max NULL and lose the row. Groups also need a current
    // membership. The limit is one row above the page size, to show whether more follow.
    this.readListed = database.prepare(
      `SELECT ${CONVERSATION_COLUMNS}, ${MESSAGE_COLUMNS}, NOT (${isVisible}) AS isHidden,
         (SELECT count(*) FROM messages WHERE chat = c.chat AND position > m.position) AS skipped
       FROM conversations c LEFT JOIN messages m
         ON m.position = coalesce(${lastWhere(isVisible)},
           iif(c.removed_position = 0, coalesce(${lastWhere(isDeleted)}, ${lastLookedAt}), NULL))
       WHERE c.user_id = ? AND c.chat > ?
         AND (m.position IS NOT NULL OR c.is_pinned AND c.kind = ${ConversationKind.C2C})
         AND max(c.changed_position, coalesce(${newest}, 0), coalesce(${lastRevoked}, 0)) > ?
         AND (c.kind = ${ConversationKind.C2C}
           OR EXISTS (SELECT 1 FROM group_members g WHERE g.group_id = c.target AND g.user_id = c.user_id))
       ORDER BY c.chat LIMIT ${PAGE_SIZE + 1}`,
    );
  }

  /**
   * `TimeStamp` says up to which change the client knows the list. In a round of several pages `StartIndex` is the last
   * chat of the page, and `TopTimeStamp` the newest change when the round began.
   */
  private answerPage(
    { TimeStamp: known, StartIndex: lastChat, TopTimeStamp }: PageRequest,
    userId: string,
  ): ConversationListAnswer {
    // Later pages carry the start of the round along instead of taking the newest position again.
    // Say a round starts at 900 and a chat of its first page changes at 905: the round still ends
    // with TimeStamp 900, so the next one finds that chat. Ending with 910 would lose the change.
    const roundStart = lastChat === 0 ? this.services.positions.newest() : TopTimeStamp;
    const rows = this.listed(userId, lastChat, known);
    const { messages: page, hasMore } = readPage(rows, PAGE_SIZE);
    const isEndOfRound = !hasMore;
    // With 250 changed chats, known 500 and newest 900, the first two pages answer TimeStamp 500,
    // TopTimeStamp 900 and their last chat as StartIndex. The third answers TimeStamp 900 and
    // zeros, but CompleteFlag 0. A round from 900 that fits into one page then answers
    // CompleteFlag 1. `page.at(-1)` exists whenever more rows follow, and recordsOf sorts a copy,
    // so the page stays in chat order.
    return {
      // Chats of earlier pages may have changed since: another round looks for them, until one page is enough.
      CompleteFlag: isEndOfRound && lastChat === 0 ? 1 : 0,
      TimeStamp: isEndOfRound ? roundStart : known,
      StartIndex: isEndOfRound ? 0 : page.at(-1)!.chat,
      TopTimeStamp: isEndOfRound ? 0 : roundStart,
      TopStartIndex: 0,
      SessionItem: this.recordsOf(page),
    };
  }

  /** As the user's list shows a conversation now. Nothing when it is not on the list. */
  recordsOfOne({ userId, chat }: Conversation): ConversationListAnswer["SessionItem"] {
    // The query wants chats above the given one, so chat - 1 makes this chat the first candidate,
    // and known 0 lets old changes through. If the conversation isn't listed, the first row is a
    // later chat or missing.
    const [next] = this.listed(userId, chat - 1, 0);
    if (next?.chat !== chat) return [];

    // One-to-one records come without an unread count from recordsOf, so it is added here for both
    // kinds.
    const [UnreadMsgCount] = this.services.conversations.unreadCountsOf([next]);
    return this.recordsOf([next]).map((record) => ({ ...record, UnreadMsgCount }));
  }

  private *listed(
    userId: string,
    lastChat: number,
    known: number,
  ): Generator<ListedConversation, void> {
    for (const row of this.readListed.iterate(userId, lastChat, known)) {
      yield row.position === null ? ({ ...row, ...NO_MESSAGE } as ListedConversation) : row;
    }
  }

  private recordsOf(page: readonly ListedConversation[]): ConversationListAnswer["SessionItem"] {
    const groups = page.filter(({ kind }) => kind === ConversationKind.GROUP);
    const counts = this.services.conversations.unreadCountsOf(groups);
    // The counts come back in the order of the groups asked for. The row objects themselves are
    // the keys, which works because filter keeps the same objects that are mapped below.
    const unreadCounts = new Map(groups.map((listed, index) => [listed, counts[index]]));
    // Clients know times by the second: of the same one, what comes later here stands higher there.
    return page
      .toSorted((one, other) => one.position - other.position)
      .map((listed) =>
        listed.kind === ConversationKind.C2C
          ? this.oneToOneRecord(listed)
          : this.groupRecord(listed, unreadCounts.get(listed)!),
      );
  }

  private oneToOneRecord(listed: ListedConversation): C2cConversationRecord {
    const { profiles, friendLists, conversations } = this.services;
    const { userId, target: peerId } = listed;
    const peer = profiles.senderOf(peerId);
    // A cleared conversation loses LastMsg but keeps sender, time and recall flag. For the read
    // time the peer comes first, unlike for the remark, since it is the peer's reading that is
    // asked for.
    return {
      ...sharedFields(listed),
      Type: ConversationKind.C2C,
      To_Account: peerId,
      LastMsg: isCleared(listed) ? undefined : lastMessage(listed),
      LastC2cMsgFrom_Account: listed.sender,
      LastMsgFlags: listed.revokedPosition === null ? undefined : RevokedLastMessageFlag.C2C,
      C2cNick: peer.nick,
      C2cImage: peer.avatar,
      C2cRemark: friendLists.remarkOf(userId, peerId),
      C2cPeerReadTime: conversations.readTimeOf(peerId, userId),
    };
  }

  private groupRecord(listed: ListedConversation, unreadCount: number): GroupConversationRecord {
    const { profiles, groups, messages } = this.services;
    const { userId, target: groupId, sender } = listed;
    // The query has already left out groups without the user among their members, so whoever gets
    // here belongs to the group.
    const { group } = groups.enter(groupId, userId);
    // When the message is cleared, the spread of `false` adds nothing, and text and sender are
    // both missing. The sender may no longer be a member, hence the optional name card. The next
    // sequence counts from the newest message of the group, not from the one shown: after 41 it is
    // 42.
    return {
      ...sharedFields(listed),
      Type: ConversationKind.GROUP,
      ToAccount: groupId,
      LastMsgFlags: listed.revokedPosition === null ? undefined : RevokedLastMessageFlag.GROUP,
      ...(!isCleared(listed) && {
        LastMsg: lastGroupMessage(listed, group.name),
        MsgGroupFrom_Account: sender,
        MsgGroupFromNickName: profiles.senderOf(sender).nick,
        MsgGroupFromCardName: groups.memberOf(groupId, sender)?.nameCard,
      }),
      GroupNick: group.name,
      GroupImage: group.avatar,
      GroupType: group.type,
      GroupNextMsgSeq: messages.newestOf(group.chat).sequence + 1,
      UnreadMsgCount: unreadCount,
    };
  }

  private remove(
    { ContactItem: names, ClearRamble }: DeleteRequest,
    call: Call,
  ): DeleteConversationsAnswer {
    const { positions, conversations } = this.services;
    // Taken once, so all conversations of the request are removed up to the same point. Anything
    // written later brings them back.
    const removedPosition = positions.newest();
    const results = names.map((name) => {
      try {
        const conversation = conversations.named(call.userId, name);
        // The pin has to go as well, because a pinned one-to-one chat stays on the list even
        // without a message. ClearRamble 1 also moves the cleared position, so that the old text
        // stays away if the chat returns.
        conversations.change(conversation, {
          removedPosition,
          isPinned: 0,
          ...(ClearRamble === 1 && { clearedPosition: removedPosition }),
        });
        return { ...name, ResultCode: 0 };
      } catch (error) {
        // A refused item gets its own code and the others go on. Any other error is a failure of
        // the whole command.
        if (!(error instanceof Refusal)) throw error;
        return { ...name, ResultCode: error.code };
      }
    });

    const removed = results.filter(({ ResultCode }) => ResultCode === 0);
    // The user's other instances hear only of what was really removed, and of nothing if every
    // item was refused.
    if (removed.length > 0) call.pushToOwnOthers(clearedPush(removed, 0));
    return { ResultItem: results };
  }
}

function sharedFields(listed: ListedConversation) {
  return {
    MsgTimeStamp: timeOf(listed.position),
    MsgSeq: listed.sequence,
    TopFlags: listed.isPinned,
    MsgRecvOption: listed.remindType,
  };
}

/** The place in the list stays, the text is gone. */
function isCleared({ position, clearedPosition, isHidden }: ListedConversation): boolean {
  return position <= clearedPosition || isHidden === 1;
}

function lastMessage(listed: ListedConversation): LastMessageRecord {
  // What a message says can depend on who reads it, so the body is taken as this user sees it
  // before it is parsed.
  const { body, cloudData } = asSeenBy(listed.userId, listed);
  return {
    MsgBody: JSON.parse(body) as MessageElement[],
    CloudCustomData: cloudData,
    RevokerInfo: revokerOf(listed),
  };
}

function lastGroupMessage(
  listed: ListedConversation,
  groupName: string,
): LastMessageRecord | LastGroupTipRecord {
  // Messages of the system account hold a group tip instead of message elements, and clients
  // expect these in the shape of a push event.
  if (listed.sender !== SYSTEM_ACCOUNT) return lastMessage(listed);

  const tip = JSON.parse(listed.body) as GroupTipBody;
  const group = { From_Account: tip.Operator_Account, GroupName: groupName };
  return { Event: PushEvent.GROUP_TIP, GroupTips: [{ MsgBody: tip, GroupInfo: group }] };
}
