import type { PluginCore } from "../plugin-services.ts";
import { watchActivity } from "./activity-monitor.ts";
import { watchNetwork } from "./network-monitor.ts";

/** Watches whether anybody looks at the page and whether the device has a network; both set the connection's pace. */
export const SystemStateMonitor = {
  name: "SystemStateMonitor",

  install(core: PluginCore): void {
    watchActivity(core);
    watchNetwork(core);
  },
};
