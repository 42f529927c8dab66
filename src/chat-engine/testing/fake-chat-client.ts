/*
 * Stands in for the messaging client in tests, without a network. A proxy turns every operation
 * read from `client` into a function that leads to `handleCall`, which notes the call and then
 * looks for an answer: at once for plain values and created messages, by promise for the rest.
 * Tests steer it with scripted answers, failures and held calls, and read the noted calls
 * afterwards. The user ID and readiness are shared by login, logout, created messages and the
 * ready events.
 */
import {
  EVENT,
  TYPES,
  type ChatInstance,
  type ChatMessage,
  type PluginOperations,
} from "#messaging";

import { sampleMessage, sampleProfile } from "./sample-records.ts";

type Listener = (event: { name: string; data: unknown }) => unknown;
type Answer = (...args: never[]) => unknown;
type Operations = Required<ChatInstance & PluginOperations>;
type OperationName = keyof Operations;
type Settle = { resolve(data?: unknown): void; reject(error: unknown): void };

/**
 * Operations listed here return a message at once instead of a promise, with the type given here
 * whatever the options say.
 */
const elementTypeByCreation: Readonly<Partial<Record<OperationName, string>>> = {
  createTextMessage: TYPES.MSG_TEXT,
  createTextAtMessage: TYPES.MSG_TEXT,
  createCustomMessage: TYPES.MSG_CUSTOM,
  createImageMessage: TYPES.MSG_IMAGE,
  createAudioMessage: TYPES.MSG_AUDIO,
  createVideoMessage: TYPES.MSG_VIDEO,
  createFileMessage: TYPES.MSG_FILE,
  createFaceMessage: TYPES.MSG_FACE,
  createLocationMessage: TYPES.MSG_LOCATION,
  createMergerMessage: TYPES.MSG_MERGER,
};

/**
 * A messaging client without a network: `client` has every operation. Calls are noted, and answered as
 * a quiet account would be until a test scripts something else.
 */
export class FakeChatClient {
  readonly calls: { readonly name: OperationName; readonly args: readonly unknown[] }[] = [];
  readonly client: ChatInstance;

  private readonly listeners = new Map<string, Set<Listener>>();
  private readonly answers = new Map<OperationName, Answer>();
  private readonly heldCalls = new Map<OperationName, Settle[]>();

  /**
   * By default somebody is logged in already. A test of a real login needs `isReady` false, or
   * login only reports a repeat.
   */
  constructor(
    private userID = "alice",
    private isReady = true,
  ) {
    this.client = new Proxy({} as ChatInstance, {
      // A client that answers to "then" would be taken for a promise.
      get: (_target, name) =>
        typeof name === "string" && name !== "then"
          ? (...args: unknown[]) => this.handleCall(name as OperationName, args)
          : undefined,
    });
  }

  /** What calls of an operation are answered with: its `data`, or a function of the call's arguments. */
  answer(name: OperationName, data: unknown): void {
    // A function runs anew for each call, whereas a plain value is the same object every time.
    this.answers.set(name, typeof data === "function" ? (data as Answer) : () => data);
  }

  fail(name: OperationName, error: unknown): void {
    // The rejection is made when the call comes; made in advance, it would count as unhandled
    // until then.
    this.answers.set(name, () => Promise.reject(error));
  }

  /** Calls of this operation wait from now on. Each puts an entry into the list, with which the test settles it. */
  hold(name: OperationName): Settle[] {
    const waiting: Settle[] = [];
    // Goes before a scripted answer, but has no effect on operations that answer at once, as
    // `handleCall` returns earlier for those.
    this.heldCalls.set(name, waiting);
    return waiting;
  }

  /** From now on a quiet account's answer again. */
  resume(name: OperationName): void {
    // Calls that are already waiting stay unsettled; the test still has to settle them through its
    // list.
    this.answers.delete(name);
    this.heldCalls.delete(name);
  }

  /** The arguments of every call of an operation. */
  callsOf<Name extends OperationName>(name: Name): Parameters<Operations[Name]>[] {
    return this.calls.filter((call) => call.name === name).map((call) => call.args as never);
  }

  /** Tells the listeners of an event, as the client does. */
  emit(name: string, data?: unknown): void {
    for (const listener of this.listeners.get(name) ?? []) listener({ name, data });
  }

  listenerCount(name: string): number {
    return this.listeners.get(name)?.size ?? 0;
  }

  setReady(isReady: boolean): void {
    // Set before the event, so that a listener asking `isReady` gets the new state.
    this.isReady = isReady;
    this.emit(isReady ? EVENT.SDK_READY : EVENT.SDK_NOT_READY);
  }

  private handleCall(name: OperationName, args: readonly unknown[]): unknown {
    // Noted before an answer is chosen, so failed and held calls count too.
    this.calls.push({ name, args });
    const scripted = this.answers.get(name);
    const immediate = this.immediateAnswers[name];
    if (immediate)
      return scripted ? scripted(...(args as never[])) : immediate(...(args as never[]));

    const elementType = elementTypeByCreation[name];
    if (elementType) {
      // Run only for what it does, such as noting its arguments or throwing; its result is
      // dropped.
      scripted?.(...(args as never[]));
      return this.createMessage(elementType, args[0] as Partial<ChatMessage>);
    }

    const waiting = this.heldCalls.get(name);
    if (waiting) {
      return new Promise((resolve, reject) => {
        // Settling without data gives `{ code: 0, data: {} }`, while an error is passed on as it
        // is.
        waiting.push({ resolve: (data = {}) => resolve({ code: 0, data }), reject });
      });
    }
    return this.answerLater(scripted ?? this.quietAnswers[name], args);
  }

  private async answerLater(answer: Answer | undefined, args: readonly unknown[]) {
    // Being async, this turns a script that throws into a rejection. Null and undefined become an
    // empty record, but 0, false and "" are kept.
    return { code: 0, data: (await answer?.(...(args as never[]))) ?? {} };
  }

  /** These operations answer a value, not a promise. */
  private readonly immediateAnswers: Readonly<Partial<Record<OperationName, Answer>>> = {
    isReady: () => this.isReady,
    getLoginUser: () => this.userID,
    getServerTime: () => Date.now(),
    getTotalUnreadMessageCount: () => 0,
    findMessage: () => undefined,
    getSignalingInfo: () => undefined,
    use: () => undefined,
    setLogLevel: () => undefined,
    on: (name: string, listener: Listener) => {
      // The set takes a listener once, however often it is added.
      this.listeners.set(name, (this.listeners.get(name) ?? new Set()).add(listener));
    },
    off: (name: string, listener: Listener) => {
      this.listeners.get(name)?.delete(listener);
    },
  };

  private readonly quietAnswers: Readonly<Partial<Record<OperationName, Answer>>> = {
    login: ({ userID }: { userID: string }) => {
      // As the real client, whoever it is that logs in again.
      if (this.isReady) return { repeatLogin: true };

      this.userID = userID;
      this.isReady = true;
      // `isReady` is true from here on, but the event follows by timer, after the login's own
      // promise has had time to settle. With fake timers a test must advance the clock.
      setTimeout(() => this.emit(EVENT.SDK_READY), 1);
      return {};
    },
    logout: () => {
      // Cleared first, so listeners of the not-ready event already find no user.
      this.userID = "";
      if (this.isReady) this.setReady(false);
    },
    getMyProfile: () => sampleProfile(this.userID),
    getUserProfile: ({ userIDList }: { userIDList: string[] }) =>
      userIDList.map((userID) => sampleProfile(userID)),
    getConversationList: () => ({ conversationList: [], isSyncCompleted: true }),
    getMessageList: () => ({ messageList: [], nextReqMessageID: "", isCompleted: true }),
    getBlacklist: () => [],
    getFriendList: () => [],
    getFriendGroupList: () => [],
    getGroupList: () => ({ groupList: [], isSyncCompleted: true }),
    getFriendApplicationList: () => ({ friendApplicationList: [], unreadCount: 0 }),
    getUserStatus: () => ({ successUserList: [], failureUserList: [] }),
    subscribeUserStatus: () => ({ failureUserList: [] }),
    unsubscribeUserStatus: () => ({ failureUserList: [] }),
    // Marks the caller's own message and returns that same object, as resending, revoking and
    // deleting do too.
    sendMessage: (message: ChatMessage) => ({
      message: Object.assign(message, { status: "success" }),
    }),
    resendMessage: (message: ChatMessage) => ({
      message: Object.assign(message, { status: "success" }),
    }),
    modifyMessage: (message: ChatMessage) => ({ message }),
    revokeMessage: (message: ChatMessage) => ({
      message: Object.assign(message, { isRevoked: true }),
    }),
    deleteMessage: (messages: ChatMessage[]) => ({
      messageList: messages.map((message) => Object.assign(message, { isDeleted: true })),
    }),
  };

  private createMessage(type: string, options: Partial<ChatMessage>): ChatMessage {
    // Order decides here: `options` can replace the client time and the mentioned users, but not
    // what comes after them. A `conversationType` of "C2C" and a `to` of "bob" give the
    // conversation "C2Cbob".
    const message = sampleMessage({
      clientTime: Math.ceil(Date.now() / 1000),
      atUserList: (options.payload as { atUserList?: string[] } | undefined)?.atUserList,
      ...options,
      type,
      from: this.userID,
      conversationID: `${options.conversationType}${options.to}`,
      flow: "out",
      status: "unSend",
      time: Math.ceil(Date.now() / 1000),
    });
    const { clientTime, random } = message;
    // Built from the finished message, so a client time given in the options counts: alice, 1000
    // and 7 give "alice-1000-7".
    return Object.assign(message, { ID: `${this.userID}-${clientTime}-${random}` });
  }
}
