/*
 * Keeps each user's named friend groups and their members in two tables, and answers the commands
 * that list, add, delete and update them. Handlers first turn a name into a group ID, through
 * `find` or a fresh insert, and then work by that ID alone. A bad group name refuses the request
 * with a thrown `Refusal`, whereas a member who is no friend only gets an error code in that
 * account's result. `sort` and `forget` let code outside the commands keep groups in step with the
 * friend list.
 */
import {
  ErrorCode,
  FriendGroupUpdate,
  type CommandRequest,
  type UpdateFriendGroupAnswer,
} from "#messaging/protocol";
import type { Database, Statement } from "../../database/database.ts";
import { command, type Topic } from "../commands.ts";
import { Refusal } from "../../requests/refusal.ts";
import { isId, isListOf, isOneOf, isOptional, isRecordOf } from "../../requests/request-checks.ts";
import { accountResult } from "./account-result.ts";
import type { FriendLists } from "./friend-lists.ts";

const UPDATE_FIELDS = {
  GroupOldName: isId,
  GroupNewName: isOptional(isId),
  UpdateGroupItem: isOptional(
    isListOf(
      isRecordOf({ To_Account: isId, UpdateType: isOneOf(...Object.values(FriendGroupUpdate)) }),
    ),
  ),
};
/**
 * Derived from the checks above, so that `update` can read no field that hasn't been checked.
 */
type UpdateRequest = Pick<CommandRequest<"sns.group_update">, keyof typeof UPDATE_FIELDS>;

/** Lets users sort their friends into named groups. */
export class FriendGroups implements Topic {
  readonly commands = [
    command("sns.group_get", {}, (_request, { userId }) => ({
      ResultItem: this.readAll.all(userId).map(({ id, name }) => {
        const friendIds = this.readMembers.all(id).map(({ friendId }) => friendId);
        return { GroupName: name, To_Account: friendIds, FriendNumber: friendIds.length };
      }),
    })),

    command(
      "sns.group_add",
      { GroupName: isListOf(isId, 1), To_Account: isOptional(isListOf(isId)) },
      ({ GroupName: [name], To_Account: friendIds = [] }, { userId }) => {
        // Just the first name of the list counts; an empty list leaves it undefined.
        if (!name) throw new Refusal(ErrorCode.BAD_REQUEST);
        this.refuseTaken(userId, name);

        // A plain INSERT with RETURNING either yields its row or throws, hence no check for
        // undefined.
        const { id } = this.insert.get(userId, name)!;
        return { ResultItem: friendIds.map((friendId) => this.addMember(userId, id, friendId)) };
      },
    ),

    command("sns.group_delete", { GroupName: isListOf(isId) }, ({ GroupName: names }, call) => {
      // An unknown name makes `find` throw, and so does a name listed twice, since its group is
      // gone by the second turn. Later names are then not reached.
      for (const name of names) this.delete.run(this.find(call.userId, name));
      return {};
    }),

    command("sns.group_update", UPDATE_FIELDS, (request, { userId }) =>
      this.update(request, userId),
    ),
  ];

  private readonly insert: Statement<{ id: number }>;
  private readonly rename: Statement;
  private readonly delete: Statement;
  private readonly insertMember: Statement;
  private readonly deleteMember: Statement;
  private readonly deleteMemberOfAll: Statement;
  private readonly readOne: Statement<{ id: number }>;
  private readonly readAll: Statement<{ id: number; name: string }>;
  private readonly readMembers: Statement<{ friendId: string }>;
  private readonly readNames: Statement<{ name: string }>;

  constructor(
    database: Database,
    private readonly friendLists: FriendLists,
  ) {
    this.insert = database.prepare(
      "INSERT INTO friend_groups (user_id, name) VALUES (?, ?) RETURNING id",
    );
    this.rename = database.prepare("UPDATE friend_groups SET name = ? WHERE id = ?");
    this.delete = database.prepare("DELETE FROM friend_groups WHERE id = ?");
    this.insertMember = database.prepare(
      "INSERT OR IGNORE INTO friend_group_members (group_id, friend_id) VALUES (?, ?)",
    );
    this.deleteMember = database.prepare(
      "DELETE FROM friend_group_members WHERE group_id = ? AND friend_id = ?",
    );
    // The subquery limits this to the user's own groups; the same friend stays in the groups of
    // other users.
    this.deleteMemberOfAll = database.prepare(
      `DELETE FROM friend_group_members
       WHERE friend_id = ? AND group_id IN (SELECT id FROM friend_groups WHERE user_id = ?)`,
    );
    this.readOne = database.prepare("SELECT id FROM friend_groups WHERE user_id = ? AND name = ?");
    this.readAll = database.prepare(
      "SELECT id, name FROM friend_groups WHERE user_id = ? ORDER BY id",
    );
    this.readMembers = database.prepare(
      "SELECT friend_id AS friendId FROM friend_group_members WHERE group_id = ?",
    );
    this.readNames = database.prepare(
      `SELECT g.name FROM friend_groups g JOIN friend_group_members m ON m.group_id = g.id
       WHERE g.user_id = ? AND m.friend_id = ? ORDER BY g.id`,
    );
  }

  /** The groups that a friend is in. */
  namesOf(userId: string, friendId: string): string[] {
    return this.readNames.all(userId, friendId).map(({ name }) => name);
  }

  /** Puts a new friend into a group, if there is one of that name. Call it within a change. */
  sort(userId: string, friendId: string, name: string): void {
    // Without such a group nothing happens and nothing is thrown. Unlike `addMember`, this doesn't
    // check the friendship.
    const group = this.readOne.get(userId, name);
    if (group) this.insertMember.run(group.id, friendId);
  }

  /** Takes somebody who is no friend any more out of all groups. Call it within a change. */
  forget(userId: string, friendId: string): void {
    // The friend comes first here, in the order of the placeholders in the SQL.
    this.deleteMemberOfAll.run(friendId, userId);
  }

  private update(request: UpdateRequest, userId: string): UpdateFriendGroupAnswer {
    const { GroupOldName, GroupNewName, UpdateGroupItem = [] } = request;
    const id = this.find(userId, GroupOldName);
    // A new name takes precedence: any `UpdateGroupItem` in the same request is then left undone.
    // Renaming a group to its present name is refused too, because `refuseTaken` finds the group
    // itself.
    if (GroupNewName !== undefined) {
      this.refuseTaken(userId, GroupNewName);
      this.rename.run(GroupNewName, id);
      return {};
    }
    return {
      ResultItem: UpdateGroupItem.map(({ To_Account: friendId, UpdateType }) => {
        if (UpdateType === FriendGroupUpdate.ADD) {
          return { ...this.addMember(userId, id, friendId), UpdateType };
        }
        // Needs no friendship, and somebody who wasn't in the group also gets OK.
        this.deleteMember.run(id, friendId);
        return { ...accountResult(friendId), UpdateType };
      }),
    };
  }

  /**
   * Expects an ID that belongs to `userId`, as it checks only the friendship. Adding a member
   * twice changes nothing and gives OK both times.
   */
  private addMember(userId: string, id: number, friendId: string) {
    if (!this.friendLists.has(userId, friendId)) {
      return accountResult(friendId, ErrorCode.FRIEND_NOT_FOUND);
    }
    this.insertMember.run(id, friendId);
    return accountResult(friendId);
  }

  /**
   * The lookup is bound to the user, which is what keeps the statements that filter by group ID
   * alone away from other users' groups.
   */
  private find(userId: string, name: string): number {
    const group = this.readOne.get(userId, name);
    if (!group) throw new Refusal(ErrorCode.FRIEND_GROUP_NOT_FOUND);
    return group.id;
  }

  /**
   * Has to run before the insert or rename, as neither statement looks for the name itself.
   */
  private refuseTaken(userId: string, name: string): void {
    if (this.readOne.get(userId, name)) throw new Refusal(ErrorCode.FRIEND_GROUP_EXISTS);
  }
}
