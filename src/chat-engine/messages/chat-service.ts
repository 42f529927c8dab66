import type { ChatMessage, ChatResponse, MessageListPage } from "#messaging";

import { EngineServiceBase } from "../engine/engine-reference.ts";
import { notBuiltYet } from "../engine/not-built-yet.ts";
import type { MessageModel } from "../models/message-model.ts";
import type { SearchParams } from "../store/search-store.ts";
import type { SenderInfo } from "../store/chat-store.ts";
import { MessageHandler } from "./message-handler.ts";
import type {
  ForwardOptions,
  ForwardTarget,
  MessageExtension,
  MessageListChange,
  NewMessageOptions,
  ReactionChange,
  SendOptions,
  SentMessage,
} from "./message-options.ts";

type Answer<Data> = Promise<ChatResponse<Data>>;

/** Keeps the message list of the open conversation, and sends and changes messages. */
export class QEPChatService extends EngineServiceBase {
  private static instance: QEPChatService | undefined;

  readonly serv = "QEPChatService";
  readonly messageHandler = new MessageHandler();

  static getInstance(): QEPChatService {
    return (this.instance ??= new QEPChatService());
  }

  init(): void {
    throw notBuiltYet("QEPChatService.init");
  }

  /** The next older page of the open conversation. */
  getMessageList(_options?: {
    readonly conversationID: string;
    readonly nextReqMessageID?: string;
  }): Answer<MessageListPage> {
    throw notBuiltYet("QEPChatService.getMessageList");
  }

  updateMessageList(
    _messages: readonly (ChatMessage | MessageModel)[],
    _change: MessageListChange,
  ): void {
    throw notBuiltYet("QEPChatService.updateMessageList");
  }

  /** Names and pictures, by user ID, that messages show in place of their own. */
  updateMessageInfo(_infoByUserID: Readonly<Record<string, SenderInfo>>): void {
    throw notBuiltYet("QEPChatService.updateMessageInfo");
  }

  updateMessageReactionList(_changes: readonly ReactionChange[]): void {
    throw notBuiltYet("QEPChatService.updateMessageReactionList");
  }

  clearHistoryMessage(_conversationID: string): Answer<object> {
    throw notBuiltYet("QEPChatService.clearHistoryMessage");
  }

  /** Shows the message at once and settles its state when the client answers. */
  sendMessage(_message: ChatMessage, _sendOptions?: SendOptions): Answer<SentMessage> {
    throw notBuiltYet("QEPChatService.sendMessage");
  }

  /** Sends with the quote or reply that is stored, if there is one. */
  sendTextMessage(
    _options: NewMessageOptions<{ text: string }>,
    _sendOptions?: SendOptions,
  ): Answer<SentMessage> {
    throw notBuiltYet("QEPChatService.sendTextMessage");
  }

  sendTextAtMessage(
    _options: NewMessageOptions<{ text: string; atUserList: readonly string[] }>,
    _sendOptions?: SendOptions,
  ): Answer<SentMessage> {
    throw notBuiltYet("QEPChatService.sendTextAtMessage");
  }

  sendImageMessage(
    _options: NewMessageOptions<{ file: unknown }>,
    _sendOptions?: SendOptions,
  ): Answer<SentMessage> {
    throw notBuiltYet("QEPChatService.sendImageMessage");
  }

  sendAudioMessage(
    _options: NewMessageOptions<{ file: unknown }>,
    _sendOptions?: SendOptions,
  ): Answer<SentMessage> {
    throw notBuiltYet("QEPChatService.sendAudioMessage");
  }

  sendVideoMessage(
    _options: NewMessageOptions<{ file: unknown }>,
    _sendOptions?: SendOptions,
  ): Answer<SentMessage> {
    throw notBuiltYet("QEPChatService.sendVideoMessage");
  }

  sendFileMessage(
    _options: NewMessageOptions<{ file: unknown }>,
    _sendOptions?: SendOptions,
  ): Answer<SentMessage> {
    throw notBuiltYet("QEPChatService.sendFileMessage");
  }

  sendCustomMessage(
    _options: NewMessageOptions<{ data?: string; description?: string; extension?: string }>,
    _sendOptions?: SendOptions,
  ): Answer<SentMessage> {
    throw notBuiltYet("QEPChatService.sendCustomMessage");
  }

  sendFaceMessage(
    _options: NewMessageOptions<{ index: number; data: string }>,
    _sendOptions?: SendOptions,
  ): Answer<SentMessage> {
    throw notBuiltYet("QEPChatService.sendFaceMessage");
  }

  sendLocationMessage(
    _options: NewMessageOptions<{ description: string; longitude: number; latitude: number }>,
    _sendOptions?: SendOptions,
  ): Answer<SentMessage> {
    throw notBuiltYet("QEPChatService.sendLocationMessage");
  }

  sendForwardMessage(
    _targets: readonly ForwardTarget[],
    _messages: readonly (ChatMessage | MessageModel)[],
    _options?: ForwardOptions,
  ): Promise<ChatResponse<SentMessage>[]> {
    throw notBuiltYet("QEPChatService.sendForwardMessage");
  }

  /** The next text goes out as an answer that quotes this message. */
  quoteMessage(_message: ChatMessage): ChatMessage {
    throw notBuiltYet("QEPChatService.quoteMessage");
  }

  /** The next text goes out as a reply in this message's thread. */
  replyMessage(_message: ChatMessage): ChatMessage {
    throw notBuiltYet("QEPChatService.replyMessage");
  }

  modifyMessage(_message: ChatMessage): Answer<SentMessage> {
    throw notBuiltYet("QEPChatService.modifyMessage");
  }

  revokeMessage(_message: ChatMessage): Answer<SentMessage> {
    throw notBuiltYet("QEPChatService.revokeMessage");
  }

  resendMessage(_message: ChatMessage): Answer<SentMessage> {
    throw notBuiltYet("QEPChatService.resendMessage");
  }

  deleteMessage(_messages: readonly ChatMessage[]): Answer<{ messageList: ChatMessage[] }> {
    throw notBuiltYet("QEPChatService.deleteMessage");
  }

  setMessageExtensions(
    _message: ChatMessage,
    _extensions: readonly MessageExtension[],
  ): Answer<unknown> {
    throw notBuiltYet("QEPChatService.setMessageExtensions");
  }

  getMessageExtensions(_message: ChatMessage): Answer<unknown> {
    throw notBuiltYet("QEPChatService.getMessageExtensions");
  }

  deleteMessageExtensions(_message: ChatMessage, _keys: readonly string[]): Answer<unknown> {
    throw notBuiltYet("QEPChatService.deleteMessageExtensions");
  }

  addMessageReaction(_message: MessageModel, _reactionID: string): Answer<unknown> {
    throw notBuiltYet("QEPChatService.addMessageReaction");
  }

  removeMessageReaction(_message: MessageModel, _reactionID: string): Answer<unknown> {
    throw notBuiltYet("QEPChatService.removeMessageReaction");
  }

  getMessageReactions(_options: { readonly messageList: readonly ChatMessage[] }): void {
    throw notBuiltYet("QEPChatService.getMessageReactions");
  }

  getAllUserListOfMessageReaction(_options: {
    readonly message: MessageModel;
    readonly reactionID: string;
    readonly nextSeq?: number;
    readonly count?: number;
  }): Answer<unknown> {
    throw notBuiltYet("QEPChatService.getAllUserListOfMessageReaction");
  }

  /** The language that messages are translated into. */
  setTranslationLanguage(_language: string): void {
    throw notBuiltYet("QEPChatService.setTranslationLanguage");
  }

  translateText(_options: {
    readonly sourceTextList: readonly string[];
    readonly targetLanguage?: string;
    readonly sourceLanguage?: string;
  }): Answer<{ translatedTextList: string[] }> {
    throw notBuiltYet("QEPChatService.translateText");
  }

  convertVoiceToText(_options: {
    readonly message: MessageModel;
    readonly language?: string;
  }): Answer<{ result: string }> {
    throw notBuiltYet("QEPChatService.convertVoiceToText");
  }

  downloadMergedMessages(_message: ChatMessage): Promise<ChatMessage> {
    throw notBuiltYet("QEPChatService.downloadMergedMessages");
  }

  searchCloudMessages(_options: SearchParams): Promise<ChatResponse<unknown> | undefined> {
    throw notBuiltYet("QEPChatService.searchCloudMessages");
  }

  enterTypingState(): void {
    throw notBuiltYet("QEPChatService.enterTypingState");
  }

  leaveTypingState(): void {
    throw notBuiltYet("QEPChatService.leaveTypingState");
  }

  sendMessageReadReceipt(_messages: readonly MessageModel[]): Answer<unknown> {
    throw notBuiltYet("QEPChatService.sendMessageReadReceipt");
  }
}
