/*
 * Registers what the two calls that read history accept: both need a conversationID, while the
 * starting point, the direction and the count may be left out.
 */
import type { PluginCore } from "../../core/plugin-services.ts";
import { ANY_NUMBER, ANY_TEXT, REQUIRED_TEXT } from "../parameter-rules.ts";

export function installHistoryRules({ helper }: PluginCore): void {
  helper.registerValidateConfig({
    params: {
      getMessageList: {
        conversationID: REQUIRED_TEXT,
        nextReqMessageID: ANY_TEXT,
        count: ANY_NUMBER,
      },
      getMessageListHopping: {
        conversationID: REQUIRED_TEXT,
        sequence: ANY_NUMBER,
        direction: ANY_NUMBER,
        count: ANY_NUMBER,
      },
    },
  });
}
