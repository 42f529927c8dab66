import { LatestCall } from "#common";
import { TYPES, type ChatInstance, type ChatResponse, type MessageListPage } from "#messaging";

import { ClientAccess } from "../engine/client-access.ts";
import { EngineErrorCode } from "../engine/error-codes.ts";
import type { JumpTarget } from "../store/chat-store.ts";
import type { MessageList } from "./message-list.ts";
import type { MessageReactions } from "./reactions.ts";
import type { ReadReceiptHandler } from "./read-receipt-handler.ts";
import type { MessageSending } from "./send-message.ts";
import type { TypingHandler } from "./typing-handler.ts";

type HoppingOptions = Parameters<ChatInstance["getMessageListHopping"]>[0];
type PagePosition = Pick<HoppingOptions, "sequence" | "time">;

export interface PageOptions {
  readonly conversationID: string;
  readonly nextReqMessageID?: string;
}

const NEWER_MESSAGES = 1;

/**
 * Fills the list of the open conversation page by page: from the newest message backwards, or from the target
 * of a jump.
 */
export class MessagePages extends ClientAccess {
  /** Each time the list begins anew. An answer to a question from an earlier run comes too late. */
  private readonly runs = new LatestCall();
  private newestPage: "unasked" | "loading" | "loaded" | "failed" = "unasked";
  private isJumping = false;
  /** Where the older messages begin while the list shows the target of a jump. */
  private positionBeforeTarget: PagePosition | undefined;
  private lastConversationID = "";

  constructor(
    private readonly messageList: MessageList,
    private readonly sending: MessageSending,
    private readonly reactions: MessageReactions,
    private readonly readReceiptHandler: ReadReceiptHandler,
    private readonly typingHandler: TypingHandler,
  ) {
    super();
  }

  /** At every login of the engine; the store knows the watchers and keeps each once. */
  init(): void {
    this.store.watch("conversation", { currentConversationID: this.handleConversationOpened });
    this.store.watch("chat", { messageSource: this.handleJump });
    this.store.watch("user", { netStateChange: this.handleNetworkState });
  }

  async getMessageList(options?: PageOptions): Promise<ChatResponse<MessageListPage>> {
    if (!this.getEngine().isReady()) return Promise.reject(EngineErrorCode.GET_MSG_LIST_ERROR);

    const openID = this.store.getData("conversation", "currentConversationID");
    const request = options ?? {
      conversationID: openID,
      nextReqMessageID: this.store.getData("chat", "nextReqMessageID"),
    };
    const isOpen = request.conversationID === openID;
    if (isOpen && this.store.getData("chat", "isCompleted")) {
      return { code: 0, data: { messageList: [], nextReqMessageID: "", isCompleted: true } };
    }
    if (isOpen && this.positionBeforeTarget) return this.getMessagesBeforeTarget();

    const isSameRun = this.runs.join();
    const answer = await this.client.getMessageList(request);
    if (!isOpen || !isSameRun()) return answer;

    const { messageList, nextReqMessageID, isCompleted } = answer.data;
    this.messageList.update(messageList, "unshift");
    this.store.update("chat", "nextReqMessageID", nextReqMessageID);
    this.store.update("chat", "isCompleted", isCompleted);
    // The service tells nothing more about a group that the user has lost.
    if (!this.store.getConversationModel(openID)?.operationType) {
      void this.reactions.getMessageReactions({ messageList });
      void this.readReceiptHandler.getMessageReadReceiptList(messageList);
    }
    return answer;
  }

  /** The list begins anew, without messages and with everything left to load. */
  clear(): void {
    this.startRun();
    this.store.update("chat", "messageList", []);
    this.store.update("chat", "nextReqMessageID", "");
    this.store.update("chat", "isCompleted", false);
  }

  private startRun(): void {
    this.runs.cancel();
    this.newestPage = "unasked";
    this.positionBeforeTarget = undefined;
  }

  private readonly handleConversationOpened = (conversationID: string): void => {
    this.typingHandler.clearTypingStatus();
    this.typingHandler.sendTypingEnd();
    // Watchers aren't told: the screens still need the quote and the draft of the conversation that they leave.
    this.store.reset("chat");
    this.startRun();
    this.isJumping = false;
    if (!conversationID) return;

    // Another conversation's messages must not stay on screen. Those of the same one, opened again after a
    // new login, may until the page is there.
    if (conversationID !== this.lastConversationID) this.messageList.announce();
    this.lastConversationID = conversationID;
    void this.loadNewestPage();
  };

  private readonly handleJump = (target: JumpTarget | undefined): void => {
    const conversationID = this.store.getData("conversation", "currentConversationID");
    if (!conversationID || (target && target.conversationID !== conversationID)) return;

    const wasJumping = this.isJumping;
    this.isJumping = target !== undefined;
    if (target) {
      // A page on its way may bring the target, and looks for it when it comes.
      if (this.newestPage !== "loading") void this.loadTarget(target);
    } else if (wasJumping) {
      // Messages that came in the meantime are missing in the list, even if it held the target before.
      this.clear();
      void this.loadNewestPage();
      this.getEngine().QEPConversation.markCurrentRead();
    }
  };

  /** A conversation that was opened without a connection would stay empty. */
  private readonly handleNetworkState = (state: string): void => {
    const isConnected = state === TYPES.NET_STATE_CONNECTED;
    if (isConnected && this.newestPage === "failed") void this.loadNewestPage();
  };

  private async loadNewestPage(): Promise<void> {
    const isSameRun = this.runs.join();
    this.newestPage = "loading";
    const openID = this.store.getData("conversation", "currentConversationID");
    this.messageList.update(this.sending.getOnTheWay(openID), "send");
    let result: "loaded" | "failed" = "loaded";
    try {
      await this.getMessageList();
    } catch (error) {
      result = "failed";
      console.warn("QEPChatService.getMessageList failed:", error);
    }
    if (!isSameRun()) return;

    this.newestPage = result;
    const target = this.store.getData("chat", "messageSource");
    if (target && this.isJumping) void this.loadTarget(target);
  }

  /** The target and what was written after it. */
  private async loadTarget(target: JumpTarget): Promise<void> {
    if (this.store.getMessageModel(target.ID)) return;

    this.clear();
    const isSameRun = this.runs.join();
    const { sequence, time } = target;
    // From now on older messages are those before the target, also for a screen that asks for them at once.
    this.positionBeforeTarget = { sequence, time };
    try {
      const answer = await this.client.getMessageListHopping({
        conversationID: this.store.getData("conversation", "currentConversationID"),
        sequence,
        time,
        direction: NEWER_MESSAGES,
      });
      if (!isSameRun()) return;

      // Its "isCompleted" speaks of newer messages. Whether there are older ones, the next page will tell.
      this.messageList.update(answer.data.messageList, "unshift");
    } catch (error) {
      console.warn("QEPChatService.getMessageListHopping failed:", error);
      // Back to the newest messages: the list would stay empty.
      if (isSameRun()) this.store.update("chat", "messageSource", undefined);
    }
  }

  private async getMessagesBeforeTarget(): Promise<ChatResponse<MessageListPage>> {
    const isSameRun = this.runs.join();
    const { data } = await this.client.getMessageListHopping({
      conversationID: this.store.getData("conversation", "currentConversationID"),
      ...this.positionBeforeTarget,
    });
    if (isSameRun()) {
      this.positionBeforeTarget = {
        sequence: data.nextMessageSeq || undefined,
        time: data.nextMessageTime || undefined,
      };
      this.messageList.update(data.messageList, "unshift");
      this.store.update("chat", "isCompleted", data.isCompleted);
    }
    return { code: 0, data: { ...data, nextReqMessageID: "" } };
  }
}
