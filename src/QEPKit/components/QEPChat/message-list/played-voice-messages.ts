import { isRecord } from "#common";

import { ChatStorage } from "../../../shared/chat-storage.ts";

const STORAGE_KEY = "audioPlayedMapping";

/** Answers the IDs of the voice messages that the user has heard, on this visit or before. */
export function readPlayedVoiceMessages(): string[] {
  const stored = ChatStorage.getInstance().getChatStorage(STORAGE_KEY);
  return isRecord(stored) ? Object.keys(stored) : [];
}

/** Not more than a mark is lost when the page cannot store anything, so nothing else may fail with it. */
export function keepPlayedVoiceMessages(messageIDs: ReadonlySet<string>): void {
  if (messageIDs.size === 0) return;

  const played = Object.fromEntries([...messageIDs].map((messageID) => [messageID, true]));
  try {
    ChatStorage.getInstance().setChatStorage(STORAGE_KEY, played);
  } catch (error) {
    console.warn("MessageList: the played voice messages could not be stored.", error);
  }
}
