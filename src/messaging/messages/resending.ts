/*
 * Makes resendMessage available with its parameter rules and passes the message on to the ordinary
 * sendMessage, so there is no second way of sending.
 */
import type { PluginCore } from "../core/plugin-services.ts";
import type { ChatResponse } from "../records.ts";
import type { ChatMessage } from "./chat-message.ts";
import type { SendMessageOptions } from "./message-requests.ts";
import type { SendResult } from "./message-sender.ts";
import { OPTIONAL_RECORD, REQUIRED_RECORD } from "./parameter-rules.ts";

export function installResending(core: PluginCore): void {
  core.helper.registerApi({ apiName: "resendMessage", context: new Resending(core) });
  core.helper.registerValidateConfig({
    auth: { resendMessage: true },
    params: {
      resendMessage: [
        { key: "message", ...REQUIRED_RECORD },
        { key: "options", ...OPTIONAL_RECORD },
      ],
    },
  });
}

export class Resending {
  constructor(private readonly core: PluginCore) {}

  /** Sends a message again that could not be sent. */
  resendMessage(
    message: ChatMessage,
    options?: SendMessageOptions,
  ): Promise<ChatResponse<SendResult>> {
    // Both marks are set on the caller's own object, not on a copy, and before sendMessage gets to
    // see it.
    message.isResend = true;
    message.status = "unSend";
    // The promise is handed on, so a renewed failure reaches whoever called resendMessage.
    return this.core.apiMap.sendMessage(message, options);
  }
}
