import {
  GroupRole,
  GroupTipOperation,
  GroupTipRole,
  GroupType,
  PolledEvent,
  PushEvent,
  SYSTEM_ACCOUNT,
  type GroupMemberBrief,
  type GroupNoticeBody,
  type GroupNoticePush,
  type GroupTipBody,
  type GroupTipEntry,
  type GroupTipPush,
} from "#messaging/protocol";
import type { Call } from "../call.ts";
import type { StoredMessage, StoredMessages } from "../messages/stored-messages.ts";
import { timeOf, type Positions } from "../positions.ts";
import type { Profiles } from "../users/profiles.ts";
import type { Group, Groups } from "./groups.ts";
import type { LiveRooms } from "./live-rooms.ts";

const RANDOM_RANGE = 2 ** 32;

/** So long may clients go by the number of people in a live group. */
export const COUNT_LIFETIME_SECONDS = 10;

/**
 * Tells of what happens in groups. Tips are for all members: those of people and profiles stay in the history, those of
 * attributes and counters don't. Notices are for one user alone.
 */
export class GroupNews {
  constructor(
    private readonly positions: Positions,
    private readonly profiles: Profiles,
    private readonly groups: Groups,
    private readonly messages: StoredMessages,
    private readonly liveRooms: LiveRooms,
  ) {}

  /**
   * Writes a tip into the group's history and tells all members. Clients take no tip of a group that they don't know:
   * newcomers get their notice first. Call it within a change.
   */
  tell(group: Group, body: GroupTipBody, call: Call): void {
    if (group.type === GroupType.GRP_AVCHATROOM) return this.tellOnline(group, body, call);

    const item = this.store(group, this.withOperator(group, body, call));
    for (const userId of this.groups.receiversOf(group.groupId)) call.push(userId, item);
  }

  /** Tells members what is only of interest now, such as a changed attribute. Call it within a change. */
  tellOnline(group: Group, body: GroupTipBody, call: Call): void {
    const entry = { ...this.passingEntry(group), MsgBody: this.withOperator(group, body, call) };
    if (group.type === GroupType.GRP_AVCHATROOM) {
      this.liveRooms.add(group.groupId, { ...entry, Event: PolledEvent.ONLINE_TIP });
      return;
    }

    const item: GroupTipPush = { Event: PushEvent.ONLINE_GROUP_TIP, GroupTips: [entry] };
    for (const { userId } of this.groups.membersOf(group.groupId)) call.push(userId, item);
  }

  /** Tells those who look into a live group who has come or gone. */
  tellVisitors(
    group: Group,
    type: GroupTipOperation,
    userIds: readonly string[],
    operatorId: string,
  ): void {
    const { groupId } = group;
    const [operator] = this.briefsOf(groupId, [operatorId]);
    const MsgBody = {
      OpType: type,
      Operator_Account: operatorId,
      MsgOperatorMemberExtraInfo: operator,
      List_Account: [...userIds],
      MsgMemberExtraInfo: this.briefsOf(groupId, userIds),
      MsgMemberInfo: this.mutesOf(groupId, userIds),
      OnlineMemberInfo: {
        OnlineMemberNum: this.liveRooms.visitorsOf(groupId).length,
        ExpireTime: COUNT_LIFETIME_SECONDS,
      },
    };
    const entry = { ...this.passingEntry(group), MsgBody };
    this.liveRooms.add(groupId, { ...entry, Event: PolledEvent.ONLINE_TIP });
  }

  /** Tells one user something about a group, on all instances. Call it within a change. */
  notify(userId: string, group: Group, body: GroupNoticeBody, call: Call): void {
    call.push(userId, this.notice(group, body, call));
  }

  /** The same for the instance that asks, and no other. */
  notifyCaller(group: Group, body: GroupNoticeBody, call: Call): void {
    const { userId, instanceId: onlyInstanceId } = call;
    call.pushes.push({ userId, item: this.notice(group, body, call), onlyInstanceId });
  }

  /** The same for the caller's other instances. */
  notifyOwnOthers(group: Group, body: GroupNoticeBody, call: Call): void {
    call.pushToOwnOthers(this.notice(group, body, call));
  }

  /** Members as tips and notices name them. */
  briefsOf(groupId: string, userIds: readonly string[]): Required<GroupMemberBrief>[] {
    return userIds.map((userId) => {
      const { nick, avatar } = this.profiles.senderOf(userId);
      const role = this.groups.memberOf(groupId, userId)?.role;
      return { UserId: userId, NickName: nick, ImageUrl: avatar, Role: roleNumberOf(role) };
    });
  }

  /** Whoever was muted before still is when he comes back. */
  private mutesOf(groupId: string, userIds: readonly string[]): GroupTipBody["MsgMemberInfo"] {
    const now = Math.floor(Date.now() / 1000);
    const mutes = userIds.map((userId) => ({
      User_Account: userId,
      ShutupTime: (this.groups.participantOf(groupId, userId)?.mutedUntil ?? 0) - now,
    }));
    const lasting = mutes.filter(({ ShutupTime }) => ShutupTime > 0);
    return lasting.length > 0 ? lasting : undefined;
  }

  private notice(group: Group, body: GroupNoticeBody, { userId }: Call): GroupNoticePush {
    const entry = { ...this.passingEntry(group), MsgBody: { Operator_Account: userId, ...body } };
    return { Event: PushEvent.GROUP_NOTICE, GroupTips: [entry] };
  }

  private withOperator(group: Group, body: GroupTipBody, { userId }: Call): GroupTipBody {
    const [operator] = this.briefsOf(group.groupId, [userId]);
    return { Operator_Account: userId, MsgOperatorMemberExtraInfo: operator, ...body };
  }

  private store(group: Group, body: GroupTipBody): GroupTipPush {
    const position = this.positions.next();
    const message: StoredMessage = {
      position,
      chat: group.chat,
      sender: SYSTEM_ACCOUNT,
      receiver: null,
      sequence: this.messages.newestOf(group.chat).sequence + 1,
      random: position % RANDOM_RANGE,
      clientTime: timeOf(position),
      clientSequence: 0,
      body: JSON.stringify(body),
      cloudData: "",
      quoteData: "",
      version: 0,
      countsAsUnread: 1,
      countsAsLast: 1,
      needsReceipt: 0,
      supportsExtension: 0,
      receiptAt: null,
      revokedPosition: null,
      revoker: null,
      revokeReason: null,
      priority: null,
      mentions: null,
      visibleTo: null,
    };
    this.messages.add(message);
    const entry = { ...this.entry(group, message), MsgBody: body };
    return { Event: PushEvent.GROUP_TIP, GroupTips: [entry] };
  }

  /** What is stored nowhere has a number of its own, or clients take it for something that they know. */
  private passingEntry(group: Group) {
    const position = this.positions.next();
    const number = { sequence: position, random: position % RANDOM_RANGE };
    return this.entry(group, { ...number, position, clientTime: timeOf(position) });
  }

  private entry(
    { groupId, type, name }: Group,
    {
      position,
      sequence,
      random,
      clientTime,
    }: Pick<StoredMessage, "position" | "sequence" | "random" | "clientTime">,
  ): Omit<GroupTipEntry, "MsgBody"> {
    return {
      ToGroupId: groupId,
      From_Account: SYSTEM_ACCOUNT,
      TinyId: this.profiles.senderOf(SYSTEM_ACCOUNT).tinyId,
      MsgSeq: sequence,
      MsgRandom: random,
      MsgClientTime: clientTime,
      MsgTimeStamp: timeOf(position),
      GroupInfo: { GroupId: groupId, GroupType: type, GroupName: name },
    };
  }
}

function roleNumberOf(role: GroupRole | undefined): number {
  if (role === GroupRole.GRP_MBR_ROLE_OWNER) return GroupTipRole.OWNER;
  return role === GroupRole.GRP_MBR_ROLE_ADMIN ? GroupTipRole.ADMIN : GroupTipRole.MEMBER;
}
