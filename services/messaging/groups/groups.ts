import {
  ConversationKind,
  ErrorCode,
  RemindTypeNumber,
  type GroupRole,
  type GroupType,
} from "#messaging/protocol";
import type { Database, Statement } from "../../database/database.ts";
import { Refusal } from "../refusal.ts";

export interface Group {
  readonly groupId: string;
  readonly chat: number;
  readonly type: GroupType;
  readonly name: string;
  readonly avatar: string;
  /** Only the owner and admins may write. */
  readonly isMuted: 0 | 1;
}

export interface GroupMember {
  readonly userId: string;
  readonly role: GroupRole;
  readonly nameCard: string;
  /** Seconds. */
  readonly mutedUntil: number;
}

/** Knows the groups and who is in them. */
export class Groups {
  private readonly readGroup: Statement<Group>;
  private readonly readMember: Statement<GroupMember>;
  private readonly readReceivers: Statement<{ userId: string }>;

  constructor(database: Database) {
    this.readGroup = database.prepare(
      "SELECT group_id AS groupId, chat, type, name, avatar, is_muted AS isMuted FROM groups WHERE group_id = ?",
    );
    this.readMember = database.prepare(
      `SELECT user_id AS userId, role, name_card AS nameCard, muted_until AS mutedUntil
       FROM group_members WHERE group_id = ? AND user_id = ?`,
    );
    this.readReceivers = database.prepare(
      `SELECT g.user_id AS userId FROM group_members g
       LEFT JOIN conversations c ON c.user_id = g.user_id AND c.kind = ${ConversationKind.GROUP} AND c.target = g.group_id
       WHERE g.group_id = ? AND c.remind_type IS NOT ${RemindTypeNumber.MSG_REMIND_DISCARD}`,
    );
  }

  /** Refuses groups that the user is not in as if there were none. */
  enter(groupId: string, userId: string): { group: Group; member: GroupMember } {
    const group = this.readGroup.get(groupId);
    const member = this.memberOf(groupId, userId);
    if (!group || !member) throw new Refusal(ErrorCode.UNKNOWN_GROUP);
    return { group, member };
  }

  memberOf(groupId: string, userId: string): GroupMember | undefined {
    return this.readMember.get(groupId, userId);
  }

  /** The members who get its messages at once. */
  receiversOf(groupId: string): string[] {
    return this.readReceivers.all(groupId).map(({ userId }) => userId);
  }
}
