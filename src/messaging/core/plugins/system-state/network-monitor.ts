/*
 * Tracks the device's network, from the browser's online and offline events or from the mini-app
 * host's notices. Both are brought to the same shape, stored and then emitted. What was subscribed
 * is released when the client emits its destroy event.
 */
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
    if (this.core.utils.IN_MINI_APP) this.watchHost();
    else this.watchBrowser();
  }

  /** Script hosts say nothing of their network and count as online. */
  private watchBrowser(): void {
    const { window: page, navigator: device } = globalThis;
    const handleChange = () => {
      // Reads the current state instead of the event's name, so one handler serves both events and
      // the first call. Without a navigator the result is true and "online".
      const isNetworkOnline = device?.onLine ?? true;
      this.tell({ isNetworkOnline, networkType: isNetworkOnline ? "online" : "none" });
    };
    // Stores and emits a first state at once. The mini-app branch has no such call, so its record
    // waits for the host's first notice.
    handleChange();
    for (const event of ["online", "offline"]) {
      page?.addEventListener(event, handleChange);
      this.stopWith(() => page?.removeEventListener(event, handleChange));
    }
  }

  private watchHost(): void {
    const { MINI_APP_NAMESPACE: host } = this.core.utils;
    const handleChange = ({ isConnected, networkType }: HostNetworkState) =>
      this.tell({ isNetworkOnline: isConnected, networkType });
    // A host that lacks this function or throws must not break the installation of the plug-in.
    try {
      host.onNetworkStatusChange(handleChange);
    } catch (error) {
      console.error("The state of the network cannot be watched:", error);
    }
    // The host gets the same function object that was registered; a host without this call is left
    // alone.
    this.stopWith(() => host.offNetworkStatusChange?.(handleChange));
  }

  private stopWith(stop: () => void): void {
    this.core.notificationCenter.subscribeInnerEvent(this.core.InnerEvent.DESTROY, stop);
  }

  private tell(state: { isNetworkOnline: boolean; networkType: string }): void {
    this.core.store.set("netWorkMonitor", state);
    this.core.notificationCenter.emitInnerEvent(DeviceEvent.NETWORK_STATUS_CHANGE, state);
  }
}
