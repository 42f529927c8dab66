/*
 * Sends changes of group membership to the service and answers with what came of them. Calls that
 * the local group, the current user or the given role already rule out are refused before anything
 * is sent. Changes to a single member share modify, which takes each change twice: in wire names
 * for the request and in the client's names for the answer. Failed requests become chat errors
 * that carry the name of the called method. The local group records stay as they are, except when
 * the user's own name card changes.
 */
import { TYPES } from "../../core/constants/public-types.ts";
import { ChatError } from "../../core/errors/chat-error.ts";
import { toChatError } from "../../core/errors/operation-failure.ts";
import type { PluginCore } from "../../core/plugin-services.ts";
import { isCommunity } from "../../core/shared/conversation-ids.ts";
import { safeStringify } from "../../core/utils/safe-json.ts";
import {
  AddMemberResult,
  MAX_REMOVED_MEMBERS,
  type GroupRole,
  type ModifyGroupMemberRequest,
} from "../../protocol/index.ts";
import type { ChatResponse, CustomField, GroupMemberProfile, GroupProfile } from "../../records.ts";
import { toWireCustomFields } from "../custom-fields.ts";
import { GROUP_ERROR_CODE } from "../error-codes.ts";
import type { GroupDataHandler } from "../local-groups.ts";
import { createGroupMember } from "./group-member.ts";
import { cutList, refuseLiveGroup } from "./member-checks.ts";

interface MembersOptions {
  readonly groupID: string;
  readonly userIDList: readonly string[];
}

interface MemberOptions {
  readonly groupID: string;
  readonly userID: string;
}

/** Without a user the current one is meant. */
type OwnOrMemberOptions = Pick<MemberOptions, "groupID"> & Partial<MemberOptions>;

/**
 * The group is undefined where the local groups don't hold it when the request has been answered.
 */
type MemberAnswer = Promise<
  ChatResponse<{ group: GroupProfile | undefined; member: GroupMemberProfile }>
>;

/**
 * The four lists sort people by the result that the service gave for each. Someone with any other
 * result is in none of them.
 */
interface AddedMembers {
  readonly successUserIDList: string[];
  readonly failureUserIDList: string[];
  readonly existedUserIDList: string[];
  readonly overLimitUserIDList: string[];
  readonly group: GroupProfile | undefined;
}

const ROLES: readonly string[] = [
  TYPES.GRP_MBR_ROLE_OWNER,
  TYPES.GRP_MBR_ROLE_ADMIN,
  TYPES.GRP_MBR_ROLE_MEMBER,
];

/** Brings people into groups and out of them, and changes what they are there. */
export class GroupMemberChanges {
  constructor(
    private readonly core: PluginCore,
    private readonly groups: GroupDataHandler,
  ) {}

  async addGroupMember({
    groupID,
    userIDList,
  }: MembersOptions): Promise<ChatResponse<AddedMembers>> {
    const group = this.groups.getLocalGroup(groupID);
    // A group that isn't held locally has no known type and passes. The request is sent, and the
    // answer has no group.
    if (group?.type === TYPES.GRP_AVCHATROOM) {
      throw refuse("addGroupMember", GROUP_ERROR_CODE.CANNOT_INVITE_TO_LIVE_GROUP);
    }

    try {
      const { MemberList: results = [] } = await this.core.common.buildAndSendPacket({
        servcmd: "group_open_http_svc.add_group_member",
        data: {
          GroupId: groupID,
          MemberList: userIDList.map((userID) => ({ Member_Account: userID })),
        },
      });
      const usersWith = (result: number) =>
        results.filter(({ Result }) => Result === result).map((user) => user.Member_Account);
      return {
        code: 0,
        data: {
          successUserIDList: usersWith(AddMemberResult.ADDED),
          failureUserIDList: usersWith(AddMemberResult.FAILED),
          existedUserIDList: usersWith(AddMemberResult.ALREADY_MEMBER),
          overLimitUserIDList: usersWith(AddMemberResult.OVER_LIMIT),
          group,
        },
      };
    } catch (error) {
      throw toChatError("addGroupMember", error);
    }
  }

  async deleteGroupMember({
    groupID,
    userIDList,
    reason,
  }: MembersOptions & { readonly reason?: string }): Promise<
    ChatResponse<{ group: GroupProfile; userIDList: readonly string[] }>
  > {
    // Taken before the request, so that the answer still has the group if the user leaves it in
    // the meantime.
    const group = this.groups.getLocalGroup(groupID);
    if (!group) {
      throw refuse("deleteGroupMember", GROUP_ERROR_CODE.CANNOT_REMOVE_MEMBER_OF_UNKNOWN_GROUP);
    }

    // This shortens the caller's array itself. The request and the answer below use the same
    // array, so both name only the people who were really asked about: of 25, the first 20.
    cutList(this.core, "deleteGroupMember", userIDList, MAX_REMOVED_MEMBERS);
    try {
      await this.core.common.buildAndSendPacket({
        servcmd: "group_open_http_svc.delete_group_member",
        data: { GroupId: groupID, MemberToDel_Account: [...userIDList], Reason: reason },
      });
    } catch (error) {
      throw toChatError("deleteGroupMember", error);
    }
    return { code: 0, data: { group, userIDList } };
  }

  /** The time is in seconds, and 0 lets the member write again. */
  async setGroupMemberMuteTime(
    options: MemberOptions & { readonly muteTime: number },
  ): MemberAnswer {
    const { userID, muteTime } = options;
    if (userID === this.core.common.getCurrentUserID()) {
      throw refuse("setGroupMemberMuteTime", GROUP_ERROR_CODE.CANNOT_MUTE_ONESELF);
    }

    // Reckoned from the server's time, not the device's: at 1000, a muteTime of 60 gives 1060. A
    // muteTime of 0 gives the present second, so the answered muteUntil isn't 0 then.
    const muteUntil = this.core.timeManager.getServerTimeSeconds() + muteTime;
    return this.modify("setGroupMemberMuteTime", options, { ShutUpTime: muteTime }, { muteUntil });
  }

  async setGroupMemberRole(options: MemberOptions & { readonly role: string }): MemberAnswer {
    const { groupID, userID } = options;
    // A group that isn't held locally gives no role, and is refused just like one that the user
    // doesn't own.
    const ownRole = this.groups.getLocalGroup(groupID)?.selfInfo.role;
    if (ownRole !== TYPES.GRP_MBR_ROLE_OWNER) {
      throw refuse("setGroupMemberRole", GROUP_ERROR_CODE.ONLY_OWNER_GIVES_ROLES);
    }
    if (userID === this.core.common.getCurrentUserID()) {
      throw refuse("setGroupMemberRole", GROUP_ERROR_CODE.CANNOT_CHANGE_OWN_ROLE);
    }
    // The custom role is accepted only in communities, while the roles in ROLES don't depend on
    // the kind of group.
    const isKnown =
      ROLES.includes(options.role) ||
      (options.role === TYPES.GRP_MBR_ROLE_CUSTOM && isCommunity({ groupID }));
    if (!isKnown) throw refuse("setGroupMemberRole", GROUP_ERROR_CODE.UNKNOWN_ROLE);

    const role = options.role as GroupRole;
    return this.modify("setGroupMemberRole", options, { Role: role }, { role });
  }

  async setGroupMemberNameCard({
    groupID,
    userID = this.core.common.getCurrentUserID(),
    nameCard,
  }: OwnOrMemberOptions & { readonly nameCard: string }): MemberAnswer {
    refuseLiveGroup("setGroupMemberNameCard", this.groups.getLocalGroup(groupID));
    const answer = await this.modify(
      "setGroupMemberNameCard",
      { groupID, userID },
      { NameCard: nameCard },
      { nameCard },
    );
    // Only the user's own card is kept with the group. The record has to change before the event
    // goes out, since the event carries the list as it stands at that moment. The answer already
    // refers to this record, which is changed in place, so it shows the new card as well.
    if (answer.data.group?.selfInfo.userID === userID) {
      this.groups.updateLocalGroup([{ groupID, selfInfo: { nameCard } }]);
      this.groups.emitGroupListUpdate();
      this.groups.updateConversationGroupProfile(groupID);
    }
    return answer;
  }

  async setGroupMemberCustomField({
    groupID,
    userID = this.core.common.getCurrentUserID(),
    memberCustomField,
  }: OwnOrMemberOptions & { readonly memberCustomField: readonly CustomField[] }): MemberAnswer {
    refuseLiveGroup("setGroupMemberCustomField", this.groups.getLocalGroup(groupID));
    // Unlike a name card, the user's own fields aren't written to the local group. The list is
    // copied, so that later changes to the caller's array don't reach the answered member.
    return this.modify(
      "setGroupMemberCustomField",
      { groupID, userID },
      { AppMemberDefinedData: toWireCustomFields(memberCustomField) },
      { memberCustomField: [...memberCustomField] },
    );
  }

  /** The answered member has only what was changed. */
  private async modify(
    functionName: string,
    { groupID, userID }: MemberOptions,
    change: Partial<ModifyGroupMemberRequest>,
    fields: Partial<GroupMemberProfile>,
  ): MemberAnswer {
    try {
      await this.core.common.buildAndSendPacket({
        servcmd: "group_open_http_svc.modify_group_member_info",
        data: { GroupId: groupID, Member_Account: userID, ...change },
      });
    } catch (error) {
      // The client's names and values go into the message, so that the error shows which change
      // has failed.
      const moreMessage = `options:${safeStringify({ groupID, userID, ...fields })}`;
      throw toChatError(functionName, error, { moreMessage });
    }
    // Fields that weren't changed hold the blanks of createGroupMember. After a change of role,
    // for instance, muteUntil is 0 whether or not the member is muted, so this mustn't be stored
    // as a full profile.
    const member = createGroupMember({ userID, ...fields });
    return { code: 0, data: { group: this.groups.getLocalGroup(groupID), member } };
  }
}

/**
 * Returns the error and leaves the throw to the caller. That way TypeScript sees that a refused
 * call goes no further, and treats the group in deleteGroupMember as defined after the check.
 */
function refuse(functionName: string, code: number): ChatError {
  return new ChatError({ functionName, code });
}
