import { QEPChatEngine, QEPFriendService } from "#chat-engine";

import type { ContactRecord } from "./contact-record.ts";

interface CheckedFriends {
  readonly successUserIDList?: readonly { readonly userID: string; readonly relation?: string }[];
}

/** Whether both have each other as a friend. Rejects when the service cannot be asked. */
export async function isFriend({ userID, groupID, addTime }: ContactRecord): Promise<boolean> {
  if (groupID || !userID) return false;
  // Only entries of the friend list have it.
  if (addTime) return true;

  const { TYPES } = QEPChatEngine.getInstance();
  try {
    const { data } = await QEPFriendService.getInstance().checkFriend({
      userIDList: [userID],
      type: TYPES.SNS_CHECK_TYPE_BOTH,
    });
    const relation = (data as CheckedFriends).successUserIDList?.[0]?.relation;
    return relation === TYPES.SNS_TYPE_BOTH_WAY;
  } catch (error) {
    console.warn("checkFriend error", error);
    throw error;
  }
}

export function isFriendApplication({ type }: ContactRecord): boolean {
  const { TYPES } = QEPChatEngine.getInstance();
  return type === TYPES.SNS_APPLICATION_SENT_TO_ME || type === TYPES.SNS_APPLICATION_SENT_BY_ME;
}
