import { QEPStore, type MessageModel } from "#chat-engine";
import { shallowReactive, watch } from "vue";

import { useStoreKey } from "../../../shared/use-store-key.ts";

/** The store keys of translations, and of what voice messages say. */
export type TextKind = "translateTextInfo" | "voiceToTextInfo";

type MessageAddress = Pick<MessageModel, "ID" | "conversationID">;

export function isTextShown(kind: TextKind, { ID, conversationID }: MessageAddress): boolean {
  return findEntries(kind, conversationID).some((entry) => entry.messageID === ID && entry.visible);
}

export function toggleText(kind: TextKind, message: MessageAddress): void {
  QEPStore.getInstance().update("chat", kind, {
    conversationID: message.conversationID ?? "",
    messageID: message.ID,
    visible: !isTextShown(kind, message),
  });
}

/** Whether nothing else in the conversation has been asked for yet. */
export function isOnlyText(kind: TextKind, { conversationID }: MessageAddress): boolean {
  return findEntries(kind, conversationID).length === 1;
}

/** The messages of the open conversation whose text is shown. A change concerns only its own message. */
export function useShownTexts(kind: TextKind): ReadonlySet<string> {
  const messageIDs = shallowReactive(new Set<string>());
  const conversationID = useStoreKey("conversation", "currentConversationID");
  watch(
    [useStoreKey("chat", kind), conversationID],
    () => {
      for (const { messageID, visible } of findEntries(kind, conversationID.value)) {
        if (visible) messageIDs.add(messageID);
        else messageIDs.delete(messageID);
      }
    },
    { immediate: true },
  );
  return messageIDs;
}

function findEntries(kind: TextKind, conversationID: string | null) {
  return (
    QEPStore.getInstance()
      .getData("chat", kind)
      ?.get(conversationID ?? "") ?? []
  );
}
