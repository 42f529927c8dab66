/*
 * Tells whether a contact is a friend: the kind of the record settles it for groups and friends,
 * and the service is asked about the others.
 */
import { QEPChatEngine, QEPFriendService } from "#chat-engine";

import type { ContactRecord } from "./contact-record.ts";

interface CheckedFriends {
  readonly successUserIDList?: readonly { readonly userID: string; readonly relation?: string }[];
}

/** Whether both have each other as a friend. Rejects when the service cannot be asked. */
export async function isFriend(contact: ContactRecord): Promise<boolean> {
  if (contact.kind === "group") return false;
  if (contact.kind === "friend") return true;

  const { TYPES } = QEPChatEngine.getInstance();
  try {
    const { data } = await QEPFriendService.getInstance().checkFriend({
      userIDList: [contact.userID],
      type: TYPES.SNS_CHECK_TYPE_BOTH,
    });
    // An answer that doesn't list the user, or lists them without a relation, counts as no
    // friendship.
    const relation = (data as CheckedFriends).successUserIDList?.[0]?.relation;
    return relation === TYPES.SNS_TYPE_BOTH_WAY;
  } catch (error) {
    console.warn("checkFriend error", error);
    // Thrown on, so that a caller can tell a failed question from a "no".
    throw error;
  }
}
