/*
 * Publishes a text in chunks: a stream can be made on its own, sent as a message with its first
 * chunks, or continued. Making and continuing go straight to the service with the same description
 * of the chunks. Sending goes through the message factory and the general message sender, which
 * comes back to `request` here for the actual packet. Continuing needs the stream ID, which a sent
 * message carries in its payload.
 */
import type { CreateMessageOptions } from "../../chat-instance.ts";
import { TYPES } from "../../core/constants/public-types.ts";
import type { PluginCore } from "../../core/plugin-services.ts";
import { safeStringify } from "../../core/utils/safe-json.ts";
import type { StreamChunk, StreamContent } from "../../payloads.ts";
import type { CreateStreamAnswer, CreateStreamRequest } from "../../protocol/index.ts";
import type { ChatMessage, MessageOptions } from "../chat-message.ts";
import type { SendMessageOptions, SentMessage } from "../message-requests.ts";
import { StreamElement } from "./stream-element.ts";

export type StreamMessageOptions = SendMessageOptions &
  CreateMessageOptions<{
    /** Of a stream that was made before. */
    readonly streamMessageID?: string;
    /**
     * At least one is needed, even with a stream ID: `StreamElement` calls an empty list invalid.
     */
    readonly chunks: StreamChunk[];
  }>;

interface NewChunks {
  /** Who reads the text: a user's ID, or a group's. */
  readonly to: string;
  readonly chunks: readonly (StreamChunk & {
    /** Another name for `isLast`. */
    readonly isStreamEnd?: boolean;
  })[];
}

/** Sends messages whose text is still being written. */
export class StreamMessageSender {
  constructor(private readonly core: PluginCore) {}

  /** Makes a stream that a message can carry later. */
  async createStreamMessage(options: NewChunks): Promise<CreateStreamAnswer> {
    return this.core.common.buildAndSendPacket({
      servcmd: "StreamMsg.CreateStreamHttp",
      data: this.describe(options),
    });
  }

  /** Resolves with nothing when the service has made no stream. */
  async sendStreamMessage(options: StreamMessageOptions): Promise<ChatMessage | undefined> {
    const { common, message: messages, ssoLog } = this.core;
    const { messageFactory, messageSender } = messages;
    // Has to come before `sendMessage`, which finds `request` by the type of the message. The
    // instance goes along because `request` reads `core` from it.
    messageSender.registerSendProtocol(TYPES.MSG_STREAM, this.request, this);

    // The payload is held back from the factory's options and set as a `StreamElement` below.
    const { payload, ...messageOptions } = options;
    const message = messageFactory.createMessage({
      ...(messageOptions as MessageOptions),
      from: common.getCurrentUserID(),
    });
    message.setElement(new StreamElement(payload));
    try {
      const { data } = await messageSender.sendMessage(message, options);
      if (!data.streamMessageID) return undefined;

      // The ID is known only from the answer. The caller takes it from the payload to append
      // further chunks.
      (message.payload as StreamContent).streamMessageID = data.streamMessageID;
      return message;
    } catch (error) {
      ssoLog.error("sendStreamMessage.error", safeStringify(error));
      throw error;
    }
  }

  /** Goes on with a text. Its last chunk says so. */
  async appendStreamChunks(options: NewChunks & { streamMessageID: string }): Promise<unknown> {
    // Indexes go on from the chunks already sent: after 1 and 2 comes 3. A receiving
    // `StreamElement` skips an index it already has and stops at a gap.
    return this.core.common.buildAndSendPacket({
      servcmd: "StreamMsg.AppendStreamHttp",
      data: { ...this.describe(options), StreamMsgID: options.streamMessageID },
    });
  }

  /**
   * Shared by making and appending. `isStreamEnd` wins over `isLast` whenever it is given, even as
   * false: with `isStreamEnd` false and `isLast` true the chunk is not the last. With neither, it
   * is not the last either.
   */
  private describe({ to, chunks }: NewChunks): CreateStreamRequest {
    return {
      From_Account: this.core.common.getCurrentUserID(),
      To_Account: to,
      Chunks: chunks.map(({ eventType, index, markdown, isLast, isStreamEnd }) => ({
        EventType: eventType,
        Index: index,
        Markdown: markdown,
        IsLast: isStreamEnd ?? isLast ?? false,
      })),
    };
  }

  /**
   * Called by the message sender through the registration in `sendStreamMessage`. Any conversation
   * that is not a group is sent as one between two users.
   */
  private async request(
    message: ChatMessage,
    options: SendMessageOptions,
  ): Promise<SentMessage | undefined> {
    const { buildC2cRequest, buildGroupRequest } = this.core.message.messageDataProtocol;
    const { buildAndSendPacket } = this.core.common;
    const answer =
      message.conversationType === TYPES.CONV_GROUP
        ? await buildAndSendPacket({
            servcmd: "stream_msg.send_group_stream_msg",
            data: buildGroupRequest(message, options),
          })
        : await buildAndSendPacket({
            servcmd: "stream_msg.send_c2c_stream_msg",
            data: buildC2cRequest(message, options),
          });
    // Puts the service's fields under the names that the message sender works with, among them the
    // stream ID that `sendStreamMessage` looks for. An empty answer is passed on as it is.
    return (
      answer && {
        time: answer.MsgTime,
        messageDropReason: answer.MsgDropReason,
        sequence: answer.MsgSeq,
        streamMessageID: answer.StreamMsgID,
      }
    );
  }
}
