import type { MessageDeletion } from "./deleting.ts";
import type { ExtensionRequests } from "./extension-requests.ts";
import type { FacesAndLocations } from "./faces-and-locations.ts";
import type { FindingAndQuoting } from "./finding-and-quoting.ts";
import type { Forwarding } from "./forwarding.ts";
import type { Mentions } from "./mentions.ts";
import type { MergedMessages } from "./merged/merged-messages.ts";
import type { PinnedMessages } from "./pinned-messages.ts";
import type { ReactionRequests } from "./reaction-requests.ts";
import type { ReadReceiptRequests } from "./read-receipt-requests.ts";
import type { Resending } from "./resending.ts";
import type { MessageRevocation } from "./revoking.ts";
import type { TextTranslator } from "./translating.ts";
import type { VoiceToTextConverter } from "./voice-to-text.ts";

/** What the client can do with messages once the plug-in `MessageEnhancer` is installed. */
export interface MessageEnhancerOperations
  extends
    Pick<FindingAndQuoting, "findMessage" | "createQuoteMessage">,
    Pick<FacesAndLocations, "createFaceMessage" | "createLocationMessage">,
    Pick<Mentions, "createTextAtMessage">,
    Pick<Forwarding, "createForwardMessage">,
    Pick<Resending, "resendMessage">,
    Pick<MessageDeletion, "deleteMessage">,
    Pick<MessageRevocation, "revokeMessage">,
    Pick<PinnedMessages, "pinGroupMessage" | "getPinnedGroupMessageList">,
    Pick<TextTranslator, "translateText">,
    Pick<VoiceToTextConverter, "convertVoiceToText">,
    Pick<
      ReactionRequests,
      | "addMessageReaction"
      | "removeMessageReaction"
      | "getMessageReactions"
      | "getAllUserListOfMessageReaction"
    >,
    Pick<
      ReadReceiptRequests,
      "sendMessageReadReceipt" | "getMessageReadReceiptList" | "getGroupMessageReadMemberList"
    >,
    Pick<MergedMessages, "createMergerMessage" | "downloadMergerMessage">,
    Pick<
      ExtensionRequests,
      "setMessageExtensions" | "getMessageExtensions" | "deleteMessageExtensions"
    > {}
