/*
 * Declares types only, so nothing here runs. The create methods and the lookup by ID return at
 * once, while the other methods return promises. The messages from either are what the later calls
 * take, whole and not as IDs. Most promises carry a `ChatResponse`, whose content is read from
 * `data`.
 */
import type { ChatMessage, ChatResponse, CreateMessageOptions } from "#messaging";

import type { MessageExtension, ReactionChange, SentMessage } from "./message-options.ts";

type Answer<Data> = Promise<ChatResponse<Data>>;
/**
 * `file` is `unknown`, so the compiler accepts whatever is passed as the file. `onProgress` is
 * required, even for a caller that shows no progress.
 */
type FileMessageOptions = CreateMessageOptions<{ file: unknown }> & {
  onProgress(progress: number): void;
};

/** What the client offers once it knows more than texts. */
export interface MessageOperations {
  createTextAtMessage(
    options: CreateMessageOptions<{ text: string; atUserList: readonly string[] }>,
  ): ChatMessage;
  createImageMessage(options: FileMessageOptions): ChatMessage;
  createAudioMessage(options: FileMessageOptions): ChatMessage;
  createVideoMessage(options: FileMessageOptions): ChatMessage;
  createFileMessage(options: FileMessageOptions): ChatMessage;
  createFaceMessage(options: CreateMessageOptions<{ index: number; data: string }>): ChatMessage;
  createLocationMessage(
    options: CreateMessageOptions<{ description: string; longitude: number; latitude: number }>,
  ): ChatMessage;
  createForwardMessage(options: CreateMessageOptions<ChatMessage>): ChatMessage;
  createMergerMessage(options: CreateMessageOptions<MergedMessages>): ChatMessage;

  /**
   * A miss can be null or undefined, so a check against `undefined` alone lets null through.
   */
  findMessage(messageID: string): ChatMessage | null | undefined;
  revokeMessage(message: ChatMessage): Answer<SentMessage>;
  resendMessage(message: ChatMessage): Answer<SentMessage>;
  deleteMessage(messages: readonly ChatMessage[]): Answer<{ messageList: ChatMessage[] }>;
  /**
   * Resolves to the message itself, without the `ChatResponse` around it; there is no `data` to
   * unwrap.
   */
  downloadMergerMessage(message: ChatMessage): Promise<ChatMessage>;

  setMessageExtensions(
    message: ChatMessage,
    extensions: readonly MessageExtension[],
  ): Answer<unknown>;
  getMessageExtensions(message: ChatMessage): Answer<unknown>;
  deleteMessageExtensions(message: ChatMessage, keys: readonly string[]): Answer<unknown>;

  addMessageReaction(message: ChatMessage, reactionID: string): Answer<unknown>;
  removeMessageReaction(message: ChatMessage, reactionID: string): Answer<unknown>;
  /**
   * The content has two shapes, a bare list or one under `resultList`. A caller must tell them
   * apart, for example with `"resultList" in data`, before going through the changes.
   */
  getMessageReactions(options: {
    readonly messageList: readonly ChatMessage[];
  }): Answer<{ resultList: readonly ReactionChange[] } | readonly ReactionChange[]>;
  getAllUserListOfMessageReaction(options: {
    readonly message: ChatMessage;
    readonly reactionID: string;
  }): Answer<unknown>;

  sendMessageReadReceipt(messages: readonly ChatMessage[]): Answer<unknown>;
  getMessageReadReceiptList(
    messages: readonly ChatMessage[],
  ): Answer<{ messageList: ChatMessage[] }>;
  /**
   * Either list of IDs may be absent, so both need a default before they are iterated.
   */
  getGroupMessageReadMemberList(options: { readonly message: ChatMessage }): Answer<{
    readonly cursor: string;
    readonly isCompleted: boolean;
    readonly messageID: string;
    readonly unreadUserIDList?: readonly string[];
    readonly readUserIDList?: readonly string[];
  }>;

  translateText(options: {
    readonly sourceTextList: readonly string[];
    readonly targetLanguage: string;
    readonly sourceLanguage: string;
  }): Answer<{ translatedTextList: string[] }>;
  convertVoiceToText(options: {
    readonly message: ChatMessage;
    readonly language: string;
  }): Answer<{ result: string }>;
}

/**
 * Every field is required here, while `mergeInfo` in `ForwardOptions` leaves each of its own
 * optional. Whoever passes those on must fill the gaps first.
 */
interface MergedMessages {
  readonly messageList: readonly ChatMessage[];
  readonly title: string;
  readonly abstractList: readonly string[];
  /** For clients that cannot show merged messages. */
  readonly compatibleText: string;
}
