/*
 * Answers the command that sends a message to a group or one of its topics. A request first passes
 * the search for an earlier copy, then entry to the group, then the check for muting. After that
 * it takes one of three ways: a live group hands it to the live groups, an online-only message is
 * pushed without being stored, and any other is stored, pushed and followed by pushes for those
 * mentioned. Both pushing ways share the same choice of receivers, so a message and its mentions
 * reach the same circle.
 */
import {
  ConversationKind,
  ErrorCode,
  GroupType,
  MAX_CHOSEN_RECEIVERS,
  MessagePriority,
  MentionType,
  type CommandRequest,
  type GroupMessageRecord,
  type Mention,
  type MessagePriorityName,
  type NewGroupMessagePush,
  type SendMessageAnswer,
} from "#messaging/protocol";
import type { Call } from "../call.ts";
import { command, type Topic } from "../commands.ts";
import { isMuted } from "../groups/group-rights.ts";
import type { Group, GroupMember, Groups } from "../groups/groups.ts";
import type { LiveGroups } from "../groups/live-groups.ts";
import type { Profiles } from "../users/profiles.ts";
import { timeOf, type Positions } from "../positions.ts";
import {
  type Check,
  isFlag,
  isId,
  isListOf,
  isOneOf,
  isOptional,
  isRecordOf,
  isWholeNumber,
} from "../../requests/request-checks.ts";
import { Refusal } from "../../requests/refusal.ts";
import type { Invitations } from "./invitations.ts";
import type { Mentions } from "./mentions.ts";
import { groupRecord, type GroupSender } from "./message-records.ts";
import { flag, SEND_CHECKS, sentContent } from "./message-content.ts";
import type { Quotes } from "./quotes.ts";
import type { RepeatedMessages } from "./repeated-messages.ts";
import type { StoredMessage, StoredMessages } from "./stored-messages.ts";

/**
 * A mention of all needs no account, while a mention with flag 0 is refused unless it names one.
 * tellMentioned relies on this when it reads GroupAt_Account.
 */
const isMention: Check<Mention> = (value): value is Mention =>
  isRecordOf({ GroupAtAllFlag: isOneOf(1) })(value) ||
  isRecordOf({ GroupAtAllFlag: isOneOf(0), GroupAt_Account: isId })(value);

/**
 * The keys also shape SendRequest below: a field that is missing here can't be read by the methods
 * that take the request.
 */
export const GROUP_SEND_FIELDS = {
  ...SEND_CHECKS,
  GroupId: isId,
  TopicId: isOptional(isId),
  Random: isWholeNumber,
  ClientSeq: isWholeNumber,
  MsgPriority: isOptional(isOneOf<MessagePriorityName>("High", "Normal", "Low", "Lowest")),
  GroupAtInfo: isOptional(isListOf(isMention)),
  OnlineOnlyFlag: isOptional(isFlag),
  NeedReadReceipt: isOptional(isFlag),
  To_Account: isOptional(isListOf(isId, MAX_CHOSEN_RECEIVERS)),
};

type SendRequest = Pick<
  CommandRequest<"group_open_http_svc.send_group_msg">,
  keyof typeof GROUP_SEND_FIELDS
>;

/** Sends messages to the members of a group. */
export class GroupMessages implements Topic {
  readonly commands = [
    command("group_open_http_svc.send_group_msg", GROUP_SEND_FIELDS, (request, call) =>
      this.send(request, call),
    ),
  ];

  constructor(
    private readonly services: {
      readonly positions: Positions;
      readonly profiles: Profiles;
      readonly groups: Groups;
      readonly messages: StoredMessages;
      readonly mentions: Mentions;
      readonly liveGroups: LiveGroups;
      readonly invitations: Invitations;
      readonly repeated: RepeatedMessages;
      readonly quotes: Quotes;
    },
  ) {}

  send(request: SendRequest, call: Call): SendMessageAnswer {
    const { groups, messages, invitations } = this.services;
    // A topic is treated as a group of its own: with GroupId "G" and TopicId "T", everything below
    // looks up, enters and writes to "T".
    const groupId = request.TopicId ?? request.GroupId;
    // Stands before entry and the check for muting, so a repeated request gets the time and number
    // of its first copy even if the sender has been muted since. Nothing is stored or delivered a
    // second time.
    const earlier = this.findEarlier(groupId, request, call);
    if (earlier) return { MsgTime: timeOf(earlier.position), MsgSeq: earlier.sequence };

    const { group, member } = groups.enter(groupId, call.userId);
    const identity = { chat: group.chat, sender: call.userId, random: request.Random };
    // The search for an awaited call signal runs for muted senders alone. It needs the random
    // number to leave an earlier copy of this same message out of what was said before.
    const mayWrite = !isMuted(group, member) || invitations.isAwaited(request.MsgBody, identity);
    if (!mayWrite) throw new Refusal(ErrorCode.SENDER_MUTED);
    // Comes after the check for muting, which therefore holds in live groups too, and before the
    // newest stored number is read, which live messages don't use.
    if (group.type === GroupType.GRP_AVCHATROOM) return this.sayLive(request, group, member);

    const newest = messages.newestOf(group.chat).sequence;
    if (request.OnlineOnlyFlag === 1) {
      // It takes no number: clients measure later gaps by that of the newest stored message.
      const message = this.newMessage(request, call.userId, group.chat, newest);
      const record = groupRecord(message, this.senderOf(member), group, call.userId);
      // Returns before messages.add and tellMentioned: the message isn't stored, and its mentions
      // get no pushes of their own. With 41 as the newest stored number, this record carries 41
      // and the next stored message 42.
      return this.deliver({ ...record, OnlineOnlyFlag: 1 }, request, call);
    }

    // Nothing is awaited between reading the newest number and adding the message, so no other
    // request of this process can take the same number in between.
    const message = this.newMessage(request, call.userId, group.chat, newest + 1);
    // Storing comes first: if it throws, nobody has been pushed a message that the history doesn't
    // hold.
    messages.add(message);
    const record = groupRecord(message, this.senderOf(member), group, call.userId);
    const answer = this.deliver(record, request, call);
    this.tellMentioned(message, group, request, call);
    return answer;
  }

  /**
   * Looks the group up without entering it. For an unknown group it finds nothing and leaves the
   * verdict to groups.enter in send.
   */
  private findEarlier(
    target: string,
    { MsgClientTime: clientTime, Random: random }: SendRequest,
    call: Call,
  ): StoredMessage | undefined {
    const chat = this.services.groups.find(target)?.chat;
    if (chat === undefined) return undefined;

    const kind = ConversationKind.GROUP;
    return this.services.repeated.find({ kind, target, chat, clientTime, random }, call);
  }

  /** Whoever is there fetches it; it is kept nowhere. */
  private sayLive(request: SendRequest, group: Group, member: GroupMember): SendMessageAnswer {
    // What was said there before isn't known any more.
    const attached = request.CloudCustomData ?? "";
    // The number 0 is a placeholder in the record; the answer carries the one that liveGroups.say
    // returns. Passing the attached data, even as an empty string, keeps the default of newMessage
    // from running, and with it the check of quotes.
    const message = this.newMessage(request, member.userId, group.chat, 0, attached);
    const record = groupRecord(message, this.senderOf(member), group, member.userId);
    return { MsgTime: record.MsgTimeStamp, MsgSeq: this.services.liveGroups.say(group, record) };
  }

  /**
   * The default for cloudData is worked out when the argument is undefined, and before the body
   * runs. A quote that the check refuses by throwing therefore uses up no position.
   */
  private newMessage(
    request: SendRequest,
    sender: string,
    chat: number,
    sequence: number,
    cloudData = this.services.quotes.check(request.CloudCustomData ?? "", sender, chat),
  ): StoredMessage {
    // Empty lists are stored as null, like missing ones: an empty To_Account hides the message
    // from nobody, as in receiversOf. The content is spread last, so its fields would win over any
    // of the same name above.
    return {
      position: this.services.positions.next(),
      chat,
      sender,
      receiver: null,
      sequence,
      random: request.Random,
      clientSequence: request.ClientSeq,
      needsReceipt: flag(request.NeedReadReceipt === 1),
      priority: MessagePriority[request.MsgPriority ?? "Normal"],
      mentions: request.GroupAtInfo?.length ? JSON.stringify(request.GroupAtInfo) : null,
      visibleTo: request.To_Account?.length ? JSON.stringify(request.To_Account) : null,
      cloudData,
      ...sentContent(request),
    };
  }

  private senderOf({ userId, nameCard }: GroupMember): GroupSender {
    return { ...this.services.profiles.senderOf(userId), nameCard };
  }

  private deliver(record: GroupMessageRecord, request: SendRequest, call: Call): SendMessageAnswer {
    const item: NewGroupMessagePush = { GroupMsgArray: [record] };
    // The sender is not among these receivers, which is why the call below addresses his own side
    // separately.
    for (const userId of this.receiversOf(record.ToGroupId, request, call)) call.push(userId, item);
    call.pushToOwnOthers(item);
    return { MsgTime: record.MsgTimeStamp, MsgSeq: record.MsgSeq };
  }

  /**
   * With members a, b and c and the sender a, no chosen list or an empty one gives b and c, and
   * the list [b] gives b. A chosen user whom the group doesn't count among its receivers is
   * ignored.
   */
  private receiversOf(groupId: string, { To_Account: chosen }: SendRequest, call: Call): string[] {
    return this.services.groups
      .receiversOf(groupId)
      .filter((userId) => userId !== call.userId && (!chosen?.length || chosen.includes(userId)));
  }

  /** In pushes of their own: together with the message the mention would be lost. */
  private tellMentioned(
    message: StoredMessage,
    group: Group,
    request: SendRequest,
    call: Call,
  ): void {
    const { GroupAtInfo: mentions = [] } = request;
    if (mentions.length === 0) return;

    const isForAll = mentions.some(({ GroupAtAllFlag }) => GroupAtAllFlag === 1);
    // A mention of all puts false into the set, which equals no user ID and so marks nobody by
    // name.
    const named = new Set(
      mentions.map((mention) => mention.GroupAtAllFlag === 0 && mention.GroupAt_Account),
    );
    // Goes through the receivers of the message, so a person who is mentioned but left out by
    // To_Account hears nothing. If b is named along with all, b gets both types and the others get
    // CONV_AT_ALL.
    for (const userId of this.receiversOf(group.groupId, request, call)) {
      const types: MentionType[] = [];
      if (named.has(userId)) types.push(MentionType.CONV_AT_ME);
      if (isForAll) types.push(MentionType.CONV_AT_ALL);
      if (types.length > 0) {
        call.push(userId, this.services.mentions.add(userId, group.groupId, message, types));
      }
    }
  }
}
