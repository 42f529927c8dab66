/*
 * Types alone, with no code at run time: the contract between the application and the chat client.
 * A message is made at once by one of the create methods, and the object they return is what
 * `sendMessage` and `modifyMessage` take. Calls that ask for chat data or change it answer with a
 * promise of a `ChatResponse`, while readiness, the logged-in user and the server time are read
 * directly. Listeners registered with `on` get what arrives unasked. What plug-ins add comes in
 * through `PluginOperations`, which the interface extends.
 */
import type { HoppingOptions, HoppingPage } from "./messages/history/hopping.ts";
import type { EventListenerOf, EventName } from "./core/events/event-contents.ts";
import type { ChatPlugin } from "./core/plugin-manager.ts";
import type { LoginOptions, LoginResult } from "./core/session/login.ts";
import type { ChatMessage } from "./messages/chat-message.ts";
import type { SendMessageOptions } from "./messages/message-requests.ts";
import type { SendResult } from "./messages/message-sender.ts";
import type { UserStatus } from "./users/user-status.ts";
import type { PluginOperations } from "./plugin-operations.ts";
import type { ChatResponse, MessagePriority, UserFailure, UserProfile } from "./records.ts";

/**
 * The payload type is set by the method that takes the options: text messages need `text`, custom
 * ones may leave out each of their three fields. The other fields are the same for both.
 */
export interface CreateMessageOptions<Payload> {
  readonly to: string;
  readonly conversationType: string;
  readonly payload: Payload;
  readonly priority?: MessagePriority;
  readonly cloudCustomData?: string;
  readonly needReadReceipt?: boolean;
  readonly receiverList?: string[];
  readonly isSupportExtension?: boolean;
  readonly customModerationConfigurationID?: string;
}

export interface MessageListPage {
  readonly messageList: ChatMessage[];
  /**
   * The cursor for the following page: hand it back to `getMessageList` under the same name.
   */
  readonly nextReqMessageID: string;
  readonly isCompleted: boolean;
}

/**
 * The client as the application sees it. Login and parameter faults throw a `ChatError` at the call;
 * whatever the service refuses rejects with one.
 */
export interface ChatInstance extends PluginOperations {
  login(options: LoginOptions): Promise<ChatResponse<LoginResult>>;
  logout(): Promise<ChatResponse<object>>;
  destroy(): Promise<void>;
  isReady(): boolean;
  getLoginUser(): string;
  getServerTime(): number;

  /**
   * The event name decides the listener's type, so a handler that reads the wrong `data` for its
   * event does not compile.
   */
  on<Name extends EventName>(event: Name, listener: EventListenerOf<Name>, context?: unknown): void;
  off<Name extends EventName>(
    event: Name,
    listener: EventListenerOf<Name>,
    context?: unknown,
  ): void;
  use(plugins: ChatPlugin | readonly ChatPlugin[]): void;
  setLogLevel(level: number): void;
  callExperimentalAPI(name: string, options?: unknown): Promise<unknown>;

  createTextMessage(options: CreateMessageOptions<{ text: string }>): ChatMessage;
  createCustomMessage(
    options: CreateMessageOptions<{ data?: string; description?: string; extension?: string }>,
  ): ChatMessage;
  sendMessage(
    message: ChatMessage,
    options?: SendMessageOptions,
  ): Promise<ChatResponse<SendResult>>;
  modifyMessage(message: ChatMessage): Promise<ChatResponse<{ message: ChatMessage }>>;
  /**
   * `nextReqMessageID` may be left out, as on a first call, which has no earlier page to take it
   * from.
   */
  getMessageList(options: {
    conversationID: string;
    nextReqMessageID?: string;
  }): Promise<ChatResponse<MessageListPage>>;
  /** A page around some older message. The next one begins at the sequence or time that comes with it. */
  getMessageListHopping(options: HoppingOptions): Promise<ChatResponse<HoppingPage>>;
  clearHistoryMessage(conversationID: string): Promise<ChatResponse<{ conversationID: string }>>;

  /**
   * The response may carry `undefined` as its data even though the promise resolved, so check it
   * before reading fields.
   */
  getMyProfile(): Promise<ChatResponse<UserProfile | undefined>>;
  getUserProfile(options: { userIDList: readonly string[] }): Promise<ChatResponse<UserProfile[]>>;
  updateMyProfile(options: Partial<UserProfile>): Promise<ChatResponse<UserProfile>>;

  /** The user's own words beside the online status. */
  setSelfStatus(options: { customStatus: string }): Promise<ChatResponse<UserStatus>>;
  /**
   * A resolved promise does not mean that every user was found: those that failed stand in a list
   * of their own beside the successful ones.
   */
  getUserStatus(options: {
    userIDList: readonly string[];
  }): Promise<ChatResponse<{ successUserList: UserStatus[]; failureUserList: UserFailure[] }>>;
  /**
   * Answers with the failures alone; unlike `getUserStatus` it has no list of the users for whom
   * it worked.
   */
  subscribeUserStatus(options: {
    userIDList: readonly string[];
  }): Promise<ChatResponse<{ failureUserList: UserFailure[] }>>;
  /** Without users it ends all subscriptions. */
  unsubscribeUserStatus(options?: {
    userIDList?: readonly string[];
  }): Promise<ChatResponse<{ failureUserList: UserFailure[] }>>;
}
