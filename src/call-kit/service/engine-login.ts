import { CALL_KIT_VERSION, CallKitComponent, LOCAL_VIDEO, LOG_PREFIX } from "../constants.ts";
import { CallStore } from "../store/call-store.ts";
import { createUserInfo } from "../store/call-user-info.ts";
import type { CallEngine, ChatInstance } from "./call-engine.ts";
import type { EngineEventHandler } from "./engine-events.ts";
import { CallBell } from "./ringtone.ts";
import { CallViewConfig } from "./view-config.ts";

const FRAMEWORK = "vue3";
/** Tells the engine's reports what the call kit is written in. */
const LANGUAGE_NUMBER = 6;

export interface LoginParams {
  readonly userID: string;
  readonly userSig: string;
  readonly sdkAppID: number;
  readonly kov: ChatInstance;
  readonly isFromChat?: boolean;
  readonly component?: CallKitComponent;
}

export interface EngineOptions {
  readonly kov: ChatInstance;
  readonly SDKAppID: number;
  readonly frameWork: string;
  readonly language: number;
  readonly callkitVersion: string;
  readonly isFromChat: boolean;
  readonly component: CallKitComponent;
  readonly scene: string;
}

/** Ends when the engine can be used. Answers the same engine until that is destroyed. */
export type CreateCallEngine = (options: EngineOptions) => Promise<CallEngine>;

/** Keeps the page's one call engine logged in as the present user. Log-ins and log-outs wait for each other. */
export class EngineLogin {
  engine: CallEngine | undefined;
  chat: ChatInstance | undefined;
  bell: CallBell | undefined;
  private user: Pick<LoginParams, "userID" | "userSig"> | undefined;
  private lastTurn: Promise<void> = Promise.resolve();

  constructor(
    private readonly createEngine: CreateCallEngine,
    private readonly events: EngineEventHandler,
  ) {}

  requireEngine(): CallEngine {
    if (!this.engine) throw new Error("Nobody is logged in to the call engine.");
    return this.engine;
  }

  logIn(params: LoginParams): Promise<void> {
    return this.inTurn(async () => {
      const { userID, userSig } = params;
      if (this.user?.userID === userID && this.user.userSig === userSig) return;

      this.user = undefined;
      try {
        await this.prepareEngine(params);
        showLocalUser(userID);
        await this.engine?.login({ userID, userSig });
        this.user = { userID, userSig };
      } catch (error) {
        console.error(`${LOG_PREFIX}init failed, error: `, error);
        throw error;
      }
    });
  }

  /** What has to end before is ended in the same turn. */
  logOut(finish?: () => Promise<void>): Promise<void> {
    return this.inTurn(async () => {
      await finish?.();

      const { engine, bell } = this;
      this.engine = undefined;
      this.bell = undefined;
      this.chat = undefined;
      this.user = undefined;
      bell?.destroy();
      if (!engine) return;

      this.events.removeListenQepCallEngineEvent(engine);
      try {
        await engine.destroyInstance();
      } catch (error) {
        console.error(`${LOG_PREFIX}destroyed failed, error: `, error);
        throw error;
      }
    });
  }

  private async prepareEngine(params: LoginParams): Promise<void> {
    const { userID, kov, sdkAppID, isFromChat = false, component } = params;
    console.log(`${LOG_PREFIX}init sdkAppId: ${sdkAppID}, userId: ${userID}`);
    this.chat = kov;
    const engine = await this.createEngine({
      kov,
      SDKAppID: sdkAppID,
      frameWork: FRAMEWORK,
      language: LANGUAGE_NUMBER,
      callkitVersion: CALL_KIT_VERSION,
      isFromChat,
      component: component ?? CallKitComponent.QEP_CALL_KIT,
      scene: `web-${FRAMEWORK}`,
    });
    if (this.engine) return;

    this.engine = engine;
    this.events.addListenQepCallEngineEvent(engine);
    this.bell = new CallBell();
  }

  private inTurn(work: () => Promise<void>): Promise<void> {
    // Whoever had the turn before hears of its failure by itself.
    const turn = this.lastTurn.catch(() => {}).then(work);
    this.lastTurn = turn;
    return turn;
  }
}

/** A user who only brings a new signature may be in a call. */
function showLocalUser(userID: string): void {
  const store = CallStore.getInstance();
  if (store.getData("call", "localUserInfo").userId === userID) return;

  const localUserInfo = createUserInfo(userID, LOCAL_VIDEO);
  store.updateStore({ localUserInfo, localUserInfoExcludeVolume: localUserInfo });
  CallViewConfig.getInstance().updateViewBackgroundUserId("local");
}
