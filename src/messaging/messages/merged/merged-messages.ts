import type { CreateMessageOptions } from "../../chat-instance.ts";
import { TYPES } from "../../core/constants/public-types.ts";
import { toChatError } from "../../core/errors/operation-failure.ts";
import type { PluginCore } from "../../core/plugin-services.ts";
import { deepCopyWithMethods } from "../../core/utils/deep-copy.ts";
import type { MergerContent } from "../../payloads.ts";
import { MAX_MESSAGE_BYTES } from "../../protocol/index.ts";
import type { ChatResponse } from "../../records.ts";
import { ChatMessage, type MessageOptions } from "../chat-message.ts";
import type { SendMessageOptions } from "../message-requests.ts";
import type { SendResult } from "../message-sender.ts";
import { MergerMessageItem, readRelayItems } from "./merged-item.ts";
import { MergerElement } from "./merger-element.ts";

/** The service keeps what is longer, and the message has only the key. On the wire a message is a little longer than here. */
const MAX_BYTES_IN_MESSAGE = MAX_MESSAGE_BYTES - 1024;

type MessagesToMerge = Partial<Omit<MergerContent, "messageList" | "abstractList">> & {
  readonly messageList: readonly ChatMessage[];
  /** The lines that the chat shows of it. */
  readonly abstractList?: readonly string[];
};

/** A message, or what the screens have kept of one. */
type Merged = ChatMessage | { readonly type: string; readonly payload: Partial<MergerContent> };

export function installMergedMessages(core: PluginCore): void {
  const { helper, message } = core;
  message.messageFactory.registerElementClass(TYPES.MSG_MERGER, MergerElement);

  const context = new MergedMessages(core);
  helper.registerApi({ apiName: "createMergerMessage", context });
  helper.registerApi({ apiName: "downloadMergerMessage", context });
  helper.registerApi({
    apiName: "sendMessage",
    context,
    matcher: ([first]) => (first as ChatMessage | undefined)?.type === TYPES.MSG_MERGER,
  });
  helper.registerValidateConfig({
    auth: { createMergerMessage: true, downloadMergerMessage: true },
  });
}

/** Forwards several messages as one. */
export class MergedMessages {
  constructor(private readonly core: PluginCore) {}

  createMergerMessage(options?: undefined): null;
  createMergerMessage(options: CreateMessageOptions<MessagesToMerge>): ChatMessage;
  createMergerMessage(options?: CreateMessageOptions<MessagesToMerge>): ChatMessage | null {
    if (!options) return null;

    const { payload, ...messageOptions } = options;
    const { messageList, abstractList = [], ...content } = payload;
    const message = this.core.message.messageFactory.createMessage({
      ...(messageOptions as MessageOptions),
      from: this.core.common.getCurrentUserID(),
    });
    message.setRelayFlag(true);
    message.setElement(
      new MergerElement({
        ...content,
        abstractList: [...abstractList],
        messageList: messageList.filter(Boolean).map((item) => MergerMessageItem.fromMessage(item)),
      }),
    );
    return message;
  }

  async sendMessage(
    message: ChatMessage,
    options?: SendMessageOptions,
  ): Promise<ChatResponse<SendResult>> {
    const { messageSender } = this.core.message;
    const shortened = isLong(message) ? await this.moveToService(message) : undefined;
    try {
      return await messageSender.sendMessage(shortened ?? message, options);
    } catch (error) {
      message.status = "fail";
      throw toChatError("sendMessage", error, { data: { message } });
    } finally {
      // Whoever sees the sent message here sees all of it.
      shortened?.setElement(message.getElements()!);
    }
  }

  /** Fetches the messages that the service keeps, and answers the same message with them in it. */
  async downloadMergerMessage<Message extends Merged>(message: Message): Promise<Message>;
  async downloadMergerMessage(message: Merged): Promise<Merged> {
    const payload = message.payload as Partial<MergerContent>;
    const { downloadKey = "" } = payload;
    try {
      const answer = await this.core.common.buildAndSendPacket({
        servcmd: "im_long_msg.get_relay_json_msg",
        data: { JsonMsgKey: downloadKey },
      });
      const messageList = readRelayItems(answer.MsgList);
      const inPlace = { messageList, downloadKey: "", pbDownloadKey: "" };
      if (message instanceof ChatMessage) {
        message.setElement(new MergerElement({ ...payload, ...inPlace }));
      } else Object.assign(payload, inPlace);
    } catch (error) {
      throw toChatError("downloadMergerMessage", error);
    }
    // Whoever knows the key may read the messages, so it stays out of the log.
    this.core.ssoLog.info("downloadMergerMessage", `from:${(message as ChatMessage).from}`);
    return message;
  }

  /** Answers a copy to send in place of the message, or nothing when the service did not take the messages. */
  private async moveToService(message: ChatMessage): Promise<ChatMessage | undefined> {
    const { content } = message.getElements()![0] as MergerElement;
    try {
      const { JsonMsgKey, PbMsgKey } = await this.core.common.buildAndSendPacket({
        servcmd: "im_long_msg.save_relay_json_msg",
        data: { MsgList: content.messageList.map((item) => item.toWire()) },
      });
      const copy = deepCopyWithMethods(message);
      const keys = { messageList: [], downloadKey: JsonMsgKey, pbDownloadKey: PbMsgKey };
      copy.setElement(new MergerElement({ ...content, ...keys }));
      return copy;
    } catch (error) {
      console.error("The messages of a forward could not be kept by the service:", error);
      return undefined;
    }
  }
}

function isLong(message: ChatMessage): boolean {
  return new TextEncoder().encode(JSON.stringify(message)).length > MAX_BYTES_IN_MESSAGE;
}
