import type { GroupAtInfo } from "../../records.ts";
import { TYPES } from "../constants/public-types.ts";
import { isCommunity } from "./conversation-ids.ts";

const { CONV_AT_ME, CONV_AT_ALL, CONV_AT_ALL_AT_ME } = TYPES;

/** The service's notice that somebody mentioned the current user, or everybody. */
export interface GroupMention {
  readonly groupID: string;
  readonly topicID?: string;
  readonly sequence: number;
  readonly from: string;
  readonly groupAtType: readonly number[];
  readonly __random?: number;
  readonly __sequence?: number;
}

/** Adds a mention to a conversation's list. Communities tell of "me" and "all" in two notices for one message. */
export function updateGroupAtInfo(mention: GroupMention, groupAtInfoList: GroupAtInfo[]): void {
  const { groupID, topicID, sequence, from, groupAtType, __random, __sequence } = mention;
  if (isCommunity({ groupID })) {
    const known = groupAtInfoList.filter((info) => info.messageSequence === sequence);
    known.forEach((info) => joinMention(info, mention));
    if (known.length > 0) return;
  }

  const isBoth = groupAtType.includes(CONV_AT_ME) && groupAtType.includes(CONV_AT_ALL);
  groupAtInfoList.push({
    from,
    groupID,
    topicID,
    messageSequence: sequence,
    atTypeArray: isBoth ? [CONV_AT_ALL_AT_ME] : [...groupAtType],
    __random,
    __sequence,
  });
}

function joinMention(info: GroupAtInfo, { groupAtType, __random, __sequence }: GroupMention): void {
  if (info.atTypeArray.includes(CONV_AT_ME) && groupAtType.includes(CONV_AT_ALL)) {
    info.atTypeArray = [CONV_AT_ALL_AT_ME];
  } else if (info.atTypeArray.includes(CONV_AT_ALL) && groupAtType.includes(CONV_AT_ME)) {
    info.atTypeArray = [CONV_AT_ALL_AT_ME];
    // The service clears a mention by the notice that named the user.
    info.__random = __random;
    info.__sequence = __sequence;
  }
}
