import { isRecord } from "#common";
import { onBeforeUnmount, shallowReactive, watch } from "vue";

import { ChatStorage } from "../../../shared/chat-storage.ts";
import { useStoreKey } from "../../../shared/use-store-key.ts";

export interface PlayedVoiceMessages {
  readonly messageIDs: ReadonlySet<string>;
  markPlayed(messageID: string): void;
}

const STORAGE_KEY = "audioPlayedMapping";

/** The voice messages that the user has heard, on this visit or before. */
export function usePlayedVoiceMessages(): PlayedVoiceMessages {
  const messageIDs = shallowReactive(new Set(readPlayedVoiceMessages()));
  const keep = () => keepPlayedVoiceMessages(messageIDs);
  watch(useStoreKey("conversation", "currentConversationID"), keep);
  onBeforeUnmount(keep);

  return { messageIDs, markPlayed: (messageID) => messageIDs.add(messageID) };
}

function readPlayedVoiceMessages(): string[] {
  const stored = ChatStorage.getInstance().getChatStorage(STORAGE_KEY);
  return isRecord(stored) ? Object.keys(stored) : [];
}

/** Not more than a mark is lost when the page cannot store anything, so nothing else may fail with it. */
function keepPlayedVoiceMessages(messageIDs: ReadonlySet<string>): void {
  if (messageIDs.size === 0) return;

  const played = Object.fromEntries([...messageIDs].map((messageID) => [messageID, true]));
  try {
    ChatStorage.getInstance().setChatStorage(STORAGE_KEY, played);
  } catch (error) {
    console.warn("MessageList: the played voice messages could not be stored.", error);
  }
}
