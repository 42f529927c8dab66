import { QEPStore } from "#chat-engine";
import { shallowReactive, watch, type Ref } from "vue";

export interface MessageSelection {
  readonly isOn: Readonly<Ref<boolean>>;
  /** In the order chosen. */
  readonly messageIDs: ReadonlySet<string>;
  change(change: { readonly type: "add" | "remove"; readonly messageID: string }): void;
  /** As one card, or each message by itself. */
  forward(isMergeForward: boolean): void;
}

/** The messages that the user chooses to do something with all of them. */
export function useMessageSelection(isOn: Readonly<Ref<boolean>>): MessageSelection {
  const messageIDs = shallowReactive(new Set<string>());
  watch(isOn, (isNowOn) => {
    if (!isNowOn) messageIDs.clear();
  });

  return {
    isOn,
    messageIDs,
    change({ type, messageID }) {
      if (type === "add") messageIDs.add(messageID);
      else messageIDs.delete(messageID);
    },
    forward(isMergeForward) {
      const messageIDList = [...messageIDs];
      const store = QEPStore.getInstance();
      store.update("custom", "multipleForwardMessageID", { isMergeForward, messageIDList });
    },
  };
}
