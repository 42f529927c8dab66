/*
 * Maps a received group message record to the options from which a message is created. Numbers,
 * control data, quotes and the body go through shared parsers, while the target, the priority and
 * the mentions are worked out here.
 */
import { readNumber } from "#common";

import { TYPES } from "../../core/constants/public-types.ts";
import {
  type GroupMessageGroupInfo,
  type GroupMessageRecord,
  IS_TOPIC_MESSAGE,
  type Mention,
  MessagePriority,
  type MessagePriorityName,
} from "../../protocol/index.ts";
import type { MessageOptions } from "../chat-message.ts";
import { parseServerPushMessageElement } from "./elements.ts";
import { parseControlInfo, parseQuoteInfo, parseRevokerInfo } from "./message-fields.ts";
import { readSharedText } from "./wire-values.ts";

/**
 * Turns the table of names and numbers round. The key type admits undefined, so a record without a
 * priority can be looked up too and ends as "Normal", as does an unknown number.
 */
const PRIORITY_BY_NUMBER = new Map<number | undefined, MessagePriorityName>(
  Object.entries(MessagePriority).map(([name, number]) => [number, name as MessagePriorityName]),
);

/** What a received group message is made from; the message factory takes it as it is. */
export function parseServerGroupMessage(message: GroupMessageRecord): MessageOptions {
  // The target is the topic ID when there is one. An empty topic ID is falsy, so the group ID
  // takes its place.
  return {
    conversationType: TYPES.CONV_GROUP,
    flow: "in",
    from: readSharedText(message.From_Account),
    to: readSharedText(getTopicId(message.GroupInfo) || message.ToGroupId),
    groupProfile: message.GroupInfo,
    tinyID: readSharedText(message.TinyId),
    time: readNumber(message.MsgTimeStamp),
    clientTime: readNumber(message.MsgClientTime),
    sequence: readNumber(message.MsgSeq),
    clientSequence: readNumber(message.ClientSeq),
    random: readNumber(message.MsgRandom),
    priority: PRIORITY_BY_NUMBER.get(message.MsgPriority) ?? "Normal",
    cloudCustomData: message.CloudCustomData,
    needReadReceipt: message.NeedReadReceipt,
    onlineOnlyFlag: message.OnlineOnlyFlag === 1,
    messageControlInfo: parseControlInfo(message.SendMsgControl),
    isSupportExtension: message.SupportMessageExtension,
    checkResult: message.MsgCheckResult,
    messageVersion: readNumber(message.MsgVersion),
    isPlaceMessage: message.IsPlaceMsg,
    revokerInfo: parseRevokerInfo(message.RevokerInfo),
    atUserList: parseMentions(message.GroupAtInfo),
    quoteInfo: parseQuoteInfo(message.InnerSdkCustomData),
    elements: parseServerPushMessageElement(message.MsgBody),
    currentUser: undefined,
  };
}

/**
 * A TopicId counts only when the flag marks the message as one of a topic.
 */
function getTopicId(group: GroupMessageGroupInfo | undefined): string | undefined {
  return group?.MillionGroupFlag === IS_TOPIC_MESSAGE ? group.TopicId : undefined;
}

/**
 * Flag 0 gives the account, flag 1 the constant for everybody, and any other flag drops the entry.
 * Without a list the result is undefined, not an empty list.
 */
function parseMentions(mentions: readonly Mention[] | undefined): string[] | undefined {
  return mentions?.flatMap((mention) => {
    if (mention.GroupAtAllFlag === 0) return [mention.GroupAt_Account];
    return mention.GroupAtAllFlag === 1 ? [TYPES.MSG_AT_ALL] : [];
  });
}
