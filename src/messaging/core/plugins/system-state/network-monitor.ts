import { DeviceEvent } from "../../events/event-names.ts";
import type { PluginCore } from "../../plugin-services.ts";

interface HostNetworkState {
  readonly isConnected: boolean;
  readonly networkType: string;
}

/** Keeps the record "netWorkMonitor": whether the device has a network, and of what type. */
export class NetworkMonitor {
  constructor(private readonly core: PluginCore) {}

  start(): void {
    const { notificationCenter, InnerEvent, utils } = this.core;
    notificationCenter.subscribeInnerEvent(InnerEvent.DESTROY, this.stop, this);
    if (utils.IN_MINI_APP) {
      this.watchHost();
      return;
    }

    this.handleBrowserChange();
    globalThis.window?.addEventListener("online", this.handleBrowserChange);
    globalThis.window?.addEventListener("offline", this.handleBrowserChange);
  }

  private stop(): void {
    const { store, notificationCenter, InnerEvent, utils } = this.core;
    notificationCenter.unSubscribeInnerEvent(InnerEvent.DESTROY, this.stop, this);
    if (utils.IN_MINI_APP) {
      utils.MINI_APP_NAMESPACE.offNetworkStatusChange?.(this.handleHostChange);
    } else {
      globalThis.window?.removeEventListener("online", this.handleBrowserChange);
      globalThis.window?.removeEventListener("offline", this.handleBrowserChange);
    }
    store.clear("netWorkMonitor");
  }

  private watchHost(): void {
    try {
      this.core.utils.MINI_APP_NAMESPACE.onNetworkStatusChange(this.handleHostChange);
    } catch (error) {
      console.error("The state of the network cannot be watched:", error);
    }
  }

  /** Script hosts say nothing of their network and count as online. */
  private readonly handleBrowserChange = (): void => {
    const isNetworkOnline = globalThis.navigator?.onLine ?? true;
    this.tell({ isNetworkOnline, networkType: isNetworkOnline ? "online" : "none" });
  };

  private readonly handleHostChange = ({ isConnected, networkType }: HostNetworkState): void =>
    this.tell({ isNetworkOnline: isConnected, networkType });

  private tell(state: { isNetworkOnline: boolean; networkType: string }): void {
    this.core.store.set("netWorkMonitor", state);
    this.core.notificationCenter.emitInnerEvent(DeviceEvent.NETWORK_STATUS_CHANGE, state);
  }
}
