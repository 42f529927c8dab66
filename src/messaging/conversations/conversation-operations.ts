import type { GetConversationProfile } from "./conversation-profile.ts";
import type { GetConversationList, GetTotalUnreadMessageCount } from "./conversation-queries.ts";
import type { DeleteConversation } from "./deletion.ts";
import type { ReceiveMessageOptions } from "./do-not-disturb.ts";
import type { SetConversationDraft } from "./drafts.ts";
import type { PinConversation } from "./pinning.ts";
import type { ReadingAll } from "./reading-all.ts";
import type { SetMessageRead } from "./read-state.ts";
import type { SetMessageRemindType } from "./remind-types.ts";

/** What the client can do with conversations once the plug-in is installed. */
export interface ConversationOperations
  extends
    Pick<GetConversationList, "getConversationList">,
    Pick<GetConversationProfile, "getConversationProfile">,
    Pick<GetTotalUnreadMessageCount, "getTotalUnreadMessageCount">,
    Pick<SetMessageRead, "setMessageRead">,
    Pick<ReadingAll, "setAllMessageRead">,
    Pick<PinConversation, "pinConversation">,
    Pick<DeleteConversation, "deleteConversation">,
    Pick<SetConversationDraft, "setConversationDraft">,
    Pick<SetMessageRemindType, "setMessageRemindType">,
    Pick<ReceiveMessageOptions, "setAllReceiveMessageOpt" | "getAllReceiveMessageOpt"> {}
