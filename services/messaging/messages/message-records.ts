/*
 * Turns stored messages into the records and pushes that clients receive. One-to-one and group
 * records add their own fields to those of `sharedFields`, which also derives the send control and
 * the revoker from the stored row. A group record first passes through `asSeenBy`, as its content
 * can depend on the reader; `oneToOneRecord` doesn't do so itself and takes the message as it is
 * given.
 */
import {
  PlaceMark,
  PushEvent,
  REVOKED_FLAG,
  SYSTEM_ACCOUNT,
  type C2cMessageRecord,
  type Flag,
  type GroupMessageRecord,
  type GroupTipBody,
  type Mention,
  type MessageElement,
  type RevokedC2cMessagePush,
  type Revoker,
  type SendControl,
} from "#messaging/protocol";
import type { Group } from "../groups/groups.ts";
import type { UserBrief } from "../users/profiles.ts";
import { orderOf, timeOf } from "../positions.ts";
import type { StoredMessage } from "./stored-messages.ts";

/** A one-to-one message as it travels. */
export function oneToOneRecord(
  message: StoredMessage,
  sender: UserBrief,
  elements = JSON.parse(message.body) as MessageElement[],
): C2cMessageRecord {
  // Optional marks are set to `undefined` instead of being left out, and JSON drops them on the
  // way.
  return {
    // Named here for `syncRecord`: adding a field to a copy takes far longer than changing one.
    IsSyncMsg: undefined,
    To_Account: message.receiver!,
    From_AccountNick: sender.nick,
    From_AccountHeadurl: sender.avatar,
    MsgBody: elements,
    IsNeedReadReceipt: message.needsReceipt,
    IsPeerRead: message.receiptAt === null ? 0 : 1,
    MsgFlagBits: message.revokedPosition === null ? undefined : REVOKED_FLAG,
    MsgOrder: orderOf(message.position),
    ...sharedFields(message, sender),
  };
}

/** The copy for the sender's other instances. */
export function syncRecord(record: C2cMessageRecord): C2cMessageRecord {
  // Sender and receiver change places, so in the copy From_Account names the other side of the
  // chat. The copy is shallow: it shares MsgBody with the original, so neither may be changed in
  // place.
  const { From_Account: sender, To_Account: receiver } = record;
  return { ...record, IsSyncMsg: 1, From_Account: receiver, To_Account: sender };
}

export interface GroupSender extends UserBrief {
  readonly nameCard: string;
}

/** A group message as it travels to a reader. */
export function groupRecord(
  stored: StoredMessage,
  sender: GroupSender,
  group: Group,
  readerId: string,
): GroupMessageRecord {
  // Everything below must read `message` and not `stored`, else a reader could get the content of
  // a message that was revoked.
  const message = asSeenBy(readerId, stored);
  const isTip = message.sender === SYSTEM_ACCOUNT;
  return {
    ToGroupId: group.groupId,
    ClientSeq: message.clientSequence ?? 0,
    MsgPriority: message.priority ?? undefined,
    MsgBody: JSON.parse(message.body) as GroupTipBody | MessageElement[],
    GroupInfo: {
      GroupId: group.groupId,
      GroupType: group.type,
      GroupName: group.name,
      From_AccountNick: sender.nick,
      From_AccountHeadurl: sender.avatar,
      MsgFrom_AccountExtraInfo: { NameCard: sender.nameCard },
    },
    GroupAtInfo: message.mentions ? (JSON.parse(message.mentions) as Mention[]) : undefined,
    NeedReadReceipt: message.needsReceipt,
    IsPlaceMsg: message.revokedPosition === null ? undefined : PlaceMark.REVOKED,
    Event: isTip ? PushEvent.GROUP_TIP : undefined,
    ...sharedFields(message, sender),
  };
}

/** Of a revoked message only its sender still sees the content, and what is attached to it, such as quoted words. */
export function asSeenBy<Message extends StoredMessage>(
  readerId: string,
  message: Message,
): Message {
  // Returns the stored object itself when nothing has to be hidden, so callers must not modify the
  // result.
  if (message.revokedPosition === null || message.sender === readerId) return message;

  const elements = JSON.parse(message.body) as MessageElement[];
  // The number and types of the elements remain: a text and an image become two elements of the
  // same types with empty content.
  const emptied = elements.map(({ MsgType }) => ({ MsgType, MsgContent: {} }));
  return { ...message, body: JSON.stringify(emptied), cloudData: "", quoteData: "" };
}

/** Those who come back get the number of unread messages with it, those who are connected whether it was unread. */
export function revokedPush(message: StoredMessage, IsUnread?: Flag): RevokedC2cMessagePush {
  // The sequence, random and time are what lets a client find the message it already has. The
  // revoker is asserted to exist, so this may only be called with a message that has been revoked.
  const revoked = {
    From_Account: message.sender,
    To_Account: message.receiver!,
    MsgSeq: message.sequence,
    MsgRand: message.random,
    MsgTimeStamp: timeOf(message.position),
    RevokerInfo: revokerOf(message)!,
    IsUnread,
  };
  return {
    C2cNotifyMsgArray: [{ WithdrawC2cMsgNotify: { C2cWithdrawInfoArray: [revoked] } }],
  };
}

export function revokerOf({
  revokedPosition,
  revoker,
  revokeReason,
}: StoredMessage): Revoker | undefined {
  // The position of the revocation alone decides whether a message counts as revoked; a missing
  // revoker or reason just becomes an empty text.
  if (revokedPosition === null) return undefined;
  return { Revoker_Account: revoker ?? "", Reason: revokeReason ?? "" };
}

function sharedFields(message: StoredMessage, sender: UserBrief) {
  // MsgTimeStamp is derived from the position, whereas MsgClientTime is what the sender's client
  // claimed. Empty quote data is left out, but empty cloud data is sent as "".
  return {
    From_Account: message.sender,
    TinyId: sender.tinyId,
    MsgSeq: message.sequence,
    MsgRandom: message.random,
    MsgClientTime: message.clientTime,
    MsgTimeStamp: timeOf(message.position),
    CloudCustomData: message.cloudData,
    InnerSdkCustomData: message.quoteData || undefined,
    SupportMessageExtension: message.supportsExtension,
    SendMsgControl: sendControlOf(message),
    MsgVersion: message.version,
    RevokerInfo: revokerOf(message),
  };
}

/**
 * Translates the stored flags back into the sender's options, with the sense reversed: unread 0
 * and last 1 give `{ NoUnread: 1 }`. An ordinary message, with both at 1, carries no control at
 * all.
 */
function sendControlOf({ countsAsUnread, countsAsLast }: StoredMessage): SendControl | undefined {
  if (countsAsUnread && countsAsLast) return undefined;
  return {
    ...(countsAsUnread ? {} : { NoUnread: 1 }),
    ...(countsAsLast ? {} : { NoLastMsg: 1 }),
  };
}
