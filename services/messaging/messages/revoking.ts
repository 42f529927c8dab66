/*
 * Takes back messages that were already sent and tells everyone concerned. Both ways first find
 * the message as the caller sees it, then check the rights, mark it as revoked in the store and
 * push the notice. Between two people only the writer may do this and only for a short time, while
 * managers of a group are bound by neither rule. A message that is revoked already ends the work
 * without an error or a push. Live groups go their own way before any stored message is looked at.
 */
import {
  ErrorCode,
  GroupType,
  PushEvent,
  SYSTEM_ACCOUNT,
  type CommandRequest,
  type Flag,
  type RevokedGroupMessagePush,
} from "#messaging/protocol";
import type { Call } from "../call.ts";
import { command, type Topic } from "../commands.ts";
import type { Conversations } from "../conversations/conversations.ts";
import { demand, isManager } from "../groups/group-rights.ts";
import type { Group, Groups } from "../groups/groups.ts";
import type { LiveGroups } from "../groups/live-groups.ts";
import { firstPositionAt, timeOf, type Positions } from "../positions.ts";
import { Refusal } from "../../requests/refusal.ts";
import {
  isId,
  isListOf,
  isOptional,
  isRecordOf,
  isWholeNumber,
} from "../../requests/request-checks.ts";
import type { Profiles } from "../users/profiles.ts";
import type { Mentions } from "./mentions.ts";
import { flag } from "./message-content.ts";
import { revokedPush, revokerOf } from "./message-records.ts";
import type { PinnedMessages } from "./pinned-messages.ts";
import type { StoredMessage, StoredMessages } from "./stored-messages.ts";

/** So long can people take back what they have written. */
export const REVOKE_LIMIT_MINUTES = 2;

/**
 * Limits the list of one request. Each number can cause a push to every reader in the group.
 */
const MAX_REVOKED_MESSAGES = 30;

const isNamedMessage = isRecordOf({
  From_Account: isId,
  To_Account: isId,
  MsgSeq: isWholeNumber,
  MsgRandom: isWholeNumber,
  MsgTimeStamp: isWholeNumber,
});
type NamedMessage = CommandRequest<"openim.msgwithdraw">["MsgInfo"];

/** Takes messages back for everybody. */
export class MessageRevocation implements Topic {
  readonly commands = [
    command("openim.msgwithdraw", { MsgInfo: isNamedMessage }, ({ MsgInfo }, call) => {
      this.revokeOneToOne(MsgInfo, call);
      return {};
    }),

    command(
      "group_open_http_svc.group_msg_recall",
      {
        GroupId: isId,
        TopicId: isOptional(isId),
        MsgSeqList: isListOf(isRecordOf({ MsgSeq: isWholeNumber }), MAX_REVOKED_MESSAGES),
      },
      ({ GroupId, TopicId, MsgSeqList }, call) => {
        // A topic is handled like a group with its own id and takes the place of the group when it
        // is given. A refusal leaves the loop, so the numbers after it are not looked at.
        for (const { MsgSeq } of MsgSeqList) this.revokeInGroup(TopicId ?? GroupId, MsgSeq, call);
        return {};
      },
    ),
  ];

  constructor(
    private readonly services: {
      readonly positions: Positions;
      readonly profiles: Profiles;
      readonly groups: Groups;
      readonly conversations: Conversations;
      readonly messages: StoredMessages;
      readonly pinnedMessages: PinnedMessages;
      readonly mentions: Mentions;
      readonly liveGroups: LiveGroups;
    },
  ) {}

  private revokeOneToOne(named: NamedMessage, call: Call): void {
    const { conversations, messages } = this.services;
    const { To_Account: receiver, MsgTimeStamp: time } = named;
    // Checks merely what the request claims. The stored sender is compared further down.
    if (named.From_Account !== call.userId) throw new Refusal(ErrorCode.FOREIGN_ACCOUNT);

    const conversation = conversations.findWithPeer(call.userId, receiver);
    const message =
      conversation &&
      messages.findOneToOne(conversation.chat, {
        sequence: named.MsgSeq,
        random: named.MsgRandom,
        from: firstPositionAt(time),
        to: firstPositionAt(time + 1),
      });
    // Also catches a missing conversation or message, since `undefined` is never the caller's id.
    if (message?.sender !== call.userId) throw new Refusal(ErrorCode.MESSAGE_NOT_FOUND);
    // Stands before the time check, so that a request repeated after the limit, perhaps because
    // its answer was lost, still succeeds.
    if (message.revokedPosition !== null) return;
    if (this.isTooLate(message)) throw new Refusal(ErrorCode.REVOKE_TOO_LATE);

    // This is the state of the receiver, not of the caller, and the same notice goes to both.
    const isUnread = flag(messages.isUnread(message));
    // `revoke` answers a copy that names the revoker. The `message` from above still looks as if
    // it had not been revoked.
    const item = revokedPush(messages.revoke(message, call.userId), isUnread);
    // Whoever is away gets the number of unread messages anew, and the list with its last message.
    conversations.change(conversation!, {});
    // In a conversation with oneself both sides are the same, and the notice would otherwise go to
    // the caller twice.
    if (receiver !== call.userId) {
      conversations.change(conversations.withPeer(receiver, call.userId), {});
      call.push(receiver, item);
    }
    call.pushToOwnOthers(item);
  }

  private revokeInGroup(groupId: string, sequence: number, call: Call): void {
    const { groups, conversations, messages, pinnedMessages, mentions, liveGroups } = this.services;
    const { group, member } = groups.enter(groupId, call.userId);
    // Must come before the search below, because `liveGroups` does the whole work for this type of
    // group.
    if (group.type === GroupType.GRP_AVCHATROOM) {
      liveGroups.revoke(group, sequence, call);
      return;
    }
    const conversation = conversations.withGroup(call.userId, groupId);
    // Finds only what the caller can see. Even an owner gets "not found" for a message that was
    // meant for others, or that lies before the point up to which the owner cleared the
    // conversation.
    const [message] = messages.numbered(conversation, [sequence]).messages;
    if (!message || message.sender === SYSTEM_ACCOUNT) {
      throw new Refusal(ErrorCode.MESSAGE_NOT_FOUND);
    }
    if (message.revokedPosition !== null) return;
    // Managers skip both checks. For others the sender is compared first, so an old message of
    // somebody else is refused for the missing right and not for its age.
    if (!isManager(member)) {
      demand(message.sender === call.userId);
      if (this.isTooLate(message)) throw new Refusal(ErrorCode.GROUP_REVOKE_TOO_LATE);
    }

    const revoked = messages.revoke(message, call.userId);
    // The notices differ in nothing but `IsUnread`, so two are built once for the whole group.
    // Each reader's own state, 0 or 1, is the index of the right one.
    const items = [0, 1].map((isUnread) => this.revokedInGroup(group, revoked, isUnread as Flag));
    for (const { userId, isUnread } of messages.readersWithStateOf(message, groupId)) {
      // The caller is among the readers too, but the device that asked has its answer already.
      if (userId === call.userId) call.pushToOwnOthers(items[isUnread]);
      else call.push(userId, items[isUnread]);
      if (message.mentions) mentions.handleRevoked(userId, groupId, message);
    }
    pinnedMessages.handleRevoked(group, message, call);
  }

  private isTooLate({ position }: StoredMessage): boolean {
    // Exactly 120 seconds are still in time. A message sent at second 1000 can be taken back at
    // 1120 but no longer at 1121.
    return this.services.positions.now() - timeOf(position) > REVOKE_LIMIT_MINUTES * 60;
  }

  private revokedInGroup(
    { groupId, type }: Group,
    message: StoredMessage,
    IsUnread: Flag,
  ): RevokedGroupMessagePush {
    const { profiles } = this.services;
    // Needs the copy that `revoke` answers; the message as it was found has no revoker yet.
    const RevokerInfo = revokerOf(message)!;
    const revoker = profiles.senderOf(RevokerInfo.Revoker_Account);
    // `TinyId` belongs to the writer, whereas nick and avatar below are those of the revoker. The
    // two differ when a manager takes back the message of a member.
    const revoked = {
      GroupId: groupId,
      MsgSeq: message.sequence,
      Random: message.random,
      MsgClientTime: message.clientTime,
      TinyId: profiles.senderOf(message.sender).tinyId,
      RevokerInfo,
      IsUnread,
    };
    return {
      Event: PushEvent.GROUP_NOTICE,
      GroupTips: [
        {
          ToGroupId: groupId,
          GroupInfo: {
            GroupId: groupId,
            GroupType: type,
            From_AccountNick: revoker.nick,
            From_AccountHeadurl: revoker.avatar,
          },
          RevokerInfo,
          MsgBody: { GroupWithdrawInfoArray: [revoked] },
        },
      ],
    };
  }
}
