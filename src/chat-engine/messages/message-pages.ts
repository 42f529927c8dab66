import { LatestCall } from "#common";
import {
  TYPES,
  type ChatInstance,
  type ChatMessage,
  type ChatResponse,
  type MessageListPage,
} from "#messaging";

import { ClientAccess } from "../engine/client-access.ts";
import { EngineErrorCode } from "../engine/error-codes.ts";
import type { JumpTarget } from "../store/chat-store.ts";
import type { MessageList } from "./message-list.ts";
import type { MessageReactions } from "./reactions.ts";
import type { ReadReceiptHandler } from "./read-receipt-handler.ts";
import type { MessageSending } from "./send-message.ts";
import type { TypingHandler } from "./typing-handler.ts";

type HoppingOptions = Parameters<ChatInstance["getMessageListHopping"]>[0];
type HoppingPage = Awaited<ReturnType<ChatInstance["getMessageListHopping"]>>["data"];
type PagePosition = Pick<HoppingOptions, "sequence" | "time">;

export interface PageOptions {
  readonly conversationID: string;
  readonly nextReqMessageID?: string;
}

const NEWER_MESSAGES = 1;

/** When so many messages have come while nobody was logged in, the list begins anew with the newest. */
const MAX_MISSED_MESSAGES = 100;

/**
 * Fills the list of the open conversation page by page: from the newest message backwards, or from the target
 * of a jump.
 */
export class MessagePages extends ClientAccess {
  /** Each time the list begins anew. An answer to a question from an earlier run comes too late. */
  private readonly runs = new LatestCall();
  private newestPage: "unasked" | "loading" | "loaded" | "outdated" | "failed" = "unasked";
  /** A jump waits for the newest page, which may bring its target. */
  private awaitedTarget: JumpTarget | undefined;
  /** Where the older messages begin when the list does not reach up from the newest page without a gap. */
  private positionInFront: PagePosition | undefined;
  /** Where newer messages begin when the list ends before the newest one. */
  private positionBehind: PagePosition | undefined;
  private conversationID = "";

  constructor(
    private readonly messageList: MessageList,
    private readonly sending: MessageSending,
    private readonly reactions: MessageReactions,
    private readonly readReceiptHandler: ReadReceiptHandler,
    private readonly typingHandler: TypingHandler,
  ) {
    super();
  }

  /** At every login of the engine; the store keeps each watcher once, and tells it what there is. */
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
    if (isOpen && this.positionInFront) return this.getMessagesInFront();

    const isSameRun = this.runs.join();
    const answer = await this.client.getMessageList(request);
    if (!isOpen || !isSameRun()) return answer;

    const { messageList, nextReqMessageID, isCompleted } = answer.data;
    this.messageList.update(messageList, "unshift");
    this.store.update("chat", "nextReqMessageID", nextReqMessageID);
    this.store.update("chat", "isCompleted", isCompleted);
    this.loadReactionsAndReaders(messageList);
    return answer;
  }

  /** The next newer page at the target of a jump. When the newest message is there, the jump has ended. */
  async getNewerMessages(): Promise<void> {
    if (!this.positionBehind) return;

    const isSameRun = this.runs.join();
    const { data } = await this.client.getMessageListHopping({
      conversationID: this.conversationID,
      ...this.positionBehind,
      direction: NEWER_MESSAGES,
    });
    if (!isSameRun()) return;

    this.messageList.update(data.messageList, "unshift");
    this.loadReactionsAndReaders(data.messageList);
    const next = nextPosition(data);
    if (next) this.setPositionBehind(next);
    else this.endJump();
  }

  /** With a new login the client begins without messages. The list stays, and gets those that it has missed. */
  async catchUp(): Promise<void> {
    // Around the target of a jump it holds no newest messages.
    if (!this.conversationID || this.positionBehind) return;

    if (this.newestPage === "loaded") this.newestPage = "outdated";
    if (this.newestPage !== "loading") await this.loadNewestPage();
  }

  /** With what the service has now. */
  beginAnew(): void {
    this.clear();
    void this.loadNewestPage();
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
    this.positionInFront = undefined;
    this.awaitedTarget = undefined;
    this.setPositionBehind(undefined);
  }

  private setPositionBehind(position: PagePosition | undefined): void {
    this.positionBehind = position;
    const hasNewer = position !== undefined;
    if (this.store.getData("chat", "hasNewer") !== hasNewer) {
      this.store.update("chat", "hasNewer", hasNewer);
    }
  }

  private readonly handleConversationOpened = (conversationID: string): void => {
    // The same user has logged in again and looks at the same chat.
    if (conversationID === this.conversationID) return;

    this.conversationID = conversationID;
    this.typingHandler.clearTypingStatus();
    this.typingHandler.sendTypingEnd();
    this.startRun();
    // Watchers aren't told: the screens still need the quote and the draft of the conversation that they leave.
    this.store.reset("chat");
    if (!conversationID) return;

    // The last conversation's messages must not stay on screen.
    this.messageList.announce();
    void this.loadNewestPage();
  };

  private readonly handleJump = (target: JumpTarget | undefined): void => {
    const conversationID = this.store.getData("conversation", "currentConversationID");
    if (!conversationID || (target && target.conversationID !== conversationID)) return;

    this.awaitedTarget = undefined;
    if (target) {
      // A page on its way may bring the target, and looks for it when it comes.
      if (this.newestPage === "loading") this.awaitedTarget = target;
      else void this.loadTarget(target);
    } else if (this.positionBehind) {
      this.beginAnew();
      this.getEngine().QEPConversation.markCurrentRead();
    }
  };

  /** The list reaches the newest message, except for what has come or was written in the meantime. */
  private endJump(): void {
    this.setPositionBehind(undefined);
    this.store.update("chat", "messageSource", undefined);
    this.newestPage = "outdated";
    void this.loadNewestPage();
    this.getEngine().QEPConversation.markCurrentRead();
  }

  /** A conversation that was opened without a connection would stay empty. */
  private readonly handleNetworkState = (state: string): void => {
    const isConnected = state === TYPES.NET_STATE_CONNECTED;
    const isMissing = this.newestPage === "failed" || this.newestPage === "outdated";
    if (isConnected && isMissing) void this.loadNewestPage();
  };

  private async loadNewestPage(): Promise<void> {
    const isSameRun = this.runs.join();
    const wasLoaded = this.newestPage === "outdated";
    this.newestPage = "loading";
    const openID = this.store.getData("conversation", "currentConversationID");
    this.messageList.update(this.sending.unsent.getOf(openID), "send");
    let result: "loaded" | "failed" | "outdated" = "loaded";
    try {
      await (wasLoaded ? this.loadMissedMessages() : this.getMessageList());
    } catch (error) {
      result = wasLoaded ? "outdated" : "failed";
      console.warn("QEPChatService.getMessageList failed:", error);
    }
    if (!isSameRun()) return;

    this.newestPage = result;
    const target = this.awaitedTarget;
    this.awaitedTarget = undefined;
    if (target) void this.loadTarget(target);
  }

  /** Pages back from the newest message until the list goes on. */
  private async loadMissedMessages(): Promise<void> {
    const { conversationID } = this;
    const isSameRun = this.runs.join();
    const missed: ChatMessage[] = [];
    let page: MessageListPage;
    let isJoined: boolean;
    do {
      const nextReqMessageID = missed.length > 0 ? page!.nextReqMessageID : "";
      page = (await this.client.getMessageList({ conversationID, nextReqMessageID })).data;
      if (!isSameRun()) return;

      missed.unshift(...page.messageList);
      isJoined = page.isCompleted || page.messageList.some(({ ID }) => this.isListed(ID));
    } while (!isJoined && missed.length < MAX_MISSED_MESSAGES);

    if (!isJoined) this.store.update("chat", "messageList", []);
    const oldest = this.store.getData("chat", "messageList").find(isSent);
    // The client has new objects for them.
    this.messageList.update(missed, "edit");
    this.messageList.update(missed, "unshift");
    this.loadReactionsAndReaders(missed);
    if (oldest && !missed.some(({ ID }) => ID === oldest.ID)) {
      this.positionInFront = { sequence: oldest.sequence, time: oldest.time };
    } else {
      this.positionInFront = undefined;
      this.store.update("chat", "nextReqMessageID", page.nextReqMessageID);
      this.store.update("chat", "isCompleted", page.isCompleted);
    }
  }

  private isListed(messageID: string): boolean {
    const listed = this.store.getMessageModel(messageID);
    return listed !== undefined && isSent(listed);
  }

  /** The service tells nothing more about a group that the user has lost. */
  private loadReactionsAndReaders(messageList: readonly ChatMessage[]): void {
    if (this.store.getConversationModel(this.conversationID)?.operationType) return;

    void this.reactions.getMessageReactions({ messageList });
    void this.readReceiptHandler.getMessageReadReceiptList(messageList);
  }

  /** The target and what was written after it. */
  private async loadTarget(target: JumpTarget): Promise<void> {
    if (this.store.getMessageModel(target.ID)) return;

    this.clear();
    const isSameRun = this.runs.join();
    const { sequence, time } = target;
    // From now on older messages are those before the target, also for a screen that asks for them at once.
    this.positionInFront = { sequence, time };
    this.setPositionBehind({ sequence, time });
    try {
      await this.getNewerMessages();
    } catch (error) {
      console.warn("QEPChatService.getMessageListHopping failed:", error);
      // Back to the newest messages: the list would stay empty.
      if (isSameRun()) this.store.update("chat", "messageSource", undefined);
    }
  }

  private async getMessagesInFront(): Promise<ChatResponse<MessageListPage>> {
    const isSameRun = this.runs.join();
    const { data } = await this.client.getMessageListHopping({
      conversationID: this.store.getData("conversation", "currentConversationID"),
      ...this.positionInFront,
    });
    if (isSameRun()) {
      this.positionInFront = nextPosition(data) ?? this.positionInFront;
      this.messageList.update(data.messageList, "unshift");
      this.store.update("chat", "isCompleted", data.isCompleted);
      this.loadReactionsAndReaders(data.messageList);
    }
    return { code: 0, data: { ...data, nextReqMessageID: "" } };
  }
}

function nextPosition(page: HoppingPage): PagePosition | undefined {
  const sequence = page.nextMessageSeq || undefined;
  const time = page.nextMessageTime || undefined;
  return page.isCompleted || !(sequence ?? time) ? undefined : { sequence, time };
}

function isSent({ status }: { readonly status: string }): boolean {
  return status === "success";
}
