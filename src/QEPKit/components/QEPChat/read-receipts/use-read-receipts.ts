/*
 * Sends a read receipt for each message that comes into view while receipts are wanted, the user
 * is present, and both the chat client and the kind of conversation allow them. These conditions
 * form one computed value that starts or stops a ReadReceiptWatch. Items are registered through
 * the returned functions even while it is stopped, and are picked up at the next start.
 */
import { QEPChatService, QEPStore } from "#chat-engine";
import { computed, onBeforeUnmount, onMounted, watch, type Ref } from "vue";

import { useStoreKey } from "../../../shared/use-store-key.ts";
import { ReadReceiptWatch } from "./read-receipt-watch.ts";
import { canTellReceipts, hasReadStates } from "./read-state.ts";

export interface ReadReceipts {
  /** From now until the item goes, a receipt is sent as soon as the user has seen it. */
  watch(item: Element, messageID: string): void;
  unwatch(item: Element): void;
}

/** Tells the senders what the user has read, where both sides want that. */
export function useReadReceipts(list: Readonly<Ref<HTMLElement | null>>): ReadReceipts {
  const conversation = useStoreKey("conversation", "currentConversation");
  const areWanted = useStoreKey("user", "displayMessageReadReceipt");
  const isUserPresent = useStoreKey("application", "isUserPresent");
  const areSent = computed(() => {
    const conversationID = conversation.value?.conversationID ?? "";
    const isReading = areWanted.value && isUserPresent.value;
    return isReading && canTellReceipts() && hasReadStates(conversationID);
  });
  const seen = new ReadReceiptWatch((messageID) => void sendReceipt(messageID));

  // Runs on mounting too, since the list element does not exist before and a change of the
  // conditions alone would miss the first start.
  const start = () => {
    if (areSent.value && list.value) seen.start(list.value);
    else seen.stop();
  };
  watch(areSent, start);
  onMounted(start);
  onBeforeUnmount(() => seen.stop());

  return {
    watch: (item, messageID) => seen.add(item, messageID),
    unwatch: (item) => seen.remove(item),
  };
}

/**
 * Nobody awaits this, so a failed request is caught here. The watch has already noted the message
 * as told and will not report it again.
 */
async function sendReceipt(messageID: string): Promise<void> {
  const message = QEPStore.getInstance().getMessageModel(messageID);
  if (!message) return;
  try {
    await QEPChatService.getInstance().sendMessageReadReceipt([message]);
  } catch (error) {
    console.warn(`MessageList: the read receipt of ${messageID} could not be sent.`, error);
  }
}
