import { answerWithLog } from "../core/api/logged-answer.ts";
import { TYPES } from "../core/constants/public-types.ts";
import { ChatError } from "../core/errors/chat-error.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import type {
  GroupProfileRecord,
  OwnMembership as OwnMembershipRecord,
} from "../protocol/index.ts";
import type { ChatResponse, GroupProfile, OwnMembership } from "../records.ts";
import { fromWireCustomFields } from "./custom-fields.ts";
import { createGroupProfile, type GroupNews } from "./group-profile.ts";
import { readGroupRecord } from "./group-records.ts";
import type { GroupDataHandler } from "./local-groups.ts";
import { GROUP_BASE_INFO_FILTER, MEMBER_INFO_FILTER } from "./requested-fields.ts";

interface GroupProfileOptions {
  readonly groupID: string;
  /** The keys of the custom fields that are wanted. */
  readonly groupCustomFieldFilter?: readonly string[];
}

/** Fetches what a group is now, and what the user is in it. */
export class GroupProfiles {
  constructor(
    private readonly core: PluginCore,
    private readonly groups: GroupDataHandler,
  ) {
    core.helper.registerApi({ apiName: "getGroupProfile", context: this });
  }

  async getGroupProfile(
    options: GroupProfileOptions,
  ): Promise<ChatResponse<{ group: GroupProfile }>> {
    const { groupID } = options;
    try {
      const group = this.keep(await this.fetchGroup(options));
      if (!group.isSupportTopic) this.groups.updateConversationGroupProfile(groupID);
      return answerWithLog({ group }, `groupID:${groupID}`);
    } catch (error) {
      throw toChatError("getGroupProfile", error);
    }
  }

  private async fetchGroup({
    groupID,
    groupCustomFieldFilter,
  }: GroupProfileOptions): Promise<GroupNews> {
    const { GroupInfo: [record] = [] } = await this.core.common.buildAndSendPacket({
      servcmd: "group_open_http_svc.get_group_self_member_info",
      data: {
        GroupIdList: [groupID],
        ResponseFilter: {
          GroupBaseInfoFilter: GROUP_BASE_INFO_FILTER,
          AppDefinedDataFilter_Group: groupCustomFieldFilter,
          MemberInfoFilter: MEMBER_INFO_FILTER,
        },
      },
    });
    if (!record || record.ErrorCode) {
      const message = record?.ErrorInfo ?? `The service says nothing of the group ${groupID}`;
      throw new ChatError({ code: record?.ErrorCode, message });
    }
    return readGroupProfile(record as GroupProfileRecord);
  }

  /** Anybody may look at a live group. That doesn't make him a member. */
  private keep(news: GroupNews): GroupProfile {
    const { groupID, type } = news;
    if (type === TYPES.GRP_AVCHATROOM && !this.groups.hasLocalGroup(groupID)) {
      return createGroupProfile(news);
    }
    this.groups.updateLocalGroup([news]);
    return this.groups.getLocalGroup(groupID)!;
  }
}

function readGroupProfile(record: GroupProfileRecord): GroupNews {
  const { GroupId: groupID, MemberList: [membership] = [] } = record;
  return {
    ...readGroupRecord(record, groupID),
    selfInfo: membership && readOwnMembership(membership),
  };
}

function readOwnMembership(record: OwnMembershipRecord): Partial<OwnMembership> {
  return {
    role: record.Role,
    nameCard: record.NameCard,
    joinTime: record.JoinTime,
    messageRemindType: record.MsgFlag,
    memberCustomField: fromWireCustomFields(record.AppMemberDefinedData),
  };
}
