/*
 * Turns a notice that a message was modified into one common record of the change, for one-to-one
 * chats and groups alike. Both parsers share the fields read by `parseChange` and add only where
 * the message belongs: the receiver, or the group and topic.
 */
import { readNumber } from "#common";

import type { MessageModification } from "../../core/core-services.ts";
import type { ModifiedC2cMessagePush, ModifiedGroupMessagePush } from "../../protocol/index.ts";
import { parseServerPushMessageElement } from "./elements.ts";

/**
 * The type of a single entry, since a push carries a list of notices.
 */
type C2cNotice = ModifiedC2cMessagePush["C2cMsgModNotifys"][number];
type GroupNotice = ModifiedGroupMessagePush["GroupMsgModNotifys"][number];

export function parseServerPushC2CModifyMessage(notice: C2cNotice): MessageModification {
  return { ...parseChange(notice), to: notice.To_Account };
}

export function parseServerPushGroupModifyMessage(notice: GroupNotice): MessageModification {
  return { ...parseChange(notice), groupID: notice.GroupId, topicID: notice.TopicId };
}

/**
 * Where `readNumber` yields nothing the field becomes 0, while the custom data and the check
 * result are passed on unchanged, even when undefined.
 */
function parseChange(notice: C2cNotice | GroupNotice): MessageModification {
  return {
    from: notice.From_Account,
    elements: parseServerPushMessageElement(notice.MsgBody),
    clientTime: readNumber(notice.MsgClientTime) ?? 0,
    random: readNumber(notice.MsgRandom) ?? 0,
    sequence: readNumber(notice.MsgSeq) ?? 0,
    time: readNumber(notice.MsgTimeStamp) ?? 0,
    messageVersion: readNumber(notice.MsgVersion) ?? 0,
    cloudCustomData: notice.CloudCustomData,
    checkResult: notice.MsgCheckResult,
  };
}
