import { DeviceEvent, InnerEvent } from "../events/event-names.ts";
import { getMiniApp, type NetworkState } from "../mini-app/mini-app.ts";
import type { PluginCore } from "../plugin-services.ts";

/** Keeps the record "netWorkMonitor": whether the device has a network, and of what type. */
export function watchNetwork({ store, notificationCenter }: PluginCore): void {
  const tell = (state: NetworkState) => {
    store.set("netWorkMonitor", state);
    notificationCenter.emitInnerEvent(DeviceEvent.NETWORK_STATUS_CHANGE, state);
  };
  const stop = getMiniApp()?.watchNetwork(tell) ?? watchBrowser(tell);
  notificationCenter.subscribeInnerEvent(InnerEvent.DESTROY, stop);
}

/** Script hosts say nothing of their network and count as online. */
function watchBrowser(tell: (state: NetworkState) => void): () => void {
  const { window: page, navigator: device } = globalThis;
  const handleChange = () => {
    const isNetworkOnline = device?.onLine ?? true;
    tell({ isNetworkOnline, networkType: isNetworkOnline ? "online" : "none" });
  };
  handleChange();
  page?.addEventListener("online", handleChange);
  page?.addEventListener("offline", handleChange);
  return () => {
    page?.removeEventListener("online", handleChange);
    page?.removeEventListener("offline", handleChange);
  };
}
