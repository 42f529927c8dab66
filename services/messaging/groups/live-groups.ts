/*
 * Runs the stay of people in live groups: joining, listening by long polls, speaking, leaving, and
 * the owner's bans and marks. Visitors, their devices and the recent items are held by the rooms,
 * while bans are rows in the database and so outlast a restart. Whoever joins gets a key and a
 * start number and polls with them; a poll after a long silence quietly joins again. A visit ends
 * by farewell, ban, dismissal, the end of a log-in or the regular sweep, and the others are told
 * of a departure once the person's last device is gone.
 */
import {
  ErrorCode,
  GroupNoticeType,
  GroupTipOperation,
  GroupType,
  JoinStatus,
  PolledEvent,
  type GroupMessageRecord,
  type JoinGroupAnswer,
  type LiveGroupMembersAnswer,
  type OnlineMemberCountAnswer,
} from "#messaging/protocol";
import type { Database, Statement } from "../../database/database.ts";
import type { Call, Caller } from "../call.ts";
import { command, type Topic } from "../commands.ts";
import type { LogIns } from "../log-ins.ts";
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
import type { Profiles } from "../users/profiles.ts";
import { COUNT_LIFETIME_SECONDS, type GroupNews } from "./group-news.ts";
import { demand, isManager } from "./group-rights.ts";
import type { Group, Groups } from "./groups.ts";
import type { AnswerPoll, DeviceInRoom, LiveRooms } from "./live-rooms.ts";
import { setInterval } from "../../unattended.ts";

/** Newcomers see what was said last. */
const HISTORY_LENGTH = 20;

/**
 * How often silent devices are looked for. A closed page can thus stay up to 15 seconds longer
 * than the silence that the rooms allow.
 */
const SWEEP_INTERVAL_MS = 15_000;
const VISITORS_PER_PAGE = 500;
/**
 * Bounds the people named in one request, for bans and marks alike.
 */
const MAX_NAMED_VISITORS = 500;

/** The application's own marks; lower numbers are the service's. */
const FIRST_MARK = 1000;
/** Of each visitor. */
const MAX_MARKS = 10;

/**
 * 1000 passes, 999 does not.
 */
const isMark = (value: unknown): value is number => isWholeNumber(value) && value >= FIRST_MARK;

/** Lets people into live groups for as long as they stay, and their owners keep order there. */
export class LiveGroups implements Topic {
  readonly commands = [
    command(
      "group_open_http_svc.get_huge_group_msg",
      { GroupId: isId, LongPollingKey: isText, PullPreSeq: isWholeNumber },
      ({ LongPollingKey: key, PullPreSeq: end }, call) => {
        // The key decides which group is read; GroupId is checked only for its form.
        const { rooms } = this.services;
        const groupId = rooms.findByKey(key, call);
        return { RspMsgList: rooms.itemsBefore(groupId, end, HISTORY_LENGTH) };
      },
    ),

    command(
      "group_open_avchatroom_http_svc.get_members",
      { GroupId: isId, Timestamp: isWholeNumber },
      ({ GroupId, Timestamp }, { userId }) => this.visitorsPage(GroupId, Timestamp, userId),
    ),

    command(
      "group_open_http_svc.ban_group_member",
      {
        GroupId: isId,
        Members_Account: isListOf(isId, MAX_NAMED_VISITORS),
        Duration: isWholeNumber,
        Description: isOptional(isShortText),
      },
      ({ GroupId, Members_Account: userIds, Duration, Description }, call) => {
        this.ban(GroupId, userIds, { seconds: Duration, reason: Description }, call);
        return {};
      },
    ),

    command(
      "group_open_avchatroom_http_svc.modify_user_info",
      {
        GroupId: isId,
        CommandType: isOneOf<1 | 2>(1, 2),
        MemberList: isListOf(
          isRecordOf({ Member_Account: isId, Marks: isListOf(isMark, MAX_MARKS) }),
          MAX_NAMED_VISITORS,
        ),
      },
      ({ GroupId, CommandType, MemberList }, { userId }) => {
        // Rights come first, so that a refusal leaves all marks as they were.
        this.enterAsManager(GroupId, userId);
        // The filter does the work too: mark() changes the visitor and answers whether it could.
        // Those it couldn't serve are missing from the answer, and the request as a whole still
        // succeeds.
        const marked = MemberList.filter(({ Member_Account, Marks }) =>
          this.mark(GroupId, Member_Account, Marks, CommandType === 1),
        );
        return { MemberList: marked.map(({ Member_Account }) => ({ Member_Account })) };
      },
    ),
  ];

  private readonly writeBan: Statement;
  private readonly readBan: Statement;
  private readonly removeEndedBans: Statement;

  constructor(
    private readonly services: {
      readonly database: Database;
      readonly profiles: Profiles;
      readonly groups: Groups;
      readonly rooms: LiveRooms;
      readonly news: GroupNews;
      readonly logIns: LogIns;
    },
  ) {
    const { database, rooms, logIns } = services;
    // The end is reckoned by the database's clock, in seconds. A ban of 60 written at 1000 ends at
    // 1060: it holds at 1059, and at 1060 it no longer counts and may be deleted. A duration of 0
    // ends at once, so it sends people away without keeping them out.
    this.writeBan = database.prepare(
      "INSERT OR REPLACE INTO live_bans (group_id, user_id, ends_at) VALUES (?, ?, unixepoch() + ?)",
    );
    this.readBan = database.prepare(
      "SELECT 1 FROM live_bans WHERE group_id = ? AND user_id = ? AND ends_at > unixepoch()",
    );
    this.removeEndedBans = database.prepare("DELETE FROM live_bans WHERE ends_at <= unixepoch()");
    // Only the device whose log-in has ended leaves, in each group where the person is. His other
    // devices keep him there.
    logIns.onEnd(({ userId, instanceId }) =>
      this.endVisits(rooms.groupsOf(userId).map((groupId) => ({ groupId, userId, instanceId }))),
    );
    // Closed pages say no farewell.
    setInterval(() => this.endVisits(rooms.silentDevices()), SWEEP_INTERVAL_MS).unref();
  }

  join(group: Group, caller: Caller): JoinGroupAnswer {
    const { rooms, news } = this.services;
    const { groupId, type: Type } = group;
    const { userId } = caller;
    // poll() comes through here as well, so a banned person can't slip back in with an old key.
    demand(!this.readBan.get(groupId, userId));

    // Read before he enters and before his arrival is told, so the history holds just what was
    // there without him.
    const history = rooms.itemsBefore(groupId, Infinity, HISTORY_LENGTH);
    const { key, isNew } = rooms.enter(groupId, caller);
    // Taken before the tip below goes out: should the tip add an item to the room, its number is
    // not below StartSeq and the first poll still finds it.
    const StartSeq = rooms.nextSequenceOf(groupId);
    if (isNew) news.tellVisitors(group, GroupTipOperation.GRP_TIP_MBR_JOIN, [userId], userId);
    return {
      Type,
      JoinedStatus: JoinStatus.JOIN_STATUS_SUCCESS,
      HugeGroupFlag: 1,
      LongPollingKey: key,
      AVChatRoomKey: key,
      StartSeq,
      RspMsgList: history,
    };
  }

  /** Whoever was silent for long, or listened when the service was started anew, comes back with the key of before. */
  poll(key: string, start: number, caller: Caller, answer: AnswerPoll): void {
    const { database, groups, rooms } = this.services;
    // Yields a group only if this person has to be let in again; otherwise the key goes on to the
    // rooms as it came.
    const groupId = rooms.groupToReturnTo(key, caller.userId);
    const group = groupId ? groups.find(groupId) : undefined;
    // The group may have been dismissed meanwhile. Then nobody is let in, and the rooms deal with
    // the old key.
    const isBack = group?.type === GroupType.GRP_AVCHATROOM;
    // The key may be new but start stays the caller's own, so he hears what was said while he was
    // away. Joining tells the others, hence the change around it.
    const presentKey = isBack
      ? database.change(() => this.join(group, caller)).LongPollingKey!
      : key;
    rooms.poll(presentKey, start, caller, answer);
  }

  /** The same person's other devices go on. Closed pages among them don't keep him there. */
  leave(groupId: string, caller: Caller): void {
    const { logIns, rooms } = this.services;
    const { userId } = caller;
    // True when this was the person's last device in the group, which is when the others hear of
    // it.
    if (rooms.leave(groupId, caller)) {
      this.tellDeparture(groupId, userId);
      return;
    }

    // Other devices are still in the room. Say the laptop leaves while the tablet's page was
    // closed: the tablet has no connection, so its visit is ended here and the departure is told
    // now instead of at a later sweep.
    const connected = logIns.instancesOf(userId).filter(({ connection }) => connection);
    const connectedIds = new Set(connected.map(({ instanceId }) => instanceId));
    const devices = rooms.devicesOf(groupId, userId);
    this.endVisits(devices.filter(({ instanceId }) => !connectedIds.has(instanceId)));
  }

  /** Answers the number that the message has among those of the group. */
  say({ groupId }: Group, record: GroupMessageRecord): number {
    // Event marks the item as a message, by which revoke() tells it from the other items of the
    // room.
    return this.services.rooms.add(groupId, { ...record, Event: PolledEvent.MESSAGE });
  }

  /** Takes a message back that is still at hand. */
  revoke({ groupId }: Group, sequence: number, call: Call): void {
    const { groups, rooms } = this.services;
    const item = rooms.find(groupId, sequence);
    // Covers a number that is no longer at hand, or was taken back before, as well as one that
    // belongs to something other than a message.
    if (item?.Event !== PolledEvent.MESSAGE) throw new Refusal(ErrorCode.MESSAGE_NOT_FOUND);

    const { member } = groups.enter(groupId, call.userId);
    // People may take back their own words; a manager may take back anybody's.
    demand(item.From_Account === call.userId || isManager(member));
    const { TinyId, MsgClientTime, MsgRandom: Random } = item;
    // Removing it keeps it from those who haven't fetched it yet. Those who have are past its
    // number, so they learn of it from a new item that names the old number in MsgSeq.
    rooms.remove(groupId, sequence);
    rooms.add(groupId, {
      Event: PolledEvent.REVOKED,
      ToGroupId: groupId,
      MsgBody: {
        RevokeMsgList: [{ TinyId, MsgClientTime, Random, MsgSeq: sequence }],
        RevokerInfo: { Revoker_Account: call.userId },
      },
    });
  }

  onlineCountOf(groupId: string): OnlineMemberCountAnswer {
    // Somebody with three devices in the group counts once.
    const OnlineMemberNum = this.services.rooms.visitorsOf(groupId).length;
    return { OnlineMemberNum, ExpireTime: COUNT_LIFETIME_SECONDS };
  }

  /** Ends everybody's stay. */
  close(group: Group, call: Call): void {
    const { rooms, news } = this.services;
    // The notice goes to each person by himself, since after sendAway he no longer listens to the
    // room.
    for (const { userId } of rooms.visitorsOf(group.groupId)) {
      rooms.sendAway(group.groupId, userId);
      news.notify(userId, group, { ReportType: GroupNoticeType.DISMISSED }, call);
    }
  }

  private visitorsPage(groupId: string, start: number, userId: string): LiveGroupMembersAnswer {
    const { profiles, groups, rooms } = this.services;
    // Refuses callers who have no access to the group before anything about its visitors is read.
    groups.enter(groupId, userId);
    const visitors = rooms.visitorsOf(groupId);
    // The request's Timestamp serves as a position in the list. With 1200 visitors the pages start
    // at 0, 500 and 1000, and the last one answers 0 for "no more", as does the first page of
    // exactly 500.
    const next = start + VISITORS_PER_PAGE;
    return {
      MemberList: visitors.slice(start, next).map((visitor) => {
        const { nick, avatar } = profiles.senderOf(visitor.userId);
        return {
          Member_Account: visitor.userId,
          NickName: nick,
          Avatar: avatar,
          JoinTime: visitor.joinedAt,
          Marks: [...visitor.marks],
          ShutUpUntil: groups.participantOf(groupId, visitor.userId)?.mutedUntil,
        };
      }),
      NextTimestamp: next < visitors.length ? next : 0,
    };
  }

  /**
   * Throws for other kinds of groups too, so bans and marks work in live groups alone.
   */
  private enterAsManager(groupId: string, userId: string): Group {
    const { group, member } = this.services.groups.enter(groupId, userId);
    demand(group.type === GroupType.GRP_AVCHATROOM && isManager(member));
    return group;
  }

  private ban(
    groupId: string,
    userIds: readonly string[],
    { seconds, reason }: { seconds: number; reason?: string },
    call: Call,
  ): void {
    const { profiles, rooms, news } = this.services;
    const group = this.enterAsManager(groupId, call.userId);
    // The caller himself and people without a profile are passed over without an error.
    const banned = userIds.filter((userId) => userId !== call.userId && profiles.briefOf(userId));
    // Ended bans are cleared out whenever a new one is made, which keeps the table from filling up
    // with them.
    this.removeEndedBans.run();
    for (const userId of banned) this.writeBan.run(groupId, userId, seconds);

    // Whoever is not there hears of it when he wants to come in.
    const removed = banned.filter((userId) => rooms.sendAway(groupId, userId));
    if (removed.length === 0) return;

    const notice = {
      ReportType: GroupNoticeType.BANNED_FROM_LIVE_GROUP,
      BanDuration: seconds,
      RemarkInfo: reason,
    };
    // Those sent away get a notice of their own; the visitors who remain get one tip that names
    // them all.
    for (const userId of removed) news.notify(userId, group, notice, call);
    const { GRP_TIP_BAN_AVCHATROOM_MEMBER } = GroupTipOperation;
    news.tellVisitors(group, GRP_TIP_BAN_AVCHATROOM_MEMBER, removed, call.userId);
  }

  /** Answers whether somebody is there and has room for the marks. */
  private mark(groupId: string, userId: string, marks: readonly number[], isSet: boolean): boolean {
    const visitor = this.services.rooms.visitorOf(groupId, userId);
    // Marks that are set already don't count twice: with 1000 to 1009 in place, 1005 to 1009 still
    // makes ten, while 1005 to 1010 makes eleven and is refused before any is added. Taking marks
    // away has no such limit.
    if (!visitor || (isSet && new Set([...visitor.marks, ...marks]).size > MAX_MARKS)) return false;

    for (const mark of marks) {
      if (isSet) visitor.marks.add(mark);
      else visitor.marks.delete(mark);
    }
    return true;
  }

  /** Nobody has asked for it: the devices may come back. */
  private endVisits(devices: readonly DeviceInRoom[]): void {
    const { database, rooms } = this.services;
    // Each device leaves here, and only those that were their person's last one remain in the
    // list.
    const last = devices.filter((device) => rooms.leaveSilently(device));
    if (last.length === 0) return;

    // One change covers all departures, as tellDeparture() needs to run within one.
    database.change(() => {
      for (const { groupId, userId } of last) this.tellDeparture(groupId, userId);
    });
  }

  /** Call it within a change. */
  private tellDeparture(groupId: string, userId: string): void {
    const { groups, news } = this.services;
    const group = groups.find(groupId);
    // A group that was dismissed in the meantime has nobody left to tell.
    if (group) news.tellVisitors(group, GroupTipOperation.GRP_TIP_MBR_QUIT, [userId], userId);
  }
}
