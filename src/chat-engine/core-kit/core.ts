/*
 * Gives the chat UI one object per page that passes each call on to one of three managers, for
 * services, extensions and events. The managers hold all registrations, so callers see each
 * other's only if they have the same instance, which `getInstance` finds through slots on the host
 * global. The login bridge is built on this instance and tells the event manager whether the
 * client is ready.
 */
import { QEPEventManager, type KitEventListener } from "./event-manager.ts";
import {
  QEPExtensionManager,
  type ExtensionItem,
  type ExtensionProvider,
} from "./extension-manager.ts";
import { getHostGlobal } from "./host-global.ts";
import { QEPLogin } from "./login-bridge.ts";
import { QEPServiceManager, type ServiceCall } from "./service-manager.ts";

/** Where parts of the chat UI that don't import each other find services, contributions and events by name. */
export class QEPCore {
  private static instance: QEPCore | undefined;

  private readonly services = new QEPServiceManager();
  private readonly extensions = new QEPExtensionManager();
  /**
   * Asked anew at each use, not at construction, when there is no instance yet to hand to the
   * login bridge. No chat client counts as not ready.
   */
  private readonly events = new QEPEventManager(
    () => QEPLogin.getInstance(this).getContext().chat?.isReady() ?? false,
  );

  /** The first bundle that loads into a page gives its instance to those that follow. */
  static getInstance(): QEPCore {
    const slots = getHostGlobal();
    const shared = slots["__$RTC_QEPCore__"];
    // A core kit is taken over only once the login slot is filled too. Until then a bundle goes on
    // with its own instance and writes that into the slot.
    if (shared && slots["__$RTC_QEPLogin__"]) return shared as QEPCore;

    if (!this.instance) {
      this.instance = new QEPCore();
      console.log("QEPCore.getInstance ok.");
    }
    slots["__$RTC_QEPCore__"] = this.instance;
    return this.instance;
  }

  registerService(name: string, service: unknown): void {
    this.services.registerService(name, service);
  }

  unregisterService(name: string): void {
    this.services.unregisterService(name);
  }

  getService(name: string): unknown {
    return this.services.getService(name);
  }

  callService(call: ServiceCall): unknown {
    return this.services.callService(call);
  }

  registerExtension(extensionID: string, provider: ExtensionProvider): void {
    this.extensions.registerExtension(extensionID, provider);
  }

  unregisterExtension(extensionID: string, provider: ExtensionProvider): void {
    this.extensions.unregisterExtension(extensionID, provider);
  }

  getExtensionList(extensionID: string, params?: unknown): ExtensionItem[] {
    return this.extensions.getExtensionList(extensionID, params);
  }

  /**
   * Whoever registers for the login success when the client is already ready is told at once.
   */
  registerEvent(eventName: string, subKey: string, listener: KitEventListener): void {
    this.events.registerEvent(eventName, subKey, listener);
  }

  unregisterEvent(eventName: string, subKey: string, listener: KitEventListener): void {
    this.events.unregisterEvent(eventName, subKey, listener);
  }

  notifyEvent(eventName: string, subKey: string, params?: unknown): void {
    this.events.notifyEvent(eventName, subKey, params);
  }
}
