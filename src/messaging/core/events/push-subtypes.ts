import {
  ConvModifyPushType,
  IS_TOPIC_MESSAGE,
  PushEvent,
  type PushItem,
} from "../../protocol/index.ts";
import { InnerEventSubType, type InnerEventSubTypeName } from "./event-names.ts";

/**
 * A pushed item or something in it. The protocol names the fields, though our service sends no `FollowChangeList` yet;
 * what they hold is outside input.
 */
type PushRecord = { readonly [Name in FieldIn<PushItem> | "FollowChangeList"]?: unknown };

/** The fields of a record, and of all records in it. */
type FieldIn<Value> = Value extends readonly (infer Element)[]
  ? FieldIn<Element>
  : Value extends object
    ? { [Name in keyof Value]-?: Name | FieldIn<Value[Name]> }[keyof Value]
    : never;

const SUB_TYPE = InnerEventSubType;

/** `MsgBody.OpType` of the two group tips that tell of a pinned message. */
const PINNED_MESSAGE_OPERATIONS: readonly unknown[] = [16, 17];

type Rule = InnerEventSubTypeName | ((item: PushRecord) => readonly InnerEventSubTypeName[]);

type NumberedItem = Extract<PushItem, { Event: number }>;
type GroupItem = Extract<PushItem, { GroupTips: unknown }>;

/** The number alone tells what these are, whatever else they hold. */
const RULES_OF_EVENTS: Readonly<
  Record<Exclude<NumberedItem, GroupItem>["Event"] | typeof PushEvent.TOPIC_LATEST_MESSAGE, Rule>
> = {
  [PushEvent.BUSINESS]: SUB_TYPE.BUSINESS_COMMAND,
  [PushEvent.DO_NOT_DISTURB]: SUB_TYPE.ALL_RECEIVE_MESSAGE_OPTION,
  [PushEvent.TOPIC_LATEST_MESSAGE]: SUB_TYPE.TOPIC_LATEST_MESSAGE,
};

const RULES_OF_GROUP_EVENTS: Readonly<Record<GroupItem["Event"], Rule>> = {
  [PushEvent.GROUP_TIP]: parseGroupTips,
  [PushEvent.GROUP_NOTICE]: parseGroupNotices,
  [PushEvent.ONLINE_GROUP_TIP]: parseGroupTips,
  [PushEvent.MENTION]: parseGroupMentions,
};

/** These stand beside the field that names the kind. */
type FurtherField = "Event" | "GroupReadInfoArray" | "PeerReadTime" | "Peer_Account";
type ListName<Item> = Item extends unknown ? Exclude<keyof Item, FurtherField> : never;

/** The first of these fields that an item has tells what it is. A new kind of push needs its line here. */
const RULES_OF_FIELDS: Readonly<
  Record<ListName<GroupItem | Exclude<PushItem, NumberedItem>> | "FollowChangeList", Rule>
> = {
  C2cMsgArray: SUB_TYPE.C2C_REALTIME_MESSAGE,
  C2cMsgModNotifys: SUB_TYPE.C2C_MESSAGE_MODIFIED,
  ProfileDataMod: SUB_TYPE.PROFILE_MODIFIED,
  UserStatusList: SUB_TYPE.USER_STATUS_UPDATE,
  FriendListMod: SUB_TYPE.FRIEND_LIST_MODIFIED,
  GroupMsgArray: SUB_TYPE.GROUP_REALTIME_MESSAGE,
  GroupMsgModNotifys: SUB_TYPE.GROUP_MESSAGE_MODIFIED,
  C2cNotifyMsgArray: parseOneToOneNotices,
  GroupTips: (item) => apply(RULES_OF_GROUP_EVENTS[item.Event as GroupItem["Event"]], item),
  RecentContactMod: parseConversationChanges,
  MsgReactionNotifyList: SUB_TYPE.MESSAGE_REACTION_UPDATED,
  MsgReactionNotify: SUB_TYPE.MESSAGE_REACTION_UPDATED_SYNC,
  C2cMsgInfo: SUB_TYPE.C2C_MESSAGE_READ_RECEIPT,
  FollowChangeList: SUB_TYPE.FOLLOW_LIST_UPDATED,
  MsgExtensionNotify: SUB_TYPE.MESSAGE_EXTENSIONS_UPDATED,
  C2CReadAllMsg: SUB_TYPE.ALL_MESSAGE_READ,
};
const FIELDS = Object.keys(RULES_OF_FIELDS) as (keyof typeof RULES_OF_FIELDS)[];

/**
 * What kinds of news a pushed item holds: one entry for each of its elements, so that an item with
 * three revoke notices is told three times, each time whole. Empty for what this client doesn't know.
 */
export function getPushSubTypes(item: PushRecord): readonly InnerEventSubTypeName[] {
  const rule = RULES_OF_EVENTS[item.Event as keyof typeof RULES_OF_EVENTS];
  if (rule) return apply(rule, item);

  const field = FIELDS.find((name) => Object.hasOwn(item, name));
  return apply(field && RULES_OF_FIELDS[field], item);
}

function apply(rule: Rule | undefined, item: PushRecord): readonly InnerEventSubTypeName[] {
  if (!rule) return [];
  return typeof rule === "function" ? rule(item) : [rule];
}

function parseOneToOneNotices(item: PushRecord): InnerEventSubTypeName[] {
  return readRecords(item.C2cNotifyMsgArray).flatMap((notice) => {
    const subTypes: InnerEventSubTypeName[] = [];
    if (notice.WithdrawC2cMsgNotify) subTypes.push(SUB_TYPE.C2C_REVOKED_MESSAGE);
    if (notice.C2cReadedReceipt) subTypes.push(SUB_TYPE.C2C_MESSAGE_PEER_READ);
    if (notice.ReadC2cMsgNotify) subTypes.push(SUB_TYPE.C2C_MESSAGE_READ_SYNC);
    if (notice.MuteNotificationsSync) subTypes.push(SUB_TYPE.C2C_REMIND_TYPE_SYNC);
    return subTypes;
  });
}

function parseGroupTips(item: PushRecord): InnerEventSubTypeName[] {
  return readRecords(item.GroupTips).map((tip) => {
    if (isTopic(tip)) return SUB_TYPE.TOPIC_TIPS_NOTIFICATION;
    return PINNED_MESSAGE_OPERATIONS.includes(readRecord(tip.MsgBody).OpType)
      ? SUB_TYPE.GROUP_MESSAGE_PINNED
      : SUB_TYPE.GROUP_TIPS_NOTIFICATION;
  });
}

function parseGroupNotices(item: PushRecord): InnerEventSubTypeName[] {
  return readRecords(item.GroupTips).map((notice) => {
    const body = readRecord(notice.MsgBody);
    if (Array.isArray(body.GroupWithdrawInfoArray)) return SUB_TYPE.GROUP_MESSAGE_REVOKED;
    if (Array.isArray(body.GroupMsgReceiptList)) return SUB_TYPE.GROUP_MESSAGE_READ_RECEIPT;
    if (Array.isArray(body.GroupReadInfoArray)) {
      return readRecord(body.GroupReadInfoArray[0]).TopicId
        ? SUB_TYPE.TOPIC_MESSAGE_READ_SYNC
        : SUB_TYPE.GROUP_MESSAGE_READ_SYNC;
    }
    return isTopic(notice)
      ? SUB_TYPE.TOPIC_SYSTEM_NOTIFICATION
      : SUB_TYPE.GROUP_SYSTEM_NOTIFICATION;
  });
}

function parseGroupMentions(item: PushRecord): InnerEventSubTypeName[] {
  return readRecords(item.GroupTips).map((tip) =>
    readRecord(tip.GroupAtTips).TopicId ? SUB_TYPE.TOPIC_AT_TIPS : SUB_TYPE.GROUP_AT_TIPS,
  );
}

function parseConversationChanges(item: PushRecord): InnerEventSubTypeName[] {
  return readRecords(item.RecentContactMod).map((change) => {
    switch (change.PushType) {
      case ConvModifyPushType.CONV_MARK_UPDATED:
        return SUB_TYPE.CONVERSATION_MARK_UPDATED;
      case ConvModifyPushType.CONV_GROUP_ADDED:
        return SUB_TYPE.CONVERSATION_GROUP_ADD;
      case ConvModifyPushType.CONV_GROUP_DELETED:
        return SUB_TYPE.CONVERSATION_GROUP_DELETED;
      case ConvModifyPushType.CONV_GROUP_UPDATED:
        return SUB_TYPE.CONVERSATION_GROUP_UPDATED;
      default:
        return SUB_TYPE.CONV_MODIFIED;
    }
  });
}

function isTopic(tip: PushRecord): boolean {
  return readRecord(tip.GroupInfo).MillionGroupFlag === IS_TOPIC_MESSAGE;
}

/** Anything that is no record reads as an empty one: the service's lists are outside input. */
function readRecord(value: unknown): PushRecord {
  return typeof value === "object" && value !== null ? (value as PushRecord) : {};
}

function readRecords(value: unknown): PushRecord[] {
  return Array.isArray(value) ? value.map(readRecord) : [];
}
