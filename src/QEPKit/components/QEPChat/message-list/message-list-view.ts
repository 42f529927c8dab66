import type { MessageModel } from "#chat-engine";
import type { InjectionKey } from "vue";

import type { BlinkingMessages } from "./use-blinking-messages.ts";
import type { MessageSelection } from "./use-message-selection.ts";
import type { PlayedVoiceMessages } from "./use-played-voice-messages.ts";
import type { ReadReceipts } from "./use-read-receipts.ts";

/**
 * What the messages of a list share with it. They get it past the blocks between them, so that a mark on one
 * message draws only that message again.
 *
 * Something new that concerns many messages at once becomes a composable beside the list, which makes it, and
 * one entry here, from which the messages take it.
 */
export interface MessageListView {
  readonly blinking: BlinkingMessages;
  readonly playedVoice: PlayedVoiceMessages;
  readonly receipts: ReadReceipts;
  readonly selection: MessageSelection;

  askToResend(message: MessageModel): void;
  editAgain(message: MessageModel): void;
}

export const messageListViewKey: InjectionKey<MessageListView> = Symbol("message list view");
