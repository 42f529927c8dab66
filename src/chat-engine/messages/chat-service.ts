import {
  ERROR_CODE,
  EVENT,
  type ChatMessage,
  type ChatResponse,
  type MessageListPage,
  type UserProfile,
} from "#messaging";

import { ClientAccess } from "../engine/client-access.ts";
import { ReportedFeature } from "../engine/usage-report.ts";
import type { MessageModel } from "../models/message-model.ts";
import type { IsLost, SenderInfo } from "../store/chat-store.ts";
import type { SearchParams } from "../store/search-store.ts";
import { MessageHandler } from "./message-handler.ts";
import { MessageList } from "./message-list.ts";
import type {
  ForwardOptions,
  ForwardTarget,
  MessageExtension,
  MessageListChange,
  NewMessageOptions,
  ReactionChange,
  ReadMemberOptions,
  ReadMembers,
  SendOptions,
  SentMessage,
} from "./message-options.ts";
import { MessagePages, type PageOptions } from "./message-pages.ts";
import { MessageReactions } from "./reactions.ts";
import { ReadReceiptHandler } from "./read-receipt-handler.ts";
import { MessageSending } from "./send-message.ts";
import { TextOffersHandler } from "./text-offers.ts";
import { TypingHandler } from "./typing-handler.ts";

type Answer<Data> = Promise<ChatResponse<Data>>;

/** Keeps the message list of the open conversation, and sends and changes messages. */
export class QEPChatService extends ClientAccess {
  private static instance: QEPChatService | undefined;

  readonly serv = "QEPChatService";
  readonly textOffers = new TextOffersHandler();
  readonly messageHandler = new MessageHandler();

  readonly typingHandler = new TypingHandler();
  private readonly list = new MessageList(this.typingHandler);
  readonly readReceiptHandler = new ReadReceiptHandler(this.list);
  private readonly reactions = new MessageReactions(this.list);
  private readonly sending = new MessageSending(this.list);
  private readonly pages = new MessagePages(
    this.list,
    this.sending,
    this.reactions,
    this.readReceiptHandler,
    this.typingHandler,
  );

  static getInstance(): QEPChatService {
    return (this.instance ??= new QEPChatService());
  }

  /** At every login of the engine, which has forgotten the handlers of the last one. */
  init(): void {
    const { eventCenter } = this.getEngine();
    const showChanges = (messages: readonly ChatMessage[]) => this.list.update(messages, "edit");
    eventCenter.addEvent(EVENT.MESSAGE_RECEIVED, (messages) => this.onMessageReceived(messages));
    eventCenter.addEvent(EVENT.MESSAGE_MODIFIED, showChanges);
    eventCenter.addEvent(EVENT.MESSAGE_REVOKED, (messages) => {
      showChanges(messages.filter(isHeld));
      this.handleLost(messages.map(({ ID = "" }) => ID));
    });
    eventCenter.addEvent(EVENT.MESSAGES_DELETED, (messageIDs) => {
      for (const messageID of messageIDs) this.showDeleted(messageID);
      this.handleLost(messageIDs);
    });
    eventCenter.addEvent(EVENT.MESSAGE_READ_BY_PEER, showChanges);
    eventCenter.addEvent(EVENT.MESSAGE_REACTIONS_UPDATED, (change) =>
      this.updateMessageReactionList([change]),
    );
    eventCenter.addEvent(EVENT.HISTORY_CLEARED, (conversationIDs) => {
      const openID = this.store.getData("conversation", "currentConversationID");
      if (conversationIDs.includes(openID)) this.pages.beginAnew();
      this.handleLostChats(conversationIDs);
    });
    this.pages.init();
    this.sending.init();
    this.readReceiptHandler.init();
    this.textOffers.init();
  }

  /** The next older page of the open conversation. */
  getMessageList(options?: PageOptions): Answer<MessageListPage> {
    return this.pages.getMessageList(options);
  }

  /** The next newer page, where the list ends before the newest message. */
  getNewerMessages(): Promise<void> {
    return this.pages.getNewerMessages();
  }

  forgetUser(): void {
    this.sending.forgetUser();
    this.reactions.forgetUser();
  }

  /** When users log out themselves, nothing of what they have written stays in the browser. */
  forgetUnsentMessages(userID: string): void {
    this.sending.unsent.forgetUser(userID);
  }

  /** With a chat go those that the user has not sent again. */
  dropFailedMessages(conversationID: string): void {
    this.sending.unsent.forget((message) => message.conversationID === conversationID);
  }

  /** Why a message could not be sent, as long as the page is there. */
  findFailure(messageID: string): unknown {
    return this.sending.unsent.get(messageID)?.failure;
  }

  isSending(): boolean {
    return this.sending.unsent.getAll().some(({ state }) => state === "leaving");
  }

  /** Whether something that is about to be sent, such as a file, would be lost with the page. */
  wouldLoseMessages(): boolean {
    const unsent = this.sending.unsent.getAll();
    return unsent.some(({ state, isKept }) => state !== "refused" && !isKept);
  }

  /** After each log-in: the open chat goes on, with what was written in the meantime. */
  catchUp(): Promise<void> {
    this.sending.handleLogin();
    return this.pages.catchUp();
  }

  updateMessageList(
    messages: readonly (ChatMessage | MessageModel)[],
    change: MessageListChange,
  ): void {
    this.list.update(messages, change);
  }

  /** Names and pictures, by user ID, that messages show in place of their own. */
  updateMessageInfo(infoByUserID: Readonly<Record<string, SenderInfo>>): void {
    this.list.updateMessageInfo(infoByUserID);
  }

  updateMessageReactionList(changes: readonly ReactionChange[]): void {
    this.reactions.updateMessageReactionList(changes);
  }

  /** The open chat holds only what is on its way then, and a page that is still expected comes too late. */
  async clearHistoryMessage(conversationID: string): Answer<object> {
    const answer = await this.client.clearHistoryMessage(conversationID);
    this.dropFailedMessages(conversationID);
    if (this.store.getData("conversation", "currentConversationID") === conversationID) {
      this.pages.clear();
      this.list.update(this.sending.unsent.getOf(conversationID), "send");
    }
    this.handleLostChats([conversationID]);
    return answer;
  }

  /** Shows the message at once and settles its state when the client answers. */
  sendMessage(message: ChatMessage, sendOptions?: SendOptions): Answer<SentMessage> {
    return this.sending.sendMessage(message, sendOptions);
  }

  /** Sends with the quote or reply that is stored, if there is one. */
  sendTextMessage(
    options: NewMessageOptions<{ text: string }>,
    sendOptions?: SendOptions,
  ): Answer<SentMessage> {
    return this.sending.sendWithQuote(
      options,
      (complete) => this.client.createTextMessage(complete),
      sendOptions,
    );
  }

  sendTextAtMessage(
    options: NewMessageOptions<{ text: string; atUserList: readonly string[] }>,
    sendOptions?: SendOptions,
  ): Answer<SentMessage> {
    return this.sending.sendWithQuote(
      options,
      (complete) => this.ask("createTextAtMessage", complete),
      sendOptions,
    );
  }

  sendImageMessage(
    options: NewMessageOptions<{ file: unknown }>,
    sendOptions?: SendOptions,
  ): Answer<SentMessage> {
    return this.sending.sendFile("createImageMessage", options, sendOptions);
  }

  sendAudioMessage(
    options: NewMessageOptions<{ file: unknown }>,
    sendOptions?: SendOptions,
  ): Answer<SentMessage> {
    return this.sending.sendFile("createAudioMessage", options, sendOptions);
  }

  sendVideoMessage(
    options: NewMessageOptions<{ file: unknown }>,
    sendOptions?: SendOptions,
  ): Answer<SentMessage> {
    return this.sending.sendFile("createVideoMessage", options, sendOptions);
  }

  sendFileMessage(
    options: NewMessageOptions<{ file: unknown }>,
    sendOptions?: SendOptions,
  ): Answer<SentMessage> {
    return this.sending.sendFile("createFileMessage", options, sendOptions);
  }

  sendCustomMessage(
    options: NewMessageOptions<{ data?: string; description?: string; extension?: string }>,
    sendOptions?: SendOptions,
  ): Answer<SentMessage> {
    return this.sending.send(
      options,
      (complete) => this.client.createCustomMessage(complete),
      sendOptions,
    );
  }

  sendFaceMessage(
    options: NewMessageOptions<{ index: number; data: string }>,
    sendOptions?: SendOptions,
  ): Answer<SentMessage> {
    return this.sending.send(
      options,
      (complete) => this.ask("createFaceMessage", complete),
      sendOptions,
    );
  }

  sendLocationMessage(
    options: NewMessageOptions<{ description: string; longitude: number; latitude: number }>,
    sendOptions?: SendOptions,
  ): Answer<SentMessage> {
    return this.sending.send(
      options,
      (complete) => this.ask("createLocationMessage", complete),
      sendOptions,
    );
  }

  async sendForwardMessage(
    targets: readonly ForwardTarget[],
    messages: readonly (ChatMessage | MessageModel)[],
    options?: ForwardOptions,
  ): Promise<ChatResponse<SentMessage>[]> {
    const { MessageForwarding } = await requireForwarding();
    return new MessageForwarding(this.sending).sendForwardMessage(targets, messages, options);
  }

  /** The next text goes out as an answer that quotes this message. */
  quoteMessage(message: ChatMessage): ChatMessage {
    const { QEPReport } = this.getEngine();
    this.store.update("chat", "quoteMessage", { message, type: "quote" });
    QEPReport.reportFeature(ReportedFeature.QUOTE);
    return message;
  }

  /** The next text goes out as a reply in this message's thread. */
  replyMessage(message: ChatMessage): ChatMessage {
    this.store.update("chat", "quoteMessage", { message, type: "reply" });
    return message;
  }

  modifyMessage(message: ChatMessage): Answer<SentMessage> {
    return this.sending.modifyMessage(message);
  }

  async revokeMessage(message: ChatMessage): Answer<SentMessage> {
    const answer = await this.sending.revokeMessage(message);
    this.handleLost([message.ID]);
    return answer;
  }

  resendMessage(message: ChatMessage): Answer<SentMessage> {
    return this.sending.resendMessage(message);
  }

  async deleteMessage(messages: readonly ChatMessage[]): Answer<{ messageList: ChatMessage[] }> {
    const answer = await this.sending.deleteMessage(messages);
    this.handleLost(answer.data.messageList.map(({ ID }) => ID));
    return answer;
  }

  async setMessageExtensions(
    message: ChatMessage,
    extensions: readonly MessageExtension[],
  ): Answer<unknown> {
    return this.ask("setMessageExtensions", message, extensions);
  }

  async getMessageExtensions(message: ChatMessage): Answer<unknown> {
    return this.ask("getMessageExtensions", message);
  }

  async deleteMessageExtensions(message: ChatMessage, keys: readonly string[]): Answer<unknown> {
    return this.ask("deleteMessageExtensions", message, keys);
  }

  async addMessageReaction(message: MessageModel, reactionID: string): Answer<unknown> {
    return this.ask("addMessageReaction", message.getMessage(), reactionID);
  }

  async removeMessageReaction(message: MessageModel, reactionID: string): Answer<unknown> {
    return this.ask("removeMessageReaction", message.getMessage(), reactionID);
  }

  getMessageReactions(options: { readonly messageList: readonly ChatMessage[] }): Promise<void> {
    return this.reactions.getMessageReactions(options);
  }

  async getAllUserListOfMessageReaction(options: {
    readonly message: MessageModel;
    readonly reactionID: string;
    readonly nextSeq?: number;
    readonly count?: number;
  }): Answer<{ userList: UserProfile[]; nextSeq: number }> {
    const message = options.message.getMessage();
    return this.ask("getAllUserListOfMessageReaction", { ...options, message });
  }

  /** The language that messages are translated into. */
  setTranslationLanguage(language: string): void {
    this.store.update("user", "targetLanguage", language);
  }

  async translateText(options: {
    readonly sourceTextList: readonly string[];
    readonly targetLanguage?: string;
    readonly sourceLanguage?: string;
  }): Answer<{ translatedTextList: string[] }> {
    const targetLanguage = this.store.getData("user", "targetLanguage");
    return this.ask("translateText", { targetLanguage, sourceLanguage: "auto", ...options });
  }

  async convertVoiceToText(options: {
    readonly message: MessageModel;
    readonly language?: string;
  }): Answer<{ result: string }> {
    const { message, language = "zh" } = options;
    return this.ask("convertVoiceToText", { message: message.getMessage(), language });
  }

  /** Merged messages inside others have no more than these fields. */
  async downloadMergedMessages(
    message: Pick<ChatMessage, "type" | "payload">,
  ): Promise<Pick<ChatMessage, "type" | "payload">> {
    return this.ask("downloadMergerMessage", message);
  }

  searchCloudMessages(options: SearchParams): Promise<ChatResponse<unknown> | undefined> {
    return this.getEngine().QEPSearch.searchCloudMessages(options);
  }

  enterTypingState(): void {
    this.sendTyping(true);
  }

  leaveTypingState(): void {
    this.sendTyping(false);
  }

  sendMessageReadReceipt(messages: readonly MessageModel[]): Answer<unknown> {
    return this.readReceiptHandler.sendMessageReadReceipt(messages);
  }

  getGroupMessageReadMemberList(options: ReadMemberOptions): Answer<ReadMembers> {
    return this.readReceiptHandler.getGroupMessageReadMemberList(options);
  }

  private showDeleted(messageID: string): void {
    const model = this.store.getMessageModel(messageID);
    if (!model) return;

    // After a new log-in the list may show what the client doesn't hold.
    model.isDeleted = model.getMessage().isDeleted = true;
    this.list.update([model], "edit");
  }

  /** Deleted for the user, or taken back by its sender. */
  private handleLost(messageIDs: readonly string[]): void {
    this.tellLoss(({ ID }) => messageIDs.includes(ID));
  }

  /** No search shows any more what was said there, on whatever device it was cleared or deleted. */
  handleLostChats(conversationIDs: readonly string[]): void {
    this.tellLoss(({ conversationID }) => conversationIDs.includes(conversationID ?? ""));
  }

  /** What is gone must not go out again as a quote. */
  private tellLoss(isLost: IsLost): void {
    const { message: quoted } = this.store.getData("chat", "quoteMessage");
    if (quoted && isLost(quoted)) this.store.update("chat", "quoteMessage", {});
    this.store.update("chat", "latestLoss", isLost);
  }

  private sendTyping(isStart: boolean): void {
    const isEnabled = this.store.getData("application", "enableTyping");
    if (isEnabled) this.typingHandler.sendTyping(isStart);
  }

  private onMessageReceived(messages: readonly ChatMessage[]): void {
    this.list.update(messages, "received");
    this.reactions.handleReceived(messages);
    this.store.update("chat", "newMessageList", messages);
  }
}

/** Few people need it when a chat opens. */
export const loadForwarding = () => import("./forward-messages.ts");

async function requireForwarding(): ReturnType<typeof loadForwarding> {
  try {
    return await loadForwarding();
  } catch (error) {
    const message = "The code for forwarding could not be loaded. Try again.";
    throw Object.assign(new Error(message, { cause: error }), {
      code: ERROR_CODE.NETWORK_ERROR,
    });
  }
}

/** Of a revoked message that the client doesn't hold, it tells only what the notice says. */
function isHeld(message: Partial<ChatMessage>): message is ChatMessage {
  return message.type !== undefined;
}
