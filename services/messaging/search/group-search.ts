/*
 * Answers two searches, each in its own way. Groups are looked up in a word index that is brought
 * up to date first, then cut into pages and described. Members have no index here: the rows of the
 * user's own groups are read in a fixed order, and the keywords are tested in code until a page is
 * full. The cursor of a member page names the last row looked at, so the next request goes on
 * right behind it.
 */
import { parseRecord, readText } from "#common";
import {
  GroupType,
  type CommandRequest,
  type SearchGroupMembersAnswer,
  type SearchGroupsAnswer,
} from "#messaging/protocol";
import type { Database, Statement } from "../../database/database.ts";
import { command, type Topic } from "../commands.ts";
import type { Groups } from "../groups/groups.ts";
import { isId, isListOf, isOneOf, isOptional } from "../../requests/request-checks.ts";
import type { Profiles } from "../users/profiles.ts";
import {
  cutPage,
  findNames,
  KEYWORD_FIELDS,
  keywordsOf,
  MAX_FOUND,
  pageSizeOf,
} from "./name-search.ts";
import { NameIndex } from "./name-index.ts";
import type { Keywords } from "./word-pieces.ts";

const MAX_NAMED_GROUPS = 50;
/** Looked at for one answer. What isn't found among them comes with the next page. */
const MAX_MEMBERS = 5000;

/** Of a row "g" of the groups. */
const SEARCHED_TEXT = "g.group_id || ' ' || g.name";

const GROUP_FIELDS = {
  ...KEYWORD_FIELDS,
  GroupType: isOptional(isListOf(isOneOf(...Object.values(GroupType)))),
};
const MEMBER_FIELDS = {
  ...GROUP_FIELDS,
  GroupIdList: isOptional(isListOf(isId, MAX_NAMED_GROUPS)),
};
type GroupRequest = Pick<CommandRequest<"group_search.query">, keyof typeof GROUP_FIELDS>;
type MemberRequest = Pick<CommandRequest<"group_member_search.query">, keyof typeof MEMBER_FIELDS>;

/**
 * A row of `readMembers`. Its group and user ID also make up the cursor, so they have to be the
 * columns by which that statement sorts.
 */
interface FoundMember {
  readonly groupId: string;
  readonly userId: string;
  readonly nameCard: string;
}

/** Finds groups by name or group ID, and people among the members of one's own groups. */
export class GroupSearch implements Topic {
  readonly commands = [
    command("group_search.query", GROUP_FIELDS, (request, { userId }) => {
      // Has to run before the search, which matches against `group_words`. The member search
      // doesn't read that table and can do without.
      this.index.update();
      return this.searchGroups(request, userId);
    }),
    command("group_member_search.query", MEMBER_FIELDS, (request, { userId }) =>
      this.searchMembers(request, userId),
    ),
  ];

  private readonly index: NameIndex;
  private readonly readGroups: Statement<{ id: number; groupId: string; name: string }>;
  private readonly readMembers: Statement<FoundMember>;

  constructor(
    database: Database,
    private readonly profiles: Profiles,
    private readonly groups: Groups,
  ) {
    // `key` is the column that the search joins to the row ID of the index. The indexed text is
    // the same expression that `readGroups` returns as the name, so both have to change together.
    this.index = new NameIndex(database, {
      words: "group_words",
      changes: "unindexed_groups",
      key: "chat",
      table: "groups g",
      text: SEARCHED_TEXT,
    });
    // Goes into `readGroups` alone, where ?2 is the user who asks.
    const isMember =
      "EXISTS (SELECT 1 FROM group_members m WHERE m.group_id = g.group_id AND m.user_id = ?2)";
    // Type and membership are tested before the limit, so groups that the user may not see take no
    // places from others. When more than the limit match, those with the lowest `chat` are found.
    this.readGroups = database.prepare(
      `SELECT g.chat AS id, g.group_id AS groupId, ${SEARCHED_TEXT} AS name FROM group_words w JOIN groups g ON g.chat = w.rowid
       WHERE group_words MATCH ?1 AND (g.type <> '${GroupType.GRP_WORK}' OR ${isMember})
         AND (?3 IS NULL OR g.type IN (SELECT value FROM json_each(?3)))
       ORDER BY w.rowid LIMIT ${MAX_FOUND}`,
    );
    // "own" picks the groups of the user who asks and "m" all their members, so a listed ID of
    // some other group finds nothing. The comparison of pairs must go with the sort order: after
    // ("g1", "bob") come the later members of "g1", then those of "g2".
    this.readMembers = database.prepare(
      `SELECT m.group_id AS groupId, m.user_id AS userId, m.name_card AS nameCard
       FROM group_members own JOIN group_members m ON m.group_id = own.group_id JOIN groups g ON g.group_id = own.group_id
       WHERE own.user_id = ?1 AND (m.group_id, m.user_id) > (?2, ?3)
         AND (?4 IS NULL OR g.type IN (SELECT value FROM json_each(?4)))
         AND (?5 IS NULL OR g.group_id IN (SELECT value FROM json_each(?5)))
       ORDER BY m.group_id, m.user_id LIMIT ${MAX_MEMBERS}`,
    );
  }

  /** Private groups are known to their members alone. */
  private searchGroups(request: GroupRequest, userId: string): SearchGroupsAnswer {
    // The values are bound in the order ?1 to ?3 of `readGroups`.
    const found = findNames(keywordsOf(request), (condition) =>
      this.readGroups.all(condition, userId, listText(request.GroupType)),
    );
    // Only the groups of this page are described, since each takes several lookups.
    const { page, ...position } = cutPage(found, request);
    return { ...position, Groups: page.map(({ groupId }) => this.describe(groupId)) };
  }

  private describe(groupId: string): SearchGroupsAnswer["Groups"][number] {
    // The ID comes from a row of the groups that was just read, so the group is there.
    const group = this.groups.find(groupId)!;
    const owner = this.profiles.senderOf(this.groups.ownerOf(groupId));
    return {
      GroupID: groupId,
      GroupName: group.name,
      GroupType: group.type,
      GroupFaceUrl: group.avatar,
      GroupIntroduction: group.introduction,
      GroupMemberNum: this.groups.memberCountOf(groupId),
      GroupOwnerTinyID: owner.tinyId,
      GroupOwnerUserID: owner.userId,
      GroupOwnerUserName: owner.nick,
      GroupAddOption: group.joinOption,
      GroupInviteOption: group.inviteOption,
    };
  }

  /**
   * Looks at no more than 5000 members for one answer. A page can therefore be short or even empty
   * and still have a cursor; only an empty cursor marks the end.
   */
  private searchMembers(request: MemberRequest, userId: string): SearchGroupMembersAnswer {
    const { GroupType: types, GroupIdList: groupIds, Cursor: cursor } = request;
    const keywords = keywordsOf(request);
    const [afterGroup, afterUser] = cursor ? readMemberCursor(cursor) : ["", ""];
    const members = this.readMembers.all(
      userId,
      afterGroup,
      afterUser,
      listText(types),
      listText(groupIds),
    );
    const pageSize = pageSizeOf(request);
    const found: FoundMember[] = [];
    let last: FoundMember | undefined;
    // `last` is declared outside the loop because it is needed afterwards: it stays at the row
    // where the loop stopped, or undefined when there were no rows.
    for (last of members) {
      if (this.hasKeywords(last, keywords)) found.push(last);
      if (found.length === pageSize) break;
    }
    // More may follow if the page was full before the rows ended, or if the read hit its limit.
    // With 800 rows and a page filled at the 300th, the cursor names the 300th; with all 800
    // looked at, there is none. After exactly 5000 rows one more, empty page may follow.
    const hasMore = last !== members.at(-1) || members.length === MAX_MEMBERS;
    return {
      TotalCount: found.length,
      Cursor: last && hasMore ? JSON.stringify({ groupId: last.groupId, userId: last.userId }) : "",
      GroupMembers: found.map((member) => this.describeMember(member)),
    };
  }

  /**
   * The line breaks keep neighbouring fields apart: without them user ID "jo" and nick "ann" would
   * read as "joann".
   */
  private hasKeywords({ userId, nameCard }: FoundMember, keywords: Keywords): boolean {
    return keywords.areIn(`${userId}\n${this.profiles.senderOf(userId).nick}\n${nameCard}`);
  }

  private describeMember({
    groupId,
    userId,
    nameCard,
  }: FoundMember): SearchGroupMembersAnswer["GroupMembers"][number] {
    // `readMembers` joins the groups, so each member found has one.
    const group = this.groups.find(groupId)!;
    const { nick, avatar } = this.profiles.senderOf(userId);
    return {
      GroupID: groupId,
      GroupName: group.name,
      GroupType: group.type,
      GroupFaceUrl: group.avatar,
      GroupMemberUserID: userId,
      GroupMemberUserName: nick,
      GroupMemberNameCard: nameCard,
      GroupMemberAvatar: avatar,
    };
  }
}

/**
 * Packs a list into one parameter for `json_each`. An empty list counts as a missing one: null
 * turns the filter off, where "[]" would let nothing through.
 */
function listText(values: readonly string[] | undefined): string | null {
  return values?.length ? JSON.stringify(values) : null;
}

/** Group and member with which the last page ended. */
function readMemberCursor(cursor: string): [string, string] {
  // The text comes back from the client, so it may not parse. It only sets where reading goes on;
  // whose groups are read depends on the user ID alone.
  const { groupId, userId } = parseRecord(cursor) ?? {};
  return [readText(groupId), readText(userId)];
}
