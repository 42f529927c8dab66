/*
 * Joins, quits and dismisses groups and counts who is online in them. Joining first looks for the
 * group in the local store and has its profile confirmed, and sends a request to join when that
 * yields nothing; the answer then decides between waiting, an ordinary group and a live one.
 * Quitting and dismissing send their request first and drop the group locally once it has
 * succeeded. Failures of these requests reach the caller by way of `toChatError`.
 */
import { answerWithLog } from "../core/api/logged-answer.ts";
import { ChatError } from "../core/errors/chat-error.ts";
import { isNetworkFailure } from "../core/errors/interruptions.ts";
import { toChatError } from "../core/errors/operation-failure.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import { ErrorCode, type JoinGroupAnswer, JoinStatus } from "../protocol/index.ts";
import type { ChatResponse, GroupProfile } from "../records.ts";
import { GROUP_ERROR_CODE } from "./error-codes.ts";
import { createGroupProfile } from "./group-profile.ts";
import type { GroupPlugin } from "./index.ts";
import type { GroupDataHandler } from "./local-groups.ts";

export interface JoinGroupOptions {
  readonly groupID: string;
  /** What those who decide about it read. */
  readonly applyMessage?: string;
}

/**
 * When the status is waiting for approval, `group` is made from the ID and type alone and isn't
 * put into the local store.
 */
interface JoinResult {
  readonly status: JoinStatus;
  readonly group: GroupProfile;
}

/** What is needed to follow a live group. Nothing of it is kept here. */
export interface LiveJoinResult {
  readonly group: GroupProfile;
  /**
   * Tells this result from a `JoinResult`, which has no such field and carries a `status` instead.
   */
  readonly avChatRoomFlag: 1;
  readonly longPollingKey: string;
  readonly startSequence: number;
  readonly avChatRoomKey: string;
  readonly historyMessageList: NonNullable<JoinGroupAnswer["RspMsgList"]>;
}

interface LeftGroup {
  readonly groupID: string;
  readonly type: string;
}

const ONLINE_COUNT_LIFETIME_MS = 60_000;

/** The ways into a group and out of it. Live groups go their own way and come here for the request. */
export class GroupMembership {
  /**
   * The last answer for each group ID. A failed request stores nothing, so the next call asks
   * again.
   */
  private readonly onlineCounts = new Map<string, { askedAt: number; memberCount: number }>();

  private readonly groups: GroupDataHandler;

  constructor(
    private readonly core: PluginCore,
    private readonly plugin: GroupPlugin,
  ) {
    // Read once, so the plug-in has to be installed before this is constructed.
    this.groups = plugin.groupDataHandler;
  }

  async joinGroup(options: JoinGroupOptions): Promise<ChatResponse<JoinResult | LiveJoinResult>> {
    const { groupID } = options;
    try {
      // Three ways on from here: a profile means the user is already in, `undefined` leads to a
      // request to join, and a network failure is thrown and ends the call.
      const known = await this.findJoinedGroup(groupID);
      const result = known
        ? { status: JoinStatus.JOIN_STATUS_ALREADY_IN_GROUP, group: known }
        : await this.join(options);
      return answerWithLog(result, `groupID:${groupID}`);
    } catch (error) {
      throw toChatError("joinGroup", error, { moreMessage: `groupID:${groupID}` });
    }
  }

  async quitGroup(groupID: string): Promise<ChatResponse<LeftGroup>> {
    const moreMessage = `groupID:${groupID}`;
    // Refused before anything is sent. Dismissing has no such check: there the request goes out
    // for an unknown group too, and the service decides.
    if (!this.groups.hasLocalGroup(groupID)) {
      const code = GROUP_ERROR_CODE.CANNOT_QUIT_UNKNOWN_GROUP;
      throw new ChatError({ functionName: "quitGroup", code, moreMessage });
    }

    const type = this.getType(groupID);
    try {
      await this.core.common.buildAndSendPacket({
        servcmd: "group_open_http_svc.quit_group",
        data: { GroupId: groupID },
      });
    } catch (error) {
      throw toChatError("quitGroup", error, { moreMessage });
    }
    // Reached when the request has succeeded; after a failure the group stays in the local store.
    return this.dropGroup(groupID, type);
  }

  async dismissGroup(groupID: string): Promise<ChatResponse<LeftGroup>> {
    const type = this.getType(groupID);
    try {
      await this.core.common.buildAndSendPacket({
        servcmd: "group_open_http_svc.destroy_group",
        data: { GroupId: groupID },
      });
    } catch (error) {
      throw toChatError("dismissGroup", error);
    }
    return this.dropGroup(groupID, type);
  }

  async getGroupOnlineMemberCount(groupID: string): Promise<ChatResponse<{ memberCount: number }>> {
    // A group that isn't in the local store counts 0 members, without a request and without an
    // error.
    if (!this.groups.hasLocalGroup(groupID)) return { code: 0, data: { memberCount: 0 } };

    const known = this.onlineCounts.get(groupID);
    // The limit itself still counts as fresh: an answer stored at 1,000 ms is reused up to 61,000
    // ms, and at 61,001 ms the service is asked again.
    if (known && Date.now() - known.askedAt <= ONLINE_COUNT_LIFETIME_MS) {
      return { code: 0, data: { memberCount: known.memberCount } };
    }

    try {
      const { OnlineMemberNum: memberCount = 0 } = await this.core.common.buildAndSendPacket({
        servcmd: "group_open_http_svc.get_online_member_num",
        data: { GroupId: groupID },
      });
      // The time is taken after the answer has come, so the lifetime doesn't shrink by the length
      // of the request.
      this.onlineCounts.set(groupID, { askedAt: Date.now(), memberCount });
      return answerWithLog({ memberCount }, `groupID:${groupID} memberCount:${memberCount}`);
    } catch (error) {
      throw toChatError("getGroupOnlineMemberCount", error);
    }
  }

  /** A group that the service shows the user no more is one that he has left, perhaps on another device. */
  private async findJoinedGroup(groupID: string): Promise<GroupProfile | undefined> {
    if (!this.groups.hasLocalGroup(groupID)) return undefined;

    try {
      return (await this.plugin.groupProfiles.getGroupProfile({ groupID })).data.group;
    } catch (error) {
      // A broken connection says nothing about membership. Without this line, being offline would
      // delete a group that the user is still in.
      if (isNetworkFailure(error)) throw error;

      this.core.ssoLog.warn("joinGroup", `groupID:${groupID} was unjoined, start to join!`);
      this.groups.deleteLocalGroup(groupID);
      return undefined;
    }
  }

  private async join({
    groupID,
    applyMessage,
  }: JoinGroupOptions): Promise<JoinResult | LiveJoinResult> {
    const answer = await this.core.common.buildAndSendPacket({
      servcmd: "group_open_http_svc.apply_join_group",
      data: { GroupId: groupID, ApplyMsg: applyMessage, HugeGroupHistoryMsgFlag: 1 },
    });
    const { Type: type, JoinedStatus: status } = answer;
    // Nothing is stored or announced yet, as the user isn't a member before somebody approves.
    if (status === JoinStatus.JOIN_STATUS_WAIT_APPROVAL) {
      return { status, group: createGroupProfile({ groupID, type }) };
    }
    if (status !== JoinStatus.JOIN_STATUS_SUCCESS) {
      // Carries no function name, as `joinGroup` catches it and passes it through `toChatError`
      // with its own.
      throw new ChatError({ code: GROUP_ERROR_CODE.JOINING_FAILED });
    }

    // Comes after the success check, since the user is a member from then on. `undefined` doesn't
    // undo the join: both branches below manage without the profile.
    const group = await this.fetchNewGroup(groupID);
    // A live group isn't added to the local store here. Its attributes and counters get the key
    // from this answer, and the caller gets what it needs to begin polling.
    if (answer.HugeGroupFlag === 1) {
      const key = { groupID, avChatRoomKey: answer.AVChatRoomKey };
      this.plugin.groupAttribute.initGroupAttributesCache(key);
      this.plugin.groupCounter.initGroupCountersCache(key);
      return readLiveGroup(group ?? createGroupProfile({ groupID, type }), answer);
    }
    // Done even if the profile couldn't be fetched, so that the store has an entry and the `!` two
    // lines on holds.
    this.groups.updateLocalGroup([{ groupID, type }]);
    this.groups.emitGroupListUpdate();
    return { status, group: this.groups.getLocalGroup(groupID)! };
  }

  /** The user is a member by now, whether or not more can be known of the group. */
  private async fetchNewGroup(groupID: string): Promise<GroupProfile | undefined> {
    try {
      return (await this.plugin.groupProfiles.getGroupProfile({ groupID })).data.group;
    } catch (error) {
      const { code } = error as ChatError;
      // It has ended meanwhile, or the user was taken out again.
      if (code === ErrorCode.UNKNOWN_GROUP) throw error;

      this.core.ssoLog.warn("joinGroup", `getGroupProfile failed groupID:${groupID} code:${code}`);
      return undefined;
    }
  }

  /** To be asked before the request: the service's notice may take the group away before its answer comes. */
  private getType(groupID: string): string {
    return this.groups.getLocalGroup(groupID)?.type ?? "";
  }

  /**
   * The type is handed in because the store may have lost the group by now. The group is deleted
   * before the update is emitted, so listeners find the list without it.
   */
  private dropGroup(groupID: string, type: string): ChatResponse<LeftGroup> {
    this.groups.deleteLocalGroup(groupID);
    this.groups.emitGroupListUpdate();
    return answerWithLog({ groupID, type }, `groupID:${groupID}`);
  }
}

/**
 * Fills in what the answer leaves out: with no `StartSeq` the sequence is 0, and with no
 * `RspMsgList` the history is an empty list.
 */
function readLiveGroup(group: GroupProfile, answer: JoinGroupAnswer): LiveJoinResult {
  return {
    group,
    avChatRoomFlag: 1,
    longPollingKey: answer.LongPollingKey ?? "",
    startSequence: answer.StartSeq ?? 0,
    avChatRoomKey: answer.AVChatRoomKey ?? "",
    historyMessageList: answer.RspMsgList ?? [],
  };
}
