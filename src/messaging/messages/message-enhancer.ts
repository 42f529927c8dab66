import type { PluginCore } from "../core/plugin-services.ts";
import { installFacesAndLocations } from "./faces-and-locations.ts";
import { installFindingAndQuoting } from "./finding-and-quoting.ts";
import { installForwarding } from "./forwarding.ts";
import { installHistoryRules } from "./history/parameter-rules.ts";
import { installLateTopics } from "./late-topics.ts";
import { installMentions } from "./mentions.ts";
import { installMergedMessages } from "./merged/merged-messages.ts";
import { installMessageExtensions } from "./message-extensions.ts";
import { installPinNotices } from "./pin-notices.ts";
import { installReactions } from "./reactions.ts";
import { installReadReceipts } from "./read-receipts.ts";
import { installResending } from "./resending.ts";
import { installRevokeNotices } from "./revoke-notices.ts";
import { installStreams } from "./streams/streams.ts";

/** Each topic registers its operations with their rules, and listens to its own pushes. */
const topics: readonly ((core: PluginCore) => void)[] = [
  installHistoryRules,
  installFindingAndQuoting,
  installFacesAndLocations,
  installMentions,
  installForwarding,
  installResending,
  installRevokeNotices,
  installPinNotices,
  installReactions,
  installReadReceipts,
  installMergedMessages,
  installMessageExtensions,
  installStreams,
  installLateTopics,
];

/** The plug-in for all that people do with a message beyond sending and reading it. */
export const MessageEnhancer = {
  name: "MessageEnhancer",

  install(core: PluginCore): void {
    for (const install of topics) install(core);
  },
};
