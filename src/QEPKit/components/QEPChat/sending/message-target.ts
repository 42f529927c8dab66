import type { ConversationModel } from "#chat-engine";

import { shouldRequestReadReceipt } from "./should-request-read-receipt.ts";

/** What every message to a conversation is made with: to whom it goes, and whether its sender is told of readers. */
export function targetOf({ type, groupProfile, userProfile }: ConversationModel) {
  return {
    to: groupProfile?.groupID ?? userProfile?.userID,
    conversationType: type,
    needReadReceipt: shouldRequestReadReceipt(),
  };
}
