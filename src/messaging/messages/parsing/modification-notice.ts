/*
 * Reads the notices that tell of a changed message. One function for one-to-one and one for group
 * notices add their own target fields to what parseChange reads from both kinds, so the two
 * results share one shape.
 */
import { readNumber } from "#common";

import type { ModifiedC2cMessagePush, ModifiedGroupMessagePush } from "../../protocol/index.ts";
import { type ElementList, parseServerPushMessageElement } from "./elements.ts";

type C2cNotice = ModifiedC2cMessagePush["C2cMsgModNotifys"][number];
type GroupNotice = ModifiedGroupMessagePush["GroupMsgModNotifys"][number];

/** What a notice of a changed message says. */
export interface MessageModification {
  readonly from: string;
  readonly to?: string;
  readonly groupID?: string;
  readonly topicID?: string;
  /**
   * Null when the notice has no body; inside a list, null stands for an element that could not be
   * parsed.
   */
  readonly elements: ElementList | null;
  readonly clientTime: number;
  readonly random: number;
  readonly sequence: number;
  readonly time: number;
  readonly messageVersion: number;
  readonly cloudCustomData?: string;
  readonly checkResult?: number;
}

/**
 * Sets only the receiving account; groupID and topicID stay absent.
 */
export function parseServerPushC2CModifyMessage(notice: C2cNotice): MessageModification {
  return { ...parseChange(notice), to: notice.To_Account };
}

export function parseServerPushGroupModifyMessage(notice: GroupNotice): MessageModification {
  return { ...parseChange(notice), groupID: notice.GroupId, topicID: notice.TopicId };
}

/**
 * A number that cannot be read becomes 0, so 0 in a result may also mean that the notice did not
 * give it.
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
