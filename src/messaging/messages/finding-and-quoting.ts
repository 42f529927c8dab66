/*
 * Registers two calls on one shared instance, each with rules for its parameters: one looks a
 * message up by its ID, the other ties an unsent message to an earlier one.
 */
import type { PluginCore } from "../core/plugin-services.ts";
import type { ChatMessage } from "./chat-message.ts";
import { REQUIRED_RECORD, REQUIRED_TEXT } from "./parameter-rules.ts";

export function installFindingAndQuoting(core: PluginCore): void {
  const context = new FindingAndQuoting(core);
  core.helper.registerApi({ apiName: "findMessage", context });
  core.helper.registerApi({ apiName: "createQuoteMessage", context });
  core.helper.registerValidateConfig({
    params: {
      findMessage: [{ key: "messageID", ...REQUIRED_TEXT }],
      createQuoteMessage: [
        { key: "message", ...REQUIRED_RECORD },
        { key: "quotedMessage", ...REQUIRED_RECORD },
      ],
    },
  });
}

export class FindingAndQuoting {
  constructor(private readonly core: PluginCore) {}

  /** Looks among the messages that the client holds. */
  findMessage(messageID: string): ChatMessage | null {
    return this.core.message.messageDataHandler.findMessage(messageID);
  }

  /** Lets a message that is about to be sent answer to an earlier one. */
  createQuoteMessage(message: ChatMessage, quotedMessage: ChatMessage): ChatMessage {
    // Only these three values are taken over, not the quoted content. A quoteInfo that the message
    // already had is replaced.
    message.quoteInfo = {
      msgID: quotedMessage.ID,
      messageTime: quotedMessage.time,
      messageSequence: quotedMessage.sequence,
    };
    // The caller's own object, changed in place, not a copy.
    return message;
  }
}
