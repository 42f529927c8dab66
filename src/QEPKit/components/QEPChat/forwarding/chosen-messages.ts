import { QEPStore, type MessageModel } from "#chat-engine";

export interface ChosenMessages {
  /** In the order of the chat, whatever the order in which they were chosen. */
  readonly messages: readonly MessageModel[];
  /** All go as one card. */
  readonly isMerged: boolean;
}

/** What is to be forwarded: the message menu names one message in the store, the choice of several names those. */
export function readChosenMessages(): ChosenMessages {
  const store = QEPStore.getInstance();
  const several = store.getData("custom", "multipleForwardMessageID");
  const single = store.getData("custom", "singleForwardMessageID");
  const chosen = new Set(several?.messageIDList ?? [single]);
  const messages = store
    .getData("chat", "messageList")
    .filter((message) => chosen.has(message.ID) && canBeForwarded(message));
  return { messages, isMerged: several?.isMergeForward ?? false };
}

export function forgetChosenMessages(): void {
  const store = QEPStore.getInstance();
  store.update("custom", "singleForwardMessageID", undefined);
  store.update("custom", "multipleForwardMessageID", undefined);
}

/**
 * As in the message menu: the files of an unsent message are on this device alone. Others may take a message back while
 * the user is still choosing to whom it goes. The record of a call would tell of a call with the receiver.
 */
export function canBeForwarded(message: MessageModel): boolean {
  const { status, hasRiskContent, isDeleted, isRevoked } = message;
  const isIntact = status === "success" && !hasRiskContent && !isDeleted && !isRevoked;
  return isIntact && !message.getSignalingInfo();
}
