/*
 * Puts the conversation plug-in together on a core. One ConversationDataHandler is made for each
 * installation and handed to both the actions and the updates, so both work on the same list. The
 * quiet-time settings stay out of the first load: their module is imported when load runs, for an
 * API call or for a push.
 */
import { InnerEventSubType } from "../core/events/event-names.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import type { DoNotDisturb } from "../protocol/index.ts";
import { ConversationAction } from "./conversation-actions.ts";
import { ConversationDataHandler } from "./conversation-list.ts";
import { ConversationUpdates } from "./conversation-updates.ts";
import { CONVERSATION_RULES } from "./parameter-rules.ts";
import { listen } from "./subscriptions.ts";

/** The plug-in that gives a client its conversation list, and everything that can be done with it. */
export const Conversation = {
  name: "Conversation",

  install(core: PluginCore): void {
    const list = new ConversationDataHandler(core);
    new ConversationAction(core, list).init();
    offerQuietTime(core);
    new ConversationUpdates(core, list).init();
    core.helper.registerValidateConfig(CONVERSATION_RULES);
  },
};

function offerQuietTime(core: PluginCore): void {
  // The module is evaluated once however often it is imported, but each call builds a new
  // ReceiveMessageOptions.
  const load = async () => {
    const { ReceiveMessageOptions } = await import("./do-not-disturb.ts");
    return new ReceiveMessageOptions(core);
  };
  core.helper.registerLateApi({
    apiNames: ["setAllReceiveMessageOpt", "getAllReceiveMessageOpt"],
    load,
  });
  const tell = async (item: DoNotDisturb) => {
    // The import can fail as well as the handling; either ends as a warning, not as an unhandled
    // rejection.
    try {
      (await load()).handleChangeElsewhere(item);
    } catch (error) {
      core.ssoLog.warn("offerQuietTime", `a change is not told: ${String(error)}`);
    }
  };
  listen(core, { pushes: { [InnerEventSubType.ALL_RECEIVE_MESSAGE_OPTION]: tell } });
}
