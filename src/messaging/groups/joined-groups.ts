import { answerWithLog } from "../core/api/logged-answer.ts";
import { TYPES } from "../core/constants/public-types.ts";
import { InnerEvent, InnerEventSubType } from "../core/events/event-names.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { safeStringify } from "../core/utils/safe-json.ts";
import { WORKFLOW_NAME, WORKFLOW_STEP } from "../core/workflows/workflow-table.ts";
import {
  ConvModifyPushType,
  ErrorCode,
  GroupType,
  type JoinedGroupRecord,
  type JoinedGroupsRequest,
} from "../protocol/index.ts";
import type { ChatResponse, FailedRequest, GroupProfile } from "../records.ts";
import type { GroupNews } from "./group-profile.ts";
import { readGroupRecord } from "./group-records.ts";
import type { GroupDataHandler } from "./local-groups.ts";
import { GROUP_BASE_INFO_FILTER, SELF_INFO_FILTER } from "./requested-fields.ts";

const GROUPS_PER_PAGE = 200;
/** For accounts whose groups say so much of themselves that the service can't send as many at once. */
const GROUPS_PER_SMALL_PAGE = 50;

/** What comes in such a short while is fetched together. */
const REFRESH_DELAY_MS = 1_000;

/** Which groups a page is of: the ordinary ones unless something is said. */
type GroupKind = Pick<JoinedGroupsRequest, "Type" | "SupportTopic">;
const COMMUNITIES: GroupKind = { Type: GroupType.GRP_COMMUNITY };
const COMMUNITIES_WITH_TOPICS: GroupKind = { ...COMMUNITIES, SupportTopic: 1 };

interface GroupList {
  readonly groupList: GroupProfile[];
  readonly isSyncCompleted: boolean;
}

/** Fetches the groups that the user has joined: after each login, when that has failed, and when there is much news. */
export class JoinedGroups {
  /** There is news that no refresh has brought yet. */
  isOutdated = false;
  /** Until then a group that isn't known may still be listed. */
  isSyncCompleted = false;
  private sync?: Promise<GroupProfile[]>;

  constructor(
    private readonly core: PluginCore,
    private readonly groups: GroupDataHandler,
  ) {
    core.helper.registerApi({ apiName: "getGroupList", context: this });
    core.helper.registerWorkflowStep(
      WORKFLOW_NAME.SYNC_SERVER_INFO_AFTER_LOGIN,
      WORKFLOW_STEP.GROUP_LIST_SYNC,
      this.syncGroupList,
      this,
    );
    core.notificationCenter.subscribeInnerEvent(
      InnerEvent.MESSAGE_PUSH,
      InnerEventSubType.CONV_MODIFIED,
      ({ RecentContactMod: changes }) => {
        // Whoever was away finds nothing in a cleared chat of what has become of its group.
        const isCleared = changes.some(
          ({ PushType }) => PushType === ConvModifyPushType.CONV_DELETED,
        );
        if (isCleared) this.refreshSoon();
      },
    );
  }

  /** Fetches only the communities that have topics, and tells nobody else. */
  getGroupList(areTopicsWanted: true): Promise<GroupProfile[]>;
  getGroupList(): Promise<ChatResponse<GroupList>>;
  async getGroupList(areTopicsWanted = false): Promise<ChatResponse<GroupList> | GroupProfile[]> {
    if (areTopicsWanted) {
      const takePage = (communities: GroupNews[]) => this.groups.updateLocalGroup(communities);
      await this.fetchPages(takePage, { size: GROUPS_PER_PAGE }, COMMUNITIES_WITH_TOPICS);
      return this.groups.getLocalGroupList();
    }

    if (!this.isSyncCompleted) await this.syncGroupList();
    const groupList = this.groups.getLocalGroupList();
    const { isSyncCompleted } = this;
    return answerWithLog({ groupList, isSyncCompleted }, `return group count:${groupList.length}`);
  }

  /** For news of more groups than the service can be asked for one by one. */
  refreshSoon(): void {
    this.isOutdated = true;
    this.core.taskScheduler.addOnceTask({
      id: "joined-groups-refresh",
      intervalMs: REFRESH_DELAY_MS,
      callback: () => void this.refresh(),
    });
  }

  /** The next user has other groups. */
  reset(): void {
    this.core.taskScheduler.removeTask("joined-groups-refresh");
    this.isOutdated = false;
    this.sync = undefined;
    this.isSyncCompleted = false;
  }

  private async refresh(): Promise<void> {
    const { appStore, notificationCenter, ssoLog } = this.core;
    try {
      // What is under way may have been asked before the news came.
      await Promise.allSettled([this.sync]);
      for (const groupProfile of await this.syncGroupList()) {
        const conversationID = `${TYPES.CONV_GROUP}${groupProfile.groupID}`;
        const { conversationStore } = appStore;
        conversationStore.updateConversation(conversationID, { groupProfile }, { emit: false });
      }
      this.isOutdated = false;
      notificationCenter.emitInnerEvent(InnerEvent.CONVERSATION_UPDATED);
    } catch (error) {
      ssoLog.warn("refreshGroupList", safeStringify(error));
    }
  }

  /** Whoever asks while a sync is under way gets the result of that one. */
  private syncGroupList(): Promise<GroupProfile[]> {
    if (this.sync) return this.sync;

    const sync: Promise<GroupProfile[]> = this.fetchGroupList(() => this.sync === sync).finally(
      () => {
        if (this.sync === sync) this.sync = undefined;
      },
    );
    this.sync = sync;
    return sync;
  }

  private async fetchGroupList(isWanted: () => boolean): Promise<GroupProfile[]> {
    const before = this.groups.getLocalGroupList();
    const joinedIDs = new Set<string>();
    const pages = { size: GROUPS_PER_PAGE };
    // At once: what is pushed while the next page is under way is newer than this one.
    const takePage = (joined: readonly GroupNews[]) => {
      if (!isWanted()) return;

      for (const { groupID } of joined) joinedIDs.add(groupID);
      this.groups.updateLocalGroup(joined);
    };
    await this.fetchPages(takePage, pages);
    // What is missing of these may be there all the same: of live groups only the user's own are listed.
    const unlistedTypes: string[] = [TYPES.GRP_AVCHATROOM];
    await this.fetchPages(takePage, pages, COMMUNITIES).catch((error: unknown) => {
      unlistedTypes.push(TYPES.GRP_COMMUNITY);
      this.core.ssoLog.debug("community unavailable", safeStringify(error));
    });
    if (!isWanted()) return [];

    // Each group that was left meanwhile may have moved another one off the pages.
    const areAllListed = before.every(({ groupID }) => this.groups.hasLocalGroup(groupID));
    for (const { groupID, type } of areAllListed ? before : []) {
      const isGone = !joinedIDs.has(groupID) && !unlistedTypes.includes(type);
      if (isGone) this.groups.deleteLocalGroup(groupID);
    }
    this.isSyncCompleted = true;
    this.groups.emitGroupListUpdate();
    const groupList = this.groups.getLocalGroupList();
    this.core.ssoLog.debug("_syncGroupList", `ok, count:${groupList.length}`);
    return groupList;
  }

  private async fetchPages(
    takePage: (joined: GroupNews[]) => void,
    pages: { size: number },
    kind: GroupKind = {},
  ): Promise<void> {
    for (let offset = 0, total = Infinity; offset < total;) {
      try {
        const answer = await this.core.common.buildAndSendPacket({
          servcmd: "group_open_http_svc.get_joined_group_list",
          data: this.createRequest(offset, pages.size, kind),
        });
        takePage((answer.GroupIdList ?? []).map(readJoinedGroup));
        total = answer.TotalCount ?? 0;
        offset += pages.size;
      } catch (error) {
        const isTooLarge = (error as FailedRequest).errorCode === ErrorCode.ANSWER_TOO_LARGE;
        if (!isTooLarge || pages.size === GROUPS_PER_SMALL_PAGE) throw error;

        this.core.ssoLog.warn("response size exceeds the limit", `request count:${pages.size}`);
        pages.size = GROUPS_PER_SMALL_PAGE;
      }
    }
  }

  private createRequest(offset: number, limit: number, kind: GroupKind): JoinedGroupsRequest {
    return {
      SupportTopic: 0,
      ...kind,
      Limit: limit,
      Offset: offset,
      Member_Account: this.core.common.getCurrentUserID(),
      ResponseFilter: {
        GroupBaseInfoFilter: [
          ...GROUP_BASE_INFO_FILTER,
          ...(kind === COMMUNITIES ? ["AtInfoList"] : []),
        ],
        SelfInfoFilter: SELF_INFO_FILTER,
      },
      NeedAppDefineData: 1,
    };
  }
}

function readJoinedGroup(record: JoinedGroupRecord): GroupNews {
  const { GroupId: groupID, SelfInfo: self, AtInfoList: mentions = [] } = record;
  return {
    ...readGroupRecord(record, groupID),
    selfInfo: {
      role: self.Role,
      joinTime: self.JoinTime,
      messageRemindType: self.MsgFlag,
      readedSequence: self.MsgSeq,
      excludedUnreadSequenceList: self.NoUnreadSeqList,
    },
    _groupAtInfoList: mentions.map((mention) => ({
      groupID,
      groupAtType: mention.AtFlagList,
      sequence: mention.AtMsgSeq,
      from: mention.From_Account,
    })),
  };
}
