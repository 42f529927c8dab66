import { EVENT, TYPES, type ChatInstance, type ChatResponse } from "#messaging";

import type { QEPConversationService } from "../conversations/conversation-service.ts";
import type { QEPFriendService } from "../friends/friend-service.ts";
import type { QEPGroupService } from "../groups/group-service.ts";
import type { QEPChatService } from "../messages/chat-service.ts";
import type { QEPSearch } from "../search/cloud-search.ts";
import type { QEPStore } from "../store/store.ts";
import type { QEPTranslateService } from "../translation/translate-service.ts";
import type { QEPUserService } from "../users/user-service.ts";
import { setEngine } from "./engine-reference.ts";
import type { EventCenter } from "./event-center.ts";
import { notBuiltYet } from "./not-built-yet.ts";
import type { QEPReport } from "./usage-report.ts";

/** What the engine carries, each under its key. */
export interface EngineModules {
  QEPStore: QEPStore;
  QEPTranslate: QEPTranslateService;
  QEPConversation: QEPConversationService;
  QEPChat: QEPChatService;
  QEPGroup: QEPGroupService;
  QEPUser: QEPUserService;
  QEPFriend: QEPFriendService;
  QEPReport: QEPReport;
  QEPSearch: QEPSearch;
}

export interface EngineLoginOptions {
  /** A client that is logged in already; without one the engine makes its own. */
  readonly chat?: ChatInstance;
  readonly SDKAppID: number;
  readonly userID: string;
  readonly userSig: string;
  readonly [option: string]: unknown;
}

/** Binds one messaging client to the chat's state and starts the services that keep it. */
export class QEPChatEngine implements EngineModules {
  private static instance: QEPChatEngine | undefined;

  readonly EVENT = EVENT;
  readonly TYPES = TYPES;

  chat: ChatInstance | undefined;
  userID = "";
  /** Whether a login has started the services. */
  isInited = false;
  eventCenter!: EventCenter;

  QEPStore!: QEPStore;
  QEPTranslate!: QEPTranslateService;
  QEPConversation!: QEPConversationService;
  QEPChat!: QEPChatService;
  QEPGroup!: QEPGroupService;
  QEPUser!: QEPUserService;
  QEPFriend!: QEPFriendService;
  QEPReport!: QEPReport;
  QEPSearch!: QEPSearch;

  constructor() {
    setEngine(this);
  }

  static getInstance(): QEPChatEngine {
    return (this.instance ??= new QEPChatEngine());
  }

  mount<Name extends keyof EngineModules>(name: Name, module: EngineModules[Name]): void {
    (this as EngineModules)[name] = module;
  }

  login(_options: EngineLoginOptions): Promise<ChatResponse<Record<string, unknown>> | object> {
    throw notBuiltYet("QEPChatEngine.login");
  }

  logout(): Promise<ChatResponse<object>> {
    throw notBuiltYet("QEPChatEngine.logout");
  }

  destroy(): Promise<void> {
    throw notBuiltYet("QEPChatEngine.destroy");
  }

  isReady(): boolean {
    return this.chat?.isReady() ?? false;
  }

  setLogLevel(_level: number): void {
    throw notBuiltYet("QEPChatEngine.setLogLevel");
  }

  getMyUserID(): string {
    return this.userID;
  }

  resetStore(): void {
    throw notBuiltYet("QEPChatEngine.resetStore");
  }

  initService(): void {
    throw notBuiltYet("QEPChatEngine.initService");
  }

  initOptionalServices(): void {
    throw notBuiltYet("QEPChatEngine.initOptionalServices");
  }

  createChat(_options: EngineLoginOptions): void {
    throw notBuiltYet("QEPChatEngine.createChat");
  }

  loginChat(_options: EngineLoginOptions): Promise<ChatResponse<Record<string, unknown>>> {
    throw notBuiltYet("QEPChatEngine.loginChat");
  }

  onSDKReady(): void {
    throw notBuiltYet("QEPChatEngine.onSDKReady");
  }

  onSDKNotReady(): void {
    throw notBuiltYet("QEPChatEngine.onSDKNotReady");
  }
}
