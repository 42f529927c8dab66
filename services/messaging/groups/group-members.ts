/*
 * Answers the commands about who belongs to a group: joining, quitting, inviting, removing,
 * listing, counting who is online and changing a member. Each command pairs its field checks with
 * a handler, which either answers on the spot or hands over to a private method. Apart from
 * joining, the work starts with groups.enter, which gives the group and the caller's own
 * membership for the rights checks that follow. Changes are stored first and told through news
 * afterwards. Live groups keep their people in liveGroups, so joining, quitting and counting
 * branch off to it early.
 */
import { readName } from "#common";
import {
  AddMemberResult,
  ErrorCode,
  GroupNoticeType,
  GroupRole,
  GroupTipOperation,
  GroupType,
  InviteOption,
  JoinOption,
  JoinStatus,
  MAX_NAMED_MEMBERS,
  MAX_REMOVED_MEMBERS,
  RemindType,
  type CommandRequest,
  type GroupMemberRecord,
  type GroupMembersAnswer,
  type JoinGroupAnswer,
} from "#messaging/protocol";
import type { Call } from "../call.ts";
import { command, type Topic } from "../commands.ts";
import type { Conversations } from "../conversations/conversations.ts";
import { remindTypeNumber } from "../conversations/remind-type-names.ts";
import { Refusal } from "../../requests/refusal.ts";
import {
  isId,
  isListOf,
  isOneOf,
  isOptional,
  isRecordOf,
  isShortText,
  isText,
  isWholeNumber,
} from "../../requests/request-checks.ts";
import type { OnlineStatus } from "../users/status.ts";
import type { GroupApplications } from "./applications.ts";
import { isFieldList, listFields, mergeFields } from "./custom-fields.ts";
import type { Departures } from "./departures.ts";
import type { GroupNews } from "./group-news.ts";
import { canInvite, canManage, demand, isManager, isOwner } from "./group-rights.ts";
import type { Group, GroupMember, Groups } from "./groups.ts";
import type { LiveGroups } from "./live-groups.ts";
import type { Membership } from "./membership.ts";

/**
 * Upper bound for one page of the member list; page() lowers a larger Limit to it instead of
 * refusing the request.
 */
const MAX_LISTED_MEMBERS = 100;
const MAX_ADDED_MEMBERS = 300;

const isRole = isOneOf(...Object.values(GroupRole));

/**
 * Serves both as the runtime check and, through keyof typeof, as the list of keys in ListRequest.
 * A field added here therefore becomes visible to page() by itself, and one left out can't be read
 * there.
 */
const LIST_FIELDS = {
  GroupId: isId,
  Limit: isWholeNumber,
  MemberRoleFilter: isOptional(isListOf(isRole)),
  Offset: isOptional(isWholeNumber),
  Next: isOptional(isText),
};
type ListRequest = Pick<
  CommandRequest<"group_open_http_svc.get_group_member_info">,
  keyof typeof LIST_FIELDS
>;

/**
 * The owner role is missing from the allowed roles on purpose of the check: nobody becomes owner
 * by this command. Together with the rule in modify() that owners can't change their own role,
 * this keeps a group from gaining or losing an owner here.
 */
const MODIFY_FIELDS = {
  GroupId: isId,
  Member_Account: isId,
  ShutUpTime: isOptional(isWholeNumber),
  Role: isOptional(
    isOneOf(
      GroupRole.GRP_MBR_ROLE_ADMIN,
      GroupRole.GRP_MBR_ROLE_MEMBER,
      GroupRole.GRP_MBR_ROLE_CUSTOM,
    ),
  ),
  NameCard: isOptional(isShortText),
  AppMemberDefinedData: isOptional(isFieldList),
  MsgFlag: isOptional(isOneOf(...Object.values(RemindType))),
};
type ModifyRequest = Pick<
  CommandRequest<"group_open_http_svc.modify_group_member_info">,
  keyof typeof MODIFY_FIELDS
>;

/** Lets people join, invite, leave and remove each other, and answers and changes what members are. */
export class GroupMembers implements Topic {
  /**
   * The handlers are arrow functions that read this.services only when a command comes in, by
   * which time the constructor has run. Reading it directly in this list would depend on the order
   * of field and constructor initialisation.
   */
  readonly commands = [
    command(
      "group_open_http_svc.apply_join_group",
      { GroupId: isId, ApplyMsg: isOptional(isShortText) },
      ({ GroupId, ApplyMsg = "" }, call) => this.join(GroupId, ApplyMsg, call),
    ),

    command("group_open_http_svc.quit_group", { GroupId: isId }, ({ GroupId }, call) => {
      this.quit(GroupId, call);
      return {};
    }),

    command(
      "group_open_http_svc.add_group_member",
      {
        GroupId: isId,
        MemberList: isListOf(isRecordOf({ Member_Account: isId }), MAX_ADDED_MEMBERS),
      },
      ({ GroupId, MemberList }, call) => {
        // A person named twice is invited once and gets one result. Without the Set, the second
        // try would report somebody as already a member who has only just been added.
        const userIds = new Set(MemberList.map(({ Member_Account }) => Member_Account));
        return { MemberList: this.invite(GroupId, [...userIds], call) };
      },
    ),

    command(
      "group_open_http_svc.delete_group_member",
      {
        GroupId: isId,
        MemberToDel_Account: isListOf(isId, MAX_REMOVED_MEMBERS),
        Reason: isOptional(isShortText),
      },
      ({ GroupId, MemberToDel_Account: userIds, Reason }, call) => {
        // Duplicates go first, because removeOthers looks up all members before it removes any and
        // would otherwise remove and notify the same person twice.
        this.removeOthers(GroupId, [...new Set(userIds)], Reason, call);
        return {};
      },
    ),

    command("group_open_http_svc.get_group_member_info", LIST_FIELDS, (request, { userId }) =>
      this.page(request, userId),
    ),

    command(
      "group_open_http_svc.get_specified_group_member_info",
      { GroupId: isId, Member_List_Account: isListOf(isId, MAX_NAMED_MEMBERS) },
      ({ GroupId: groupId, Member_List_Account: userIds }, call) => {
        const { groups } = this.services;
        // The result isn't needed here; the call stands for its check that the caller may look
        // into this group.
        groups.enter(groupId, call.userId);
        // The answer keeps the order of the request. Users who aren't members come back as
        // undefined and are dropped below, so the list may be shorter than what was asked for,
        // without an error.
        const members = userIds.map((userId) => groups.memberOf(groupId, userId));
        return {
          MemberList: members.flatMap((member) => (member ? [this.record(member)] : [])),
        };
      },
    ),

    command(
      "group_open_http_svc.get_online_member_num",
      { GroupId: isId },
      ({ GroupId: groupId }, call) => {
        const { status, groups, liveGroups } = this.services;
        const { group } = groups.enter(groupId, call.userId);
        if (group.type === GroupType.GRP_AVCHATROOM) return liveGroups.onlineCountOf(groupId);

        // Online status isn't part of a membership, so it is looked up for each member at the time
        // of the request.
        const online = groups.memberIdsOf(groupId).filter((userId) => status.isOnline(userId));
        return { OnlineMemberNum: online.length };
      },
    ),

    command("group_open_http_svc.modify_group_member_info", MODIFY_FIELDS, (request, call) => {
      this.modify(request, call);
      return {};
    }),
  ];

  constructor(
    private readonly services: {
      readonly conversations: Conversations;
      readonly status: OnlineStatus;
      readonly groups: Groups;
      readonly membership: Membership;
      readonly departures: Departures;
      readonly applications: GroupApplications;
      readonly news: GroupNews;
      readonly liveGroups: LiveGroups;
    },
  ) {}

  private join(groupId: string, wording: string, call: Call): JoinGroupAnswer {
    const { groups, membership, applications, news, liveGroups } = this.services;
    // Uses find and not enter, since whoever wants to join usually isn't a member yet.
    const group = groups.find(groupId);
    if (!group) throw new Refusal(ErrorCode.UNKNOWN_GROUP);

    // Live groups leave here, before the join option and the limits are looked at; liveGroups.join
    // decides on its own.
    if (group.type === GroupType.GRP_AVCHATROOM) return liveGroups.join(group, call);

    const { type: Type, joinOption } = group;
    // Joining again succeeds without any change or news. This comes before the refusals below, so
    // a member gets no error when his group is full or closed to applications.
    if (groups.memberOf(groupId, call.userId)) {
      return { Type, JoinedStatus: JoinStatus.JOIN_STATUS_SUCCESS };
    }
    if (joinOption === JoinOption.JOIN_OPTIONS_DISABLE_APPLY) {
      throw new Refusal(ErrorCode.JOINING_DISABLED);
    }
    if (membership.isFull(group)) throw new Refusal(ErrorCode.GROUP_FULL);
    // The user who would join and the user who acts are the same here; inviteOne passes two
    // different ones.
    if (membership.isAtLimit(group, call.userId, call.userId)) {
      throw new Refusal(ErrorCode.TOO_MANY_GROUPS);
    }

    // Comes after the limits, so no application is filed for a group that is full at this moment.
    // The caller isn't a member yet and gets no notice of joining.
    if (joinOption === JoinOption.JOIN_OPTIONS_NEED_PERMISSION) {
      applications.add(group, call.userId, wording, call);
      return { Type, JoinedStatus: JoinStatus.JOIN_STATUS_WAIT_APPROVAL };
    }
    // The order matters. The membership must exist before an application still waiting is dealt
    // with, and the notice goes before the welcome, because clients take no tip of a group that
    // they don't know.
    membership.add(group, call.userId, GroupRole.GRP_MBR_ROLE_MEMBER);
    applications.handleJoined(groupId, call.userId);
    news.notify(call.userId, group, { ReportType: GroupNoticeType.JOINED }, call);
    membership.welcome(group, [call.userId], call);
    return { Type, JoinedStatus: JoinStatus.JOIN_STATUS_SUCCESS };
  }

  /** Only private groups go on without their owner; others keep him until there is a new one. */
  private quit(groupId: string, call: Call): void {
    const { groups, departures, news, liveGroups } = this.services;
    const { group, member } = groups.enter(groupId, call.userId);
    // Only the instance that left gets the notice: notifyCaller addresses the caller's instance
    // and no other.
    if (group.type === GroupType.GRP_AVCHATROOM) {
      liveGroups.leave(groupId, call);
      news.notifyCaller(group, { ReportType: GroupNoticeType.QUIT }, call);
      return;
    }
    // An owner may leave a work group only; in other types the demand fails for him before
    // anything has changed.
    demand(!isOwner(member) || group.type === GroupType.GRP_WORK);
    departures.leave(group, member, call);
  }

  private invite(groupId: string, userIds: readonly string[], call: Call) {
    const { groups, membership } = this.services;
    const { group, member } = groups.enter(groupId, call.userId);
    demand(canInvite(group, member));
    // Managers vouch for their guests themselves. An ordinary member's invitation becomes an
    // application if the group asks for permission.
    const needsApproval = group.inviteOption === InviteOption.NEED_PERMISSION && !isManager(member);

    const added: string[] = [];
    // People are handled one after another and each gets a result, so one who can't be added
    // doesn't stop the rest. The limits are asked anew each time, after the earlier ones have been
    // added.
    const results = userIds.map((userId) => {
      const result = this.inviteOne(group, userId, needsApproval, call);
      if (result === AddMemberResult.ADDED) added.push(userId);
      return { Member_Account: userId, Result: result };
    });
    // One welcome covers all who were added. Those waiting for approval aren't in the list, and
    // with nobody added nothing is said.
    if (added.length > 0) membership.welcome(group, added, call);
    return results;
  }

  private inviteOne(group: Group, userId: string, needsApproval: boolean, call: Call): number {
    const { groups, membership, applications, news } = this.services;
    // Membership is checked first, so somebody who is already in a full group is reported as a
    // member and not as over the limit.
    if (groups.memberOf(group.groupId, userId)) return AddMemberResult.ALREADY_MEMBER;
    if (!membership.canBeInvited(userId, call.userId)) return AddMemberResult.FAILED;
    if (membership.isFull(group) || membership.isAtLimit(group, userId, call.userId)) {
      return AddMemberResult.OVER_LIMIT;
    }
    if (needsApproval) {
      applications.add(group, userId, "", call);
      return AddMemberResult.WAITS_FOR_APPROVAL;
    }
    membership.add(group, userId, GroupRole.GRP_MBR_ROLE_MEMBER);
    applications.handleJoined(group.groupId, userId);
    news.notify(userId, group, { ReportType: GroupNoticeType.INVITED }, call);
    return AddMemberResult.ADDED;
  }

  private removeOthers(
    groupId: string,
    userIds: readonly string[],
    reason: string | undefined,
    call: Call,
  ): void {
    const { groups, membership, news } = this.services;
    const { group, member } = groups.enter(groupId, call.userId);
    // Ids of people who aren't members vanish here, so removing somebody who has already left is
    // no error.
    const removed = userIds.flatMap((userId) => groups.memberOf(groupId, userId) ?? []);
    // All or nothing: a single member whom the caller can't manage stops the removal before
    // anybody is gone. For an empty list every() is true, and the method then ends quietly.
    demand(removed.every((other) => canManage(member, other)));
    if (removed.length === 0) return;

    const removedIds = removed.map(({ userId }) => userId);
    // Must be read before the removal. briefsOf takes the role from the membership and falls back
    // to the plain member role without one, so a removed admin would be named as a member.
    const briefs = news.briefsOf(groupId, removedIds);
    for (const other of removed) {
      membership.remove(other);
      const notice = { ReportType: GroupNoticeType.REMOVED, RemarkInfo: reason };
      news.notify(other.userId, group, notice, call);
    }
    // Told after the loop, so that MemberNum is the number of members left.
    news.tell(
      group,
      {
        OpType: GroupTipOperation.GRP_TIP_MBR_KICKED_OUT,
        List_Account: removedIds,
        MsgMemberExtraInfo: briefs,
        MemberNum: groups.memberCountOf(groupId),
      },
      call,
    );
  }

  /** Communities go on by a text, other groups by a number; both say how many members came before. */
  private page(request: ListRequest, userId: string): GroupMembersAnswer {
    const { groups } = this.services;
    const { GroupId: groupId, Limit, MemberRoleFilter: roles } = request;
    const { group } = groups.enter(groupId, userId);
    // A Limit of 0 becomes 1 and one of 500 becomes 100, so a page always asks for at least one
    // member.
    const limit = Math.min(Math.max(Limit, 1), MAX_LISTED_MEMBERS);
    // Next wins over Offset if both are sent. "40" gives 40, while "abc" gives NaN and so 0, and
    // negative numbers become 0 too.
    const offset = Math.max(Number(request.Next ?? request.Offset) || 0, 0);
    // An absent or empty role filter adds no roles key at all, so it means everybody and not
    // nobody.
    const page = groups.membersOf(groupId, { limit, offset, ...(roles?.length && { roles }) });
    // A full page is taken to mean that more may follow. With 150 members and a limit of 100, the
    // first page sends "100" as Next; the second holds 50 and ends the list.
    const hasMore = page.length === limit;
    return {
      MemberNum: groups.memberCountOf(groupId),
      MemberList: page.map((member) => this.record(member)),
      ...(group.type === GroupType.GRP_COMMUNITY && {
        Next: hasMore ? String(offset + limit) : "",
      }),
    };
  }

  private record(member: GroupMember): GroupMemberRecord {
    return {
      Member_Account: member.userId,
      Role: member.role,
      JoinTime: member.joinedAt,
      NameCard: member.nameCard,
      ShutUpUntil: member.mutedUntil,
      OnlineStatus: this.services.status.isOnline(member.userId) ? "Online" : "Offline",
      AppMemberDefinedData: listFields(member.customFields),
    };
  }

  private modify(request: ModifyRequest, call: Call): void {
    const { conversations, groups, news } = this.services;
    const { GroupId: groupId, Member_Account: userId, MsgFlag: remindType } = request;
    const { group, member: actor } = groups.enter(groupId, call.userId);
    const { ShutUpTime: muteSeconds } = request;
    // Compared with undefined because 0 is a real request: it lifts a mute. Muting goes first
    // since it also works for people who take part without being members.
    if (muteSeconds !== undefined) this.mute(group, actor, userId, muteSeconds, call);

    // Read after the mute.
    const member = groups.memberOf(groupId, userId);
    // Nothing else is kept about those who only look into a live group.
    if (!member && muteSeconds !== undefined) return;
    if (!member) throw new Refusal(ErrorCode.UNKNOWN_USER);
    const isOneself = userId === call.userId;

    // How somebody is reminded belongs to his own conversation with the group, so not even the
    // owner may set it for him. His other instances are told, as the asking one has its answer.
    if (remindType !== undefined) {
      demand(isOneself);
      const conversation = conversations.withGroup(userId, groupId);
      conversations.change(conversation, { remindType: remindTypeNumber(remindType) });
      const notice = { ReportType: GroupNoticeType.REMIND_TYPE_CHANGED, MsgFlag: remindType };
      news.notifyOwnOthers(group, notice, call);
    }
    // Sending the role that somebody already has is no change: it needs no rights and causes no
    // news.
    if (request.Role !== undefined && request.Role !== member.role) {
      demand(isOwner(actor) && !isOneself);
      this.changeRole(group, member, request.Role, call);
    }
    if (request.NameCard !== undefined || request.AppMemberDefinedData) {
      demand(isOneself || canManage(actor, member));
      // Read again, because changeRole may just have saved a new role. Spreading the older member
      // would write the former role back.
      const current = groups.memberOf(groupId, userId)!;
      groups.saveMember({
        ...current,
        nameCard: request.NameCard === undefined ? current.nameCard : readName(request.NameCard),
        customFields: mergeFields(current.customFields, request.AppMemberDefinedData),
      });
    }
  }

  private mute(
    group: Group,
    actor: GroupMember,
    userId: string,
    seconds: number,
    call: Call,
  ): void {
    const { groups, news } = this.services;
    const member = groups.participantOf(group.groupId, userId);
    if (!member) throw new Refusal(ErrorCode.UNKNOWN_USER);
    demand(canManage(actor, member));
    // The end of the mute is kept in seconds since 1970: 60 seconds asked for at 1000 give 1060.
    // Zero or less gives 0, which means not muted. The tip below carries the duration instead.
    const mutedUntil = seconds <= 0 ? 0 : Math.floor(Date.now() / 1000) + seconds;
    groups.mute(member, mutedUntil);
    news.tell(
      group,
      {
        OpType: GroupTipOperation.GRP_TIP_MBR_PROFILE_UPDATED,
        List_Account: [member.userId],
        MsgMemberExtraInfo: news.briefsOf(group.groupId, [member.userId]),
        MsgMemberInfo: [{ User_Account: member.userId, ShutupTime: Math.max(seconds, 0) }],
      },
      call,
    );
  }

  private changeRole(group: Group, member: GroupMember, role: GroupRole, call: Call): void {
    const { groups, news } = this.services;
    const { userId, groupId } = member;
    const { GRP_MBR_ROLE_ADMIN, GRP_MBR_ROLE_CUSTOM } = GroupRole;
    // Only communities have the role that is there for the application's own use.
    const isKnown = role !== GRP_MBR_ROLE_CUSTOM || group.type === GroupType.GRP_COMMUNITY;
    if (!isKnown) throw new Refusal(ErrorCode.BAD_REQUEST);

    // Saves a new object and leaves member as it was, so member.role below is still the role from
    // before.
    groups.saveMember({ ...groups.memberOf(groupId, userId)!, role });
    const isPromotion = role === GRP_MBR_ROLE_ADMIN;
    // News goes out only when somebody becomes or stops being an admin. A change between member
    // and custom role is saved silently.
    if (!isPromotion && member.role !== GRP_MBR_ROLE_ADMIN) return;

    // The whole group gets a tip, then the person concerned gets a notice. briefsOf runs after the
    // save and so names the new role.
    news.tell(
      group,
      {
        OpType: isPromotion
          ? GroupTipOperation.GRP_TIP_MBR_SET_ADMIN
          : GroupTipOperation.GRP_TIP_MBR_CANCELED_ADMIN,
        List_Account: [userId],
        MsgMemberExtraInfo: news.briefsOf(groupId, [userId]),
      },
      call,
    );
    const { MADE_ADMIN, NO_LONGER_ADMIN } = GroupNoticeType;
    const notice = { ReportType: isPromotion ? MADE_ADMIN : NO_LONGER_ADMIN };
    news.notify(userId, group, notice, call);
  }
}
