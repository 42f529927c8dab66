import type { ChatInstance, ChatResponse } from "#messaging";

import { notBuiltYet } from "../engine/not-built-yet.ts";
import type { QEPCore } from "./core.ts";
import { hostGlobal } from "./host-global.ts";

export interface LoginOptions {
  readonly SDKAppID: number;
  readonly userID: string;
  readonly userSig: string;
  readonly scene?: string;
  readonly framework?: string;
  /** Further options go to the messaging client. */
  readonly [option: string]: unknown;
}

export interface LoginContext {
  readonly chat: ChatInstance | undefined;
  readonly SDKAppID: number;
  readonly userID: string;
  readonly userSig: string;
}

/** The one place where the messaging client is made and logged in for the whole page. */
export class QEPLogin {
  private static instance: QEPLogin | undefined;

  private chat: ChatInstance | undefined;
  private SDKAppID = 0;
  private userID = "";
  private userSig = "";

  constructor(private readonly core: QEPCore) {}

  /** Made together with the core kit, which is known from then on. */
  static getInstance(core?: QEPCore): QEPLogin {
    const shared = hostGlobal["__$RTC_QEPLogin__"];
    if (shared && hostGlobal["__$RTC_QEPCore__"]) return shared as QEPLogin;

    if (core) this.instance ??= new QEPLogin(core);
    hostGlobal["__$RTC_QEPLogin__"] = this.instance;
    return this.instance as QEPLogin;
  }

  getContext(): LoginContext {
    const { chat, SDKAppID, userID, userSig } = this;
    return { chat, SDKAppID, userID, userSig };
  }

  login(_options: LoginOptions): Promise<ChatResponse<Record<string, unknown>>> {
    throw notBuiltYet("QEPLogin.login", this.core);
  }

  logout(): Promise<ChatResponse<object>> {
    throw notBuiltYet("QEPLogin.logout");
  }

  destroy(): Promise<void> {
    throw notBuiltYet("QEPLogin.destroy");
  }

  setLogLevel(_level: number): void {
    throw notBuiltYet("QEPLogin.setLogLevel");
  }

  reportPlugin(): void {
    throw notBuiltYet("QEPLogin.reportPlugin");
  }

  getStatScene(_framework?: string): string | undefined {
    throw notBuiltYet("QEPLogin.getStatScene");
  }
}
