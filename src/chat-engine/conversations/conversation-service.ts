import type { ChatConversation, ChatMessage, ChatResponse } from "#messaging";

import { EngineServiceBase } from "../engine/engine-reference.ts";
import type { EngineError } from "../engine/error-codes.ts";
import { notBuiltYet } from "../engine/not-built-yet.ts";
import type { ConversationModel } from "../models/conversation-model.ts";

type Answer<Data> = Promise<ChatResponse<Data>>;

export type DeletedConversations =
  | string
  | { readonly conversationIDList: readonly string[]; readonly clearHistoryMessage?: boolean };

/** Keeps the conversation list and the open conversation in the store. */
export class QEPConversationService extends EngineServiceBase {
  private static instance: QEPConversationService | undefined;

  readonly serv = "QEPConversationService";

  static getInstance(): QEPConversationService {
    return (this.instance ??= new QEPConversationService());
  }

  init(): void {
    throw notBuiltYet("QEPConversationService.init");
  }

  /**
   * Opens a conversation; the empty ID closes the open one. Answers the opened model, an empty record
   * after closing, or the engine's record with code -100002 when the conversation is open already.
   */
  switchConversation(
    _conversationID: string,
  ): Promise<ConversationModel | EngineError | Record<string, never>> {
    throw notBuiltYet("QEPConversationService.switchConversation");
  }

  /** Asks the service for a conversation that is not in the list. */
  getConversationModel(_conversationID: string): Promise<ConversationModel | undefined> {
    throw notBuiltYet("QEPConversationService.getConversationModel");
  }

  /** Looks in the list only. */
  findConversation(_conversationID: string): ConversationModel | undefined {
    throw notBuiltYet("QEPConversationService.findConversation");
  }

  updateCurrentConversation(): void {
    throw notBuiltYet("QEPConversationService.updateCurrentConversation");
  }

  getConversationList(): Answer<{ conversationList: ChatConversation[] }> {
    throw notBuiltYet("QEPConversationService.getConversationList");
  }

  getConversationProfile(_conversationID: string): Answer<{ conversation: ChatConversation }> {
    throw notBuiltYet("QEPConversationService.getConversationProfile");
  }

  deleteConversation(_target: DeletedConversations): Answer<unknown> {
    throw notBuiltYet("QEPConversationService.deleteConversation");
  }

  pinConversation(_options: {
    readonly conversationID: string;
    readonly isPinned: boolean;
  }): Answer<unknown> {
    throw notBuiltYet("QEPConversationService.pinConversation");
  }

  muteConversation(_options: {
    readonly userIDList?: readonly string[];
    readonly groupID?: string;
    readonly messageRemindType: string;
  }): Answer<unknown> {
    throw notBuiltYet("QEPConversationService.muteConversation");
  }

  clearHistoryMessage(_conversationID: string): Answer<object> {
    throw notBuiltYet("QEPConversationService.clearHistoryMessage");
  }

  setMessageRead(_conversationID: string): Answer<unknown> {
    throw notBuiltYet("QEPConversationService.setMessageRead");
  }

  setConversationDraft(_options: {
    readonly conversationID: string;
    /** Its `abstract` is what the list shows. */
    readonly draftInfo?: object;
    readonly draftText?: string;
  }): Promise<void> {
    throw notBuiltYet("QEPConversationService.setConversationDraft");
  }

  updateConversation(_conversation: ChatConversation): void {
    throw notBuiltYet("QEPConversationService.updateConversation");
  }

  onConversationListUpdated(_conversations: readonly ChatConversation[]): void {
    throw notBuiltYet("QEPConversationService.onConversationListUpdated");
  }

  onTotalUnreadCountUpdated(_count: number): void {
    throw notBuiltYet("QEPConversationService.onTotalUnreadCountUpdated");
  }

  onMessageReceived(_messages: readonly ChatMessage[]): void {
    throw notBuiltYet("QEPConversationService.onMessageReceived");
  }
}
