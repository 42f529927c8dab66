import {
  ConversationKind,
  ConvModifyPushType,
  ErrorCode,
  type ConversationDeletedPush,
  type Flag,
  type PushedConversation,
  type RemindTypeNumber,
} from "#messaging/protocol";
import type { Database, Statement } from "../../database/database.ts";
import type { Groups } from "../groups/groups.ts";
import { isVisibleTo } from "../messages/stored-messages.ts";
import type { Profiles } from "../users/profiles.ts";
import { RecentPairs } from "../users/recent-pairs.ts";
import { timeOf, type Positions } from "../positions.ts";
import { Refusal } from "../../requests/refusal.ts";
import { isOneOf } from "../../requests/request-checks.ts";

type Kind = (typeof ConversationKind)[keyof typeof ConversationKind];

/** What one user has of one chat. */
export interface Conversation {
  readonly userId: string;
  readonly kind: Kind;
  /** The peer or the group. */
  readonly target: string;
  readonly chat: number;
  readonly changedPosition: number;
  readonly readPosition: number;
  /** How far the peer may know of it. */
  readonly toldReadPosition: number;
  readonly clearedPosition: number;
  readonly removedPosition: number;
  readonly isPinned: Flag;
  readonly remindType: RemindTypeNumber;
}

type ConversationChange = Partial<
  Pick<
    Conversation,
    | "readPosition"
    | "toldReadPosition"
    | "clearedPosition"
    | "removedPosition"
    | "isPinned"
    | "remindType"
  >
>;

/** How requests name a conversation; the group stands in one of two fields. */
interface ConversationName {
  readonly Type: Kind;
  readonly To_Account?: string;
  readonly ToGroupid?: string;
  readonly GroupId?: string;
}

export const isConversationKind = isOneOf<Kind>(ConversationKind.C2C, ConversationKind.GROUP);

/** Columns of the conversations "c" for a select. */
export const CONVERSATION_COLUMNS = `c.user_id AS userId, c.kind, c.target, c.chat, c.changed_position AS changedPosition,
  c.read_position AS readPosition, c.told_read_position AS toldReadPosition, c.cleared_position AS clearedPosition, c.removed_position AS removedPosition,
  c.is_pinned AS isPinned, c.remind_type AS remindType`;

/** Of all conversations that somebody asks for together, since looking takes longer the more there are. */
const MAX_LOOKED_AT = 2000;
/** So many are looked at in each conversation in any case. Lists show no higher numbers. */
const MIN_LOOKED_AT = 100;

/** Owns what each user has of each chat: read, cleared, pinned, muted. */
export class Conversations {
  private readonly recent = new RecentPairs<Conversation>();
  private readonly insertChat: Statement<{ id: number }>;
  private readonly insert: Statement;
  private readonly read: Statement<Conversation>;
  private readonly readAll: Statement<Conversation>;
  private readonly update: Statement;
  private readonly remove: Statement;
  private readonly countUnread: Statement<{ lookedAt: number; count: number }>;

  constructor(
    private readonly database: Database,
    private readonly positions: Positions,
    private readonly profiles: Profiles,
    private readonly groups: Groups,
  ) {
    this.insertChat = database.prepare("INSERT INTO chats DEFAULT VALUES RETURNING id");
    this.insert = database.prepare(
      `INSERT OR IGNORE INTO conversations (user_id, kind, target, chat, changed_position) VALUES (?, ?, ?, ?, ?)`,
    );
    this.read = database.prepare(
      `SELECT ${CONVERSATION_COLUMNS} FROM conversations c WHERE user_id = ? AND kind = ? AND target = ?`,
    );
    this.readAll = database.prepare(
      `SELECT ${CONVERSATION_COLUMNS} FROM conversations c WHERE user_id = ? AND kind = ?`,
    );
    this.update = database.prepare(
      `UPDATE conversations SET changed_position = ?, read_position = ?, told_read_position = ?, cleared_position = ?, removed_position = ?,
         is_pinned = ?, remind_type = ? WHERE user_id = ? AND kind = ? AND target = ?`,
    );
    this.remove = database.prepare(
      "DELETE FROM conversations WHERE user_id = ? AND kind = ? AND target = ?",
    );
    this.countUnread = database.prepare(
      `SELECT count(*) AS lookedAt, count(*) FILTER (WHERE is_unread) AS count FROM (
         SELECT m.sender <> ?3 AND m.counts_as_unread AND m.revoked_position IS NULL AND ${isVisibleTo("?3")} AS is_unread
         FROM messages m WHERE m.chat = ?1 AND m.position > ?2 ORDER BY m.position DESC LIMIT ?4)`,
    );
    database.onRollback(() => this.recent.clear());
  }

  /** Makes a chat that nobody takes part in yet. Call it within a change. */
  createChat(): number {
    return this.insertChat.get()!.id;
  }

  /** Lets a user take part in a chat. Call it within a change. */
  join(userId: string, kind: Kind, target: string, chat: number): void {
    this.insert.run(userId, kind, target, chat, this.positions.next());
  }

  /** Takes a user out of a group's chat, with all that was kept of it. Call it within a change. */
  leave(userId: string, groupId: string): void {
    this.remove.run(userId, ConversationKind.GROUP, groupId);
  }

  find(userId: string, kind: Kind, target: string): Conversation | undefined {
    return this.read.get(userId, kind, target);
  }

  /** The user's side of the conversation that a request names. Call it within a change. */
  named(userId: string, { Type, To_Account, ToGroupid, GroupId }: ConversationName): Conversation {
    const groupId = ToGroupid ?? GroupId;
    if (Type === ConversationKind.C2C && To_Account) return this.withPeer(userId, To_Account);
    if (Type === ConversationKind.GROUP && groupId) return this.withGroup(userId, groupId);
    throw new Refusal(ErrorCode.BAD_REQUEST);
  }

  /** The user's side of a one-to-one chat, which begins with this. Refuses unknown peers. */
  withPeer(userId: string, peerId: string): Conversation {
    const known = this.findWithPeer(userId, peerId);
    if (known) return known;

    if (!this.profiles.briefOf(peerId)) throw new Refusal(ErrorCode.UNKNOWN_USER);
    this.database.change(() => {
      const chat = this.createChat();
      this.join(userId, ConversationKind.C2C, peerId, chat);
      this.join(peerId, ConversationKind.C2C, userId, chat);
    });
    return this.findWithPeer(userId, peerId)!;
  }

  /** A member's side of a group chat. Refuses everybody else. */
  withGroup(userId: string, groupId: string): Conversation {
    this.groups.enter(groupId, userId);
    const found = this.find(userId, ConversationKind.GROUP, groupId);
    if (!found) throw new Refusal(ErrorCode.UNKNOWN_GROUP);
    return found;
  }

  /** Answers nothing when the two never had anything to do with each other. */
  findWithPeer(userId: string, peerId: string): Conversation | undefined {
    const known = this.recent.get(userId, peerId);
    if (known) return known;

    const found = this.find(userId, ConversationKind.C2C, peerId);
    if (found) this.recent.set(userId, peerId, found);
    return found;
  }

  allWithPeers(userId: string): Conversation[] {
    return this.readAll.all(userId, ConversationKind.C2C);
  }

  /** Up to when a user has read what a peer wrote, as far as the peer may know; 0 for never. */
  readTimeOf(userId: string, peerId: string): number {
    return timeOf(this.findWithPeer(userId, peerId)?.toldReadPosition ?? 0);
  }

  /** Call it within a change. */
  change(conversation: Conversation, change: ConversationChange): void {
    const { userId, kind, target, ...state } = { ...conversation, ...change };
    if (kind === ConversationKind.C2C) this.recent.delete(userId, target);
    else if (change.remindType !== undefined) this.groups.handleRemindTypeChanged(target);
    this.update.run(
      this.positions.next(),
      state.readPosition,
      state.toldReadPosition,
      state.clearedPosition,
      state.removedPosition,
      state.isPinned,
      state.remindType,
      userId,
      kind,
      target,
    );
  }

  /** The numbers of unread messages, in the same order. */
  unreadCountsOf(conversations: readonly Conversation[]): number[] {
    let rest = MAX_LOOKED_AT;
    return conversations.map((conversation) => {
      const { userId, chat, readPosition, clearedPosition, removedPosition } = conversation;
      const seenPosition = Math.max(readPosition, clearedPosition, removedPosition);
      const limit = Math.max(rest, MIN_LOOKED_AT);
      const { lookedAt, count } = this.countUnread.get(chat, seenPosition, userId, limit)!;
      rest -= lookedAt;
      return count;
    });
  }
}

/** Tells the user's other clients whose messages are gone, and whether these conversations stay on the list. */
export function clearedPush(
  names: readonly ConversationName[],
  StaysListed: Flag,
): ConversationDeletedPush {
  const RecentContactDeleteItem = {
    RecentContactList: names.map(pushedConversation),
    StaysListed,
  };
  return {
    RecentContactMod: [{ PushType: ConvModifyPushType.CONV_DELETED, RecentContactDeleteItem }],
  };
}

/** How pushes name a conversation, from the name that a request gave it. */
export function pushedConversation(name: ConversationName): PushedConversation {
  return name.Type === ConversationKind.C2C
    ? { Type: name.Type, Peer_Account: name.To_Account! }
    : { Type: name.Type, GroupId: (name.ToGroupid ?? name.GroupId)! };
}
