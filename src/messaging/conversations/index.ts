import type { PluginCore } from "../core/plugin-services.ts";
import { ConversationAction } from "./conversation-actions.ts";
import { ConversationDataHandler } from "./conversation-list.ts";
import { ConversationUpdates } from "./conversation-updates.ts";
import { ReceiveMessageOptions } from "./do-not-disturb.ts";
import { CONVERSATION_RULES } from "./parameter-rules.ts";

/** The plug-in that gives a client its conversation list, and everything that can be done with it. */
export const Conversation = {
  name: "Conversation",

  install(core: PluginCore): void {
    const list = new ConversationDataHandler(core);
    new ConversationAction(core, list).init();
    new ReceiveMessageOptions(core).init();
    new ConversationUpdates(core, list).init();
    core.helper.registerValidateConfig(CONVERSATION_RULES);
  },
};
