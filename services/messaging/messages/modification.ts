/*
 * Changes the body or the attached data of messages that were already sent. Each of the two
 * commands first checks what the caller may do in that kind of chat and looks up the stored
 * message, then both hand it to `modify`, which decides by who wrote it what may change, and
 * stores the result. What comes back is split into the answer for the caller and the news that is
 * pushed to those who have the message. A request names the version it started from, and the
 * stored version is one higher afterwards.
 */
import { isRecord, parseRecord, type JsonRecord } from "#common";
import {
  EDITABLE_TYPES,
  ErrorCode,
  GroupType,
  type CommandRequest,
  type MessageElement,
  type ModifiedC2cMessagePush,
  type ModifiedGroupMessagePush,
  type ModifyMessageAnswer,
} from "#messaging/protocol";
import { isEqual } from "es-toolkit";
import type { Call } from "../call.ts";
import { command, type Topic } from "../commands.ts";
import type { Conversations } from "../conversations/conversations.ts";
import { refuseMuted } from "../groups/group-rights.ts";
import type { Groups } from "../groups/groups.ts";
import type { TalkPermissions } from "../friends/talk-permissions.ts";
import { firstPositionAt, timeOf } from "../positions.ts";
import { Refusal } from "../../requests/refusal.ts";
import { isId, isOptional, isWholeNumber } from "../../requests/request-checks.ts";
import { bodyText, isAttachedData, isMessageBody } from "./message-content.ts";
import { stepOfCallIn, type Invitations } from "./invitations.ts";
import type { Quotes } from "./quotes.ts";
import type { StoredMessage, StoredMessages } from "./stored-messages.ts";

/**
 * `MsgVersion` is the version the client knows, not the one it wants. A body or attached data left
 * out means that the stored one stays.
 */
const CHANGE_CHECKS = {
  MsgVersion: isWholeNumber,
  MsgSeq: isWholeNumber,
  MsgBody: isOptional(isMessageBody),
  CloudCustomData: isOptional(isAttachedData),
};

const ONE_TO_ONE_FIELDS = {
  ...CHANGE_CHECKS,
  From_Account: isId,
  To_Account: isId,
  MsgRandom: isWholeNumber,
  MsgTime: isWholeNumber,
};
/**
 * Limited to the fields that are checked above, so that the handler can't read one that nobody has
 * checked.
 */
type OneToOneRequest = Pick<
  CommandRequest<"openim.modify_c2c_msg">,
  keyof typeof ONE_TO_ONE_FIELDS
>;

const GROUP_FIELDS = { ...CHANGE_CHECKS, GroupId: isId, TopicId: isOptional(isId) };
type GroupRequest = Pick<CommandRequest<"openim.modify_group_msg">, keyof typeof GROUP_FIELDS>;

/** Changes messages that were sent. */
export class MessageModification implements Topic {
  readonly commands = [
    command(
      "openim.modify_c2c_msg",
      ONE_TO_ONE_FIELDS,
      (request, call) => this.modifyOneToOne(request, call),
      { accountsNameMessage: true },
    ),
    command("openim.modify_group_msg", GROUP_FIELDS, (request, call) =>
      this.modifyInGroup(request, call),
    ),
  ];

  constructor(
    private readonly permissions: TalkPermissions,
    private readonly groups: Groups,
    private readonly conversations: Conversations,
    private readonly messages: StoredMessages,
    private readonly quotes: Quotes,
    private readonly invitations: Invitations,
  ) {}

  private modifyOneToOne(request: OneToOneRequest, call: Call): ModifyMessageAnswer {
    const { From_Account: sender, To_Account: receiver, MsgTime: time } = request;
    // `From_Account` is the sender of the message, not of the request: the caller may be either of
    // the two, since a receiver can add replies.
    if (sender !== call.userId && receiver !== call.userId) {
      throw new Refusal(ErrorCode.FOREIGN_ACCOUNT);
    }
    this.permissions.checkMessage(call.userId, sender === call.userId ? receiver : sender);

    const conversation = this.conversations.findWithPeer(sender, receiver);
    // Sequence and random number are looked up within the second in which the message was sent:
    // for a `MsgTime` of 1000, between the first position of second 1000 and that of 1001.
    const message =
      conversation &&
      this.messages.findOneToOne(conversation.chat, {
        sequence: request.MsgSeq,
        random: request.MsgRandom,
        from: firstPositionAt(time),
        to: firstPositionAt(time + 1),
      });
    // Refuses a missing message, so the `!` below hold only after this call.
    const { answer, news } = this.modify(message, request, call.userId);

    const item: ModifiedC2cMessagePush = {
      C2cMsgModNotifys: [{ ...news, To_Account: message!.receiver! }],
    };
    // The set keeps a message to oneself from being pushed twice.
    for (const userId of new Set([sender, receiver])) call.push(userId, item);
    return answer;
  }

  private modifyInGroup(request: GroupRequest, call: Call): ModifyMessageAnswer {
    // A topic takes precedence over the group that it is named with.
    const { group, member } = this.groups.enter(request.TopicId ?? request.GroupId, call.userId);
    refuseMuted(group, member);
    if (group.type === GroupType.GRP_AVCHATROOM) {
      throw new Refusal(ErrorCode.MODIFICATION_IN_LIVE_GROUP);
    }

    const conversation = this.conversations.withGroup(call.userId, group.groupId);
    // Undefined when the group has no such message for this user, which `modify` refuses.
    const [message] = this.messages.numbered(conversation, [request.MsgSeq]).messages;
    const { answer, news } = this.modify(message, request, call.userId);
    const item: ModifiedGroupMessagePush = {
      GroupMsgModNotifys: [{ ...news, GroupId: group.groupId }],
    };
    for (const userId of this.messages.readersOf(message!, group.groupId)) call.push(userId, item);
    return answer;
  }

  /** Everybody in a chat may count a reply in what it answers. All else belongs to the sender. */
  private modify(
    message: StoredMessage | undefined,
    request: OneToOneRequest | GroupRequest,
    userId: string,
  ) {
    if (!message || message.revokedPosition !== null) {
      throw new Refusal(ErrorCode.MESSAGE_NOT_FOUND);
    }

    const storedBody = JSON.parse(message.body) as MessageElement[];
    const { MsgBody = storedBody } = request;
    const isOwn = message.sender === userId;
    const { CloudCustomData = message.cloudData, MsgVersion: knownVersion } = request;
    // The sender may replace the attached data, once the quote in it is checked. From others only
    // the replies are taken over.
    const attached = isOwn
      ? this.quotes.check(CloudCustomData, userId, message.chat)
      : withReplies(message.cloudData, CloudCustomData);
    const isSameBody = isEqual(MsgBody, storedBody);
    // The answer to the first time was lost.
    const isRepeated =
      isOwn && message.version === knownVersion + 1 && message.cloudData === attached && isSameBody;
    // With version 3 stored, a request that knows 3 leads to 4. If the sender repeats it, knowing
    // 3 while 4 is stored, it passes when body and attached data equal what is stored, and is
    // answered with 4 again. Any other difference means that somebody else's change came first.
    if (message.version !== knownVersion && !isRepeated) {
      throw new Refusal(ErrorCode.MODIFICATION_CONFLICT);
    }
    // A sender may change the body as long as it stays at the same step of a call and is not a
    // made-up invitation. Others must send the content unchanged.
    const isAllowed = isOwn
      ? isSameBody ||
        (stepOfCallIn(MsgBody) === stepOfCallIn(storedBody) &&
          !this.invitations.isMadeUp(MsgBody, message))
      : isSameContent(MsgBody, storedBody);
    if (!isAllowed) throw new Refusal(ErrorCode.NOT_ALLOWED);

    const answer: ModifyMessageAnswer = {
      MsgBody: isOwn ? MsgBody : storedBody,
      MsgVersion: knownVersion + 1,
      CloudCustomData: attached,
    };
    this.messages.modify(
      message,
      bodyText(answer.MsgBody),
      answer.CloudCustomData,
      answer.MsgVersion,
    );
    // The identity comes from the stored message, for receivers have to find their own copy by it.
    const news = {
      ...answer,
      From_Account: message.sender,
      MsgSeq: message.sequence,
      MsgRandom: message.random,
      MsgTimeStamp: timeOf(message.position),
      MsgClientTime: message.clientTime,
    };
    return { answer, news };
  }
}

/** Clients send all that is attached. What the message quotes says what its words mean: that stays the sender's. */
function withReplies(attached: string, sent: string | undefined): string {
  // Nothing attached counts as an empty record. Data that can't be parsed gives undefined, and is
  // then left as it is.
  const data: JsonRecord | undefined = attached ? parseRecord(attached) : {};
  const replies = parseRecord(sent)?.messageReplies;
  // With `{"a":1}` stored and `{"a":2,"messageReplies":{}}` sent, the result is
  // `{"a":1,"messageReplies":{}}`.
  return data && isRecord(replies)
    ? JSON.stringify({ ...data, messageReplies: replies })
    : attached;
}

/** Whoever attaches data sends the content along as the own client has read it: without fields that were missing. */
function isSameContent(sent: readonly MessageElement[], stored: readonly MessageElement[]) {
  // Each element becomes its type followed by its sorted fields, so neither the order of fields
  // nor empty ones make a difference. For types that can't be edited the type alone is compared.
  const describe = ({ MsgType, MsgContent }: MessageElement) => [
    MsgType,
    ...(EDITABLE_TYPES.includes(MsgType) ? Object.entries(MsgContent ?? {}) : [])
      .filter(([, value]) => value !== "")
      .map(([field, value]) => `${field}: ${value}`)
      .toSorted(),
  ];
  // The number and order of the elements still have to match.
  return isEqual(sent.map(describe), stored.map(describe));
}
