import type { ChatMessage } from "../message/chat-message.ts";
import type { ElementList } from "../message/parsing/elements.ts";
import type { ChatConversation } from "../plugins/conversation/chat-conversation.ts";
import type { AnswerBody, CommandName, CommandRequest } from "../protocol/index.ts";
import type { ReportRecordOptions, SSOLogData } from "./report-log/report-record.ts";
import type { ConversationModule } from "../message/conversation-module.ts";
import type { MessageModule } from "../message/message-module.ts";
import type { UserModule } from "../message/users/user-module.ts";
import type { LoginModule } from "./session/login-module.ts";

/** A request, an answer or a push: one frame of the connection. */
export interface ProtocolData<Body = unknown> {
  readonly head: {
    readonly servcmd: string;
    readonly seq: number;
    readonly [field: string]: unknown;
  };
  readonly body: Body;
}

export interface SendOptions {
  /** `seq` and `servcmd` of the head written together. Without it nobody waits for an answer. */
  readonly requestId?: string;
  readonly timeout?: number;
  readonly canResend?: boolean;
  readonly shouldRejectOnError?: boolean;
}

/** The only connection to the messaging service. */
export interface ChatChannel {
  init(): void;
  dispose(): void;
  connect(): void;
  disconnect(): void;
  /** Replaces the connection at once, by one to the next address. */
  reconnect(): void;
  /** Replaces a connection that is open but of no use, such as one on which the login failed, after a pause. */
  reconnectLater(): void;
  /** Resolves with the answer's body; rejects with a `FailedRequest`. Throws when a check refuses the request. */
  sendPacket(
    packet: ProtocolData,
    options: SendOptions & { readonly requestId: string },
  ): Promise<unknown>;
  /** Without a request ID nobody waits, and there is no promise. */
  sendPacket(packet: ProtocolData, options?: SendOptions): Promise<unknown> | undefined;
  /** The check gets the last word of each command and refuses a send by throwing. */
  registerBeforeSendInterceptor(check: (command: string) => void, context?: unknown): void;
  getSocketAdapter(): { getId(): number } | undefined;
  isPrivateNetWork(): boolean;
  /** Ends every waiting request of a user who is logged out. */
  rejectPendingRequests(): void;
}

export interface LogDetails {
  readonly error?: unknown;
  readonly costTime?: number;
  readonly eventType?: number;
  readonly code?: number;
  readonly message?: string;
  readonly moreMessage?: string;
  readonly uiPlatform?: number;
  readonly startTime?: number;
  readonly [field: string]: unknown;
}

type WriteLine = (method: string, message?: string, details?: LogDetails) => void;

/** The one logger of the client: to the console, and in batches to the service. */
export interface ReportLog {
  readonly debug: WriteLine;
  readonly info: WriteLine;
  readonly warn: WriteLine;
  readonly error: WriteLine;
  /** Ask before building a costly debug text on the way of every message. */
  isDebugOn(): boolean;
  setLogLevel(level: number): void;
  /** A record without a console line. Its `end` hands it over for upload. */
  createSSOLogData(options?: ReportRecordOptions): SSOLogData;
  uploadSSOLogData(): Promise<void>;
  init(): void;
}

/** Sends a request by its command and resolves with the answer's body; rejects with a `FailedRequest`. */
export type BuildAndSendPacket = <Name extends CommandName>(request: {
  readonly servcmd: Name;
  readonly data: CommandRequest<Name>;
  readonly timeout?: number;
}) => Promise<AnswerBody<Name>>;

/** What a notice of a changed message says. */
export interface MessageModification {
  readonly from: string;
  readonly to?: string;
  readonly groupID?: string;
  readonly topicID?: string;
  readonly elements: ElementList | null;
  readonly clientTime: number;
  readonly random: number;
  readonly sequence: number;
  readonly time: number;
  readonly messageVersion: number;
  readonly cloudCustomData?: string;
  readonly checkResult?: number;
}

export interface MessageDataHandler {
  storeConversationMessage(message: ChatMessage, replace?: boolean): boolean;
  deleteConversationMessage(message: ChatMessage): void;
  deleteConversationMessageList(conversationID: string): void;
  modifyConversationMessage(
    conversationID: string,
    modification: MessageModification,
  ): { isUpdated: boolean; message: ChatMessage | null };
  revokeMessage(revoked: {
    conversationID: string;
    sequence: number;
    random?: number;
    revoker: string;
  }): ChatMessage | undefined;
  findMessage(messageID: string): ChatMessage | null;
  /** For what an interruption has kept back: it goes in front of the messages that have come since. */
  storeMissedMessages(messages: readonly ChatMessage[]): ChatMessage[];
  prependLocalMessageList(page: {
    messageList: readonly ChatMessage[];
    conversationID: string;
  }): ChatMessage[];
  storeSparseMessageList(messages: readonly ChatMessage[]): void;
  getLocalMessageList(conversationID: string): ChatMessage[];
  getSparseMessageList(conversationID: string): ChatMessage[];
  getContinuousMessagesByConversation(): Map<string, Map<string, ChatMessage>>;
  isInMessageList(message: ChatMessage): boolean;
  getLatestMsgSentByMe(conversationID: string): ChatMessage | undefined;
  getLatestMsgSentByPeer(conversationID: string): ChatMessage | undefined;
  addRandomOfSentMessage(random: number): void;
  removeRandomOfSentMessage(random: number): void;
  /** True only for the current user's own messages: others may draw the same random number. */
  isMessageSentByCurrentInstance(message: ChatMessage): boolean;
  updateNickAndAvatarOfSentMessage(change: {
    conversationID: string;
    latestNick: string;
    latestAvatar: string;
    isSentByMe?: boolean;
  }): void;
}

export type { ChatConversation, ConversationModule, LoginModule, MessageModule, UserModule };
