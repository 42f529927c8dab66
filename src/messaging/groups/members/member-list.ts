/*
 * Reads group members from the service, either page by page or by their user IDs. Both ways end in
 * readMembers, which joins each group record with the person's own profile. A page also brings the
 * current number of members, which is stored with the group if it is held locally. A failure in
 * either the member request or the profile lookup reaches the caller as a chat error of the called
 * method.
 */
import { TYPES } from "../../core/constants/public-types.ts";
import { toChatError } from "../../core/errors/operation-failure.ts";
import type { PluginCore } from "../../core/plugin-services.ts";
import { isCommunity } from "../../core/shared/conversation-ids.ts";
import {
  MAX_NAMED_MEMBERS,
  type GroupMemberRecord,
  type GroupMembersRequest,
  type GroupRole,
} from "../../protocol/index.ts";
import type { ChatResponse, GroupMemberProfile } from "../../records.ts";
import { fromWireCustomFields } from "../custom-fields.ts";
import type { GroupDataHandler } from "../local-groups.ts";
import { createGroupMember } from "./group-member.ts";
import { cutList, refuseLiveGroup } from "./member-checks.ts";

interface MemberPageOptions {
  readonly groupID: string;
  /** What the last page has answered. */
  readonly offset?: number;
  readonly count?: number;
  /** Lists only members of this role. */
  readonly role?: string;
}

interface NamedMembersOptions {
  readonly groupID: string;
  readonly userIDList: readonly string[];
  /** The keys of the custom fields that are wanted. */
  readonly memberCustomFieldFilter?: readonly string[];
}

const MEMBERS_PER_PAGE = 100;

/** The service answers only the fields that a request names. */
const MEMBER_LIST_INFO_FILTER: readonly string[] = [
  "Role",
  "JoinTime",
  "NameCard",
  "ShutUpUntil",
  "OnlineStatus",
];

const LISTED_ROLES: readonly string[] = [
  TYPES.GRP_MBR_ROLE_OWNER,
  TYPES.GRP_MBR_ROLE_ADMIN,
  TYPES.GRP_MBR_ROLE_MEMBER,
];

/** Fetches who is in a group. */
export class GroupMemberList {
  constructor(
    private readonly core: PluginCore,
    private readonly groups: GroupDataHandler,
  ) {}

  /** The answered offset is that of the next page, 0 behind the last one. */
  async getGroupMemberList({
    groupID,
    offset = 0,
    count = MEMBERS_PER_PAGE,
    role = "",
  }: MemberPageOptions): Promise<
    ChatResponse<{ memberList: GroupMemberProfile[]; offset: number }>
  > {
    // The capped number serves for the request, the next offset and the test for the last page.
    // With a count of 500, all three reckon with 100.
    const limit = Math.min(count, MEMBERS_PER_PAGE);
    const isOfCommunity = isCommunity({ groupID });
    // Communities page by a cursor that the service hands out, sent as text. Other groups page by
    // the number of members to skip.
    const position: Partial<GroupMembersRequest> = isOfCommunity
      ? { Next: String(offset) }
      : { Offset: offset };
    try {
      // A role outside LISTED_ROLES is dropped, not refused, so the request then asks for members
      // without regard to role.
      const answer = await this.core.common.buildAndSendPacket({
        servcmd: "group_open_http_svc.get_group_member_info",
        data: {
          GroupId: groupID,
          Limit: limit,
          MemberRoleFilter: LISTED_ROLES.includes(role) ? [role as GroupRole] : undefined,
          MemberInfoFilter: [...MEMBER_LIST_INFO_FILTER],
          ...position,
        },
      });
      const { MemberNum: memberCount, MemberList: records = [], Next: next } = answer;
      // updateLocalGroup would take in an unknown group as one that the user is in, so the count
      // is stored only for groups that are held already.
      if (this.groups.hasLocalGroup(groupID)) {
        this.groups.updateLocalGroup([{ groupID, memberCount }]);
      }
      // Offset 0 with limit 100 leads to 100. A page with fewer records than its limit is the last
      // one and answers 0 below. If an ordinary group's last page happens to be full, the caller
      // gets one more offset, and the empty page there answers 0. A community without a usable
      // Next gives 0 at once.
      const nextOffset = isOfCommunity ? Number(next) || 0 : offset + limit;
      // The members are awaited inside the try, so that a failed profile lookup is caught below as
      // well.
      return {
        code: 0,
        data: {
          memberList: await this.readMembers(records),
          offset: records.length < limit ? 0 : nextOffset,
        },
      };
    } catch (error) {
      throw toChatError("getGroupMemberList", error);
    }
  }

  async getGroupMemberProfile({
    groupID,
    userIDList,
    memberCustomFieldFilter,
  }: NamedMembersOptions): Promise<ChatResponse<{ memberList: GroupMemberProfile[] }>> {
    // The refusal comes before cutList, so that a refused call leaves the caller's array as it
    // was.
    refuseLiveGroup("getGroupMemberProfile", this.groups.getLocalGroup(groupID));
    cutList(this.core, "getGroupMemberProfile", userIDList, MAX_NAMED_MEMBERS);
    try {
      const { MemberList: records = [] } = await this.core.common.buildAndSendPacket({
        servcmd: "group_open_http_svc.get_specified_group_member_info",
        data: {
          GroupId: groupID,
          Member_List_Account: [...userIDList],
          MemberInfoFilter: [...MEMBER_LIST_INFO_FILTER],
          AppDefinedDataFilter_GroupMember: memberCustomFieldFilter && [...memberCustomFieldFilter],
        },
      });
      return { code: 0, data: { memberList: await this.readMembers(records) } };
    } catch (error) {
      // The length is the one after the cut, which is what was sent.
      const moreMessage = `userIDList length:${userIDList.length} groupID:${groupID}`;
      throw toChatError("getGroupMemberProfile", error, { moreMessage });
    }
  }

  /** The group knows what people are in it. Their names and pictures are their own. */
  private async readMembers(records: readonly GroupMemberRecord[]): Promise<GroupMemberProfile[]> {
    // Spares a profile lookup for nobody.
    if (records.length === 0) return [];

    const userIDList = records.map((record) => record.Member_Account);
    const { data: profiles } = await this.core.user.userProfile.getUserProfile({ userIDList });
    // Found by ID, so the order of the profiles doesn't matter, and a member without a profile
    // still appears in the list.
    const people = new Map(profiles.map((profile) => [profile.userID, profile]));
    return records.map((record) => {
      const person = people.get(record.Member_Account);
      // Values that are missing arrive as undefined, and createGroupMember puts its blanks in
      // their place. Someone without a profile thus gets an empty nick and avatar.
      return createGroupMember({
        userID: record.Member_Account,
        nick: person?.nick,
        avatar: person?.avatar,
        role: record.Role,
        joinTime: record.JoinTime,
        nameCard: record.NameCard,
        muteUntil: record.ShutUpUntil,
        memberCustomField: fromWireCustomFields(record.AppMemberDefinedData),
        isOnline: record.OnlineStatus === "Online",
      });
    });
  }
}
