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
import type { Group, GroupMember, Groups } from "./groups.ts";

/** So many ordinary groups, and as many communities, can one user be in. */
const MAX_JOINED_GROUPS = 1000;
/** Beyond these, only the user and friends may fill places: strangers could take all of them. */
const MAX_GROUPS_BY_STRANGERS = MAX_JOINED_GROUPS / 2;

/** Lets people into groups and out of them, with all that belongs to it. Call its methods within a change. */
export class Membership {
  constructor(
    private readonly positions: Positions,
    private readonly accounts: Accounts,
    private readonly profiles: Profiles,
    private readonly friendLists: FriendLists,
    private readonly blacklist: Blacklist,
    private readonly conversations: Conversations,
    private readonly groups: Groups,
    private readonly news: GroupNews,
  ) {}

  /** Whether there is such a user, who lets the inviter take him into groups. Robots talk with one person at a time. */
  canBeInvited(userId: string, inviterId: string): boolean {
    return (
      this.profiles.briefOf(userId) !== undefined &&
      !isRobot(userId) &&
      !this.accounts.isCancelled(userId) &&
      !this.blacklist.hasBlocked(userId, inviterId)
    );
  }

  /** Whoever joins by himself is his own inviter. */
  isAtLimit({ type }: Group, userId: string, inviterId: string): boolean {
    const isStranger = userId !== inviterId && !this.friendLists.has(userId, inviterId);
    const limit = isStranger ? MAX_GROUPS_BY_STRANGERS : MAX_JOINED_GROUPS;
    return this.groups.joinedCountOf(userId, type === GroupType.GRP_COMMUNITY) >= limit;
  }

  isFull({ groupId, maxMembers }: Group): boolean {
    return this.groups.memberCountOf(groupId) >= maxMembers;
  }

  /** Makes somebody a member; others are told by `welcome`. */
  add(group: Group, userId: string, role: GroupRole, customFields: readonly KeyValue[] = []): void {
    const { groupId, chat } = group;
    this.groups.saveMember({
      groupId,
      userId,
      role,
      joinedAt: this.positions.now(),
      nameCard: "",
      mutedUntil: this.groups.takeMuteOf(groupId, userId),
      customFields: mergeFields("[]", customFields),
    });
    this.conversations.join(userId, ConversationKind.GROUP, groupId, chat);

    // Nothing from before counts as unread, and only in open rounds newcomers may read it.
    const upToNow = this.positions.newest();
    this.conversations.change(this.conversations.withGroup(userId, groupId), {
      readPosition: upToNow,
      clearedPosition: group.type === GroupType.GRP_MEETING ? 0 : upToNow,
    });
  }

  /** Tells all members of new ones. */
  welcome(group: Group, userIds: readonly string[], call: Call): void {
    const { groupId } = group;
    this.news.tell(
      group,
      {
        OpType: GroupTipOperation.GRP_TIP_MBR_JOIN,
        List_Account: [...userIds],
        MsgMemberExtraInfo: this.news.briefsOf(groupId, userIds),
        MemberNum: this.groups.memberCountOf(groupId),
      },
      call,
    );
  }

  remove(member: GroupMember): void {
    this.groups.removeMember(member);
    this.conversations.leave(member.userId, member.groupId);
  }

  /** The old owner learns his new role from the news of the new one, whom nobody could free from a mute. */
  changeOwner(group: Group, owner: GroupMember, successor: GroupMember, call: Call): void {
    this.groups.saveMember({ ...owner, role: GroupRole.GRP_MBR_ROLE_MEMBER });
    const role = GroupRole.GRP_MBR_ROLE_OWNER;
    this.groups.saveMember({ ...successor, role, mutedUntil: 0 });

    const [operator, newOwner] = this.news.briefsOf(group.groupId, [
      owner.userId,
      successor.userId,
    ]);
    this.news.tell(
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
