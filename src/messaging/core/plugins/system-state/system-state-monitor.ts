import type { PluginCore } from "../../plugin-services.ts";
import { ActivityMonitor } from "./activity-monitor.ts";
import { NetworkMonitor } from "./network-monitor.ts";

/** Watches whether anybody looks at the page and whether the device has a network; both set the connection's pace. */
export const SystemStateMonitor = {
  name: "SystemStateMonitor",

  install(core: PluginCore): void {
    // A plug-in of a mini-app is not told when its host is shown or hidden.
    if (!core.utils.IN_PIMLO_MINI_PLUGIN) new ActivityMonitor(core).start();
    new NetworkMonitor(core).start();
  },
};
