/*
 * Answers the commands that create, list, show, change, hand over and dismiss groups. Handlers
 * that act on an existing group first call groups.enter to get the group and the caller's
 * membership, then check rights with demand, and only then change anything and send news of it.
 * Answers are built in layers: publicRecord holds what anyone may see, record adds what the
 * group's own people see, and ownMembership gives the caller's part. The class keeps no state of
 * its own, so all changes go through the services handed to it.
 */
import { randomInt } from "node:crypto";
import { omit } from "es-toolkit";

import {
  ErrorCode,
  GroupIdPrefix,
  GroupNoticeType,
  GroupRole,
  GroupTipOperation,
  GroupType,
  InviteOption,
  JoinOption,
  type CommandRequest,
  type GroupProfileAnswer,
  type GroupPublicInfoAnswer,
  type GroupPublicRecord,
  type GroupRecord,
  type JoinedGroupsAnswer,
  type OnOff,
} from "#messaging/protocol";
import type { Call } from "../call.ts";
import { command, type Topic } from "../commands.ts";
import type { Conversations } from "../conversations/conversations.ts";
import { remindTypeName } from "../conversations/remind-type-names.ts";
import { errorText } from "../../requests/error-texts.ts";
import type { StoredMessages } from "../messages/stored-messages.ts";
import { timeOf, type Positions } from "../positions.ts";
import { Refusal } from "../../requests/refusal.ts";
import {
  isFlag,
  isId,
  isListOf,
  isOneOf,
  isOptional,
  isRecordOf,
  isShortText,
  isText,
  isWholeNumber,
} from "../../requests/request-checks.ts";
import { isFieldList, listFields } from "./custom-fields.ts";
import type { GroupNews } from "./group-news.ts";
import { canEditProfile, demand, isManager, isOwner, refuseMuted } from "./group-rights.ts";
import {
  changeSettings,
  describeChanges,
  isForManagers,
  SETTING_CHECKS,
} from "./group-settings.ts";
import { maxMembersOf, type Group, type Groups } from "./groups.ts";
import type { LiveGroups } from "./live-groups.ts";
import type { Membership } from "./membership.ts";

/**
 * The list of joined groups doesn't refuse a larger Limit but cuts it down: 1000 becomes 200, and
 * 0 becomes 1. The two limits below belong to the field checks instead.
 */
const MAX_LISTED_GROUPS = 200;
const MAX_ASKED_GROUPS = 50;
const MAX_FIRST_MEMBERS = 500;

/**
 * Ten characters out of 31 make about 8 * 10^14 ids, so chooseId seldom needs a second try.
 */
const NEW_ID_LENGTH = 10;
/** Without letters and digits that look alike. */
const ID_CHARACTERS = "abcdefghjkmnpqrstuvwxyz23456789";

/** What a new group gets when its creator names no options. */
const DEFAULT_OPTIONS: Partial<Record<GroupType, { join: JoinOption; invite: InviteOption }>> = {
  [GroupType.GRP_WORK]: {
    join: JoinOption.JOIN_OPTIONS_DISABLE_APPLY,
    invite: InviteOption.FREE_ACCESS,
  },
  [GroupType.GRP_PUBLIC]: {
    join: JoinOption.JOIN_OPTIONS_NEED_PERMISSION,
    invite: InviteOption.DISABLE_INVITE,
  },
};
/**
 * For the types that DEFAULT_OPTIONS leaves out: meetings, live groups and communities.
 */
const OPEN_TO_ALL = {
  join: JoinOption.JOIN_OPTIONS_FREE_ACCESS,
  invite: InviteOption.DISABLE_INVITE,
};

/**
 * The order matters: Name comes after the spread, so it replaces the optional check from the
 * settings and a new group must have a name. Muting everybody is left out because it only makes
 * sense for a group that exists.
 */
const CREATE_FIELDS = {
  ...omit(SETTING_CHECKS, ["ShutUpAllMember"]),
  Name: isShortText,
  Type: isOneOf(
    GroupType.GRP_WORK,
    GroupType.GRP_PUBLIC,
    GroupType.GRP_MEETING,
    GroupType.GRP_AVCHATROOM,
    GroupType.GRP_COMMUNITY,
  ),
  GroupId: isOptional(isText),
  MaxMemberCount: isOptional(isWholeNumber),
  MemberList: isOptional(
    isListOf(
      isRecordOf({ Member_Account: isId, AppMemberDefinedData: isOptional(isFieldList) }),
      MAX_FIRST_MEMBERS,
    ),
  ),
  SupportTopic: isOptional(isFlag),
};
/**
 * Holds just the fields that CREATE_FIELDS checks, so the compiler stops create from reading one
 * that nobody has checked.
 */
type CreateRequest = Pick<
  CommandRequest<"group_open_http_svc.create_group">,
  keyof typeof CREATE_FIELDS
>;

type ModifyRequest = CommandRequest<"group_open_http_svc.modify_group_base_info">;

/** Creates and ends groups, and answers and changes what they are. */
export class GroupProfiles implements Topic {
  /**
   * The handlers read this.services only when a command arrives, so the list may be built before
   * the constructor has stored them.
   */
  readonly commands = [
    command("group_open_http_svc.create_group", CREATE_FIELDS, (request, call) =>
      this.create(request, call),
    ),

    command(
      "group_open_http_svc.get_joined_group_list",
      {
        Type: isOptional(isOneOf(...Object.values(GroupType))),
        Limit: isWholeNumber,
        Offset: isWholeNumber,
      },
      ({ Type, Limit, Offset }, { userId }) =>
        this.joinedPage(userId, {
          isCommunity: Type === GroupType.GRP_COMMUNITY,
          limit: Math.min(Math.max(Limit, 1), MAX_LISTED_GROUPS),
          offset: Math.max(Offset, 0),
        }),
    ),

    command(
      "group_open_http_svc.get_group_public_info",
      { GroupIdList: isListOf(isId, MAX_ASKED_GROUPS) },
      ({ GroupIdList: groupIds }) => ({
        GroupInfo: groupIds.map((groupId) => this.publicInfo(groupId)),
      }),
    ),

    command(
      "group_open_http_svc.get_group_self_member_info",
      { GroupIdList: isListOf(isId, MAX_ASKED_GROUPS) },
      ({ GroupIdList: groupIds }, call) => ({
        GroupInfo: groupIds.map((groupId) => this.profile(groupId, call)),
      }),
    ),

    command(
      "group_open_http_svc.modify_group_base_info",
      { ...SETTING_CHECKS, GroupId: isId },
      (request, call) => this.modify(request, call),
    ),

    command(
      "group_open_http_svc.change_group_owner",
      { GroupId: isId, NewOwner_Account: isId },
      ({ GroupId: groupId, NewOwner_Account: newOwnerId }, call) => {
        // The successor has to be in the group already. An outsider, or the owner naming
        // themselves, ends in NOT_ALLOWED.
        const { groups, membership } = this.services;
        const { group, member } = groups.enter(groupId, call.userId);
        const successor = groups.memberOf(groupId, newOwnerId);
        demand(isOwner(member) && successor !== undefined && successor.userId !== member.userId);
        // The compiler learns nothing from demand, hence the exclamation mark. It holds only
        // because demand has thrown by now if there is no successor.
        membership.changeOwner(group, member, successor!, call);
        return {};
      },
    ),

    command("group_open_http_svc.destroy_group", { GroupId: isId }, ({ GroupId }, call) => {
      const { group, member } = this.services.groups.enter(GroupId, call.userId);
      // A GRP_WORK group can't be destroyed, not even by its owner.
      demand(isOwner(member) && group.type !== GroupType.GRP_WORK);
      this.dismiss(group, call);
      return {};
    }),
  ];

  constructor(
    private readonly services: {
      readonly positions: Positions;
      readonly conversations: Conversations;
      readonly messages: StoredMessages;
      readonly groups: Groups;
      readonly membership: Membership;
      readonly news: GroupNews;
      readonly liveGroups: LiveGroups;
    },
  ) {}

  private create(request: CreateRequest, call: Call) {
    const { positions, conversations, groups, membership, news } = this.services;
    const { Type: type } = request;
    // Nobody is pulled into a live group, so a member list sent for one is ignored without an
    // error.
    const firstMembers = type === GroupType.GRP_AVCHATROOM ? [] : (request.MemberList ?? []);
    const now = positions.now();
    const defaults = DEFAULT_OPTIONS[type] ?? OPEN_TO_ALL;
    // The id is settled before createChat runs, so a refused id leaves no unused chat behind. A
    // missing or empty GroupId gets a chosen one. The custom fields start as an empty list in text
    // form, because changeSettings hands them to mergeFields as what is already there.
    const blank: Group = {
      groupId: request.GroupId ? this.checkNewId(request.GroupId, type) : this.chooseId(type),
      chat: conversations.createChat(),
      type,
      name: "",
      avatar: "",
      introduction: "",
      notice: "",
      createdAt: now,
      changedAt: now,
      askedMaxMembers: Math.max(request.MaxMemberCount ?? 0, 0),
      joinOption: defaults.join,
      inviteOption: defaults.invite,
      supportsTopics: request.SupportTopic ?? 0,
      isMuted: 0,
      customFields: "[]",
    };
    // Nobody has checked this one, since new groups have no use for it.
    const group = changeSettings(blank, { ...request, ShutUpAllMember: undefined });
    // The group is stored before anybody joins it, and the creator joins first, which the check
    // for existing members in the loop relies on.
    groups.save(group);
    membership.add(group, call.userId, GroupRole.GRP_MBR_ROLE_OWNER);
    news.notify(call.userId, group, { ReportType: GroupNoticeType.CREATED }, call);

    const overLimit: string[] = [];
    for (const { Member_Account: userId, AppMemberDefinedData } of firstMembers) {
      // Skips names that come twice, and the creator, who would otherwise be added again as an
      // ordinary member. If Anna creates a group with Ben, Ben and Anna in the list, Ben is added
      // once and Anna stays owner.
      if (groups.memberOf(group.groupId, userId)) continue;
      // Whoever can't be invited is left out silently, while those at their limit are named in the
      // answer.
      if (!membership.canBeInvited(userId, call.userId)) continue;
      if (membership.isAtLimit(group, userId, call.userId)) {
        overLimit.push(userId);
        continue;
      }
      membership.add(group, userId, GroupRole.GRP_MBR_ROLE_MEMBER, AppMemberDefinedData);
      news.notify(userId, group, { ReportType: GroupNoticeType.INVITED }, call);
    }
    // Built after the loop, so that the count includes those who have just been added.
    return {
      GroupId: group.groupId,
      OverJoinedGroupLimit_Account: overLimit,
      MemberNum: groups.participantCountOf(group),
    };
  }

  /**
   * Refuses an id that would make the group look like another kind. The community prefix is
   * required for communities and forbidden for all others, and the mark of a topic may not occur
   * anywhere in the id, not just at its start.
   */
  private checkNewId(groupId: string, type: GroupType): string {
    const isCommunityId = groupId.startsWith(GroupIdPrefix.COMMUNITY);
    const isTopicId = groupId.includes(GroupIdPrefix.TOPIC);
    if (!isId(groupId) || isTopicId || isCommunityId !== (type === GroupType.GRP_COMMUNITY)) {
      throw new Refusal(ErrorCode.BAD_REQUEST);
    }
    // A well-formed id that is in use gets a code of its own, so that the client can tell it from
    // a malformed one.
    if (this.services.groups.find(groupId)) throw new Refusal(ErrorCode.GROUP_ID_TAKEN);
    return groupId;
  }

  /**
   * Communities get their prefix here too, so chosen ids keep the rule that checkNewId sets for
   * those from outside.
   */
  private chooseId(type: GroupType): string {
    const prefix = type === GroupType.GRP_COMMUNITY ? GroupIdPrefix.COMMUNITY : "";
    for (;;) {
      // The upper bound of randomInt is exclusive, so the index runs from 0 to 30 and always hits
      // a character.
      const characters = Array.from(
        { length: NEW_ID_LENGTH },
        () => ID_CHARACTERS[randomInt(ID_CHARACTERS.length)],
      );
      const groupId = prefix + characters.join("");
      if (!this.services.groups.find(groupId)) return groupId;
    }
  }

  private joinedPage(
    userId: string,
    page: { isCommunity: boolean; limit: number; offset: number },
  ): JoinedGroupsAnswer {
    // TotalCount covers all joined groups of this kind, not just the page, so that a client knows
    // when to stop asking. Communities are counted and listed apart from the rest.
    const { groups } = this.services;
    return {
      TotalCount: groups.joinedCountOf(userId, page.isCommunity),
      GroupIdList: groups.joinedBy(userId, page).map((group) => {
        const { Role, JoinTime, MsgFlag, MsgSeq } = this.ownMembership(group, userId);
        return { ...this.record(group), SelfInfo: { Role, JoinTime, MsgFlag, MsgSeq } };
      }),
    };
  }

  /**
   * Asks for no membership, so anyone who knows the id gets this answer. An unknown id yields an
   * entry with an error, and the other groups in the list are still answered.
   */
  private publicInfo(groupId: string): GroupPublicInfoAnswer["GroupInfo"][number] {
    const group = this.services.groups.find(groupId);
    return group ? { ...this.publicRecord(group), ErrorCode: 0 } : unknownGroup(groupId);
  }

  private profile(groupId: string, call: Call): GroupProfileAnswer["GroupInfo"][number] {
    const { groups } = this.services;
    const group = groups.find(groupId);
    const member = groups.memberOf(groupId, call.userId);
    // An outsider gets the same answer as for a group that doesn't exist. Live groups are the
    // exception: they show their profile to anyone, with an empty MemberList for those who aren't
    // members.
    if (!group || (!member && group.type !== GroupType.GRP_AVCHATROOM)) {
      return unknownGroup(groupId);
    }
    return {
      ...this.record(group),
      ErrorCode: 0,
      ShutUpUntil: groups.participantOf(groupId, call.userId)?.mutedUntil,
      MemberList: member ? [this.ownMembership(group, call.userId)] : [],
    };
  }

  private modify(request: ModifyRequest, call: Call): Record<never, never> {
    const { positions, groups, news } = this.services;
    const { group, member } = groups.enter(request.GroupId, call.userId);
    // One setting for managers is enough to make the whole request theirs. An ordinary member who
    // sends a new name together with ShutUpAllMember changes neither.
    demand(isForManagers(request) ? isManager(member) : canEditProfile(group, member));
    refuseMuted(group, member);

    // changeSettings returns a copy, so the stored group stays as it was until the save. The time
    // moves on even if the new values equal the old ones.
    const changed = { ...changeSettings(group, request), changedAt: positions.now() };
    groups.save(changed);
    // Describes what the request names, without comparing it with the old values.
    const tip = {
      OpType: GroupTipOperation.GRP_TIP_GRP_PROFILE_UPDATED,
      MsgGroupNewInfo: describeChanges(request),
    };
    news.tell(changed, tip, call);
    return {};
  }

  private dismiss(group: Group, call: Call): void {
    const { groups, membership, news, liveGroups } = this.services;
    // A live group is closed while its members and its record are still there.
    if (group.type === GroupType.GRP_AVCHATROOM) liveGroups.close(group, call);
    // Each member is told before their membership goes, and the group itself goes last, once no
    // membership refers to it.
    for (const member of groups.membersOf(group.groupId)) {
      news.notify(member.userId, group, { ReportType: GroupNoticeType.DISMISSED }, call);
      membership.remove(member);
    }
    groups.remove(group);
  }

  /**
   * Adds the notice and the state of the chat to the public part, so it should only go to those
   * whom the callers have let in. If the newest message has sequence 7, NextMsgSeq is 8.
   */
  private record(group: Group): GroupRecord {
    const newest = this.services.messages.newestOf(group.chat);
    // The group keeps 0 or 1, but the answer wants words, and wants them under two names that must
    // agree.
    const muted: OnOff = group.isMuted ? "On" : "Off";
    return {
      ...this.publicRecord(group),
      Notification: group.notice,
      LastInfoTime: group.changedAt,
      LastMsgTime: timeOf(newest.position),
      NextMsgSeq: newest.sequence + 1,
      MuteAllMember: muted,
      ShutUpAllMember: muted,
      SupportTopic: group.supportsTopics,
    };
  }

  /**
   * A field added here becomes visible to strangers, since publicInfo checks no membership.
   */
  private publicRecord(group: Group): GroupPublicRecord {
    const { groups } = this.services;
    return {
      GroupId: group.groupId,
      Type: group.type,
      Name: group.name,
      FaceUrl: group.avatar,
      Introduction: group.introduction,
      Owner_Account: groups.ownerOf(group.groupId),
      CreateTime: group.createdAt,
      MemberNum: groups.participantCountOf(group),
      MaxMemberNum: maxMembersOf(group),
      ApplyJoinOption: group.joinOption,
      InviteJoinOption: group.inviteOption,
      AppDefinedData: listFields(group.customFields),
    };
  }

  /**
   * The user must be a member, or the lookup below yields undefined and reading the role throws.
   * joinedPage passes only groups the user has joined, and profile checks first.
   */
  private ownMembership({ groupId, chat }: Group, userId: string) {
    const { conversations, messages, groups } = this.services;
    const member = groups.memberOf(groupId, userId)!;
    const { remindType, readPosition } = conversations.withGroup(userId, groupId);
    // The conversation remembers how far the user has read as a position, while the answer needs a
    // sequence number, so newestOf translates it.
    return {
      Member_Account: userId,
      Role: member.role,
      JoinTime: member.joinedAt,
      MsgFlag: remindTypeName(remindType),
      MsgSeq: messages.newestOf(chat, readPosition + 1).sequence,
      NameCard: member.nameCard,
      AppMemberDefinedData: listFields(member.customFields),
    };
  }
}

/**
 * Returned as one entry of a list instead of being thrown, so that one bad id doesn't spoil the
 * answer for the others.
 */
function unknownGroup(groupId: string) {
  const { UNKNOWN_GROUP } = ErrorCode;
  return { GroupId: groupId, ErrorCode: UNKNOWN_GROUP, ErrorInfo: errorText(UNKNOWN_GROUP) };
}
