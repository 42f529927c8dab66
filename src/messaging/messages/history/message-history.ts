import type { PluginCore } from "../../core/plugin-services.ts";
import { HistoryMessageQuery } from "./history-queries.ts";
import { HistoryMessageRecovery } from "./history-recovery.ts";

/** Answers for what was said before: page by page when asked, and by itself after an interruption. */
export const HistoryMessage = {
  name: "HistoryMessage",

  install(core: PluginCore): void {
    const queries = new HistoryMessageQuery(core);
    for (const apiName of ["getMessageList", "getMessageListHopping", "clearHistoryMessage"]) {
      core.helper.registerApi({ apiName, context: queries });
    }
    new HistoryMessageRecovery(core).start();
  },
};
