/*
 * Lists, adds and removes the accounts a user has blocked, with one row for each pair in the
 * `blacklist` table. The add and delete handlers run one statement per ID and use its row count to
 * tell which entries really changed. Just those go on to `tellOwnOthers`, while the answer to the
 * request may name more. `hasBlocked` looks up a single pair outside the commands.
 */
import type { FriendChange } from "#messaging/protocol";
import type { Database, Statement } from "../../database/database.ts";
import type { Call } from "../call.ts";
import { command, type Topic } from "../commands.ts";
import type { Positions } from "../positions.ts";
import { isId, isListOf } from "../../requests/request-checks.ts";
import { accountResult } from "./account-result.ts";
import type { Profiles } from "../users/profiles.ts";

/** Keeps whose messages and requests a user does not want. */
export class Blacklist implements Topic {
  /**
   * Set up before the constructor body prepares the statements, so handlers may touch
   * `this.insert` and the like only when they are called.
   */
  readonly commands = [
    // All in one page: the client asks again from `StartIndex` until it is 0.
    command("sns.black_list_get", {}, (_request, { userId }) => ({
      BlackListItem: this.readAll.all(userId),
      StartIndex: 0,
    })),

    command("sns.black_list_add", { To_Account: isListOf(isId) }, ({ To_Account: ids }, call) => {
      // Clients list everybody whom the answer names, whatever code stands there.
      const known = ids.filter((id) => id !== call.userId && this.profiles.briefOf(id));
      const now = this.positions.now();
      // An ignored insert changes 0 rows. For IDs a, a, b with b blocked already, `added` is just
      // a, but the answer still names all three entries.
      const added = known.filter((id) => this.insert.run(call.userId, id, now).changes === 1);
      this.tellOwnOthers({ BlackListAdd_Account: added }, added, call);
      return {
        ResultItem: known.map((id) => ({ ...accountResult(id), AddBlackTimeStamp: now })),
      };
    }),

    command(
      "sns.black_list_delete",
      { To_Account: isListOf(isId) },
      ({ To_Account: ids }, call) => {
        // An ID that wasn't blocked is left out here, yet the answer reports it as OK like the
        // others.
        const removed = ids.filter((id) => this.delete.run(call.userId, id).changes === 1);
        this.tellOwnOthers({ BlackListDel_Account: removed }, removed, call);
        return {
          ResultItem: ids.map((id) => accountResult(id)),
        };
      },
    ),
  ];

  private readonly insert: Statement;
  private readonly delete: Statement;
  private readonly readOne: Statement;
  private readonly readAll: Statement<{ To_Account: string; AddBlackTimeStamp: number }>;

  constructor(
    database: Database,
    private readonly positions: Positions,
    private readonly profiles: Profiles,
  ) {
    this.insert = database.prepare(
      "INSERT OR IGNORE INTO blacklist (user_id, blocked_id, added_at) VALUES (?, ?, ?)",
    );
    this.delete = database.prepare("DELETE FROM blacklist WHERE user_id = ? AND blocked_id = ?");
    this.readOne = database.prepare("SELECT 1 FROM blacklist WHERE user_id = ? AND blocked_id = ?");
    // All IDs of one add request share the same time, so `blocked_id` settles their order.
    this.readAll = database.prepare(
      `SELECT blocked_id AS To_Account, added_at AS AddBlackTimeStamp FROM blacklist WHERE user_id = ?
       ORDER BY added_at, blocked_id`,
    );
  }

  /**
   * Looks in one direction only: swap the arguments to learn whether the other has blocked the
   * user.
   */
  hasBlocked(userId: string, otherId: string): boolean {
    return this.readOne.get(userId, otherId) !== undefined;
  }

  private tellOwnOthers(
    change: Partial<FriendChange>,
    changedIds: readonly string[],
    call: Call,
  ): void {
    if (changedIds.length === 0) return;
    call.pushToOwnOthers({ FriendListMod: [{ From_Account: call.userId, ...change }] });
  }
}
