import type { MessageModel } from "#chat-engine";
import type { InjectionKey } from "vue";

import type { ReadReceipts } from "../read-receipts/use-read-receipts.ts";
import type { BlinkingMessages } from "./use-blinking-messages.ts";
import type { MessageSelection } from "./use-message-selection.ts";
import type { PlayedVoiceMessages } from "./use-played-voice-messages.ts";

/**
 * What the messages of a list share with it. They get it past the blocks between them, so that a mark on one
 * message draws only that message again.
 *
 * Something new that concerns many messages at once becomes a composable, which the list calls, and one entry
 * here, from which the messages take it.
 */
export interface MessageListView {
  readonly blinking: BlinkingMessages;
  readonly playedVoice: PlayedVoiceMessages;
  readonly receipts: ReadReceipts;
  readonly selection: MessageSelection;
  /** The messages below which their translation is shown, and what somebody says in them. */
  readonly translations: ReadonlySet<string>;
  readonly transcripts: ReadonlySet<string>;

  previewImage(message: MessageModel): void;
  askToResend(message: MessageModel): void;
  showReaders(message: MessageModel): void;
  editAgain(message: MessageModel): void;
  /** One that belongs to a message, such as its menu. `place` brings it there again; without, it is closed. */
  handlePanel(place?: () => void): void;
}

export const messageListViewKey: InjectionKey<MessageListView> = Symbol("message list view");
