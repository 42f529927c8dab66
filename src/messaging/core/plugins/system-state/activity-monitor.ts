/*
 * Tracks whether the user can see the app, by the document's visibility in a browser or by the
 * host's show and hide notices in a mini-app. Both sources end in one method, which first writes
 * the store and then emits the event, so a listener that reads the store finds the new value.
 */
import { DeviceEvent } from "../../events/event-names.ts";
import type { PluginCore } from "../../plugin-services.ts";

/** Keeps the record "activityMonitor": whether the page or mini-app is in the foreground. */
export class ActivityMonitor {
  constructor(private readonly core: PluginCore) {}

  start(): void {
    const { store, notificationCenter, InnerEvent, utils } = this.core;
    // The starting value goes into the store without an event; listeners hear only of later
    // changes.
    store.set("activityMonitor", { isActive: true });
    if (utils.IN_MINI_APP) {
      this.watchHost();
      return;
    }

    // Hosts without a document leave this undefined. The optional calls below then do nothing, and
    // the record stays active.
    const page = globalThis.document;
    const handleChange = () => this.tell(page.visibilityState === "visible");
    page?.addEventListener("visibilitychange", handleChange);
    notificationCenter.subscribeInnerEvent(InnerEvent.DESTROY, () =>
      page?.removeEventListener("visibilitychange", handleChange),
    );
  }

  /** Games have names of their own for these notices. No host takes a listener back. */
  private watchHost(): void {
    const { IN_TT_MINI_GAME, IN_PIMLO_MINI_GAME, MINI_APP_NAMESPACE: host } = this.core.utils;
    const handleShow = () => this.tell(true);
    const handleHide = () => this.tell(false);
    if (IN_TT_MINI_GAME || IN_PIMLO_MINI_GAME) {
      host.onShow?.(handleShow);
      host.onHide?.(handleHide);
    } else {
      host.onAppShow?.(handleShow);
      host.onAppHide?.(handleHide);
    }
  }

  private tell(isActive: boolean): void {
    this.core.store.set("activityMonitor", { isActive });
    this.core.notificationCenter.emitInnerEvent(DeviceEvent.ACTIVITY_STATUS_CHANGE, { isActive });
  }
}
