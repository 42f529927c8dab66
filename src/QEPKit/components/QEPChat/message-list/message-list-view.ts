import type { MessageModel } from "#chat-engine";
import type { InjectionKey, Ref } from "vue";

/**
 * What the messages of a list share with it. They get it past the blocks between them, so that a mark on one
 * message draws only that message again.
 */
export interface MessageListView {
  readonly isMultipleSelectMode: Readonly<Ref<boolean>>;
  /** In the order chosen. */
  readonly selectedIDs: ReadonlySet<string>;
  readonly blinkingIDs: ReadonlySet<string>;
  readonly playedVoiceIDs: ReadonlySet<string>;

  changeSelection(change: { readonly type: "add" | "remove"; readonly messageID: string }): void;
  blink(messageID: string): void;
  askToResend(message: MessageModel): void;
  editAgain(message: MessageModel): void;
  markVoicePlayed(messageID: string): void;
  /** From now until the item goes, a receipt is sent as soon as the user has seen it. */
  watchForReceipt(item: Element, messageID: string): void;
  unwatchForReceipt(item: Element): void;
}

export const messageListViewKey: InjectionKey<MessageListView> = Symbol("message list view");
