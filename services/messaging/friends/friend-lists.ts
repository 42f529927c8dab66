import {
  CUSTOM_FRIEND_TAG_PREFIX,
  ErrorCode,
  FriendRelation,
  FriendTag,
} from "#messaging/protocol";
import type { Database, Statement } from "../../database/database.ts";
import type { Positions } from "../positions.ts";
import { Refusal } from "../../requests/refusal.ts";

/** Clients get those of all friends at once. */
const MAX_CUSTOM_FIELDS_LENGTH = 4096;

/** What one user keeps about a friend. */
export interface Friend {
  readonly friendId: string;
  readonly addedAt: number;
  readonly remark: string;
  readonly source: string;
  readonly wording: string;
  /** JSON record of custom tags. */
  readonly customFields: string;
}

type FriendDetails = Partial<Pick<Friend, "remark" | "source" | "wording">>;

/** Owns who is on whose friend list. One user may have another as a friend without the reverse. */
export class FriendLists {
  private readonly insert: Statement;
  private readonly delete: Statement;
  private readonly readAll: Statement<Friend>;
  private readonly readOne: Statement<Friend>;
  private readonly readPair: Statement;
  private readonly readRelations: Statement<{ has: number; isHad: number }>;
  private readonly insertEnded: Statement;
  private readonly deleteEnded: Statement;
  private readonly readEnded: Statement;
  private readonly readOwners: Statement<{ userId: string }>;
  private readonly updateRemark: Statement;
  private readonly updateCustomField: Statement<{ length: number }>;

  constructor(
    database: Database,
    private readonly positions: Positions,
  ) {
    const columns = `friend_id AS friendId, added_at AS addedAt, remark, source, wording, custom_fields AS customFields`;
    this.insert = database.prepare(
      `INSERT OR IGNORE INTO friends (user_id, friend_id, added_at, remark, source, wording) VALUES (?, ?, ?, ?, ?, ?)`,
    );
    this.delete = database.prepare("DELETE FROM friends WHERE user_id = ? AND friend_id = ?");
    this.readAll = database.prepare(
      `SELECT ${columns} FROM friends WHERE user_id = ? ORDER BY added_at, friend_id`,
    );
    this.readOne = database.prepare(
      `SELECT ${columns} FROM friends WHERE user_id = ? AND friend_id = ?`,
    );
    this.readPair = database.prepare("SELECT 1 FROM friends WHERE user_id = ? AND friend_id = ?");
    this.readRelations = database.prepare(
      `SELECT EXISTS (SELECT 1 FROM friends WHERE user_id = ?1 AND friend_id = value) AS has,
         EXISTS (SELECT 1 FROM friends WHERE user_id = value AND friend_id = ?1) AS isHad
       FROM json_each(?2) ORDER BY key`,
    );
    this.insertEnded = database.prepare(
      "INSERT OR IGNORE INTO ended_friendships (user_id, friend_id) VALUES (?, ?)",
    );
    this.deleteEnded = database.prepare(
      "DELETE FROM ended_friendships WHERE user_id = ? AND friend_id = ?",
    );
    this.readEnded = database.prepare(
      "SELECT 1 FROM ended_friendships WHERE user_id = ? AND friend_id = ?",
    );
    this.readOwners = database.prepare("SELECT user_id AS userId FROM friends WHERE friend_id = ?");
    this.updateRemark = database.prepare(
      "UPDATE friends SET remark = ? WHERE user_id = ? AND friend_id = ?",
    );
    this.updateCustomField = database.prepare(
      `UPDATE friends SET custom_fields = json_patch(custom_fields, json_object(?, json(?)))
       WHERE user_id = ? AND friend_id = ? RETURNING length(custom_fields) AS length`,
    );
  }

  all(userId: string): Friend[] {
    return this.readAll.all(userId);
  }

  find(userId: string, friendId: string): Friend | undefined {
    return this.readOne.get(userId, friendId);
  }

  /** Looks at nothing that the user keeps about the friend. */
  has(userId: string, friendId: string): boolean {
    return this.readPair.get(userId, friendId) !== undefined;
  }

  /** Everybody who has this user as a friend. */
  ownersOf(friendId: string): string[] {
    return this.readOwners.all(friendId).map(({ userId }) => userId);
  }

  /** In the order of the IDs, read at once: clients ask for a thousand people. */
  relationsOf(userId: string, otherIds: readonly string[]): FriendRelation[] {
    return this.readRelations.all(userId, JSON.stringify(otherIds)).map(({ has, isHad }) => {
      if (has && isHad) return FriendRelation.SNS_TYPE_BOTH_WAY;
      if (has) return FriendRelation.SNS_TYPE_A_WITH_B;
      return isHad ? FriendRelation.SNS_TYPE_B_WITH_A : FriendRelation.SNS_TYPE_NO_RELATION;
    });
  }

  remarkOf(userId: string, friendId: string): string {
    return this.find(userId, friendId)?.remark ?? "";
  }

  /** Answers whether the friend is new on the list. Call it within a change. */
  add(userId: string, friendId: string, details: FriendDetails = {}): boolean {
    const { remark = "", source = "", wording = "" } = details;
    this.deleteEnded.run(userId, friendId);
    const added = this.insert.run(userId, friendId, this.positions.now(), remark, source, wording);
    return added.changes === 1;
  }

  /** Answers whether the friend was on the list. Call it within a change. */
  remove(userId: string, friendId: string): boolean {
    return this.delete.run(userId, friendId).changes === 1;
  }

  /** The user doesn't want this friend any more. Call it within a change. */
  end(userId: string, friendId: string): boolean {
    const wasFriend = this.remove(userId, friendId);
    if (wasFriend) this.insertEnded.run(userId, friendId);
    return wasFriend;
  }

  /** Whether the user has deleted somebody who is no friend again since. */
  hasEnded(userId: string, friendId: string): boolean {
    return this.readEnded.get(userId, friendId) !== undefined;
  }

  /** Answers whether there is such a tag that users may change. Call it within a change. */
  setTag(userId: string, friendId: string, tag: string, value: unknown): boolean {
    if (tag === FriendTag.REMARK && typeof value === "string") {
      this.updateRemark.run(value, userId, friendId);
      return true;
    }
    if (!tag.startsWith(CUSTOM_FRIEND_TAG_PREFIX)) return false;

    const { length } = this.updateCustomField.get(tag, JSON.stringify(value), userId, friendId)!;
    if (length > MAX_CUSTOM_FIELDS_LENGTH) throw new Refusal(ErrorCode.BAD_REQUEST);
    return true;
  }
}
