import type { PluginCore } from "../plugin-services.ts";
import { CloudConfigSynchronizer } from "./cloud-config-synchronizer.ts";
import { ServerOverloadGuard } from "./overload-guard.ts";

/** What the service wants of its clients: settings, and how often they may ask for what. */
export const ConfigCenter = {
  name: "ConfigCenter",

  install(core: PluginCore): void {
    new CloudConfigSynchronizer(core).start();
    new ServerOverloadGuard(core).start();
  },
};
