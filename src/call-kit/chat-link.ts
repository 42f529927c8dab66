import {
  type CallableService,
  type ExtensionItem,
  type ExtensionProvider,
  KitConstants,
  type KitEventListener,
  QEPCore,
  QEPLogin,
} from "#chat-engine";
import { LatestCall } from "#common";
import { delay } from "es-toolkit";

import { videoCallIcon, voiceCallIcon } from "./assets/icons/toolbar.ts";
import type { CallKitComponent, CallLogLevel, CallMediaType } from "./constants.ts";
import { LOG_PREFIX } from "./log-prefix.ts";
import type { CallsParams } from "./service/call-engine.ts";
import type { CallService } from "./service/call-service.ts";

/** By then the first screen is there. Invitations wait in the messaging client meanwhile. */
const QUIET_TIME_MS = 2_000;
const FIRST_RETRY_PAUSE_MS = 1_000;
const LONGEST_RETRY_PAUSE_MS = 10_000;

/** This file comes with every chat, so it leaves the tables of the call kit to those who load later. */
const VOICE = 1 satisfies CallMediaType;
const VIDEO = 2 satisfies CallMediaType;
const STARTED_BY_CHAT = 15 satisfies CallKitComponent;
const LOG_EVERYTHING = 0 satisfies CallLogLevel;

const { QEPCalling, QEPChat, QEPLogin: Login } = KitConstants;
const { INPUT_MORE } = QEPChat.EXTENSION;

interface ToolbarParams {
  readonly chatType?: string;
  readonly filterVoice?: boolean;
  readonly filterVideo?: boolean;
}

interface StartCallParams extends Partial<Omit<CallsParams, "chatGroupID">> {
  readonly groupID?: string;
}

/**
 * Joins calls to the chat: the buttons above the message input, whoever else wants to call somebody, and the log-in.
 * What a call needs is loaded when the page has time, or at once when somebody wants to call.
 */
export class ChatCombine implements CallableService, ExtensionProvider, KitEventListener {
  private readonly logins = new LatestCall();
  private loadedService: Promise<CallService> | undefined;
  /** Logged in for the present user. */
  private readyService: Promise<CallService> | undefined;

  constructor(
    private readonly loadService: () => Promise<CallService>,
    /** Whoever wants to call must learn that it isn't possible yet. */
    private readonly tellNotReady: () => void,
  ) {
    const core = QEPCore.getInstance();
    const { EVENT, EVENT_SUB_KEY } = Login;
    core.registerEvent(EVENT.LOGIN_STATE_CHANGED, EVENT_SUB_KEY.USER_LOGIN_SUCCESS, this);
    core.registerService(QEPCalling.SERVICE.NAME, this);
    core.registerExtension(INPUT_MORE.EXT_ID, this);
  }

  onNotifyEvent(_eventName: string, subKey: string): void {
    if (subKey === Login.EVENT_SUB_KEY.USER_LOGIN_SUCCESS) this.handleLogin();
    if (subKey === Login.EVENT_SUB_KEY.USER_LOGOUT_SUCCESS) void this.handleLogout();
  }

  onCall(method: string, params?: unknown): void {
    if (method !== QEPCalling.SERVICE.METHOD.START_CALL) return;
    void this.startCall(params as StartCallParams);
  }

  onGetExtension(extensionID: string, params?: unknown): readonly ExtensionItem[] {
    if (extensionID !== INPUT_MORE.EXT_ID || !params) return [];

    const { chatType, filterVoice, filterVideo } = params as ToolbarParams;
    const { ROOM, CUSTOMER_SERVICE } = QEPChat.TYPE;
    if (chatType === ROOM || chatType === CUSTOMER_SERVICE) return [];

    const voice = this.createItem(1000, "语音通话", voiceCallIcon, "voiceCall", VOICE);
    const video = this.createItem(900, "视频通话", videoCallIcon, "videoCall", VIDEO);
    if (chatType) return [voice, video];
    return [...(filterVoice ? [] : [voice]), ...(filterVideo ? [] : [video])];
  }

  private createItem(
    weight: number,
    text: string,
    icon: string,
    name: string,
    usualType: CallsParams["type"],
  ): ExtensionItem {
    return {
      weight,
      text,
      icon,
      data: { name },
      listener: {
        onClicked: (params) => this.startCall({ type: usualType, ...(params as StartCallParams) }),
        onApproached: () => void this.load(),
      },
    };
  }

  private async startCall(params: StartCallParams): Promise<void> {
    const { groupID, userIDList = [], type = VOICE, ...options } = params;
    const starting = this.start();
    starting.catch(this.tellNotReady);
    try {
      const service = await starting;
      await service.calls({ ...options, chatGroupID: groupID, userIDList, type });
    } catch (error) {
      console.warn(`${LOG_PREFIX}The call could not be placed.`, error);
    }
  }

  /** The same user logs in again with each new signature. */
  private handleLogin(): void {
    this.readyService = undefined;
    const isLatest = this.logins.begin();
    setTimeout(() => {
      const start = (): void => void this.startUntilReady(isLatest);
      // Not every browser says when it is idle, and a busy page never is.
      if ("requestIdleCallback" in globalThis)
        requestIdleCallback(start, { timeout: QUIET_TIME_MS });
      else start();
    }, QUIET_TIME_MS);
  }

  /** Ends once the others have heard that the call is over, or can't hear it soon. */
  async handleLogout(): Promise<void> {
    this.logins.cancel();
    this.readyService = undefined;
    try {
      const service = await this.loadedService;
      await service?.handleLogout();
    } catch (error) {
      console.warn(`${LOG_PREFIX}QEPCore onNotifyEvent failed, error: `, error);
    }
  }

  /** Without the service nobody can call this user, so it is tried until it works. */
  private async startUntilReady(isLatest: () => boolean): Promise<void> {
    let pause = FIRST_RETRY_PAUSE_MS;
    while (isLatest()) {
      try {
        await this.start();
        return;
      } catch (error) {
        console.warn(`${LOG_PREFIX}Calls are not ready yet. Next try in ${pause} ms.`, error);
        await delay(pause);
        pause = Math.min(pause * 2, LONGEST_RETRY_PAUSE_MS);
      }
    }
  }

  private start(): Promise<CallService> {
    if (!this.readyService) {
      const starting = this.logIn();
      this.readyService = starting;
      // The next one who asks tries again.
      starting.catch(() => {
        if (this.readyService === starting) this.readyService = undefined;
      });
    }
    return this.readyService;
  }

  private async logIn(): Promise<CallService> {
    const { chat, userID, userSig, SDKAppID } = QEPLogin.getInstance().getContext();
    if (!chat || !userID) throw new Error("Nobody is logged in who could call.");

    const service = await this.load();
    await service.init({
      kov: chat,
      userID,
      userSig,
      sdkAppID: SDKAppID,
      isFromChat: true,
      component: STARTED_BY_CHAT,
    });
    service.settings.setLogLevel(LOG_EVERYTHING);
    return service;
  }

  private load(): Promise<CallService> {
    if (!this.loadedService) {
      const loading = this.loadService();
      this.loadedService = loading;
      loading.catch(() => (this.loadedService = undefined));
    }
    return this.loadedService;
  }
}
