import { delay, partition } from "es-toolkit";

import { answerWithLog } from "../core/api/logged-answer.ts";
import { TYPES } from "../core/constants/public-types.ts";
import { ChatError } from "../core/errors/chat-error.ts";
import { ERROR_CODE } from "../core/errors/error-codes.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { isCommunity } from "../core/shared/conversation-ids.ts";
import { getSteadyTime } from "../core/timing/steady-clock.ts";
import type {
  GroupProfileAnswer,
  GroupProfileRecord,
  GroupProfileRequest,
  OwnMembership as OwnMembershipRecord,
} from "../protocol/index.ts";
import type { ChatResponse, FailedRequest, GroupProfile, OwnMembership } from "../records.ts";
import { fromWireCustomFields } from "./custom-fields.ts";
import { createGroupProfile, type GroupNews } from "./group-profile.ts";
import { readGroupRecord } from "./group-records.ts";
import type { GroupDataHandler } from "./local-groups.ts";
import { GROUP_BASE_INFO_FILTER, MEMBER_INFO_FILTER } from "./requested-fields.ts";

/** Of ordinary groups, and of communities, in one request. */
const MAX_GROUPS_AT_ONCE = 50;

/** The client refuses more than 20 such requests in 5 seconds. Some are left for those that can't be shared. */
const REQUEST_INTERVAL_MS = 300;

interface GroupProfileOptions {
  readonly groupID: string;
  /** The keys of the custom fields that are wanted. */
  readonly groupCustomFieldFilter?: readonly string[];
}

interface GroupProfilesOptions {
  readonly groupIDList: readonly string[];
  readonly responseFilter: GroupProfileRequest["ResponseFilter"];
}

interface FetchedGroups {
  readonly successGroupList: GroupNews[];
  readonly failureGroupList: {
    readonly code?: number;
    readonly message?: string;
    readonly data: { readonly groupID: string };
  }[];
}

interface SharedRequest {
  readonly groupIDs: Set<string>;
  readonly answer: Promise<FetchedGroups>;
}

/** Fetches what a group is now, and what the user is in it. */
export class GroupProfiles {
  /** It hasn't been sent yet. */
  private nextRequest?: SharedRequest;
  private earliestStartTime = 0;
  private session = new AbortController();

  constructor(
    private readonly core: PluginCore,
    private readonly groups: GroupDataHandler,
  ) {
    core.helper.registerApi({ apiName: "getGroupProfile", context: this });
  }

  /** What one user wanted to know isn't asked as the next one. */
  reset(): void {
    this.session.abort();
    this.session = new AbortController();
    this.nextRequest = undefined;
  }

  async getGroupProfile({
    groupID,
    groupCustomFieldFilter,
  }: GroupProfileOptions): Promise<ChatResponse<{ group: GroupProfile }>> {
    try {
      const { successGroupList, failureGroupList } = await (groupCustomFieldFilter
        ? this.fetch([groupID], groupCustomFieldFilter)
        : this.fetchWithOthers(groupID));
      const news = successGroupList.find((group) => group.groupID === groupID);
      if (!news) {
        const failure = failureGroupList.find(({ data }) => data.groupID === groupID);
        const message = failure?.message ?? `The service says nothing of the group ${groupID}`;
        throw new ChatError({ code: failure?.code, message });
      }
      const group = this.keep(news);
      if (!group.isSupportTopic) this.groups.updateConversationGroupProfile(groupID);
      return answerWithLog({ group }, `groupID:${groupID}`);
    } catch (error) {
      throw toChatError("getGroupProfile", error);
    }
  }

  /** News of many groups come at once, and the client may ask only so often: what is wanted meanwhile shares a request. */
  private fetchWithOthers(groupID: string): Promise<FetchedGroups> {
    if (!this.nextRequest || this.nextRequest.groupIDs.size === MAX_GROUPS_AT_ONCE) {
      this.nextRequest = this.planRequest();
    }
    this.nextRequest.groupIDs.add(groupID);
    return this.nextRequest.answer;
  }

  private planRequest(): SharedRequest {
    const now = getSteadyTime();
    const startTime = Math.max(now, this.earliestStartTime);
    this.earliestStartTime = startTime + REQUEST_INTERVAL_MS;
    const groupIDs = new Set<string>();
    const answer = this.waitWithinSession(startTime - now).then(() => {
      if (this.nextRequest?.groupIDs === groupIDs) this.nextRequest = undefined;
      return this.fetch([...groupIDs]);
    });
    return { groupIDs, answer };
  }

  /** Fails as requests do that a log-out ends on their way: whoever asks may do so again after the next log-in. */
  private async waitWithinSession(durationMs: number): Promise<void> {
    try {
      await delay(durationMs, this.session);
    } catch {
      throw new ChatError({ code: ERROR_CODE.LOGGED_OUT });
    }
  }

  private fetch(
    groupIDList: readonly string[],
    customFields?: readonly string[],
  ): Promise<FetchedGroups> {
    return this.getGroupProfileAdvance({
      groupIDList,
      responseFilter: {
        GroupBaseInfoFilter: GROUP_BASE_INFO_FILTER,
        AppDefinedDataFilter_Group: customFields,
        MemberInfoFilter: MEMBER_INFO_FILTER,
      },
    });
  }

  /**
   * Of up to `MAX_GROUPS_AT_ONCE` ordinary groups, and of as many communities, which another service knows. If that one
   * can't be reached, the others are told all the same.
   */
  async getGroupProfileAdvance(options: GroupProfilesOptions): Promise<FetchedGroups> {
    const [communityIDs, ordinaryIDs] = partition(options.groupIDList, (groupID) =>
      isCommunity({ groupID }),
    ).map((groupIDs) => groupIDs.slice(0, MAX_GROUPS_AT_ONCE));
    const records = await Promise.all([
      this.fetchRecords(ordinaryIDs, options),
      this.fetchRecords(communityIDs, options).catch(({ errorCode, errorInfo }: FailedRequest) =>
        communityIDs.map((GroupId) => ({ GroupId, ErrorCode: errorCode, ErrorInfo: errorInfo })),
      ),
    ]);
    const [refused, told] = partition(records.flat(), ({ ErrorCode }) => Boolean(ErrorCode));
    return {
      successGroupList: told.map((record) => readGroupProfile(record as GroupProfileRecord)),
      failureGroupList: refused.map(({ GroupId, ErrorCode, ErrorInfo }) => ({
        code: ErrorCode,
        message: ErrorInfo,
        data: { groupID: GroupId },
      })),
    };
  }

  private async fetchRecords(
    GroupIdList: string[],
    { responseFilter: ResponseFilter }: GroupProfilesOptions,
  ): Promise<GroupProfileAnswer["GroupInfo"]> {
    if (GroupIdList.length === 0) return [];

    const { GroupInfo = [] } = await this.core.common.buildAndSendPacket({
      servcmd: "group_open_http_svc.get_group_self_member_info",
      data: { GroupIdList, ResponseFilter },
    });
    return GroupInfo;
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
