import {
  create,
  EVENT,
  TYPES,
  VERSION,
  type ChatInstance,
  type ChatResponse,
  type CreateOptions,
} from "#messaging";

import type { QEPConversationService } from "../conversations/conversation-service.ts";
import { getHostGlobal } from "../core-kit/host-global.ts";
import type { QEPFriendService } from "../friends/friend-service.ts";
import type { QEPGroupService } from "../groups/group-service.ts";
import type { QEPChatService } from "../messages/chat-service.ts";
import type { QEPSearch } from "../search/cloud-search.ts";
import type { QEPStore, SubStoreName } from "../store/store.ts";
import type { QEPTranslateService } from "../translation/translate-service.ts";
import type { QEPUserService } from "../users/user-service.ts";
import { AwaitedReturn } from "./awaited-return.ts";
import { setEngine } from "./engine-reference.ts";
import { EngineErrorCode } from "./error-codes.ts";
import { EventCenter } from "./event-center.ts";
import { messagingPlugins } from "./messaging-plugins.ts";
import { PlatformInfo } from "./platform-info.ts";
import { forgetTextsOfOthers } from "./texts-left-behind.ts";
import type { QEPReport } from "./usage-report.ts";

/** The applications that demonstrate the app; their users are greeted with more words. */
const DEMONSTRATION_APP_IDS: readonly number[] = [1_600_000_901, 1_600_000_902];

const userSubStores = [
  "chat",
  "conversation",
  "group",
  "user",
  "search",
  "friend",
  "custom",
] as const satisfies readonly SubStoreName[];

type LoginAnswer = Awaited<ReturnType<ChatInstance["login"]>>;

/** What the engine carries, each under its key. */
interface EngineModules {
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

interface EngineLoginOptions extends CreateOptions {
  /** A client that is logged in already; without one the engine makes its own. */
  readonly chat?: ChatInstance;
  readonly SDKAppID: number;
  readonly userID: string;
  readonly userSig: string;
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
  readonly eventCenter = new EventCenter(this);

  QEPStore!: QEPStore;
  QEPTranslate!: QEPTranslateService;
  QEPConversation!: QEPConversationService;
  QEPChat!: QEPChatService;
  QEPGroup!: QEPGroupService;
  QEPUser!: QEPUserService;
  QEPFriend!: QEPFriendService;
  QEPReport!: QEPReport;
  QEPSearch!: QEPSearch;

  /** A login that waits until the client is ready. */
  private pendingLogin?: { resolve(): void; reject(error: Error): void };
  private readonly renewedLogin = new AwaitedReturn();

  constructor() {
    setEngine(this);
  }

  static getInstance(): QEPChatEngine {
    getHostGlobal()["__$RTC_CHAT__"] = messagingPlugins;
    return (this.instance ??= new QEPChatEngine());
  }

  mount<Name extends keyof EngineModules>(name: Name, module: EngineModules[Name]): void {
    (this as EngineModules)[name] = module;
  }

  /** Starts the services for a user. With a client that is ready it ends at once. */
  async login(options: EngineLoginOptions): Promise<LoginAnswer | object> {
    const { SDKAppID, userID } = options;
    // Nothing of somebody else may stay on the screen. What the same user has opened, also since the page came, does.
    if (this.userID && this.userID !== userID) this.forgetUser();

    this.createChat(options);
    this.userID = userID;
    const isOfficial = DEMONSTRATION_APP_IDS.includes(SDKAppID);
    PlatformInfo.getInstance().initOfficial(isOfficial);
    this.QEPStore.update("application", "isOfficial", isOfficial);
    this.QEPStore.update("application", "SDKVersion", VERSION);

    this.eventCenter.bindIMEvents();
    this.eventCenter.removeEvents();
    forgetTextsOfOthers(userID);
    this.initService();

    if (options.chat && this.isReady()) {
      console.log("QEPChatEngine.login ok, from QEPCore.");
      this.handleReady();
      return {};
    }
    this.eventCenter.addEvent(EVENT.SDK_READY, () => this.onSDKReady());
    this.eventCenter.addEvent(EVENT.SDK_NOT_READY, () => this.onSDKNotReady());
    return this.loginChat(options);
  }

  logout(): Promise<ChatResponse<object>> {
    const chat = this.requireClient();
    this.forgetUser();
    return chat.logout();
  }

  destroy(): Promise<void> {
    const chat = this.requireClient();
    this.forgetUser();
    return chat.destroy();
  }

  /** Empties what the screens show and lets go of the client, whoever is still logged in there. */
  forgetUser(): void {
    this.eventCenter.unbindIMEvents();
    this.chat = undefined;
    this.userID = "";
    this.isInited = false;
    this.renewedLogin.settle(false);
    this.QEPChat.forgetUser();
    this.resetStore(true);
  }

  /** For work of a user that a lost log-in has ended. Answers whether it can go on, as soon as that is known. */
  async waitForRenewedLogin(userID: string): Promise<boolean> {
    return userID === this.userID && (this.isReady() || this.renewedLogin.wait());
  }

  isReady(): boolean {
    return this.chat?.isReady() ?? false;
  }

  setLogLevel(level: number): void {
    if (this.chat) this.chat.setLogLevel(level);
    else console.warn(EngineErrorCode.NOT_INIT.message);
  }

  getMyUserID(): string {
    return this.userID;
  }

  /** Keeps what belongs to the page and not to a user. */
  resetStore(shouldNotify = false): void {
    for (const name of userSubStores) this.QEPStore.reset(name, [], shouldNotify);
    console.log("QEPChatEngine.resetStore ok.");
  }

  initService(): void {
    this.QEPChat.init();
    this.QEPConversation.init();
    this.QEPUser.init();
    this.initOptionalServices();
    this.isInited = true;
    console.log("QEPChatEngine.initService ok.");
  }

  initOptionalServices(): void {
    this.QEPGroup.init();
    this.QEPFriend.init();
  }

  createChat({ chat, ...options }: EngineLoginOptions): void {
    if (chat) {
      this.chat = chat;
      return;
    }

    const made = create({ ...options, scene: "engine-lite" });
    if (!made) throw new Error(`No messaging client for the application ${options.SDKAppID}.`);
    made.use(messagingPlugins);
    this.chat = made;
  }

  async loginChat({ userID, userSig }: EngineLoginOptions): Promise<LoginAnswer> {
    const chat = this.requireClient();
    const answer: LoginAnswer = await chat.login({ userID, userSig });
    console.log("QEPChatEngine.loginChat ok.");
    if (!answer.data.repeatLogin || !chat.isReady()) {
      await new Promise<void>((resolve, reject) => {
        this.pendingLogin = { resolve, reject };
      });
    }
    this.handleReady();
    return answer;
  }

  onSDKReady(): void {
    this.pendingLogin?.resolve();
    this.pendingLogin = undefined;
  }

  onSDKNotReady(): void {
    this.pendingLogin?.reject(new Error("sdk not ready"));
    this.pendingLogin = undefined;
  }

  private handleReady(): void {
    void this.loadOwnProfile();
    void this.QEPChat.textOffers.learn();
    void this.QEPChat.catchUp();
    void this.QEPGroup.refreshCurrentGroup();
    this.renewedLogin.settle(true);
  }

  private async loadOwnProfile(): Promise<void> {
    try {
      await this.QEPUser.getUserProfile();
    } catch (error) {
      console.warn("QEPChatEngine could not load the own profile.", error);
    }
  }

  private requireClient(): ChatInstance {
    if (!this.chat) throw new Error("The engine has no messaging client: log in first.");

    return this.chat;
  }
}
