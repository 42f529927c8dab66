import type { PluginCore } from "../core/plugin-services.ts";
import { installFacesAndLocations } from "./faces-and-locations.ts";
import { installFindingAndQuoting } from "./finding-and-quoting.ts";
import { installForwarding } from "./forwarding.ts";
import { installHistoryRules } from "./history/parameter-rules.ts";
import { installMentions } from "./mentions.ts";
import { installResending } from "./resending.ts";

/** Each topic registers its operations with their rules, and listens to its own pushes. */
const topics: readonly ((core: PluginCore) => void)[] = [
  installHistoryRules,
  installFindingAndQuoting,
  installFacesAndLocations,
  installMentions,
  installForwarding,
  installResending,
];

/** The plug-in for all that people do with a message beyond sending and reading it. */
export const MessageEnhancer = {
  name: "MessageEnhancer",

  install(core: PluginCore): void {
    for (const install of topics) install(core);
  },
};
