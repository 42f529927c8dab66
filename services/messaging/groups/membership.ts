import {
  ConversationKind,
  GroupRole,
  GroupTipOperation,
  GroupTipRole,
  GroupType,
  type KeyValue,
} from "#messaging/protocol";
import type { Accounts } from "../../accounts/accounts.ts";
import type { Call } from "../call.ts";
import type { Conversations } from "../conversations/conversations.ts";
import type { Blacklist } from "../friends/blacklist.ts";
import type { FriendLists } from "../friends/friend-lists.ts";
import type { Positions } from "../positions.ts";
import type { Profiles } from "../users/profiles.ts";
import { isRobot } from "../users/robot-ids.ts";
import { mergeFields } from "./custom-fields.ts";
import type { GroupNews } from "./group-news.ts";
import { maxMembersOf, type Group, type GroupMember, type Groups } from "./groups.ts";

/** So many ordinary groups, and as many communities, can one user be in. */
const MAX_JOINED_GROUPS = 1000;
/** Beyond these, only the user and friends may fill places: strangers could take all of them. */
const MAX_GROUPS_BY_STRANGERS = MAX_JOINED_GROUPS / 2;

/** Lets people into groups and out of them, with all that belongs to it. Call its methods within a change. */
export class Membership {
  constructor(
    private readonly services: {
      readonly positions: Positions;
      readonly accounts: Accounts;
      readonly profiles: Profiles;
      readonly friendLists: FriendLists;
      readonly blacklist: Blacklist;
      readonly conversations: Conversations;
      readonly groups: Groups;
      readonly news: GroupNews;
    },
  ) {}

  /** Whether there is such a user, who lets the inviter take him into groups. Robots talk with one person at a time. */
  canBeInvited(userId: string, inviterId: string): boolean {
    const { accounts, profiles, blacklist, friendLists } = this.services;
    return (
      profiles.briefOf(userId) !== undefined &&
      !isRobot(userId) &&
      !accounts.isCancelled(userId) &&
      !blacklist.hasBlocked(userId, inviterId) &&
      !friendLists.hasEnded(userId, inviterId)
    );
  }

  /** Whoever joins by himself is his own inviter. */
  isAtLimit({ type }: Group, userId: string, inviterId: string): boolean {
    const { friendLists, groups } = this.services;
    const isStranger = userId !== inviterId && !friendLists.has(userId, inviterId);
    const limit = isStranger ? MAX_GROUPS_BY_STRANGERS : MAX_JOINED_GROUPS;
    return groups.joinedCountOf(userId, type === GroupType.GRP_COMMUNITY) >= limit;
  }

  isFull(group: Group): boolean {
    return this.services.groups.memberCountOf(group.groupId) >= maxMembersOf(group);
  }

  /** Makes somebody a member; others are told by `welcome`. */
  add(group: Group, userId: string, role: GroupRole, customFields: readonly KeyValue[] = []): void {
    const { positions, conversations, groups } = this.services;
    const { groupId, chat } = group;
    groups.saveMember({
      groupId,
      userId,
      role,
      joinedAt: positions.now(),
      nameCard: "",
      mutedUntil: groups.takeMuteOf(groupId, userId),
      customFields: mergeFields("[]", customFields),
    });
    conversations.join(userId, ConversationKind.GROUP, groupId, chat);

    // Nothing from before counts as unread, and only in open rounds newcomers may read it.
    const upToNow = positions.newest();
    conversations.change(conversations.withGroup(userId, groupId), {
      readPosition: upToNow,
      clearedPosition: group.type === GroupType.GRP_MEETING ? 0 : upToNow,
    });
  }

  /** Tells all members of new ones. */
  welcome(group: Group, userIds: readonly string[], call: Call): void {
    const { groups, news } = this.services;
    const { groupId } = group;
    news.tell(
      group,
      {
        OpType: GroupTipOperation.GRP_TIP_MBR_JOIN,
        List_Account: [...userIds],
        MsgMemberExtraInfo: news.briefsOf(groupId, userIds),
        MemberNum: groups.memberCountOf(groupId),
      },
      call,
    );
  }

  remove(member: GroupMember): void {
    const { conversations, groups } = this.services;
    groups.removeMember(member);
    conversations.leave(member.userId, member.groupId);
  }

  /** The old owner learns his new role from the news of the new one, whom nobody could free from a mute. */
  changeOwner(group: Group, owner: GroupMember, successor: GroupMember, call: Call): void {
    const { groups, news } = this.services;
    groups.saveMember({ ...owner, role: GroupRole.GRP_MBR_ROLE_MEMBER });
    const role = GroupRole.GRP_MBR_ROLE_OWNER;
    groups.saveMember({ ...successor, role, mutedUntil: 0 });

    const [operator, newOwner] = news.briefsOf(group.groupId, [owner.userId, successor.userId]);
    news.tell(
      group,
      {
        OpType: GroupTipOperation.GRP_TIP_GRP_PROFILE_UPDATED,
        List_Account: [successor.userId],
        MsgMemberExtraInfo: [newOwner],
        MsgOperatorMemberExtraInfo: { ...operator, Role: GroupTipRole.MEMBER },
        MsgGroupNewInfo: { Owner_Account: successor.userId },
      },
      call,
    );
  }
}
