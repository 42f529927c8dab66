/*
 * Derives the paging state of the open conversation from the store and loads its older messages on
 * request. `loadOlder` notes which conversation it loads for, and the service puts no result in
 * the caller's hands: what has arrived is read from the store's list and its completion flag.
 */
import { QEPChatEngine, QEPChatService } from "#chat-engine";
import { computed, ref, watch } from "vue";

import { showFailure } from "../../../shared/failure-texts.ts";
import { useStoreKey } from "../../../shared/use-store-key.ts";

const { NET_STATE_DISCONNECTED } = QEPChatEngine.getInstance().TYPES;

/** Pages back through the open conversation. */
export function useOlderMessages() {
  const messageList = useStoreKey("chat", "messageList");
  const isCompleted = useStoreKey("chat", "isCompleted");
  const conversationID = useStoreKey("conversation", "currentConversationID");
  const loadingConversationID = ref("");
  /** From opening a conversation until its first page is there. */
  const isOpening = ref(messageList.value.length === 0 && !isCompleted.value);

  const networkState = useStoreKey("user", "netStateChange");
  /** The first page comes by itself with the network. */
  const isWaitingForNetwork = computed(
    () => isOpening.value && networkState.value === NET_STATE_DISCONNECTED,
  );

  // Both watchers run at the moment of each store change, so that the flag follows the order of
  // the changes even when several happen in one tick.
  watch(conversationID, (ID) => (isOpening.value = ID !== ""), { flush: "sync" });
  watch(isCompleted, () => (isOpening.value = false), { flush: "sync" });

  const hasOlder = computed(() => messageList.value.length > 0 && !isCompleted.value);
  // An ID instead of a boolean: a load begun in A doesn't show as loading once B is open. With no
  // conversation open both sides are "", which must not count as a match.
  const isLoadingOlder = computed(
    () =>
      loadingConversationID.value !== "" && loadingConversationID.value === conversationID.value,
  );

  async function loadOlder(): Promise<void> {
    if (isLoadingOlder.value) return;
    loadingConversationID.value = conversationID.value;
    try {
      await QEPChatService.getInstance().getMessageList();
    } catch (error) {
      // A failure ends here, so callers get a resolved promise either way.
      showFailure(error);
    } finally {
      loadingConversationID.value = "";
    }
  }

  return { hasOlder, isLoadingOlder, isOpening, isWaitingForNetwork, loadOlder };
}
