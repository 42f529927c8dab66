import { QEPStore, type MessageModel } from "#chat-engine";
import { onScopeDispose, shallowRef, watch, type Ref } from "vue";

import { showToast } from "../../../common/toast/show-toast.ts";
import { ToastType } from "../../../shared/constants.ts";
import { translate } from "../../../shared/translate.ts";
import { useStoreKey } from "../../../shared/use-store-key.ts";

/** Messages that the user wants to send on, until they have said to whom. */
export interface Forwarding {
  /** In the order of the chat, whatever the order in which they were chosen. */
  readonly messages: readonly MessageModel[];
  /** All go as one card. */
  readonly isMerged: boolean;
}

/** The message menu and the choice of several messages name in the store what is to be forwarded. */
export function useForwarding() {
  const store = QEPStore.getInstance();
  const forwarding: Ref<Forwarding | undefined> = shallowRef();

  watch(
    useStoreKey("custom", "singleForwardMessageID"),
    (messageID) => messageID && begin([messageID], false),
    { immediate: true },
  );
  watch(
    useStoreKey("custom", "multipleForwardMessageID"),
    (request) => request && begin(request.messageIDList, request.isMergeForward),
    { immediate: true },
  );
  onScopeDispose(end);

  function begin(messageIDs: readonly string[], isMerged: boolean): void {
    const chosen = new Set(messageIDs);
    const messages = store
      .getData("chat", "messageList")
      .filter((message) => chosen.has(message.ID) && isStillThere(message));
    if (messages.length > 0) {
      forwarding.value = { messages, isMerged };
      return;
    }
    end();
    showToast({ message: translate("QEPChat.未选择消息"), type: ToastType.ERROR });
  }

  function end(): void {
    forwarding.value = undefined;
    store.update("custom", "singleForwardMessageID", undefined);
    store.update("custom", "multipleForwardMessageID", undefined);
  }

  return { forwarding, end };
}

/** Others may take a message back while the user is still choosing. */
export function isStillThere({ isDeleted, isRevoked }: MessageModel): boolean {
  return !isDeleted && !isRevoked;
}
