import type { Database, Statement } from "../database/database.ts";
import type { Profiles } from "../messaging/people/profiles.ts";
import type { Accounts } from "./accounts.ts";

/** Says which users may open a chat with each other. Friendship is not asked here: the app has found it already. */
export class TalkPermissions {
  private readonly isForbidden: Statement;
  private readonly insert: Statement;

  constructor(
    private readonly database: Database,
    private readonly accounts: Accounts,
    private readonly profiles: Profiles,
  ) {
    this.isForbidden = database.prepare(
      "SELECT 1 FROM forbidden_talks WHERE user_id = ? AND other_id = ?",
    );
    this.insert = database.prepare(
      "INSERT OR IGNORE INTO forbidden_talks (user_id, other_id) VALUES (?, ?)",
    );
  }

  /** Whoever can get messages may be written to, with an account or without (robots), until the account is cancelled. */
  mayTalk(userId: string, otherId: string): boolean {
    if (!this.profiles.briefOf(otherId) || this.accounts.isCancelled(otherId)) return false;
    return !this.isForbidden.get(userId, otherId);
  }

  forbid(userId: string, otherId: string): void {
    this.database.change(() => {
      this.insert.run(userId, otherId);
      this.insert.run(otherId, userId);
    });
  }
}
