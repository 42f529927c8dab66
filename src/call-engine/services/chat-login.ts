/*
 * Brings a messaging client to the state where the wanted user is logged in and the client is
 * ready, and settles the login promise accordingly. The client and the manager are static, so the
 * page shares one of each. A login stores the client, listens to its ready events, changes the
 * user where needed and may then queue a waiter. The next ready or not-ready event settles that
 * waiter, or else its own timer does.
 */
import { type ChatInstance, ERROR_CODE, EVENT } from "#messaging";

import type { UsageLog } from "../module.ts";

const LOGIN_PATIENCE_MS = 2000;

interface LoginRequest {
  readonly userId: string;
  readonly userSig: string;
  readonly chat: ChatInstance;
  /** Somebody else logs this client in and out, and calls follow. */
  readonly isForeign: boolean;
}

interface Waiter {
  readonly userId: string;
  resolve(): void;
  reject(error: Error): void;
}

/** Sees to it that the messaging client is logged in as the wanted user, and ready. */
export class ChatLoginManager {
  private static chat: ChatInstance | undefined;
  private static chatLoginManager: ChatLoginManager | undefined;

  private waitingReadyQueue: Waiter[] = [];

  private constructor(private readonly logger: UsageLog) {}

  static getInstance(logger: UsageLog): ChatLoginManager {
    // The first caller's logger stays in use; a logger passed later is ignored.
    return (ChatLoginManager.chatLoginManager ??= new ChatLoginManager(logger));
  }

  async login({ userId, userSig, chat, isForeign }: LoginRequest): Promise<void> {
    if (isOutdated(chat)) throw new Error("Current chat version is not supported, please use v3.");

    ChatLoginManager.chat = chat;
    this.bindKOVEvent(chat);
    const loggedInUser = chat.getLoginUser();
    if (loggedInUser === userId && chat.isReady()) return;

    // With ann logged in and ben wanted, ann is logged out first. For a foreign login neither step
    // happens, and the wait below depends on the other party.
    if (loggedInUser !== userId && !isForeign) {
      if (loggedInUser) await this.doLogout();
      await this.doLogin({ userId, userSig, chat });
    }
    // Ready may have come during the login, when no waiter was queued yet. Without asking again,
    // such a login would wait for an event that has passed and fail after 2 s.
    if (chat.getLoginUser() !== userId || !chat.isReady()) await this.waitUntilReady(userId);
  }

  async logout(): Promise<void> {
    await this.doLogout();
    ChatLoginManager.chat = undefined;
  }

  private async doLogin({ userId, userSig, chat }: Omit<LoginRequest, "isForeign">): Promise<void> {
    this.logger.debug(`[kov] chat.login with userId: ${userId}`);
    try {
      await chat.login({ userID: userId, userSig });
      this.logger.info("[kov] chat.login success:");
    } catch (error) {
      this.logger.debug("[kov] chat.login error: ", { error });
      // The client is on its way in already.
      if ((error as { code?: number }).code !== ERROR_CODE.REPEAT_LOGIN) throw error;
    }
  }

  private async doLogout(): Promise<void> {
    if (!ChatLoginManager.chat) return;

    this.logger.debug("[kov] chat.logout.");
    await ChatLoginManager.chat.logout();
    this.logger.info("[kov] chat.logout success.");
  }

  private waitUntilReady(userId: string): Promise<void> {
    return new Promise((resolve, reject) => {
      const waiter = { userId, resolve, reject };
      this.waitingReadyQueue.push(waiter);
      setTimeout(() => {
        // If an event took this waiter before, the filter finds nothing and the rejection has no
        // effect, since a promise settles once. So the timer needn't be cleared.
        this.waitingReadyQueue = this.waitingReadyQueue.filter((other) => other !== waiter);
        reject(new Error("login timeout"));
      }, LOGIN_PATIENCE_MS);
    });
  }

  private bindKOVEvent(chat: ChatInstance): void {
    for (const name of [EVENT.SDK_READY, EVENT.SDK_NOT_READY] as const) {
      // Taking the handler off first keeps repeated logins with one client from stacking it.
      chat.off(name, this.handleReadyState, this);
      chat.on(name, this.handleReadyState, this);
    }
  }

  private handleReadyState({ name }: { readonly name: string }): void {
    this.logger.debug(`onKOVReadyStateUpdate event: ${name}`);
    const waiters = this.waitingReadyQueue;
    this.waitingReadyQueue = [];
    const loggedInUser = ChatLoginManager.chat?.getLoginUser() ?? "";
    for (const { userId, resolve, reject } of waiters) {
      if (name !== EVENT.SDK_READY) reject(new Error("sdk not ready"));
      else if (userId === loggedInUser) resolve();
      else reject(new Error(`user ${loggedInUser} has Logged`));
    }
  }
}

/** A client of the time before plug-ins and invitations. */
export function isOutdated(chat: Partial<ChatInstance>): boolean {
  // Having either method is enough to pass; only a client that lacks both is refused.
  return typeof chat.use !== "function" && typeof chat.addSignalingListener !== "function";
}
