import { TYPES } from "../core/constants/public-types.ts";
import { ChatError } from "../core/errors/chat-error.ts";
import type { PluginCore } from "../core/plugin-services.ts";
import type { C2cMessageRecord, GroupMessageRecord } from "../protocol/index.ts";
import type { ChatResponse } from "../records.ts";
import type { MessageOptions } from "./chat-message.ts";
import type { SendMessageOptions } from "./message-requests.ts";
import type { SendResult } from "./message-sender.ts";

/** A message as the service writes it, of any number of elements, with the options for sending it. */
type ComboMessage = Partial<Omit<C2cMessageRecord & GroupMessageRecord, "To_Account">> &
  SendMessageOptions & {
    GroupId?: string;
    /** The peer, or the members of the group who alone get it. */
    To_Account?: string | string[];
  };

export class ComboMessageSender {
  constructor(private readonly core: PluginCore) {}

  async sendComboMessage(combo: ComboMessage): Promise<ChatResponse<SendResult>> {
    combo.From_Account ||= this.core.common.getCurrentUserID();
    const { messageFactory, messageSender } = this.core.message;
    const options = this.read(combo);
    const message = messageFactory.createMessage({ ...options, flow: "out" });
    if (options.elements) message.setElement(options.elements);
    return messageSender.sendMessage(message, combo);
  }

  private read(combo: ComboMessage): MessageOptions {
    const { parseServerGroupMessage, parseServerPushMessage } = this.core.message.messageHelper;
    const { GroupId: groupID, To_Account: receivers } = combo;
    if (groupID) {
      const record = { ...combo, ToGroupId: groupID } as unknown as GroupMessageRecord;
      const receiverList = Array.isArray(receivers) && receivers.length > 0 ? receivers : undefined;
      return {
        ...parseServerGroupMessage(record),
        conversationType: TYPES.CONV_GROUP,
        receiverList,
      };
    }
    if (receivers) return parseServerPushMessage(combo as unknown as C2cMessageRecord);

    throw new ChatError({
      functionName: "sendComboMessage",
      message: "The message names neither a group nor a receiver",
    });
  }
}
