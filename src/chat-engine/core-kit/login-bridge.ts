import {
  create,
  EVENT,
  TYPES,
  type ChatInstance,
  type ChatPlugin,
  type ChatResponse,
  type CreateOptions,
  type EventContents,
} from "#messaging";

import type { QEPCore } from "./core.ts";
import { getHostGlobal } from "./host-global.ts";
import { KitConstants } from "./kit-constants.ts";

/** Those who hear of a login get so long to begin their work before its caller goes on. */
const LISTENERS_START_MS = 500;

const { LOGIN_STATE_CHANGED } = KitConstants.QEPLogin.EVENT;
const { USER_LOGIN_SUCCESS, USER_LOGOUT_SUCCESS, USER_KICKED_OFFLINE, USER_SIG_EXPIRED } =
  KitConstants.QEPLogin.EVENT_SUB_KEY;

/** How the reports name the add-ons of a page. */
const PluginStatBits: readonly (readonly [service: string, bit: number])[] = [
  [KitConstants.QEPTranslatePlugin.SERVICE.NAME, 2 ** 38],
  [KitConstants.QEPVoiceToTextPlugin.SERVICE.NAME, 2 ** 39],
  [KitConstants.QEPCustomerServicePlugin.SERVICE.NAME, 2 ** 40],
  [KitConstants.QEPPushPlugin.SERVICE.NAME, 2 ** 41],
  [KitConstants.QEPChatbotPlugin.SERVICE.NAME, 2 ** 42],
  [KitConstants.QEPEmojiPlugin.SERVICE.NAME, 2 ** 48],
];

/** How the reports name the screen framework, in a page and inside a mini-app host. */
const sceneByFramework = new Map([
  ["vue2", { page: "29", miniApp: "31" }],
  ["vue3", { page: "30", miniApp: "32" }],
  ["native", { page: "38", miniApp: "38" }],
]);

interface ClientOptions extends CreateOptions {
  readonly SDKAppID: number;
  /** "vue2", "vue3" or "native"; chooses the scene when none is given. */
  readonly framework?: string;
  /** For clients that other bundles bring along. Ours can always send files. */
  readonly useUploadPlugin?: boolean;
}

export interface LoginOptions extends ClientOptions {
  readonly userID: string;
  readonly userSig: string;
}

interface LoginContext {
  readonly chat: ChatInstance | undefined;
  readonly SDKAppID: number;
  readonly userID: string;
  readonly userSig: string;
}

type LoginAnswer = Awaited<ReturnType<ChatInstance["login"]>>;

const nobody: LoginContext = { chat: undefined, SDKAppID: 0, userID: "", userSig: "" };

/** The one place where the messaging client is made and logged in for the whole page. */
export class QEPLogin {
  private static instance: QEPLogin | undefined;

  private context = nobody;
  /** The client has answered the login and is about to become ready. */
  private pendingLogin?: { resolve(): void; reject(error: Error): void };
  private loginsUnderWay = 0;
  private readonly waitingForNews: (() => void)[] = [];

  constructor(private readonly core: QEPCore) {}

  /** Made together with the core kit, which is known from then on. */
  static getInstance(core?: QEPCore): QEPLogin {
    const slots = getHostGlobal();
    const shared = slots["__$RTC_QEPLogin__"];
    if (shared && slots["__$RTC_QEPCore__"]) return shared as QEPLogin;

    if (core) this.instance ??= new QEPLogin(core);
    slots["__$RTC_QEPLogin__"] = this.instance;
    return this.instance as QEPLogin;
  }

  getContext(): LoginContext {
    return this.context;
  }

  /** Connects ahead of a login, so that it need not wait for the connection. Takes the login's own options. */
  prepare(options: ClientOptions): void {
    this.context = { ...this.context, chat: this.createClient(options) };
  }

  /** Ends when the client is ready and everybody who waits for a login has been told of it. */
  async login(options: LoginOptions): Promise<LoginAnswer> {
    this.loginsUnderWay += 1;
    try {
      const { SDKAppID, userID, userSig } = options;
      const chat = this.createClient(options);
      this.context = { chat, SDKAppID, userID, userSig };

      const answer: LoginAnswer = await chat.login({ userID, userSig });
      this.reportPlugin();
      if (answer.data.repeatLogin && chat.isReady()) return answer;

      return await new Promise((resolve, reject) => {
        this.pendingLogin = { resolve: () => resolve(answer), reject };
      });
    } finally {
      this.loginsUnderWay -= 1;
    }
  }

  /** Whether somebody waits for a login that may still succeed. */
  isLoggingIn(): boolean {
    return this.loginsUnderWay > 0;
  }

  /** Ends as soon as everybody who listens has been told that somebody has logged in, or is logged in no more. */
  waitForNews(): Promise<void> {
    return new Promise((resolve) => this.waitingForNews.push(resolve));
  }

  /** For whoever gives a user up, whatever becomes of the log-out. Everybody hears of it at once. */
  forgetUser(): void {
    if (!this.context.userID) return;

    this.context = { ...this.context, userID: "", userSig: "" };
    this.announce(USER_LOGOUT_SUCCESS);
  }

  logout(): Promise<ChatResponse<object>> {
    return this.endLogin((chat) => chat.logout());
  }

  /** Also takes back a login that is still under way. */
  async destroy(): Promise<void> {
    await this.endLogin((chat) => chat.destroy());
    // A destroyed client refuses every call.
    if (!this.context.userID) this.context = nobody;
    this.handleNotReady();
  }

  setLogLevel(level: number): void {
    this.requireClient().setLogLevel(level);
  }

  reportPlugin(): void {
    for (const [service, bit] of PluginStatBits) {
      if (this.core.getService(service)) void this.reportUse(bit);
    }
  }

  getStatScene(framework?: string): string | undefined {
    const scenes = sceneByFramework.get(framework ?? "");
    if (!scenes) return framework;

    return "uni" in globalThis ? scenes.miniApp : scenes.page;
  }

  private createClient(options: ClientOptions): ChatInstance {
    const scene = options.scene || this.getStatScene(options.framework);
    const chat = create({ ...options, scene });
    if (!chat) throw new Error(`No messaging client for the application ${options.SDKAppID}.`);

    // A client that was destroyed has lost its listeners, and comes back as the same object.
    for (const change of ["off", "on"] as const) {
      chat[change](EVENT.SDK_READY, this.handleReady);
      chat[change](EVENT.SDK_NOT_READY, this.handleNotReady);
      chat[change](EVENT.KICKED_OUT, this.handleKickedOut);
    }
    const plugins = getHostGlobal()["__$RTC_CHAT__"];
    if (plugins?.length) chat.use(plugins as readonly ChatPlugin[]);
    return chat;
  }

  private readonly handleReady = (): void => {
    const login = this.pendingLogin;
    if (!login) return;

    setTimeout(() => {
      login.resolve();
      if (this.pendingLogin === login) this.pendingLogin = undefined;
    }, LISTENERS_START_MS);
    this.announce(USER_LOGIN_SUCCESS);
  };

  private readonly handleNotReady = (): void => {
    this.pendingLogin?.reject(new Error("sdk not ready"));
    this.pendingLogin = undefined;
  };

  private readonly handleKickedOut = ({ data }: EventContents[typeof EVENT.KICKED_OUT]): void => {
    const isExpired = data.type === TYPES.KICKED_OUT_USERSIG_EXPIRED;
    this.announce(isExpired ? USER_SIG_EXPIRED : USER_KICKED_OFFLINE);
  };

  /** On a slow network somebody else may be logging in when the answer comes. */
  private endLogin<Answer>(end: (chat: ChatInstance) => Promise<Answer>): Promise<Answer> {
    const ending = end(this.requireClient());
    this.forgetUser();
    return ending;
  }

  private announce(subKey: string): void {
    this.core.notifyEvent(LOGIN_STATE_CHANGED, subKey);
    for (const tell of this.waitingForNews.splice(0)) tell();
  }

  /** A client without this report refuses it, which changes nothing here. */
  private async reportUse(bit: number): Promise<void> {
    await this.requireClient()
      .callExperimentalAPI("isFeatureEnabledForStat", bit)
      ?.catch(() => {});
  }

  private requireClient(): ChatInstance {
    if (!this.context.chat) throw new Error("There is no messaging client before the first login.");

    return this.context.chat;
  }
}
