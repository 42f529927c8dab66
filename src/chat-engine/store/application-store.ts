import type { TextOffers } from "../messages/text-offers.ts";
import { SubStore } from "./sub-store.ts";

export interface ApplicationState {
  enableTyping: boolean;
  enableConversationDraft: boolean;
  /** Whether messages that arrive in the open conversation count as read. */
  enableAutoMessageRead: boolean;
  /** The page is in sight and takes what the user types. */
  isUserPresent: boolean;
  /** And the newest message of the open conversation is in view. */
  isOpenChatSeen: boolean;
  isOfficial: boolean;
  /** The messaging client's version. */
  SDKVersion: string;
  textOffers: TextOffers;
  /** First steps that the user has done. */
  tasks: Record<OnboardingTask, boolean>;
}

export type OnboardingTask =
  | "sendMessage"
  | "revokeMessage"
  | "modifyNickName"
  | "groupChat"
  | "muteGroup"
  | "dismissGroup"
  | "call"
  | "searchCloudMessage"
  | "customerService"
  | "translateTextMessage";

export class ApplicationStore extends SubStore<ApplicationState> {
  constructor() {
    super(() => ({
      enableTyping: true,
      enableConversationDraft: true,
      enableAutoMessageRead: true,
      isUserPresent: true,
      isOpenChatSeen: true,
      isOfficial: false,
      SDKVersion: "3.0.0",
      textOffers: { hasVoiceToText: true },
      tasks: {
        sendMessage: false,
        revokeMessage: false,
        modifyNickName: false,
        groupChat: false,
        muteGroup: false,
        dismissGroup: false,
        call: false,
        searchCloudMessage: false,
        customerService: false,
        translateTextMessage: false,
      },
    }));
  }
}
