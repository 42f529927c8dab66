/*
 * Joins, leaves and queries groups, with a path of its own for live ones, which several methods
 * recognise by the type in the locally held profile. A joining asks the service first and then
 * waits its turn to follow the group: room is made, the group is listed, its history is read and
 * the polling starts. What is known of the followed groups lies in one LiveGroups instance, and
 * quitting or dismissing a live group clears it there. The other groups are left to the membership
 * and member classes.
 */
import { answerWithLog } from "../../core/api/logged-answer.ts";
import { TYPES } from "../../core/constants/public-types.ts";
import { ChatError } from "../../core/errors/chat-error.ts";
import { ERROR_CODE } from "../../core/errors/error-codes.ts";
import { toChatError } from "../../core/errors/operation-failure.ts";
import type { PluginCore } from "../../core/plugin-services.ts";
import { GroupType, JoinStatus } from "../../protocol/index.ts";
import type { ChatResponse, GroupMemberProfile, GroupProfile } from "../../records.ts";
import { GROUP_ERROR_CODE } from "../error-codes.ts";
import type { GroupPlugin } from "../index.ts";
import {
  GroupMembership,
  type JoinGroupOptions,
  type LiveJoinResult,
} from "../joining-and-leaving.ts";
import { GroupMemberChanges } from "../members/member-changes.ts";
import { GroupMemberList } from "../members/member-list.ts";
import { ForeignLiveGroups } from "./foreign-live-groups.ts";
import { LiveGroups } from "./live-groups.ts";

/**
 * Seconds, used when the service's answer names no expiry.
 */
const DEFAULT_EXPIRE_TIME = 60;
/** A count that was just heard or asked for is answered again, however old the service's word is. */
const FRESH_WHEN_HEARD_MS = 10_000;
/**
 * The least time for which an answer that was asked for stands, even if the service names a
 * shorter one: with an expiry of 1 second, Math.max(1000, 3000) gives 3000.
 */
const FRESH_WHEN_ASKED_MS = 3000;

const SET_MARK = 1;
const CLEAR_MARK = 2;

export interface LiveGroupMember {
  readonly userID: string;
  readonly nick: string;
  readonly avatar: string;
  readonly remark: string;
  readonly joinTime: number;
  readonly marks: readonly number[];
  /** Seconds. */
  readonly muteUntil: number;
  readonly isOnline: true;
}

/**
 * The duration is optional here because other groups do without it. For a live group
 * deleteGroupMember throws if there is none.
 */
type RemovalOptions = Parameters<GroupMemberChanges["deleteGroupMember"]>[0] & {
  /** Seconds for which a live group keeps them out. */
  readonly duration?: number;
};

interface MarkOptions {
  readonly groupID: string;
  readonly userIDList: readonly string[];
  readonly markType: number;
  readonly enableMark: boolean;
}

/**
 * Both parts must get the same LiveGroups. A second instance would know nothing of the groups
 * followed through the first, and would subscribe to notices and log-outs once more.
 */
export function createLiveGroups(core: PluginCore, plugin: GroupPlugin) {
  const liveGroups = new LiveGroups(core, plugin);
  return {
    actions: new LiveGroupActions(core, plugin, liveGroups),
    foreignGroups: new ForeignLiveGroups(core, liveGroups),
  };
}

/** The ways into groups and out of them, and who is there, for live groups and all others. */
export class LiveGroupActions {
  private readonly membership: GroupMembership;
  private readonly memberList: GroupMemberList;
  private readonly memberChanges: GroupMemberChanges;
  /**
   * The tail of the queue in which joinings are followed. It holds a promise that can't reject,
   * since joinGroup stores it with the failure already caught.
   */
  private lastFollowing: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly core: PluginCore,
    private readonly plugin: GroupPlugin,
    private readonly liveGroups: LiveGroups,
  ) {
    this.membership = new GroupMembership(core, plugin);
    this.memberList = new GroupMemberList(core, plugin.groupDataHandler);
    this.memberChanges = new GroupMemberChanges(core, plugin.groupDataHandler);
  }

  /**
   * A group that is followed already is answered without a request. Otherwise the service decides:
   * an answer that carries a status is final and handed on as it is, and one without it holds what
   * follow needs to list the group and poll for it.
   */
  async joinGroup(
    options: JoinGroupOptions,
  ): Promise<ChatResponse<{ status: string; group: GroupProfile }>> {
    const { groupID } = options;
    const followed = this.findFollowed(groupID);
    if (followed) return { code: 0, data: followed };

    // Who sees the profile of a live group may be outside all the same.
    if (this.isLive(groupID)) this.plugin.groupDataHandler.deleteLocalGroup(groupID);

    // Taken before the request goes out, so that a log-out during the wait can be noticed
    // afterwards: LiveGroups cancels logIns on log-out, and the function returned here then says
    // no.
    const isSameLogIn = this.liveGroups.logIns.join();
    const { data } = await this.membership.joinGroup(options);
    if ("status" in data) return { code: 0, data };

    // One after the other: each has to see which groups are followed by then.
    const following = this.lastFollowing.then(() => {
      // Looked up again when its turn has come. If two calls for the same group overlap, both pass
      // the first check, but the second finds here what the first has followed and answers that
      // the user is already in the group.
      if (isSameLogIn()) return this.findFollowed(groupID) ?? this.follow(data);
      throw new ChatError({ functionName: "joinGroup", code: ERROR_CODE.LOGGED_OUT });
    });
    // Without the catch, one refused joining would make every later one in the queue fail with the
    // same error.
    this.lastFollowing = following.catch(() => {});
    return { code: 0, data: await following };
  }

  /**
   * The group is forgotten only after the membership call has succeeded. If that rejects, the
   * group stays followed and its polling goes on.
   */
  async quitGroup(groupID: string) {
    return this.forgetWhenLive(await this.membership.quitGroup(groupID));
  }

  async dismissGroup(groupID: string) {
    return this.forgetWhenLive(await this.membership.dismissGroup(groupID));
  }

  async getGroupOnlineMemberCount(groupID: string): Promise<ChatResponse<{ memberCount: number }>> {
    if (!this.isLive(groupID)) return this.membership.getGroupOnlineMemberCount(groupID);

    const known = this.liveGroups.getLocalOnlineMemberCount(groupID);
    const now = Date.now();
    // The known count is given up only when both ages have run out. Asked 70 seconds ago with an
    // expiry of 60, but heard in a tip 4 seconds ago, it is still answered from memory; if it was
    // heard 12 seconds ago, the service is asked again.
    const hasExpired =
      !known ||
      (now - known.askedAt > Math.max(known.expireTime * 1000, FRESH_WHEN_ASKED_MS) &&
        now - known.heardAt > FRESH_WHEN_HEARD_MS);
    if (!hasExpired) return { code: 0, data: { memberCount: known.memberCount } };

    try {
      const answer = await this.core.common.buildAndSendPacket({
        servcmd: "group_open_http_svc.get_online_member_num",
        data: { GroupId: groupID },
      });
      const { OnlineMemberNum: memberCount = 0, ExpireTime = DEFAULT_EXPIRE_TIME } = answer;
      const times = { askedAt: Date.now(), heardAt: Date.now() };
      const count = { memberCount, expireTime: ExpireTime, ...times };
      // Nothing is kept if the group isn't followed, as after a reset during the request. The
      // caller gets the number all the same.
      this.liveGroups.updateLocalOnlineMemberCount(groupID, count);
      return { code: 0, data: { memberCount } };
    } catch (error) {
      throw toChatError("getGroupOnlineMemberCount", error);
    }
  }

  /** Of a live group the offset is that of the last answer, and each page is as long as the service likes. */
  async getGroupMemberList(
    options: Parameters<GroupMemberList["getGroupMemberList"]>[0],
  ): Promise<
    ChatResponse<{ memberList: (GroupMemberProfile | LiveGroupMember)[]; offset: number }>
  > {
    const { groupID, offset = 0 } = options;
    if (!this.isLive(groupID)) return this.memberList.getGroupMemberList(options);
    // The check itself counts the call, so refused calls add to the count too. It stands outside
    // the try block because its error is already complete and needs no conversion.
    if (this.liveGroups.isOverFrequencyLimit(groupID)) {
      const message = `Over frequency limit: get_members-${groupID}`;
      const code = ERROR_CODE.TOO_MANY_REQUESTS;
      throw new ChatError({ functionName: "getGroupMemberList", code, message });
    }

    try {
      const answer = await this.core.common.buildAndSendPacket({
        servcmd: "group_open_avchatroom_http_svc.get_members",
        data: { GroupId: groupID, Timestamp: offset },
      });
      const memberList = (answer.MemberList ?? []).map((member): LiveGroupMember => ({
        userID: member.Member_Account,
        nick: member.NickName ?? "",
        avatar: member.Avatar ?? "",
        remark: member.Remark ?? "",
        joinTime: member.JoinTime ?? 0,
        marks: member.Marks ?? [],
        muteUntil: member.ShutUpUntil ?? 0,
        isOnline: true,
      }));
      // An answer without a next timestamp gives 0, the same offset with which a first call
      // begins. Whoever pages has to stop there, since passing 0 on would ask for the first page
      // again.
      return { code: 0, data: { memberList, offset: answer.NextTimestamp ?? 0 } };
    } catch (error) {
      throw toChatError("getGroupMemberList", error);
    }
  }

  /** Whoever is removed from a live group is kept out for a while. */
  async deleteGroupMember(
    options: RemovalOptions,
  ): ReturnType<GroupMemberChanges["deleteGroupMember"]> {
    const { groupID, userIDList, duration, reason } = options;
    const functionName = "deleteGroupMember";
    if (!this.isLive(groupID)) return this.memberChanges.deleteGroupMember(options);
    // A duration of 0 is refused like none at all, before anything is sent.
    if (!duration) {
      throw new ChatError({ functionName, code: GROUP_ERROR_CODE.BAN_NEEDS_DURATION });
    }

    try {
      await this.core.common.buildAndSendPacket({
        servcmd: "group_open_http_svc.ban_group_member",
        data: {
          GroupId: groupID,
          Members_Account: [...userIDList],
          Duration: duration,
          Description: reason,
        },
      });
      const group = this.plugin.groupDataHandler.getLocalGroup(groupID)!;
      return { code: 0, data: { group, userIDList } };
    } catch (error) {
      throw toChatError(functionName, error);
    }
  }

  /**
   * Sets or clears one mark for several users in a single request and splits them by the service's
   * answer. Users who weren't marked don't make the call fail; they are told in the failure list.
   */
  async markGroupMemberList({ groupID, userIDList, markType, enableMark }: MarkOptions): Promise<
    ChatResponse<{
      successUserIDList: readonly string[];
      failureUserIDList: readonly string[];
    }>
  > {
    try {
      const { MemberList: marked = [] } = await this.core.common.buildAndSendPacket({
        servcmd: "group_open_avchatroom_http_svc.modify_user_info",
        data: {
          GroupId: groupID,
          CommandType: enableMark ? SET_MARK : CLEAR_MARK,
          MemberList: userIDList.map((userID) => ({ Member_Account: userID, Marks: [markType] })),
        },
      });
      const markedIDs = new Set(marked.map(({ Member_Account }) => Member_Account));
      // If as many entries come back as were asked for, all users count as marked and no IDs are
      // compared. Otherwise the answer has to name them: asked for bob, eve and dan and answered
      // with dan and bob, the successes are bob and dan and the failure is eve, in the order of
      // the request. An answer without a list makes all of them failures.
      const isMarked = (userID: string) =>
        marked.length === userIDList.length || markedIDs.has(userID);
      const successUserIDList = userIDList.filter(isMarked);
      const failureUserIDList = userIDList.filter((userID) => !isMarked(userID));
      return answerWithLog(
        { successUserIDList, failureUserIDList },
        `groupID:${groupID} markType:${markType} enableMark:${enableMark} ` +
          `success:${successUserIDList.length} failure:${failureUserIDList.length}`,
      );
    } catch (error) {
      throw toChatError("markGroupMemberList", error);
    }
  }

  /**
   * Goes by LiveGroups and not by the profile, which may be known for a group that the user is
   * outside of. The profile can be relied on here because LiveGroups stores it when it adds a
   * group and deletes it on reset.
   */
  private findFollowed(groupID: string): { status: JoinStatus; group: GroupProfile } | undefined {
    if (!this.liveGroups.has(groupID)) return undefined;

    const group = this.plugin.groupDataHandler.getLocalGroup(groupID)!;
    return { status: JoinStatus.JOIN_STATUS_ALREADY_IN_GROUP, group };
  }

  /**
   * A group whose profile isn't held locally counts as not live and takes the ordinary path,
   * whatever it is at the service.
   */
  private isLive(groupID: string): boolean {
    const { groupDataHandler: groups } = this.plugin;
    return groups.getLocalGroup(groupID)?.type === GroupType.GRP_AVCHATROOM;
  }

  /**
   * The order matters. Room is made first, since that may reset the group followed so far. The new
   * group must then be added before the count, the conversation and the polling are dealt with,
   * because all three look it up in LiveGroups.
   */
  private async follow(joined: LiveJoinResult) {
    const { group, longPollingKey, startSequence, historyMessageList: history } = joined;
    const { groupID } = group;
    try {
      await this.liveGroups.prepareJoining();
    } catch (error) {
      // The service has let the user in already.
      await this.core.common
        .buildAndSendPacket({
          servcmd: "group_open_http_svc.quit_group",
          data: { GroupId: groupID },
        })
        .catch((failure: unknown) => this.core.ssoLog.debug("quitGroup", String(failure)));
      // The quitting above only takes the joining back. Should it fail too, that is logged, and
      // the caller still learns why there was no room.
      throw error;
    }

    this.liveGroups.add(group);
    this.plugin.groupDataHandler.emitGroupListUpdate();
    // The conversation and the count are fetched without being awaited: the joining succeeds even
    // if one of them fails, and the failure is only logged.
    const ignore = (error: unknown) => this.core.ssoLog.debug("joinGroup", String(error));
    this.showConversation(joined).catch(ignore);
    this.getGroupOnlineMemberCount(groupID).catch(ignore);
    // The history is read before the polling starts, so the parser already knows these messages
    // and drops them if they are fetched again.
    if (history.length > 0) this.liveGroups.handleMessages(groupID, history, true);
    if (longPollingKey) {
      this.liveGroups.startMessageLongPolling({ group, longPollingKey, startSequence });
    }
    return { status: JoinStatus.JOIN_STATUS_SUCCESS, group };
  }

  /** It comes a moment later: by then something may have been said, or the user may have left. */
  private async showConversation({ group, startSequence }: LiveJoinResult): Promise<void> {
    const conversationID = `${TYPES.CONV_GROUP}${group.groupID}`;
    await this.core.apiMap.getConversationProfile(conversationID);
    const { conversationStore } = this.core.appStore;
    if (!this.liveGroups.has(group.groupID)) {
      conversationStore.deleteConversation(conversationID);
      return;
    }
    const held = this.core.message.messageDataHandler.getLocalMessageList(conversationID);
    // Leaves out the history that came with the joining. With a start sequence of 5 and the held
    // sequences 3, 4, 5 and 6, only 5 and 6 are shown as missed.
    const polled = held.filter(({ sequence }) => sequence >= startSequence);
    conversationStore.showMissedMessages(conversationID, polled);
  }

  /**
   * Goes by the type in the answer and not by isLive, so it doesn't matter whether the local
   * profile has outlasted the leaving. For other types the answer passes through without effect.
   */
  private forgetWhenLive<Answer extends ChatResponse<{ groupID: string; type: string }>>(
    answer: Answer,
  ): Answer {
    const { groupID, type } = answer.data;
    if (type === GroupType.GRP_AVCHATROOM) this.liveGroups.reset(groupID);
    return answer;
  }
}
