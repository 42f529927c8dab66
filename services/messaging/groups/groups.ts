/*
 * Keeps groups and their members in the database and answers who is in a group, who manages it and
 * who gets its messages. Both column maps feed the reading and the writing statements, so a field
 * is tied to its column in one place. Visitors of live groups have no row; they come from
 * LiveRooms and are presented as members. Receiver lists are also held in memory and dropped when
 * members change, when a remind type changes or when a change is rolled back. Mutes outlast
 * membership in a table of their own.
 */
import {
  ConversationKind,
  ErrorCode,
  GroupRole,
  GroupType,
  MAX_COMMUNITY_MEMBERS,
  MAX_GROUP_MEMBERS,
  RemindTypeNumber,
  type Flag,
  type InviteOption,
  type JoinOption,
} from "#messaging/protocol";
import type { Database, SqlValue, Statement } from "../../database/database.ts";
import { Refusal } from "../../requests/refusal.ts";
import type { LiveRooms } from "./live-rooms.ts";

export interface Group {
  readonly groupId: string;
  readonly chat: number;
  readonly type: GroupType;
  readonly name: string;
  readonly avatar: string;
  readonly introduction: string;
  readonly notice: string;
  /** Times are seconds. */
  readonly createdAt: number;
  readonly changedAt: number;
  /** 0 when the creator didn't ask for a limit. */
  readonly askedMaxMembers: number;
  readonly joinOption: JoinOption;
  readonly inviteOption: InviteOption;
  readonly supportsTopics: Flag;
  /** Only the owner and admins may write. */
  readonly isMuted: Flag;
  /** JSON list of the app's own fields. */
  readonly customFields: string;
}

/**
 * Usually a row of group_members, but for a visitor of a live group it is put together on request.
 * Saving such a record would make the visitor a lasting member.
 */
export interface GroupMember {
  readonly groupId: string;
  readonly userId: string;
  readonly role: GroupRole;
  readonly joinedAt: number;
  readonly nameCard: string;
  /**
   * Unix time in seconds. 0 or a time that has passed means not muted.
   */
  readonly mutedUntil: number;
  readonly customFields: string;
}

/**
 * The order of the entries decides the order of columns and of bound values alike. A new field of
 * Group that is missing here fails to compile.
 */
const GROUP_COLUMNS = {
  groupId: "group_id",
  chat: "chat",
  type: "type",
  name: "name",
  avatar: "avatar",
  introduction: "introduction",
  notice: "notice",
  createdAt: "created_at",
  changedAt: "changed_at",
  askedMaxMembers: "max_members",
  joinOption: "join_option",
  inviteOption: "invite_option",
  supportsTopics: "supports_topics",
  isMuted: "is_muted",
  customFields: "custom_fields",
} as const satisfies Record<keyof Group, string>;

const MEMBER_COLUMNS = {
  groupId: "group_id",
  userId: "user_id",
  role: "role",
  joinedAt: "joined_at",
  nameCard: "name_card",
  mutedUntil: "muted_until",
  customFields: "custom_fields",
} as const satisfies Record<keyof GroupMember, string>;

export function maxMembersOf({ type, askedMaxMembers }: Group): number {
  const most = type === GroupType.GRP_COMMUNITY ? MAX_COMMUNITY_MEMBERS : MAX_GROUP_MEMBERS;
  // An unset limit of 0 falls back to the most that the type allows, and a higher wish is cut to
  // it: 50 stays 50, 0 gives the maximum.
  return Math.min(askedMaxMembers || most, most);
}

/** Members beyond the owner, in the order of their arrival. */
interface MemberPage {
  readonly roles: readonly GroupRole[];
  readonly offset: number;
  readonly limit: number;
}

/**
 * A page of either the communities or the other groups of a user, never both mixed.
 */
interface JoinedPage {
  readonly isCommunity: boolean;
  readonly offset: number;
  readonly limit: number;
}

/** So many groups keep their receivers in memory, since every message asks for them. */
const MAX_RECENT_GROUPS = 100;

/** Owns the groups and who is in them. */
export class Groups {
  /**
   * Group IDs with the users to deliver to. Whatever changes the result of readReceivers has to
   * drop the entry, or messages go by the old list.
   */
  private readonly recentReceivers = new Map<string, readonly string[]>();
  private readonly readGroup: Statement<Group>;
  private readonly readMember: Statement<GroupMember>;
  private readonly readMembers: Statement<GroupMember>;
  private readonly countMembers: Statement<{ count: number }>;
  private readonly readMemberIds: Statement<{ userId: string }>;
  private readonly readReceivers: Statement<{ userId: string }>;
  private readonly readAny: Statement<Group>;
  private readonly readJoined: Statement<Group>;
  private readonly countJoined: Statement<{ count: number }>;
  private readonly writeGroup: Statement;
  private readonly writeMember: Statement;
  private readonly deleteGroup: Statement;
  private readonly deleteMember: Statement;
  private readonly writeFormerMute: Statement;
  private readonly readFormerMute: Statement<{ endsAt: number }>;
  private readonly takeFormerMute: Statement<{ endsAt: number }>;
  private readonly removeEndedMutes: Statement;

  constructor(
    database: Database,
    private readonly liveRooms: LiveRooms,
  ) {
    const selectGroups = `SELECT ${selected(GROUP_COLUMNS, "g")} FROM groups g`;
    const selectMembers = `SELECT ${selected(MEMBER_COLUMNS, "m")} FROM group_members m`;
    this.readGroup = database.prepare(`${selectGroups} WHERE group_id = ?`);
    this.readMember = database.prepare(`${selectMembers} WHERE group_id = ? AND user_id = ?`);
    // The roles come as one JSON list, since a prepared statement has a fixed number of
    // parameters. Members who arrived in the same second are ordered by user ID, so that pages
    // neither repeat nor skip anybody.
    this.readMembers = database.prepare(
      `${selectMembers} WHERE group_id = ? AND role IN (SELECT value FROM json_each(?))
       ORDER BY joined_at, user_id LIMIT ? OFFSET ?`,
    );
    this.countMembers = database.prepare(
      "SELECT count(*) AS count FROM group_members WHERE group_id = ?",
    );
    this.readMemberIds = database.prepare(
      "SELECT user_id AS userId FROM group_members WHERE group_id = ?",
    );
    // Members without a conversation row must get messages too. The left join keeps them with a
    // null remind_type, and IS NOT is true for null, where <> would drop them.
    this.readReceivers = database.prepare(
      `SELECT g.user_id AS userId FROM group_members g
       LEFT JOIN conversations c ON c.user_id = g.user_id AND c.kind = ${ConversationKind.GROUP} AND c.target = g.group_id
       WHERE g.group_id = ? AND c.remind_type IS NOT ${RemindTypeNumber.MSG_REMIND_DISCARD}`,
    );

    this.readAny = database.prepare(
      `${selectGroups} JOIN group_members USING (group_id) WHERE user_id = ? LIMIT 1`,
    );

    // Of live groups only the owner is a member here; others join them for the length of a visit.
    const joined = `FROM group_members m JOIN groups g USING (group_id)
      WHERE m.user_id = ? AND (g.type = '${GroupType.GRP_COMMUNITY}') = ?`;
    // The comparison of the type yields 1 or 0 in SQLite, so binding 1 picks communities and 0 all
    // other groups. The count below shares this condition and therefore fits the pages.
    this.readJoined = database.prepare(
      `SELECT ${selected(GROUP_COLUMNS, "g")} ${joined} ORDER BY m.joined_at, m.group_id LIMIT ? OFFSET ?`,
    );
    this.countJoined = database.prepare(`SELECT count(*) AS count ${joined}`);

    this.writeGroup = database.prepare(upsert("groups", GROUP_COLUMNS, ["groupId"]));
    this.writeMember = database.prepare(
      upsert("group_members", MEMBER_COLUMNS, ["groupId", "userId"]),
    );
    this.deleteGroup = database.prepare("DELETE FROM groups WHERE group_id = ?");
    this.deleteMember = database.prepare(
      "DELETE FROM group_members WHERE group_id = ? AND user_id = ?",
    );
    this.writeFormerMute = database.prepare(
      "INSERT OR REPLACE INTO former_mutes (group_id, user_id, ends_at) VALUES (?, ?, ?)",
    );
    this.readFormerMute = database.prepare(
      "SELECT ends_at AS endsAt FROM former_mutes WHERE group_id = ? AND user_id = ?",
    );
    // Reads and deletes in one statement, so a stored mute is handed out once.
    this.takeFormerMute = database.prepare(
      "DELETE FROM former_mutes WHERE group_id = ? AND user_id = ? RETURNING ends_at AS endsAt",
    );
    this.removeEndedMutes = database.prepare(
      "DELETE FROM former_mutes WHERE ends_at <= unixepoch()",
    );
    // Lists read during a change may rest on rows that the rollback has undone.
    database.onRollback(() => this.recentReceivers.clear());
  }

  find(groupId: string): Group | undefined {
    return this.readGroup.get(groupId);
  }

  /** Refuses groups that the user is not in as if there were none. */
  enter(groupId: string, userId: string): { group: Group; member: GroupMember } {
    const group = this.find(groupId);
    // Goes by participants, not by rows, so visitors of a live group may enter as well.
    const member = this.participantOf(groupId, userId);
    if (!group || !member) throw new Refusal(ErrorCode.UNKNOWN_GROUP);
    return { group, member };
  }

  memberOf(groupId: string, userId: string): GroupMember | undefined {
    return this.readMember.get(groupId, userId);
  }

  /** Whoever looks into a live group is a member of it meanwhile. */
  participantOf(groupId: string, userId: string): GroupMember | undefined {
    const member = this.memberOf(groupId, userId);
    // A row takes precedence, so the owner of a live group keeps his role while he looks in.
    const visitor = member ? undefined : this.liveRooms.visitorOf(groupId, userId);
    if (!visitor) return member;

    const { joinedAt } = visitor;
    const role = GroupRole.GRP_MBR_ROLE_MEMBER;
    // Only reads the stored mute. Taking it here would free the visitor from it at the next call.
    const mutedUntil = this.readFormerMute.get(groupId, userId)?.endsAt ?? 0;
    return { groupId, userId, role, joinedAt, nameCard: "", mutedUntil, customFields: "[]" };
  }

  /** In the order of their arrival. */
  membersOf(groupId: string, page: Partial<MemberPage> = {}): GroupMember[] {
    // Without a page this gives everybody: all roles, from the first on, and -1 means no limit in
    // SQLite.
    const { roles = Object.values(GroupRole), offset = 0, limit = -1 } = page;
    return this.readMembers.all(groupId, JSON.stringify(roles), limit, offset);
  }

  memberIdsOf(groupId: string): string[] {
    return this.readMemberIds.all(groupId).map(({ userId }) => userId);
  }

  memberCountOf(groupId: string): number {
    // Counting gives a row even for an unknown group, with 0 in it, so there is always a result.
    return this.countMembers.get(groupId)!.count;
  }

  participantCountOf({ groupId, type }: Group): number {
    // Rows say little about the attendance of a live group, so its current visitors are counted
    // instead.
    if (type !== GroupType.GRP_AVCHATROOM) return this.memberCountOf(groupId);
    return this.liveRooms.visitorsOf(groupId).length;
  }

  ownerOf(groupId: string): string {
    const [owner] = this.membersOf(groupId, { roles: [GroupRole.GRP_MBR_ROLE_OWNER], limit: 1 });
    // Empty for a group that doesn't exist or has no owner.
    return owner?.userId ?? "";
  }

  /** Those who decide about others: the owner and the admins. */
  managersOf(groupId: string): GroupMember[] {
    const { GRP_MBR_ROLE_OWNER, GRP_MBR_ROLE_ADMIN } = GroupRole;
    return this.membersOf(groupId, { roles: [GRP_MBR_ROLE_OWNER, GRP_MBR_ROLE_ADMIN] });
  }

  /** The members who get its messages at once. */
  receiversOf(groupId: string): readonly string[] {
    const known = this.recentReceivers.get(groupId);
    // An empty list counts as known too, so a group without receivers isn't read again each time.
    if (known) return known;

    const receivers = this.readReceivers.all(groupId).map(({ userId }) => userId);
    // A full memory is emptied as a whole: with 100 groups held, the next new one starts over as
    // the only entry, and the others are read again when needed.
    if (this.recentReceivers.size >= MAX_RECENT_GROUPS) this.recentReceivers.clear();
    this.recentReceivers.set(groupId, receivers);
    return receivers;
  }

  /** A member wants to get messages in another way than before. */
  handleRemindTypeChanged(groupId: string): void {
    // Whoever stores a new remind type has to call this, since the type lies in the conversations,
    // which this class only reads.
    this.recentReceivers.delete(groupId);
  }

  /** One of the groups that somebody is in or owns, of any type. */
  anyOf(userId: string): Group | undefined {
    // Undefined when no row is left; visits to live groups don't count. Which group comes first
    // isn't fixed.
    return this.readAny.get(userId);
  }

  joinedBy(userId: string, { isCommunity, limit, offset }: JoinedPage): Group[] {
    return this.readJoined.all(userId, isCommunity ? 1 : 0, limit, offset);
  }

  joinedCountOf(userId: string, isCommunity: boolean): number {
    return this.countJoined.get(userId, isCommunity ? 1 : 0)!.count;
  }

  /** Adds a group or replaces what is known of it. Call it and the following within a change. */
  save(group: Group): void {
    // Leaves the receivers in memory alone, as they don't depend on the group's own fields.
    this.writeGroup.run(...valuesOf(group, GROUP_COLUMNS));
  }

  saveMember(member: GroupMember): void {
    this.writeMember.run(...valuesOf(member, MEMBER_COLUMNS));
    // Needed for newcomers, who would otherwise miss messages as long as the old list is held.
    this.recentReceivers.delete(member.groupId);
  }

  /**
   * The mute is taken from the record passed in, not from the row, so the record has to be
   * current.
   */
  removeMember({ groupId, userId, mutedUntil }: GroupMember): void {
    this.deleteMember.run(groupId, userId);
    this.recentReceivers.delete(groupId);
    this.keepMute(groupId, userId, mutedUntil);
  }

  mute(member: GroupMember, mutedUntil: number): void {
    const { groupId, userId } = member;
    // Somebody without a row, such as a visitor, gets the mute stored aside, where participantOf
    // finds it. Saving him as a member would enrol him.
    if (this.memberOf(groupId, userId)) this.saveMember({ ...member, mutedUntil });
    else this.keepMute(groupId, userId, mutedUntil);
  }

  /** For the case that somebody who leaves comes back. */
  private keepMute(groupId: string, userId: string, mutedUntil: number): void {
    // Written even when it is 0 or over, to replace an older mute of the same user; the clean-up
    // right after removes it again. A mute that ends in 60 seconds stays, one of 0 is gone at
    // once.
    this.writeFormerMute.run(groupId, userId, mutedUntil);
    this.removeEndedMutes.run();
  }

  /** Until when a new member is muted from before. */
  takeMuteOf(groupId: string, userId: string): number {
    // The stored mute is gone after this call, so the caller has to put the result into the new
    // member's record. 0 means there was none.
    return this.takeFormerMute.get(groupId, userId)?.endsAt ?? 0;
  }

  /** Its members have to go before. */
  remove({ groupId }: Group): void {
    this.deleteGroup.run(groupId);
  }
}

/**
 * Renames columns to the fields of the row type, so rows need no conversion: "g.group_id AS
 * groupId, g.chat AS chat" and so on.
 */
function selected(columns: Record<string, string>, table: string): string {
  return Object.entries(columns)
    .map(([field, column]) => `${table}.${column} AS ${field}`)
    .join(", ");
}

function upsert<Row>(
  table: string,
  columns: Record<keyof Row & string, string>,
  keys: readonly (keyof Row & string)[],
): string {
  const names = Object.values<string>(columns);
  // Key columns are left out of the update, as they are equal in both rows anyway. For members
  // these are group_id and user_id; role, name_card and the rest take the new values, which SQLite
  // calls excluded. The existing row is updated in place, not deleted and inserted anew.
  const changed = names.filter((name) => !keys.some((key) => columns[key] === name));
  return `INSERT INTO ${table} (${names.join(", ")}) VALUES (${names.map(() => "?").join(", ")})
    ON CONFLICT (${keys.map((key) => columns[key]).join(", ")})
    DO UPDATE SET ${changed.map((name) => `${name} = excluded.${name}`).join(", ")}`;
}

function valuesOf<Row extends object>(row: Row, columns: Record<keyof Row, string>): SqlValue[] {
  // Goes through the same map as the column names in upsert, so each value meets its own
  // placeholder, whatever the order of fields in the object. Fields that the map doesn't know are
  // ignored.
  return (Object.keys(columns) as (keyof Row)[]).map((field) => row[field] as SqlValue);
}
