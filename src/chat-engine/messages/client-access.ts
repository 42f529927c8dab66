/*
 * Gives services a guarded way to the messaging client held by the engine. The `client` getter
 * looks the client up afresh on every use and throws when there is none. `ask` builds on that
 * getter: it finds a plug-in operation by name and calls it, or throws an error with a code.
 * `PluginOperations` ties each name to its arguments and result, so calls through `ask` are
 * type-checked although the operation may be absent at run time.
 */
import type { ChatInstance, ChatMessage, ChatResponse, CreateMessageOptions } from "#messaging";

import { EngineServiceBase } from "../engine/engine-reference.ts";
import { EngineErrorCode } from "../engine/error-codes.ts";
import type { GroupOperations } from "../groups/group-service.ts";
import type { SearchOperations } from "../search/cloud-search.ts";
import type { MessageExtension, ReactionChange, SentMessage } from "./message-options.ts";

type Answer<Data> = Promise<ChatResponse<Data>>;
/**
 * `onProgress` is required here, so whoever creates an image, audio, video or file message has to
 * supply the callback.
 */
type FileMessageOptions = CreateMessageOptions<{ file: unknown }> & {
  onProgress(progress: number): void;
};

/** What the messaging client offers only while the plug-ins for it are installed. */
export interface PluginOperations extends SearchOperations, GroupOperations {
  /**
   * The create operations return the message itself, not a promise, so their failures are thrown
   * straight at the caller.
   */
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
   * A miss may be null or undefined, so test for both.
   */
  findMessage(messageID: string): ChatMessage | null | undefined;
  revokeMessage(message: ChatMessage): Answer<SentMessage>;
  resendMessage(message: ChatMessage): Answer<SentMessage>;
  deleteMessage(messages: readonly ChatMessage[]): Answer<{ messageList: ChatMessage[] }>;
  /**
   * Resolves to the bare message, without the `ChatResponse` wrapper that the operations around it
   * use.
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
   * The data is either an object with a `resultList` or the list itself, and callers must accept
   * both shapes.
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

export interface MergedMessages {
  readonly messageList: readonly ChatMessage[];
  readonly title: string;
  readonly abstractList: readonly string[];
  /** For clients that cannot show merged messages. */
  readonly compatibleText: string;
}

/** The messaging client's own code for an operation that it does not know. */
const INVALID_OPERATION = 2905;

/** The way of the engine's services to the messaging client. */
export class ClientAccess extends EngineServiceBase {
  protected get client(): ChatInstance {
    const { chat } = this.getEngine();
    // `Object.assign` puts the numeric or other code on a real `Error`, so callers can tell this
    // case by `code` and still get a stack.
    if (!chat) throw Object.assign(new Error(EngineErrorCode.NOT_INIT.message), NOT_INIT);

    return chat;
  }

  /** Calls an operation of a plug-in. Without the plug-in it fails as the client's own operations do. */
  protected ask<Name extends keyof PluginOperations>(
    name: Name,
    ...args: Parameters<PluginOperations[Name]>
  ): ReturnType<PluginOperations[Name]> {
    const { client } = this;
    // `Partial` makes the operation possibly undefined for the type checker, which forces the test
    // that follows.
    const operation = (client as ChatInstance & Partial<PluginOperations>)[name];
    // Reading the operation into a variable detaches it from the client, so the client is passed
    // back in as `this`.
    if (operation) return Reflect.apply(operation, client, args) as never;

    // This throws synchronously, even for operations that return promises; only an async caller
    // turns it into a rejection. `ask("translateText", …)` without its plug-in gives
    // "translateText failed: …" with code 2905.
    const error = new Error(`${name} failed: the messaging client has no plug-in for it.`);
    throw Object.assign(error, { code: INVALID_OPERATION, errorCode: INVALID_OPERATION });
  }
}

/**
 * Can stand below the class because the getter reads it only when it runs, after the module has
 * been evaluated.
 */
const NOT_INIT = { code: EngineErrorCode.NOT_INIT.code };
