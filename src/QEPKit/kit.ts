/*
 * Joins the app, the chat engine and the page's global object through one shared kit object.
 * Creating it subscribes it to the core's login event; a successful user login calls
 * onNotifyEvent, which runs login, and that keeps the context's chat and SDKAppID and starts the
 * engine's own login. Components and plug-ins go into two registries, where the first entry under
 * a name stays and a later one only brings a warning. The first init puts these same registry
 * objects on the global, so what is registered afterwards shows there too.
 */
import {
  KitConstants,
  QEPChatEngine,
  QEPCore,
  QEPLogin,
  QEPTranslateService,
  type I18nInstance,
} from "#chat-engine";
import type { LanguageTable } from "#texts";
import type { App, Component } from "vue";

import { QEPGlobal } from "./page/global.ts";

type PlugIn =
  | ((kit: ChatKit, options?: unknown) => void)
  | { plugin(kit: ChatKit, options?: unknown): void };

const { EVENT, EVENT_SUB_KEY } = KitConstants.QEPLogin;

/** Registers the kit's screens, gives them their texts, and logs the engine in after every login of the user. */
class ChatKit {
  static isInitialized = false;

  readonly QEPCore = QEPCore.getInstance();
  readonly QEPChatEngine = QEPChatEngine.getInstance();
  readonly QEPGlobal = QEPGlobal;
  readonly QEPComponents: Record<string, Component> = {};
  readonly QEPPlugins: Record<string, PlugIn> = {};

  chat: ReturnType<QEPLogin["getContext"]>["chat"];
  SDKAppID = 0;

  /**
   * Field initialisers run before this body, so the engine is already in place if onNotifyEvent is
   * called during the registration.
   */
  constructor() {
    QEPGlobal._isKOVCallKit = true;
    // A messaging client that is ready already answers the registration at once.
    this.QEPCore.registerEvent(EVENT.LOGIN_STATE_CHANGED, EVENT_SUB_KEY.USER_LOGIN_SUCCESS, this);
    this.QEPCore.registerService(KitConstants.QEPTranslatePlugin.SERVICE.NAME, 1);
    this.QEPCore.registerService(KitConstants.QEPVoiceToTextPlugin.SERVICE.NAME, 1);
  }

  /** Without tables every text shows in simplified Chinese until the app provides some. */
  init(languages?: Record<string, LanguageTable>, language?: string, i18n?: I18nInstance): void {
    // A second call changes nothing, even when it brings tables, a language or an i18n instance
    // that the first one lacked.
    if (ChatKit.isInitialized) return;

    const translations = QEPTranslateService.getInstance();
    if (i18n) translations.setI18nInstance(i18n);
    if (languages) {
      translations.provideLanguages({ ...languages });
      translations.useI18n(language);
    }
    QEPGlobal.QEPComponents = this.QEPComponents;
    QEPGlobal.QEPPlugins = this.QEPPlugins;
    ChatKit.isInitialized = true;
    console.warn("[QEPChatKit]: init success.");
  }

  /**
   * Returns before the engine is logged in: chat and SDKAppID are set at once, while loginEngine
   * runs on and reports a failure only as a warning.
   */
  login(): QEPChatEngine {
    const context = QEPLogin.getInstance().getContext();
    this.chat = context.chat;
    this.SDKAppID = context.SDKAppID;
    void this.loginEngine({ ...context });
    return this.QEPChatEngine;
  }

  component(name: string, component: Component, app?: App): QEPChatEngine {
    const registered = this.QEPComponents[name];
    if (registered) {
      console.warn(
        `[QEPChatKit]: ${registered} component has already been applied to target QEPChatEngine.`,
      );
    } else {
      this.QEPComponents[name] = component;
      app?.component(name, component);
    }
    // The page's element with this ID answers to the same name.
    if (app && !Object.hasOwn(QEPGlobal, "app")) QEPGlobal.app = app;
    return this.QEPChatEngine;
  }

  components(components: Record<string, Component>, app?: App): QEPChatEngine {
    if (!components || typeof components !== "object") {
      console.warn("[QEPChatKit]: components is empty or not object.");
      return this.QEPChatEngine;
    }
    for (const [name, component] of Object.entries(components))
      this.component(name, component, app);
    return this.QEPChatEngine;
  }

  use(name: string, plugIn: PlugIn, options?: unknown): QEPChatEngine {
    const registered = this.QEPPlugins[name];
    if (registered) {
      console.warn(
        `[QEPChatKit]: Plugin ${registered} has already been applied to target QEPChatEngine.`,
      );
    } else if (typeof plugIn === "function") {
      // Recorded before it runs, so a plug-in that calls use with its own name again gets the
      // warning and doesn't start twice. If it throws, the name stays taken.
      this.QEPPlugins[name] = plugIn;
      plugIn(this, options);
    } else if (typeof plugIn?.plugin === "function") {
      this.QEPPlugins[name] = plugIn;
      plugIn.plugin(this, options);
    } else {
      // A null plug-in ends here too, since the optional chaining above turns it into undefined.
      console.warn(
        '[QEPChatKit]: A plugin must either be a function or an object with an "plugin" function. ' +
          `The plugin ${name} does not comply with the above rules.`,
      );
    }
    return this.QEPChatEngine;
  }

  onNotifyEvent(eventName: string, subKey: string): void {
    // The core kit delivers every sub-key of the event.
    if (eventName !== EVENT.LOGIN_STATE_CHANGED) return;
    if (subKey === EVENT_SUB_KEY.USER_LOGIN_SUCCESS) this.login();
  }

  /**
   * Catches the rejection itself because login drops the promise, and a failure would otherwise
   * surface as an unhandled rejection.
   */
  private async loginEngine(options: Parameters<QEPChatEngine["login"]>[0]): Promise<void> {
    try {
      await this.QEPChatEngine.login(options);
    } catch (error) {
      console.warn("QEPChatKit.login failed.", error);
    }
  }
}

export type { ChatKit };
/**
 * Importing the module creates this instance and so registers it with the core; the class itself
 * goes out only as a type.
 */
export const QEPChatKit = new ChatKit();
