import { ConvModifyPushType, IS_TOPIC_MESSAGE, type PushItem } from "../../protocol/index.ts";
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

interface PushSubTypeRule {
  readonly event?: number;
  readonly key?: keyof PushRecord;
  readonly subType: InnerEventSubTypeName | ((item: PushRecord) => InnerEventSubTypeName[]);
}

/** The first rule whose event number and key both fit decides what an item is. */
const PUSH_SUB_TYPE_RULES: readonly PushSubTypeRule[] = [
  { event: 100, subType: SUB_TYPE.BUSINESS_COMMAND },
  { event: 24, subType: SUB_TYPE.ALL_RECEIVE_MESSAGE_OPTION },
  { event: 26, subType: SUB_TYPE.TOPIC_LATEST_MESSAGE },
  { key: "C2cMsgArray", subType: SUB_TYPE.C2C_REALTIME_MESSAGE },
  { key: "C2cMsgModNotifys", subType: SUB_TYPE.C2C_MESSAGE_MODIFIED },
  { key: "ProfileDataMod", subType: SUB_TYPE.PROFILE_MODIFIED },
  { key: "UserStatusList", subType: SUB_TYPE.USER_STATUS_UPDATE },
  { key: "FriendListMod", subType: SUB_TYPE.FRIEND_LIST_MODIFIED },
  { key: "GroupMsgArray", subType: SUB_TYPE.GROUP_REALTIME_MESSAGE },
  { key: "GroupMsgModNotifys", subType: SUB_TYPE.GROUP_MESSAGE_MODIFIED },
  { key: "C2cNotifyMsgArray", subType: parseOneToOneNotices },
  { key: "GroupTips", event: 4, subType: parseGroupTips },
  { key: "GroupTips", event: 5, subType: parseGroupNotices },
  { key: "GroupTips", event: 6, subType: parseGroupTips },
  { key: "GroupTips", event: 12, subType: parseGroupMentions },
  { key: "RecentContactMod", subType: parseConversationChanges },
  { key: "MsgReactionNotifyList", subType: SUB_TYPE.MESSAGE_REACTION_UPDATED },
  { key: "MsgReactionNotify", subType: SUB_TYPE.MESSAGE_REACTION_UPDATED_SYNC },
  { key: "C2cMsgInfo", subType: SUB_TYPE.C2C_MESSAGE_READ_RECEIPT },
  { key: "FollowChangeList", subType: SUB_TYPE.FOLLOW_LIST_UPDATED },
  { key: "MsgExtensionNotify", subType: SUB_TYPE.MESSAGE_EXTENSIONS_UPDATED },
  { key: "C2CReadAllMsg", subType: SUB_TYPE.ALL_MESSAGE_READ },
];

/**
 * What kinds of news a pushed item holds: one entry for each of its elements, so that an item with
 * three revoke notices is told three times, each time whole.
 */
export function getPushSubTypes(item: PushRecord): readonly InnerEventSubTypeName[] {
  for (let index = 0; index < PUSH_SUB_TYPE_RULES.length; index++) {
    const { event, key, subType } = PUSH_SUB_TYPE_RULES[index];
    const isEvent = event === undefined || item.Event === event;
    if (isEvent && (key === undefined || Object.hasOwn(item, key))) {
      return typeof subType === "function" ? subType(item) : [subType];
    }
  }
  return [];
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
