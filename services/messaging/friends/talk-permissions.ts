import { ErrorCode } from "#messaging/protocol";
import type { Accounts } from "../../accounts/accounts.ts";
import type { Database, Statement } from "../../database/database.ts";
import { Refusal } from "../../requests/refusal.ts";
import type { Blacklist } from "./blacklist.ts";
import type { FriendLists } from "./friend-lists.ts";
import type { Profiles } from "../users/profiles.ts";
import { RecentPairs } from "../users/recent-pairs.ts";
import { isRobot } from "../users/robot-ids.ts";

/** Where it stands who may not write to whom. Whoever looks into one more table below adds it here. */
const DECIDING_TABLES = ["accounts", "blacklist", "ended_friendships", "forbidden_talks"];

/** Says who may talk to whom. People need not be friends, but whoever was deleted as one may not go on writing. */
export class TalkPermissions {
  /** Senders who may write to a receiver. */
  private readonly permitted = new RecentPairs<true>();
  private readonly isForbidden: Statement;
  private readonly insert: Statement;

  constructor(
    private readonly database: Database,
    private readonly accounts: Accounts,
    private readonly profiles: Profiles,
    private readonly blacklist: Blacklist,
    private readonly friendLists: FriendLists,
  ) {
    this.isForbidden = database.prepare(
      "SELECT 1 FROM forbidden_talks WHERE user_id = ? AND other_id = ?",
    );
    this.insert = database.prepare(
      "INSERT OR IGNORE INTO forbidden_talks (user_id, other_id) VALUES (?, ?)",
    );
    database.onTablesChanged(DECIDING_TABLES, () => this.permitted.clear());
    database.onRollback(() => this.permitted.clear());
  }

  /** Whoever can get messages may be written to, with an account or without (robots), until the account is cancelled. */
  mayTalk(userId: string, otherId: string): boolean {
    if (!this.profiles.briefOf(otherId) || this.accounts.isCancelled(otherId)) return false;
    return !this.isForbidden.get(userId, otherId);
  }

  /** Refuses what a sender writes to somebody who can't or doesn't want to get it. */
  checkMessage(senderId: string, receiverId: string): void {
    const refusal = this.findRefusal(senderId, receiverId);
    if (refusal) throw refusal;
  }

  /** The same, for whoever decides by more than that. */
  findRefusal(senderId: string, receiverId: string): Refusal | undefined {
    if (this.permitted.get(senderId, receiverId)) return undefined;

    const refusal = this.lookUpRefusal(senderId, receiverId);
    if (!refusal) this.permitted.set(senderId, receiverId, true);
    return refusal;
  }

  private lookUpRefusal(senderId: string, receiverId: string): Refusal | undefined {
    const { UNKNOWN_USER, BLOCKED_BY_RECEIVER, NOT_FRIENDS, MESSAGE_NOT_DELIVERABLE } = ErrorCode;
    if (!this.profiles.briefOf(receiverId)) return new Refusal(UNKNOWN_USER);
    // Robots only answer: whoever writes to one wants to hear it.
    if (!isRobot(senderId)) {
      if (this.blacklist.hasBlocked(receiverId, senderId)) return new Refusal(BLOCKED_BY_RECEIVER);
      if (this.friendLists.hasEnded(receiverId, senderId)) return new Refusal(NOT_FRIENDS);
    }
    if (!this.mayTalk(senderId, receiverId)) return new Refusal(MESSAGE_NOT_DELIVERABLE);
    return undefined;
  }

  forbid(userId: string, otherId: string): void {
    this.database.change(() => {
      this.insert.run(userId, otherId);
      this.insert.run(otherId, userId);
    });
  }
}
