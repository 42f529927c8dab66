/*
 * Holds what the host has chosen about calls and passes news of calls back to the callbacks it has
 * registered. Most choices are written to the shared store under "call" or to the shared view
 * configuration, while those about sound, logging and the user's own profile go to the bell or the
 * engine. The callbacks and the default push info stay in the instance itself. The engine's event
 * handler calls the methods that tell the host something.
 */
import type { OfflinePushInfo } from "#call-engine";
import { pickBy } from "es-toolkit";

import {
  type CallFeatureButton,
  CallKitLanguage,
  type CallLayoutMode,
  type CallLogLevel,
  type CallStatusName,
  type CallVideoDisplayMode,
  LOG_PREFIX,
} from "../constants.ts";
import { createTranslate } from "../languages/text-lookup.ts";
import { CallStore } from "../store/call-store.ts";
import type { EngineLogin } from "./engine-login.ts";
import type { PresentCall } from "./present-call.ts";
import { checkRingtoneUrl } from "./ringtone.ts";
import { CallViewConfig } from "./view-config.ts";

/** What the host wants to hear of calls. */
export interface CallCallbacks {
  /**
   * For an incoming call this runs once the store holds the call and its participants, before
   * their profiles have been fetched.
   */
  readonly beforeCalling?: () => unknown;
  readonly afterCalling?: () => unknown;
  readonly onMinimized?: (oldValue: boolean, newValue: boolean) => unknown;
  readonly onMessageSentByMe?: (message: object) => unknown;
  /**
   * Runs before the current call is ended, so the host still finds its state in place.
   */
  readonly kickedOut?: (contents: object) => unknown;
  readonly statusChanged?: (change: {
    readonly oldStatus: CallStatusName;
    readonly newStatus: CallStatusName;
  }) => unknown;
}

/** What the host chooses about calls, and what it hears of them. */
export class CallSettings {
  private readonly store = CallStore.getInstance();
  private readonly viewConfig = CallViewConfig.getInstance();
  private callbacks: CallCallbacks = {};
  private defaultOfflinePushInfo: OfflinePushInfo | undefined;

  constructor(
    private readonly login: EngineLogin,
    private readonly presentCall: PresentCall,
  ) {}

  /**
   * Merges into what is registered. Falsy entries are dropped first, so { kickedOut: undefined,
   * statusChanged: f } sets statusChanged and keeps an earlier kickedOut. A callback can thus be
   * replaced but not removed.
   */
  setCallback(callbacks: CallCallbacks): void {
    this.callbacks = { ...this.callbacks, ...pickBy(callbacks, Boolean) };
  }

  executeExternalBeforeCalling(): void {
    this.callbacks.beforeCalling?.();
  }

  executeExternalAfterCalling(): void {
    this.callbacks.afterCalling?.();
  }

  handleMessageSent(message: object): void {
    this.callbacks.onMessageSentByMe?.(message);
  }

  handleKickedOut(contents: object): void {
    this.callbacks.kickedOut?.(contents);
  }

  tellMinimized(oldValue: boolean, newValue: boolean): void {
    this.callbacks.onMinimized?.(oldValue, newValue);
  }

  tellStatus(oldStatus: CallStatusName, newStatus: CallStatusName): void {
    this.callbacks.statusChanged?.({ oldStatus, newStatus });
  }

  setDefaultOfflinePushInfo(info: OfflinePushInfo): void {
    this.defaultOfflinePushInfo = info;
  }

  /**
   * The fallback is built anew at each request and not kept, so it follows the present user's name
   * and language.
   */
  getDefaultOfflinePushInfo(): OfflinePushInfo {
    if (this.defaultOfflinePushInfo) return this.defaultOfflinePushInfo;

    const { localUserInfo, translate } = this.store.getData("call");
    return {
      title: localUserInfo.displayUserInfo,
      description: translate("you have a new call"),
    };
  }

  setLanguage(language: CallKitLanguage): void {
    // A value outside the enumeration leaves the present language as it is.
    if (!Object.values(CallKitLanguage).includes(language)) return;

    // Written before the lookup is replaced, so that whoever reacts to the new lookup already
    // reads the new language through it.
    this.store.update("call", "language", language);
    // Whoever watches the lookup shows its texts again.
    const translate = createTranslate(() => this.store.getData("call", "language"));
    this.store.update("call", "translate", translate);
  }

  enableFloatWindow(isEnabled: boolean): void {
    this.store.update("call", "enableFloatWindow", isEnabled);
  }

  /** Whether the button that blurs the background is offered. */
  enableVirtualBackground(isOffered: boolean): void {
    // The state of the background itself is another entry, enableVirtualBackground, which a media
    // error can reset.
    this.store.update("call", "isShowEnableVirtualBackground", isOffered);
  }

  /**
   * The stored mode is read as objectFit whenever a remote view is started.
   */
  setVideoDisplayMode(mode: CallVideoDisplayMode): void {
    this.store.update("call", "displayMode", mode);
  }

  hideFeatureButton(name: CallFeatureButton): void {
    this.viewConfig.hideFeatureButton(name);
  }

  setLocalViewBackgroundImage(address: string): void {
    this.viewConfig.setLocalViewBackgroundImage(address);
  }

  /** The user ID "*" means everybody. */
  setRemoteViewBackgroundImage(userID: string, address: string): void {
    this.viewConfig.setRemoteViewBackgroundImage(userID, address);
  }

  setLayoutMode(mode: CallLayoutMode): void {
    this.viewConfig.setLayoutMode(mode);
  }

  setCameraDefaultState(isOpen: boolean): void {
    this.viewConfig.setCameraDefaultState(isOpen);
  }

  /** Takes the address of an MP3 file. */
  async setCallingBell(address: string): Promise<void> {
    // An address that fails the check is logged and the earlier bell stays; the promise still
    // resolves.
    if (await checkRingtoneUrl(address)) {
      this.login.bell?.setBellProperties({ calleeBellFilePath: address });
    } else {
      console.warn(`${LOG_PREFIX}setCallingBell failed, filePath: ${address}`);
    }
  }

  /** Lets calls come in without a tone. */
  enableMuteMode(isMuted: boolean): void {
    this.login.bell?.setBellProperties({ isMuteBell: isMuted });
    this.login.bell?.setBellMute(isMuted);
  }

  async setSelfInfo(profile: { nickName: string; avatar: string }): Promise<void> {
    await this.presentCall.attempt("setSelfInfo", (engine) => engine.setSelfInfo(profile));
  }

  setLogLevel(level: CallLogLevel): void {
    void this.login.engine?.setLogLevel(level);
  }

  /**
   * Expects JSON and lets a parse error reach the caller. The text "null" and names other than the
   * one below do nothing. With params { "enable": 1 } true is stored, with params {} false.
   */
  callExperimentalAPI(text: string): void {
    const { api, params } = JSON.parse(text) ?? {};
    if (api === "forceUseV2API" && params) {
      this.store.update("call", "isForceUseV2API", Boolean(params.enable));
    }
  }
}
