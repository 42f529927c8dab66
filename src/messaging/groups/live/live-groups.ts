/*
 * Keeps what is known of each followed live group between its joining and the end of the stay:
 * where to poll next, how often, the online count and the recent member list requests. A group has
 * to be added before its polling can start; its Polling object then works with the requests and
 * intervals made here, and the answers come back through handleAnswer to one parser shared by all
 * groups. Farewells and answers that the user isn't there lead to reset for one group, while
 * log-out and destroy clear them all.
 */
import { LatestCall } from "#common";

import { ChatError } from "../../core/errors/chat-error.ts";
import { EVENT, InnerEvent, InnerEventSubType } from "../../core/events/event-names.ts";
import { TYPES } from "../../core/constants/public-types.ts";
import type { PluginCore } from "../../core/plugin-services.ts";
import {
  type AnswerBody,
  ErrorCode,
  type GroupNoticeEntry,
  GroupNoticeType,
  GroupType,
  JoinStatus,
  type PolledItem,
  type PollRequest,
} from "../../protocol/index.ts";
import type { GroupProfile } from "../../records.ts";
import { GROUP_ERROR_CODE } from "../error-codes.ts";
import type { GroupPlugin } from "../index.ts";
import { readMemberListLimit, readPollingSetting } from "./cloud-settings.ts";
import { LiveMessageParser } from "./message-parser.ts";
import { Polling, type PollingManager } from "./polling.ts";

/** Seconds that the service may hold a request until there are messages. */
const HOLD_TIME = 90;
const FIRST_BROADCAST_SEQUENCE = 1;

/** Each of these ends the user's stay in a live group. */
const FAREWELLS: readonly number[] = [
  GroupNoticeType.DISMISSED,
  GroupNoticeType.QUIT,
  GroupNoticeType.BANNED_FROM_LIVE_GROUP,
];

/** With these the service says that the user is not there, perhaps since he has left on another device. */
const NOT_THERE: readonly unknown[] = [ErrorCode.UNKNOWN_GROUP, ErrorCode.NOT_ALLOWED];

export interface OnlineMemberCount {
  readonly memberCount: number;
  /** Seconds for which the service's answer holds. */
  readonly expireTime: number;
  /** Milliseconds: when the service was last asked, and when anything was last heard. */
  readonly askedAt: number;
  readonly heardAt: number;
}

/** A live group that is followed. */
interface LiveGroup {
  /** Without a key there is nothing to fetch. */
  polling?: Polling;
  /**
   * The key and the next sequence belong together: they are replaced as a pair, by the joining or
   * by an answer that brings both.
   */
  pollingKey: string;
  nextSequence: number;
  intervalMs: number;
  /**
   * Answers in a row without messages; the first answer with some sets it back to 0.
   */
  emptyAnswers: number;
  onlineCount?: OnlineMemberCount;
  /**
   * The current window for member list requests: when it began, in milliseconds, and how many
   * calls it has seen, refused ones included.
   */
  memberRequests?: { startedAt: number; count: number };
  /**
   * Only the ID and the type are certain. Anything else, such as selfInfo, may be absent and has
   * to be read with care.
   */
  readonly record: Pick<GroupProfile, "groupID" | "type"> & Partial<GroupProfile>;
}

interface PollingStart {
  readonly group: LiveGroup["record"];
  readonly longPollingKey: string;
  readonly startSequence?: number;
}

/** Follows the live groups that the user is in: one at a time, unless the client was made for more. */
export class LiveGroups implements PollingManager {
  /** A joining that ends after its log-in is nobody's. */
  readonly logIns = new LatestCall();
  /**
   * The order of joining matters here: getRequest lets the first polled group in it ask for the
   * announcements.
   */
  private readonly joined = new Map<string, LiveGroup>();
  private readonly parser: LiveMessageParser;
  /** Announcements to all groups come with the first of them. */
  private broadcastSequence = FIRST_BROADCAST_SEQUENCE;

  constructor(
    private readonly core: PluginCore,
    private readonly plugin: GroupPlugin,
  ) {
    this.parser = new LiveMessageParser(core, plugin, this);
    const { notificationCenter } = core;
    notificationCenter.subscribeInnerEvent(
      InnerEvent.MESSAGE_PUSH,
      InnerEventSubType.GROUP_SYSTEM_NOTIFICATION,
      ({ GroupTips: notices }) => this.handleNotices(notices),
    );
    notificationCenter.subscribeInnerEvent(InnerEvent.LOGOUT, this.resetAll, this);
    notificationCenter.subscribeInnerEvent(InnerEvent.DESTROY, this.resetAll, this);
  }

  /** Makes room for another group, or refuses it. */
  async prepareJoining(): Promise<void> {
    if (this.core.common.isUnlimitedAVChatRoom()) {
      // Groups that are listed without being polled take up no room.
      const count = [...this.joined.values()].filter(({ polling }) => polling).length;
      // A setting of 0 or less is replaced by 20.
      const limit = readPollingSetting(this.core, "polling_count_limit");
      if (count > (limit > 0 ? limit : 20)) {
        const code = GROUP_ERROR_CODE.TOO_MANY_LIVE_GROUPS;
        const message = "the count of longPolling exceeds the max limit";
        throw new ChatError({ functionName: "joinGroup", code, message });
      }
      return;
    }

    // Only groups of this type make way for each other. Those of type GRP_LIVE stay followed when
    // another group is joined.
    const present = this.recordsOfType(GroupType.GRP_AVCHATROOM)[0];
    if (!present) return;

    // An owner stays the owner, though he looks elsewhere.
    const isOwner = present.selfInfo?.role === TYPES.GRP_MBR_ROLE_OWNER;
    if (!isOwner) {
      try {
        // A failure here doesn't hold up the new joining: it is logged, and the present group is
        // reset below in either case.
        await this.core.apiMap.quitGroup(present.groupID);
      } catch (error) {
        this.core.ssoLog.debug("quitGroup", `groupID:${present.groupID} ${String(error)}`);
      }
    }
    // The owner's profile can be put back only after the reset, which deletes it. The group is
    // then known locally again but no longer followed.
    this.reset(present.groupID);
    if (isOwner) this.plugin.groupDataHandler.updateLocalGroup([present]);
  }

  /** Lists the group; its messages come once they are polled for. */
  add(record: LiveGroup["record"]): void {
    const intervalMs = readPollingSetting(this.core, "polling_interval");
    // Meant for a group that isn't followed yet. A second entry would replace the first together
    // with its Polling, which reset could then no longer reach to stop. joinGroup sees to this by
    // looking the group up first.
    this.joined.set(record.groupID, {
      record,
      pollingKey: "",
      nextSequence: 1,
      intervalMs,
      emptyAnswers: 0,
    });
    this.plugin.groupDataHandler.updateLocalGroup([record]);
    // All that can be shown comes with the joining and the polling: the service keeps nothing that one could ask for.
    const { messageHistory } = this.core.message;
    const conversationID = `${TYPES.CONV_GROUP}${record.groupID}`;
    messageHistory.forgetConversation(conversationID);
    messageHistory.completedHistoryConversations.add(conversationID);
  }

  /**
   * The group must have been added before. If its polling runs already, no second one is started:
   * the key, the sequence and the interval are replaced, and the next call of getRequest picks
   * them up.
   */
  startMessageLongPolling({ group, longPollingKey, startSequence = 1 }: PollingStart) {
    const { groupID } = group;
    const live = this.joined.get(groupID)!;
    live.pollingKey = longPollingKey;
    live.nextSequence = startSequence;
    live.intervalMs = readPollingSetting(this.core, "polling_interval");
    if (!live.polling) {
      const polling = new Polling(this.core, this, groupID);
      polling.start();
      // After its first request, which asks for no announcements.
      live.polling = polling;
    }
    this.reportCount();
    return { status: JoinStatus.JOIN_STATUS_SUCCESS, group };
  }

  has(groupID: string): boolean {
    return this.joined.has(groupID);
  }

  hasPolling(groupID: string): boolean {
    return this.joined.get(groupID)?.polling !== undefined;
  }

  recordsOfType(type: string): LiveGroup["record"][] {
    return [...this.joined.values()]
      .map(({ record }) => record)
      .filter((record) => record.type === type);
  }

  getRequest(groupID: string): PollRequest {
    const live = this.joined.get(groupID);
    // One polled group asks for the announcements on behalf of all, so they aren't fetched once
    // per group. If a is listed without polling and b and c are polled, b's request carries
    // StartBroadcastSeq and c's doesn't. Once b is reset, c takes over.
    const [first] = [...this.joined].filter(([, { polling }]) => polling);
    return {
      Key: live?.pollingKey ?? "",
      StartSeq: live?.nextSequence ?? 1,
      ...(first?.[0] === groupID && { StartBroadcastSeq: this.broadcastSequence }),
      DownsizeFlag: readPollingSetting(this.core, "polling_simplified_msg") === 0 ? 0 : 1,
      USP: 1,
      HoldTime: HOLD_TIME,
    };
  }

  /**
   * The fallback with || covers a group that is no longer followed as well as a stored interval of
   * 0.
   */
  getCurrentPollingInterval(groupID: string): number {
    return (
      this.joined.get(groupID)?.intervalMs || readPollingSetting(this.core, "polling_interval")
    );
  }

  handleAnswer(
    groupID: string,
    answer: AnswerBody<"group_open_long_polling_http_svc.get_msg">,
  ): void {
    // An answer can arrive after the group was reset. It is dropped then, so that nothing of a
    // finished stay reaches the application.
    const live = this.joined.get(groupID);
    if (!live) return;
    // After an error the key and the sequence stay as they are, so the next request asks from the
    // same place.
    if (answer.ErrorCode !== 0) {
      this.core.ssoLog.warn("polling", `groupID:${groupID} code:${answer.ErrorCode}`);
      return;
    }

    if (answer.Key && answer.NextSeq) {
      live.pollingKey = answer.Key;
      live.nextSequence = answer.NextSeq;
    }
    // The maximum keeps it from falling: at 8, an answer with 5 or with no number leaves 8. This
    // has to come before the messages are handled, since a farewell among them calls reset, which
    // sets the sequence back to its start.
    this.broadcastSequence = Math.max(this.broadcastSequence, answer.NextBroadcastSeq ?? 0);
    this.adaptInterval(live, Boolean(answer.RspMsgList?.length));
    if (answer.RspMsgList?.length) this.handleMessages(groupID, answer.RspMsgList);
    if (answer.RspBroadcastMsgList?.length) {
      this.parser.onBroadcastMessageReceived(answer.RspBroadcastMsgList);
    }
  }

  /**
   * With any other code, or none, the group stays followed and its state is untouched.
   */
  handleFailure(groupID: string, errorCode: number | undefined): void {
    if (NOT_THERE.includes(errorCode)) this.reset(groupID);
  }

  handleMessages(groupID: string, items: readonly PolledItem[], isHistory = false): void {
    this.parser.onMessageReceived(groupID, items, isHistory);
  }

  getLocalOnlineMemberCount(groupID: string): OnlineMemberCount | undefined {
    return this.joined.get(groupID)?.onlineCount;
  }

  updateLocalOnlineMemberCount(groupID: string, onlineCount: OnlineMemberCount): void {
    const live = this.joined.get(groupID);
    if (!live) return;

    // The event goes out on each update, even if the number is the same as before.
    live.onlineCount = onlineCount;
    const name = EVENT.GROUP_ONLINE_MEMBER_COUNT_CHANGED;
    const data = { groupID, count: onlineCount.memberCount };
    this.core.notificationCenter.emitOuterEvent(name, { name, data });
  }

  /** Counts the request that is about to be made. */
  isOverFrequencyLimit(groupID: string): boolean {
    const live = this.joined.get(groupID);
    if (!live) return false;

    const { interval, count } = readMemberListLimit(this.core);
    const requests = live.memberRequests;
    // A window opens with one request and is replaced by the first that comes after it has run
    // out. With an interval of 5 seconds and a count of 3, calls at 0, 1, 2 and 3 seconds give
    // false, false, false and true, and a call at 6 seconds opens a new window.
    if (!requests || Date.now() - requests.startedAt > interval * 1000) {
      live.memberRequests = { startedAt: Date.now(), count: 1 };
      return false;
    }
    requests.count++;
    return requests.count > count;
  }

  /** The user is there no more. */
  reset(groupID: string): void {
    // Stopped before the entry is deleted, because the entry is the way to the polling. For a
    // group that isn't followed this does nothing, and the clearing below still runs.
    this.joined.get(groupID)?.polling?.stop();
    this.joined.delete(groupID);
    const conversationID = `${TYPES.CONV_GROUP}${groupID}`;
    this.core.appStore.conversationStore.deleteConversation(conversationID);
    this.core.message.messageHistory.forgetConversation(conversationID);
    // The profile goes before the update is emitted, so that the list told to the application no
    // longer has the group.
    this.plugin.groupDataHandler.deleteLocalGroup(groupID);
    this.plugin.groupDataHandler.emitGroupListUpdate();
    this.broadcastSequence = FIRST_BROADCAST_SEQUENCE;
    // Forgets the keys seen so far. Otherwise messages that come again on a later stay would be
    // dropped as repeats.
    this.parser.reset();
  }

  /**
   * Serves the pushed notices here and the polled ones in the parser, so that both end a stay by
   * the same list.
   */
  endsStay(reportType: number | undefined): boolean {
    return FAREWELLS.includes(reportType ?? 0);
  }

  /**
   * Cancelling logIns makes joinings that are still under way end as logged out instead of adding
   * a group for the next user. The pollings are stopped while the map still leads to them. Unlike
   * reset, this touches no conversations or profiles and emits nothing.
   */
  private resetAll(): void {
    this.logIns.cancel();
    for (const { polling } of this.joined.values()) polling?.stop();
    this.joined.clear();
    this.broadcastSequence = FIRST_BROADCAST_SEQUENCE;
    this.parser.reset();
  }

  private handleNotices(notices: readonly GroupNoticeEntry[]): void {
    for (const { GroupInfo: group, MsgBody: notice } of notices) {
      // Looked up anew for each notice: if one push holds two farewells for the same group, the
      // first resets it and the second finds it gone.
      const isFollowed = this.joined.has(group.GroupId);
      if (isFollowed && this.endsStay(notice.ReportType)) this.reset(group.GroupId);
    }
  }

  /** A quiet group is asked less often. */
  private adaptInterval(live: LiveGroup, hasMessages: boolean): void {
    const usual = readPollingSetting(this.core, "polling_interval");
    if (hasMessages) {
      live.emptyAnswers = 0;
      live.intervalMs = usual;
      return;
    }
    live.emptyAnswers++;
    // Equality is enough, since the longer interval stays until messages come or the polling is
    // started anew. With a usual interval of 300, an addition of 2000 and a threshold of 20, the
    // 20th empty answer in a row sets 2300 and the 21st changes nothing.
    if (live.emptyAnswers === readPollingSetting(this.core, "polling_no_msg_count")) {
      live.intervalMs = usual + readPollingSetting(this.core, "polling_interval_plus");
    }
  }

  private reportCount(): void {
    if (this.joined.size <= 1) return;

    // Each followed group is reported in one of two lists: those of type GRP_LIVE as live, and
    // whatever remains as av.
    const foreign = this.recordsOfType(GroupType.GRP_LIVE).map(({ groupID }) => groupID);
    const own = [...this.joined.keys()].filter((groupID) => !foreign.includes(groupID));
    const isUnlimited = this.core.common.isUnlimitedAVChatRoom() ? 1 : 0;
    this.core.ssoLog.info("longPollingCount", String(this.joined.size), {
      moreMessage: `av:${own.join(",")} live:${foreign.join(",")} code: ${isUnlimited}`,
      eventType: 29,
    });
  }
}
