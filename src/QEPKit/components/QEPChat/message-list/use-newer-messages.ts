import { QEPChatService } from "#chat-engine";
import { ref } from "vue";

import { useStoreKey } from "../../../shared/use-store-key.ts";

const RETRY_DELAY_MS = 2_000;

/** Pages on to the newest message, after a jump to an old one. */
export function useNewerMessages() {
  const messageList = useStoreKey("chat", "messageList");
  const hasNewer = useStoreKey("chat", "hasNewer");
  const isLoadingNewer = ref(false);

  async function loadNewer(): Promise<void> {
    // The messages around the target come by themselves.
    if (!hasNewer.value || isLoadingNewer.value || messageList.value.length === 0) return;

    isLoadingNewer.value = true;
    try {
      await QEPChatService.getInstance().getNewerMessages();
    } catch (error) {
      console.warn("MessageList: newer messages could not be loaded.", error);
      await new Promise((resolve) => setTimeout(resolve, RETRY_DELAY_MS));
    }
    isLoadingNewer.value = false;
  }

  return { hasNewer, isLoadingNewer, loadNewer };
}
