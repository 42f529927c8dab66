import type { PluginCore } from "../../core/plugin-services.ts";
import { HistoryMessageQuery } from "./history-queries.ts";
import { HistoryMessageRecovery } from "./history-recovery.ts";

/** Answers for what was said before: page by page when asked, and by itself after an interruption. */
export const HistoryMessage = {
  name: "HistoryMessage",

  install(core: PluginCore): void {
    const { registerApi, registerLateApi } = core.helper;
    registerApi({ apiName: "getMessageList", context: new HistoryMessageQuery(core) });
    registerLateApi({
      apiNames: ["getMessageListHopping"],
      load: async () => new (await import("./hopping.ts")).MessageHopping(core),
    });
    registerLateApi({
      apiNames: ["clearHistoryMessage"],
      load: async () => new (await import("./clearing.ts")).HistoryClearing(core),
    });
    new HistoryMessageRecovery(core).start();
  },
};
